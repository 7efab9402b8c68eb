#pragma once

#include "modeldefn/fillet/records/Records.h"

// The curves of a stage as kernel records (nq_write), for looking at. No curves, no file.

void zs_msf_write_cenRail_to_file(const char* path, const zs_msf_header* header);
void zs_msf_write_xses_to_file(const char* path, const zs_msf_header* header);
