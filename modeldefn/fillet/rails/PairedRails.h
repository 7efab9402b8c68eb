#pragma once

#include <optional>
#include <span>

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

// Free rails whose partners are given. Row j of the tables A and B pairs the parameter A of side 0
// with B of side 1; both must rise. Side 1 gets the parameters of side 0, linearly between the rows
// and on beyond them. 0, or -1 for tables that are unfit.

// The rails' domain becomes side 0's range.
int zs_msf_freeRail_sync_to_uPairs(zs_msf_header* header, const nq_cpl* A, const nq_cpl* B);
// Leaves the domain and tells side 1's new range.
int zs_msf_freeRail_map_to_uPairs(zs_msf_header* header, const nq_cpl* A, const nq_cpl* B,
                                  double* start, double* end);

namespace msf {

struct UPair {
  double side0, side1;
};
bool syncToPairs(zs_msf_header* header, std::span<const UPair> pairs);
std::optional<Interval> mapToPairs(zs_msf_header* header, std::span<const UPair> pairs);

}  // namespace msf
