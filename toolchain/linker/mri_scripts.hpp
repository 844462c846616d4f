// Commands of MRI scripts. Those about sections are collected until the script ends, when
// mri_draw_tree() makes output sections of them.
#pragma once

#include "expressions.hpp"

void mri_output_section(const char* name, etree_type* vma);
void mri_only_load(const char* name);
void mri_order(const char* name);
void mri_alias(const char* want, const char* is, addressT number);
void mri_align(const char* name, etree_type* exp);
void mri_alignmod(const char* name, etree_type* exp);
void mri_base(etree_type* exp);
void mri_load(const char* name);
void mri_name(const char* name);
void mri_format(const char* name);
void mri_public(const char* name, etree_type* exp);
void mri_draw_tree();
