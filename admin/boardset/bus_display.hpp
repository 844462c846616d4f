// Prints what the firmware tells of a board: 0, or -1 with an error.

#pragma once

#include <cstddef>
#include <string>

int ca_print_pci(int key, bool is_long, unsigned devconfig);

// EISA boards are always shown in full.
int ca_print_eisa(int key, bool is_long, unsigned devconfig);
int ca_print_mca(int key, bool is_long, unsigned devconfig);

// The configuration records of an EISA slot.
void ca_eisa_parse_nvm(int slot, const unsigned char* data, size_t length);

// A PCI class code in words.
std::string describe_pci_class(unsigned class_code);

// The company behind a PCI vendor identifier, or "Unknown vendor".
std::string pci_vendor(unsigned identifier);
