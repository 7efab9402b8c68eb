/*
 * Builds coordinate frames from a location and optional directions, and creates such frames from
 * plain numbers. Asking for the matrix or an axis goes through updateMatrix(), which runs
 * computeMatrix() when the cache is out of date. That calls the computeRotation() of the class,
 * which also stores the axes to be handed out, so matrix and axes share one flag and are renewed
 * together. A change of a part ends in placementModified(), which clears the flag and tells
 * observers.
 */
#include "modeldefn/items/placement.h"

#include "krLinear/operations.h"
#include "krOS/AppOutput.h"
#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modeldefn/items/axes.h"

namespace krModelDefn {

using krLinear::AffineMatrix;
using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

void placement::computeMatrix() const {
  m_matrix.reset();
  m_matrix.setDim(dim());
  m_matrix.setIsPlacement();
  // The rotation comes first, so the frame turns about its own location. In the other order a
  // quarter turn about Z would carry a location of (1, 0, 0) to (0, 1, 0).
  m_matrix.setTransform(computeRotation() * AffineMatrix().translate(evalLocation()));
  m_upToDate = true;
}

void placement::placementModified(value_modification& change) {
  // The flag is cleared before the message is sent, so an observer that evaluates the frame while
  // handling it gets the new matrix.
  if (!std::exchange(m_upToDate, false)) return;
  transform_modification moved(this, change, false);
  sendMessage(moved);
}

bool placement::dump(dump_file& file, int level, const char* name) const {
  if (!geometric_representation_item::dump(file, level, name)) return false;
  file.dumpPart(getLocation(), level + 1);
  return true;
}

void placement::traverse_internal(traversal_base& traversal) { traversal.traverse(getLocation()); }

axis1_placement::axis1_placement(const kr::Reference<cartesian_point>& location,
                                 const kr::Reference<direction>& axis)
    : placement(location) {
  // placementModified() is private to the base class, so derived classes hook up their parts
  // through setPart().
  setPart(m_axis, axis);
}

AffineMatrix axis1_placement::computeRotation() const {
  m_z = m_axis ? m_axis->evalDirection() : Vector::zAxis;
  // The length of the axis does not matter: (0, 2, 0) is kept as (0, 1, 0). For (0, 0, -1) the
  // turn takes X to -X and leaves Y in place.
  return AffineMatrix().rotate(Normal::zAxis, m_z);
}

bool axis1_placement::dump(dump_file& file, int level, const char* name) const {
  if (!placement::dump(file, level, name)) return false;
  file.dumpPart(getAxis(), level + 1);
  return true;
}

void axis1_placement::traverse_internal(traversal_base& traversal) {
  placement::traverse_internal(traversal);
  traversal.traverse(getAxis());
}

axis2_placement::axis2_placement(const kr::Reference<cartesian_point>& location,
                                 const kr::Reference<direction>& reference)
    : placement(location) {
  setPart(m_refDirection, reference);
}

AffineMatrix axis2_placement_2d::computeRotation() const {
  base_axis(getRefDirection(), nullptr, m_x, m_y);
  AffineMatrix rotation;
  // Without a valid y the rotation stays the identity. A reference of (0, 2) gives x = (0, 1, 0)
  // and y = (-1, 0, 0), and their cross product is (0, 0, 1).
  if (m_y.isValid()) rotation.setFrame({}, m_x, m_y, cross(m_x, m_y));
  return rotation;
}

bool axis2_placement_2d::dump(dump_file& file, int level, const char* name) const {
  if (!placement::dump(file, level, name)) return false;
  file.dumpPart(getRefDirection(), level + 1, "ref direction");
  return true;
}

void axis2_placement_2d::traverse_internal(traversal_base& traversal) {
  placement::traverse_internal(traversal);
  traversal.traverse(getRefDirection());
}

axis2_placement_3d::axis2_placement_3d(const kr::Reference<cartesian_point>& location,
                                       const kr::Reference<direction>& axis,
                                       const kr::Reference<direction>& reference)
    : axis2_placement(location, reference) {
  setPart(m_axis, axis);
}

const direction* axis2_placement_3d::usableRefDirection() const {
  const direction* reference = getRefDirection();
  // Ratios can have any length, so both are made unit before they are compared. Opposite
  // directions count as parallel: axis (0, 0, 1) rules out reference (0, 0, -4). If either is
  // missing there is no pair to compare.
  if (!m_axis || !reference ||
      !isParallel(Normal(m_axis->evalDirection()), Normal(reference->evalDirection())))
    return reference;
  const krOS::AppOutputStream& warnings = krOS::AppOutput::getInstance().channel(1);
  warnings(1,
           "Warning: An axis2_placement_3d has an axis and reference direction that\n"
           "    are parallel.  This is invalid input.  Trying to recover by ignoring\n"
           "    the reference direction.\n");
  if (getStepID()) warnings("    Axis STEP id is: #%d\n", getStepID());
  // The reference is left out of this computation but stays stored: getRefDirection() still
  // returns it, and the warning is repeated when the matrix is computed again.
  return nullptr;
}

AffineMatrix axis2_placement_3d::computeRotation() const {
  // The reference need not be perpendicular to the axis: axis (0, 0, 2) with reference (3, 0, 1)
  // gives plain X, Y and Z. Axis (1, 0, 0) without a reference gives x along Y and y along Z.
  build_axes(getAxis(), usableRefDirection(), m_x, m_y, m_z);
  AffineMatrix rotation;
  // The origin is left empty because computeMatrix() adds the location afterwards.
  rotation.setFrame({}, m_x, m_y, m_z);
  return rotation;
}

bool axis2_placement_3d::dump(dump_file& file, int level, const char* name) const {
  if (!placement::dump(file, level, name)) return false;
  file.dumpPart(getAxis(), level + 1, "axis");
  file.dumpPart(getRefDirection(), level + 1, "ref direction");
  return true;
}

void axis2_placement_3d::traverse_internal(traversal_base& traversal) {
  placement::traverse_internal(traversal);
  traversal.traverse(getAxis());
  traversal.traverse(getRefDirection());
}

kr::Reference<axis2_placement_2d> create_axis2_placement_2d(const double* location,
                                                            const double* reference) {
  if (!location) return nullptr;
  kr::Reference<direction> xAxis;
  if (reference) {
    krLinear::Vector2 unit(reference);
    // The direction stores the unit form, so a reference of (0, 2) is kept as (0, 1).
    unit.normalize();
    xAxis = new direction(unit.x, unit.y);
  }
  return new axis2_placement_2d(new cartesian_point(location[0], location[1]), xAxis);
}

kr::Reference<axis2_placement_3d> create_axis2_placement_3d(const double* location,
                                                            const double* axis,
                                                            const double* reference) {
  if (!location) return nullptr;
  return new axis2_placement_3d(new cartesian_point(Point(location)),
                                axis ? new direction(Normal(axis)) : nullptr,
                                axis && reference ? new direction(Normal(reference)) : nullptr);
}

kr::Reference<axis2_placement_3d> create_axis2_placement_3d(double x, double y, double z, double ax,
                                                            double ay, double az, double rx,
                                                            double ry, double rz) {
  // None of these arrays is null, so both directions are set in the frame. To leave one out, call
  // the pointer form.
  const double location[] = {x, y, z}, axis[] = {ax, ay, az}, reference[] = {rx, ry, rz};
  return create_axis2_placement_3d(location, axis, reference);
}

kr::Reference<axis2_placement_2d> create_axis2_placement_2d_at_origin() {
  return new axis2_placement_2d(new cartesian_point(0, 0));
}

kr::Reference<axis2_placement_3d> create_axis2_placement_3d_at_origin() {
  return new axis2_placement_3d(new cartesian_point(0, 0, 0));
}

}  // namespace krModelDefn
