// The values of the options that take lists. Each parser returns 0, or 1 after telling what is
// wrong; a null value is one that was left out.

#pragma once

int enter_str_lst(const char* value);
int enter_fd(const char* value);

enum id_kind { id_of_group, id_of_process };
int enter_id(id_kind kind, const char* value);

int enter_uid(const char* value);
int enter_network_address(const char* value);
int ctrl_dcache(const char* value);
