// What a vnode tells about a file, entered into the current file record.

#pragma once

#include "platform/kernel_records.hpp"

void process_node(kernel::address vnode);
