// Parses option values. Each parser returns 0, or 1 after printing what is wrong. A null value
// means that the user gave none.

#pragma once

int enter_str_lst(const char* value);
int enter_fd(const char* value);

enum id_kind { id_of_group, id_of_process };
int enter_id(id_kind kind, const char* value);

int enter_uid(const char* value);
int enter_network_address(const char* value);
int ctrl_dcache(const char* value);
