// Decodes a vnode into the current file record.

#pragma once

#include "platform/kernel_records.hpp"

void process_node(kernel::address vnode);
