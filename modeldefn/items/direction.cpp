/*
 * Stores direction ratios and combines them with a magnitude into a vector. A change of either
 * part reaches vector::isModified(), which marks m_value as out of date and passes the message on
 * if the value was current. The product is formed again at the next evalVector(), so several edits
 * in a row cost one computation.
 */
#include "modeldefn/items/direction.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"

namespace krModelDefn {

using krLinear::Normal;
using krLinear::Vector;

void direction::set(double x, double y, double z) {
  m_ratios.set(x, y, z);
  // Sent after the ratios are stored, so a listener that evaluates at once reads the new ones.
  // Setting equal ratios is announced too.
  sendChange(value_changed);
}

bool direction::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_representation_item::dump(file, level, name)) return false;
  const auto [x, y, z] = m_ratios;
  if (m_dim == 3)
    file.printf("%s  ratios = %f %f %f\n", file.spaces(level + 1), x, y, z);
  else
    file.printf("%s  ratios = %f %f\n", file.spaces(level + 1), x, y);
  return true;
}

vector::vector(const Vector& value) : vector(new direction(Normal(value)), value.length()) {
  // Keeps the exact input, since unit direction times length could differ by rounding. With the
  // flag set, the first change is reported even if nobody has evaluated the vector.
  m_value = value;
  m_upToDate = true;
}

vector::vector(const kr::Reference<direction>& orientation, double magnitude)
    : vector(orientation, new length_measure(magnitude)) {}

vector::vector(const kr::Reference<direction>& orientation,
               const kr::Reference<length_measure>& magnitude)
    : m_orientation(*this, orientation, &vector::isModified),
      m_magnitude(*this, magnitude, &vector::isModified) {}

void vector::replaceOrientation(const kr::Reference<direction>& orientation) {
  m_upToDate = false;
  m_orientation.replace(*this, orientation, &vector::isModified);
}

void vector::replaceMagnitude(const kr::Reference<length_measure>& magnitude) {
  m_upToDate = false;
  m_magnitude.replace(*this, magnitude, &vector::isModified);
}

const Vector& vector::evalVector() const {
  if (!m_upToDate) {
    m_orientation->eval(m_value);
    // Ratios (3, 4, 0) with magnitude 2 give (6, 8, 0), of length 10; with magnitude -2 they give
    // zero.
    m_value *= std::max(m_magnitude->eval(), 0.0);
    m_upToDate = true;
  }
  return m_value;
}

void vector::isModified(value_modification& change) {
  if (std::exchange(m_upToDate, false)) resendMessage(change);
}

bool vector::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_representation_item::dump(file, level, name)) return false;
  file.dumpPart(getOrientation(), level + 1);
  file.dumpPart(getMagnitude(), level + 1);
  return true;
}

void vector::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getOrientation());
  traversal.traverse(getMagnitude());
}

}  // namespace krModelDefn
