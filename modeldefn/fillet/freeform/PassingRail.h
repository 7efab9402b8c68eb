#pragma once

#include "modeldefn/fillet/Values.h"
#include "modeldefn/fillet/records/Records.h"

namespace msf {

// Where the other rail of a free-form fillet passes below one, sections that run towards it would
// change sides, and the fillet would lie upside down for a part of its length. So all of them leave
// the rail to the side where most of the other one lies. It may pass by a hair between the places
// that are looked at, and on a bent face the sections may do better to run towards it all the same.
enum class Passing { kIgnored, kWhereSeen, kAssumed };  // `passing` of a free rail

struct PassingRail {
  int code = 0;  // a side code of zs_msf_freeRail; 0 where no side will do or none is needed
  Vector away;   // the direction of code 6
};
PassingRail passingRail(const zs_msf_header* header, int side, Passing passing);

}  // namespace msf
