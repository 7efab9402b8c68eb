#pragma once

#include "modeldefn/fillet/records/Records.h"

// Proposals for a fillet that a user is about to make, from the middles of the sides' surfaces.

// Whether the flips of side 0 (*f0) and side 1 (*f1) have to be inverted for a ball to lie between
// the sides. Positive when a pair of surfaces told; else 0, and so are both.
int zs_msf_guess_multisrfs_side(int nsrf0, nq_ob* const* srfs0, const int* flips0, int nsrf1,
                                nq_ob* const* srfs1, const int* flips1, int* f0, int* f1);

// A radius in the middle of those with which each surface of side 0 has a partner; else -1.
double zs_msf_find_radius(const zs_msf_header* header);
