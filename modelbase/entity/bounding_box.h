#pragma once

#include "krLinear/Range.h"

namespace krModelDefn {

class dump_file;
class tpf_read_interface;
class tpf_write_interface;

// A box that dumps and stores itself; unbounded at first.
class bounding_box : public krLinear::Range3d {
 public:
  bounding_box() = default;
  bounding_box(const krLinear::Point& low, const krLinear::Point& high) : Range3d(low, high) {}
  bounding_box(const krLinear::Range3d& range) : Range3d(range) {}

  void dump(dump_file& file, int level, const char* name) const;
  void writeDataToTPF(tpf_write_interface& out) const;
  bool readDataFromTPF(tpf_read_interface& in);
};

}  // namespace krModelDefn
