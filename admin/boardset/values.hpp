// Reads the values of loaded files, and the arguments of commands, which are word lists too.

#pragma once

#include "board_files.hpp"

#include <optional>

// The whole value with blanks between its words; empty when there is none.
std::string StringListPrint(int index, int slot);

// -1 when there is no value.
int StringListNumLines(int index, int slot);

// Line X, from 1, with blanks between its words. Beyond the last one lines are empty.
std::optional<std::string> StringListLineX(int index, int slot, int x);

// -1 when there is no value.
int StringListNumWords(int index, int slot);
std::optional<std::string> StringListWordX(int index, int slot, int x);

// Every word, as StringListWordX tells them.
word_list all_words(int index, int slot);

// All lines that hold something.
word_list all_lines(int index, int slot);

// What follows the prefix in the first argument that begins with it.
std::optional<std::string> FindStringListText(const word_list& arguments,
                                              const std::string& prefix);

// 1, with an error, when a parameter of ISA boards is among the arguments.
int EnsureNotDefined(const word_list& arguments, const std::string& prefix);

// The same for all of them.
bool has_isa_arguments(const word_list& arguments);

// A decimal number and nothing else.
std::optional<int> whole_number(const std::string& text);

// The decimal number that a text begins with.
std::optional<int> leading_number(const std::string& text);

// The words between blanks.
word_list split_words(const std::string& text);

std::string join(const word_list& words, const std::string& separator = " ");

std::string strtolower(std::string text);

// Leaves an x and what follows it alone, so that 0xd0000 keeps its look.
std::string strtoupper(std::string text);

// Every letter.
std::string upper_case(std::string text);
