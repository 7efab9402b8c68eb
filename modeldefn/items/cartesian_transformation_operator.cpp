/*
 * Evaluates a matrix from an origin, optional axes and a scale, and caches it until one of them
 * changes. The flag m_upToDate serves both as the mark of a valid cache and as a brake on
 * messages: a change clears it and is told only if it was set. The subclasses supply the axes
 * through computeAxes(), and updateMatrix() puts them together with origin and scale.
 */
#include "modeldefn/items/cartesian_transformation_operator.h"

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/items/axes.h"

namespace krModelDefn {

using krLinear::AffineMatrix;

cartesian_transformation_operator::cartesian_transformation_operator(
    const kr::Reference<cartesian_point>& origin, const kr::Reference<direction>& axis1,
    const kr::Reference<direction>& axis2) {
  setPart(m_origin, origin);
  setPart(m_axis1, axis1);
  setPart(m_axis2, axis2);
}

void cartesian_transformation_operator::setScale(double scale) {
  constexpr double kLeastScale = 1e-5;  // keeps the matrix invertible
  // Zero and negative values become 1e-5 too, so a scale cannot mirror the frame; that is left to
  // the axes.
  m_scale = std::max(kLeastScale, scale);
  // With no evaluation since the last change, nobody has seen a newer matrix and there is nothing
  // to tell: two calls in a row send at most one message.
  if (!std::exchange(m_upToDate, false)) return;
  transform_modification moved(this, false);
  sendMessage(moved);
}

// Called when a part changes. The original change travels along inside the transform change, so
// listeners can see its cause.
void cartesian_transformation_operator::operatorModified(value_modification& change) {
  if (!std::exchange(m_upToDate, false)) return;
  transform_modification moved(this, change, false);
  sendMessage(moved);
}

void cartesian_transformation_operator::updateMatrix() const {
  if (m_upToDate) return;
  // Fills m_x, m_y and, in space, m_z, which the frame below reads.
  computeAxes();
  const double scale = evalScale();
  AffineMatrix frame;
  // The axes are scaled for the matrix only; the members stay unscaled for evalXAxis() and its
  // like.
  frame.setFrame(evalOrigin(), m_x * scale, m_y * scale, m_z * scale);
  m_matrix.reset();
  m_matrix.setDim(dim());
  m_matrix.setIsCartesianTransformation();
  m_matrix.setTransform(frame);
  m_matrix.setScale(scale);
  m_upToDate = true;
}

bool cartesian_transformation_operator::dump(dump_file& file, int level, const char* name) const {
  if (!transformation_operator::dump(file, level, name)) return false;
  file.dumpPart(getOrigin(), level + 1);
  file.dumpPart(getAxis1(), level + 1, "axis1");
  file.dumpPart(getAxis2(), level + 1, "axis2");
  // Printed only if it was set, so a missing line means the default of 1.
  if (m_scale) file.printf("%s  scale = %f\n", file.spaces(level + 1), *m_scale);
  return true;
}

void cartesian_transformation_operator::traverse_internal(traversal_base& traversal) {
  traversal.traverse(getAxis1());
  traversal.traverse(getAxis2());
  traversal.traverse(getOrigin());
}

void cartesian_transformation_operator_2d::computeAxes() const {
  // Leaves m_z at its initial Z axis, which completes the planar frame.
  base_axis(getAxis1(), getAxis2(), m_x, m_y);
}

cartesian_transformation_operator_3d::cartesian_transformation_operator_3d(
    const kr::Reference<cartesian_point>& origin, const kr::Reference<direction>& axis1,
    const kr::Reference<direction>& axis2, const kr::Reference<direction>& axis3)
    : cartesian_transformation_operator(origin, axis1, axis2) {
  // Set here and not by the base constructor, since this member doesn't exist yet while that runs.
  setPart(m_axis3, axis3);
}

void cartesian_transformation_operator_3d::computeAxes() const {
  base_axis(getAxis1(), getAxis2(), getAxis3(), m_x, m_y, m_z);
}

bool cartesian_transformation_operator_3d::dump(dump_file& file, int level,
                                                const char* name) const {
  if (!cartesian_transformation_operator::dump(file, level, name)) return false;
  file.dumpPart(getAxis3(), level + 1);
  return true;
}

void cartesian_transformation_operator_3d::traverse_internal(traversal_base& traversal) {
  cartesian_transformation_operator::traverse_internal(traversal);
  traversal.traverse(getAxis3());
}

}  // namespace krModelDefn
