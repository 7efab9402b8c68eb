/*
 * Works out which bounds a domain has, tests and clamps parameters against them, and writes the
 * domain as text and as packets. Whether a bound counts is decided by its flag, not by the stored
 * number. A packet holds the numbers and the closed flag first and the bound flags in a chunk
 * after them, which readDataFromTPF() can do without.
 */
#include "modelbase/entity/parametric_domain.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {
namespace {

krString::CString boundText(bool present, double value, const char* format, const char* absent) {
  krString::CString text = absent;
  if (present) text.format(format, value);
  return text;
}

}  // namespace

void parametric_domain::set(double min, double max, bool closed) {
  m_range.set(min, max);
  m_closed = closed;
  m_hasLowerBound = m_hasUpperBound = true;
}

void parametric_domain::set(const krLinear::Range1d& range, bool closed) {
  m_range = range;
  m_closed = closed;
  // A range of 1 to 0 counts as empty and leaves no bounds, while 2 to 2 has both.
  m_hasLowerBound = m_hasUpperBound = range.max >= range.min;
}

// A closed domain is clamped too, not wrapped: in a closed (0, 1), 5 becomes 1 although contains()
// accepts it.
double parametric_domain::clamp(double t) const {
  if (m_hasLowerBound && t < min()) return min();
  if (m_hasUpperBound && t > max()) return max();
  return t;
}

bool parametric_domain::contains(double t, double tolerance) const {
  if (m_closed) return true;
  if (isBounded()) return m_range.contains(t, tolerance);
  if (m_hasLowerBound) return t >= min() - tolerance;
  return !m_hasUpperBound || t <= max() + tolerance;
}

krString::CString parametric_domain::toString() const {
  krString::CString text;
  // The temporary strings live until the call ends, so the pointers from asChar() hold.
  text.format("(%s, %s)", boundText(m_hasLowerBound, min(), "%g", "-infinity").asChar(),
              boundText(m_hasUpperBound, max(), "%g", "infinity").asChar());
  return text;
}

void parametric_domain::dump(dump_file& file, int level, const char* name) const {
  file.printf(
      "%s  %s: parametric_domain = (%s, %s) closed = %s\n", file.spaces(level + 1),
      name ? name : "<anonymous>", boundText(m_hasLowerBound, min(), "%f", "-infinity").asChar(),
      boundText(m_hasUpperBound, max(), "%f", "infinity").asChar(), file.dump_bool(m_closed));
}

void parametric_domain::writeDataToTPF(tpf_write_interface& out) const {
  ioWriteContext& context = out.context();
  const sub_packet group(out);
  context.writeDouble(min());
  context.writeDouble(max());
  context.writeBool(m_closed);
  context.startChunk();
  context.writeBool(m_hasLowerBound);
  context.writeBool(m_hasUpperBound);
}

bool parametric_domain::readDataFromTPF(tpf_read_interface& in) {
  ioReadContext& context = in.context();
  const sub_packet group(in);
  krLinear::Range1d range;
  range.min = context.readDouble();
  range.max = context.readDouble();
  set(range, context.readBool());
  // set() has derived both flags from the order of the numbers, and the chunk replaces them.
  // Without it, 1 and 0 mean no bounds.
  if (enterChunk(in)) {
    m_hasLowerBound = context.readBool();
    m_hasUpperBound = context.readBool();
  }
  return true;
}

}  // namespace krModelDefn
