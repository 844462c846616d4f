// Values are lists of words, from loaded files or from the arguments of commands.

#pragma once

#include "board_files.hpp"

#include <optional>

// Returns the whole value with blanks between its words; empty if there is none.
std::string StringListPrint(int index, int slot);

// Returns the number of lines, or -1 if there is no value.
int StringListNumLines(int index, int slot);

// Returns line x, from 1, with blanks between its words. Lines after the last are empty.
std::optional<std::string> StringListLineX(int index, int slot, int x);

// Returns the number of words, or -1 if there is no value.
int StringListNumWords(int index, int slot);
std::optional<std::string> StringListWordX(int index, int slot, int x);

// Returns all words that are not empty.
word_list all_words(int index, int slot);

// Returns all lines that are not empty.
word_list all_lines(int index, int slot);

// Returns the text after prefix in the first argument that starts with it.
std::optional<std::string> FindStringListText(const word_list& arguments,
                                              const std::string& prefix);

// If an argument starts with prefix, reports an error and returns 1. The prefix is that of an ISA
// parameter, such as "IRQ=".
int EnsureNotDefined(const word_list& arguments, const std::string& prefix);

// Whether an argument sets any parameter of ISA boards. If one does, reports an error.
bool has_isa_arguments(const word_list& arguments);

// Parses a decimal number. Returns nothing for other text.
std::optional<int> whole_number(const std::string& text);

// Returns the decimal number at the start of text.
std::optional<int> leading_number(const std::string& text);

word_list split_words(const std::string& text);

std::string join(const word_list& words, const std::string& separator = " ");

std::string strtolower(std::string text);

// Converts to upper case, except each x and the character after it, as in 0xd0000.
std::string strtoupper(std::string text);

// Converts every letter to upper case.
std::string upper_case(std::string text);
