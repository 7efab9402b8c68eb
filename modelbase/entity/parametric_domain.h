/*
 * Keeps a parameter interval as two numbers and, apart from them, a flag for each bound and one
 * for closed. min(), max(), mid(), get() and the range accessors give the stored numbers without
 * looking at the flags, so ask isBounded() or the flag of that side first. size() and clamp() do
 * heed the flags.
 */
#pragma once

#include "krLinear/Range.h"
#include "krString/CString.h"

namespace krModelDefn {

class dump_file;
class tpf_read_interface;
class tpf_write_interface;

// The parameters of a curve, or of a surface in one direction. A missing bound is infinite; its
// value stays stored but means nothing. Closed means periodic.
class parametric_domain {
 public:
  parametric_domain() = default;
  parametric_domain(double min, double max, bool closed) { set(min, max, closed); }
  parametric_domain(const krLinear::Range1d& range, bool closed) { set(range, closed); }

  void set(double min, double max, bool closed);  // has both bounds, in whatever order
  void set(const krLinear::Range1d& range, bool closed);
  // Leaves the other bound and the closed flag alone and does not compare the two values.
  void setLowerBound(double value) { m_range.min = value, m_hasLowerBound = true; }
  void setUpperBound(double value) { m_range.max = value, m_hasUpperBound = true; }
  // Closed goes with the bound, and setting the bound again does not bring it back.
  void removeLowerBound() { m_hasLowerBound = m_closed = false; }
  void removeUpperBound() { m_hasUpperBound = m_closed = false; }
  // Also clears closed and resets the stored range.
  void setUnbounded() { *this = {}; }
  void setClosed(bool closed) { m_closed = closed; }

  double min() const { return m_range.min; }
  double max() const { return m_range.max; }
  void get(double& min, double& max) const { m_range.get(min, max); }
  double mid() const { return m_range.mid(); }
  double size() const { return isBounded() ? m_range.size() : -1.0; }
  bool isBounded() const { return m_hasLowerBound && m_hasUpperBound; }
  bool isUnbounded() const { return !isBounded(); }
  bool hasLowerBound() const { return m_hasLowerBound; }
  bool hasUpperBound() const { return m_hasUpperBound; }
  bool isClosed() const { return m_closed; }
  // Writing through this changes the numbers but not the flags, so on a domain without bounds it
  // has no effect on clamp().
  krLinear::Range1d& getRange() { return m_range; }
  const krLinear::Range1d& getRange() const { return m_range; }
  operator const krLinear::Range1d&() const { return m_range; }

  double clamp(double t) const;
  bool contains(double t, double tolerance) const;  // a closed domain contains everything

  krString::CString toString() const;
  void dump(dump_file& file, int level, const char* name) const;
  void writeDataToTPF(tpf_write_interface& out) const;
  bool readDataFromTPF(tpf_read_interface& in);

 private:
  krLinear::Range1d m_range;
  bool m_closed = false;
  bool m_hasLowerBound = false;
  bool m_hasUpperBound = false;
};

}  // namespace krModelDefn
