// Prints the firmware data of boards. The functions for each bus return 0, or -1 with an error.

#pragma once

#include <cstddef>
#include <string>

int ca_print_pci(int key, bool is_long, unsigned devconfig);

// EISA boards are always shown in full.
int ca_print_eisa(int key, bool is_long, unsigned devconfig);
int ca_print_mca(int key, bool is_long, unsigned devconfig);

// Prints the configuration records of an EISA slot.
void ca_eisa_parse_nvm(int slot, const unsigned char* data, size_t length);

std::string describe_pci_class(unsigned class_code);

// The company with a PCI vendor ID, or "Unknown vendor".
std::string pci_vendor(unsigned identifier);
