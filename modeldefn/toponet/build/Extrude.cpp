/*
 * Treats an extrusion as a pure translation: extend() supplies the moved copy and bare walls, and
 * extrude() gives these straight sides and ruled surfaces. EdgeExtrusionEditor then works on a
 * single wall, where the update methods rewrite geometry and the checks only compare it with what
 * a given vector would yield.
 */
#include "modeldefn/toponet/build/Extrude.h"

#include <limits>

#include "krLinear/operations.h"
#include "modeldefn/toponet/curves/EdgeCurves.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "modeldefn/toponet/surfaces/BoundarySurfaces.h"

namespace krModeling::CNetTopo {

using krLinear::Vector;

namespace {

krLinear::AffineMatrix shift(const Vector& by) { return krLinear::AffineMatrix().translate(by); }

}  // namespace

kr::Reference<ExtrudeAnnotation> extrude(Topology& topology, Expansion& expansion,
                                         const Vector& direction, const Tolerances& tolerances) {
  // The length is infinite or NaN as soon as one component is, so one test covers all three.
  if (!std::isfinite(direction.length())) return {};
  Annotator annotator(topology);
  const auto extension = extend(topology, expansion, shift(direction), 1, true, false, tolerances);
  // extend() announces a join on every call, even if that holds no walls. The reference points
  // into the extension, which must stay alive while it is used.
  const JoinAnnotation& walls = *findSubAnnotation<JoinAnnotation>(extension.get());
  // The copies are in place, and those that share a curve go on sharing it.
  for (const auto& [vertex, side] : walls.edges)
    if (vertex.positionValid()) setLineCurve(topology, side);
  for (const auto& [edge, face] : walls.faces) setRuledSurface(topology, face, edge);
  const kr::Reference<ExtrudeAnnotation> extrusion = new ExtrudeAnnotation;
  annotator.add(extrusion);
  return extrusion;
}

// The extruded edge goes first, as it moves the far vertices. The sides are drawn from their edges
// alone and would otherwise end at the old places.
void EdgeExtrusionEditor::update(const Vector& direction) {
  updateExtrudeEdge(direction);
  updateWallEdge1();
  updateWallEdge2();
  updateFace();
}

void EdgeExtrusionEditor::updateExtrudeEdge(const Vector& direction) {
  followEdge(m_tolerances, m_topology, m_wall.opposite, m_wall.input, shift(direction));
}

// The vector is added to the extruded edge, so it points back towards the input. If the extruded
// end is at z = 5, (0, 0, -5) puts the input's end at z = 0.
void EdgeExtrusionEditor::updateInputEdge(const Vector& direction) {
  followEdge(m_tolerances, m_topology, m_wall.input, m_wall.opposite, shift(direction));
}

void EdgeExtrusionEditor::updateWallEdge1() { setLineCurve(m_topology, m_wall.atV1); }
void EdgeExtrusionEditor::updateWallEdge2() { setLineCurve(m_topology, m_wall.atV2); }
void EdgeExtrusionEditor::updateFace() { setRuledSurface(m_topology, m_wall.face, m_wall.input); }

bool EdgeExtrusionEditor::checkV1(const Vector& direction) const {
  return m_wall.input && m_wall.opposite &&
         isImage(m_tolerances, m_wall.opposite.v1(), m_wall.input.v1(), shift(direction));
}

bool EdgeExtrusionEditor::checkV2(const Vector& direction) const {
  return m_wall.input && m_wall.opposite &&
         isImage(m_tolerances, m_wall.opposite.v2(), m_wall.input.v2(), shift(direction));
}

bool EdgeExtrusionEditor::checkW1(const Vector& direction) const {
  return m_wall.input && checkSide(m_wall.atV1, m_wall.input.v1(), direction);
}

bool EdgeExtrusionEditor::checkW2(const Vector& direction) const {
  return m_wall.input && checkSide(m_wall.atV2, m_wall.input.v2(), direction);
}

bool EdgeExtrusionEditor::checkE(const Vector& direction) const {
  return hasImageCurve(m_wall.opposite, m_wall.input, shift(direction));
}

bool EdgeExtrusionEditor::checkSide(Edge side, Vertex foot, const Vector& direction) const {
  // Trimmed, so that the length measured below is that of the side and not of a longer line it may
  // lie on.
  const SplineRef curve = side.computeTrimmedCurve();
  krLinear::ParamLine line;
  if (!curve || !krNQ::isStraight(*curve, line)) return false;
  const double size = line.origin.asVector().length() + direction.length();
  // Grows with the distance from the origin, where doubles are coarser: a size of 10 allows about
  // 1.8e-14, a size of 1e6 about 1.8e-9.
  const double rounding = 8 * std::numeric_limits<double>::epsilon() * size;  // of both ends
  // The line spans the side from parameter 0 to 1, and the foot may be at either end.
  return isParallel(line.vector.normalized(), direction.normalized()) &&
         std::abs(line.vector.length() - direction.length()) < krLinear::epsilonTol + rounding &&
         (m_tolerances.isG0(foot.position(), line.eval(0)) ||
          m_tolerances.isG0(foot.position(), line.eval(1)));
}

}  // namespace krModeling::CNetTopo
