/*
 * Loads the surface of one face, cut down to what its loops cover, and answers questions about it:
 * where a (u, v) lies relative to the loops, and which point and normal belong to it. The
 * constructor settles surface, evaluation context and domain. Loops are added afterwards,
 * buildBoundaries loads their curves and the tree of hole boxes, and tessellateBoundaries makes
 * the samples. Classification works on those samples and finds holes through the tree, so it
 * depends on both steps having run in that order.
 */
#include "tessellation/boundary/ShellFaceTesselation.h"

#include <algorithm>

#include "krNQ/NQShared.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "tessellation/PhaseTimer.h"
#include "tessellation/boundary/BoundaryChecks.h"
#include "tessellation/boundary/ShellTesselation.h"

namespace krTess {

using krLinear::Point2;
using krLinear::Range2d;

namespace {

Range2d boxOfLoop(const nq_boundary* boundary) {
  Range2d box;
  // An edge whose curve yields no box adds nothing, so a loop without usable curves returns the
  // box as constructed. Both callers test for that.
  for (const nq_tedge* edge : nqi::Ring(boundary->te))
    if (const nq_mmbox* b = nq_box(edge->pcrv)) box.unite({Point2(b->min), Point2(b->max)});
  return box;
}

// Where to cut the surface beyond the loops: at the next knot if it is near, since tiny spans would
// remain otherwise, or else just outside the loops.
double cutBetween(double loops, double knot) {
  constexpr double kNearKnot = 1e-4, kMarginShare = 0.001;
  // The signed difference serves both directions. Loops ending at 0.3 with a knot at 0.2 are cut
  // at 0.3 - 0.001 * 0.1 = 0.2999; with the knot at 0.29995 the gap is only 5e-5, and the cut is
  // at the knot.
  return std::abs(knot - loops) > kNearKnot ? loops + kMarginShare * (knot - loops) : knot;
}

// Null when nothing can be cut off.
nq_surface* trimmedCopy(const nq_face* face) {
  Range2d box;
  for (const nq_boundary* boundary : nqi::Ring(face->bnd)) box.unite(boxOfLoop(boundary));
  double domain[4];
  if (box.isUnbounded() || nq_domain(face->srf, domain) != 0) return nullptr;
  const Range2d whole{Point2(domain), Point2(domain + 2)};
  // Curves may stray beyond the surface, and a cut has to stay within the domain.
  const Point2 low = clampedTo(whole, box.min), high = clampedTo(whole, box.max);
  Range2d part;
  for (int axis : {0, 1}) {
    part.min[axis] =
        cutBetween(low[axis], nq_adjust_trim_srf_knot_down(low[axis], axis, face->srf));
    part.max[axis] =
        cutBetween(high[axis], nq_adjust_trim_srf_knot_up(high[axis], axis, face->srf));
  }
  // A new surface belongs to the caller, which puts it into a handle.
  return part == whole ? nullptr : nq_srf_sub_uvbox(&part.min.x, &part.max.x, face->srf);
}

void loadSurface(const nq_face* face, krNQ::nqCompactSurface& compact) {
  if (!face->srf || face->srf->dim != 3) return;
  const krNQ::NQSharedHandle<nq_surface> trimmed(trimmedCopy(face));
  const nq_surface* surface = trimmed ? trimmed.get() : face->srf;
  compact.fromNQ(surface);
  // One control value that is not finite would spoil evaluation, so the whole surface is emptied
  // and the face counts as having none.
  if (!areFinite({compact.cvs, std::size_t(compact.getNumUCVs()) * compact.strideU}))
    return compact.fromNQ(nullptr);
  compact.setReallyRational(kEqualWeightsTol);
  // Closure is tested on the surface that was loaded: a cut through a closed direction opens it. A
  // form that is already positive is kept.
  if (compact.formU <= 0 && nq_q_srf_clsd_u(surface) == 1) compact.formU = 1;
  if (compact.formV <= 0 && nq_q_srf_clsd_v(surface) == 1) compact.formV = 1;
  compact.determineSingularities();
}

}  // namespace

ShellFaceTesselation::ShellFaceTesselation(ShellTesselation& shell, const nq_face* face)
    : m_shell(shell), m_face(face) {
  // Must come first, since context and domain are both derived from the loaded surface.
  loadSurface(face, m_surface);
  m_context = borrowContext(m_surface);
  m_uvDomain = domainOf(m_surface);
}

bool ShellFaceTesselation::buildBoundaries() {
  for (const auto& loop : m_loops) loop->tessellateEdges();
  std::vector<BoxTree::Entry> holes;
  for (int i = 1; i < m_loops.size(); ++i) {
    Range2d box = boxOfLoop(m_loops[i]->getBoundary());
    // Without a usable box the hole is entered with the whole domain, so that queries still test
    // it instead of missing it.
    if (!areFinite({{box.min.x, box.min.y, box.max.x, box.max.y}})) box = m_uvDomain;
    // The margin lets a point that lies on a hole's curve within tolerance still meet its box.
    const krLinear::Vector2 margin(kSameUVTol, kSameUVTol);
    holes.push_back(
        {{clampedTo(m_uvDomain, box.min) - margin, clampedTo(m_uvDomain, box.max) + margin}, i});
  }
  m_holeTree = BoxTree(std::move(holes));
  m_valid = !m_loops.isEmpty() && m_loops[0]->isValid();
  return m_valid;
}

void ShellFaceTesselation::tessellateBoundaries(int faceIndex, int faceCount) {
  const krOS::AppOutputStatusTab tab(0);
  PhaseTimer sampling(2);
  for (int k = 0; k < m_loops.size(); ++k) {
    m_loops[k]->sampleEdges();
    sampling.report("Tessellated boundary %d of %d on face %d of %d: %s\n", k + 1, m_loops.size(),
                    faceIndex + 1, faceCount);
  }
  PhaseTimer checking(3);
  // Compares loops with each other, so it has to wait until the last one is sampled.
  checkBoundaries(*this, faceIndex + 1, faceCount);
  checking.report("Boundary/boundary intersection on face %d of %d: %s\n", faceIndex + 1,
                  faceCount);
}

const TessellationProperties& ShellFaceTesselation::getProperties() const {
  // The shell is itself a set of properties, by inheritance.
  return m_properties ? *m_properties : m_shell;
}

SurfaceSample::State ShellFaceTesselation::classifyPoint(const Point2& uv) const {
  if (m_loops.isEmpty() || m_loops[0]->getPoints().size() < 3) return SurfaceSample::kInside;
  const krGeom::pointPolygonRelation inOuter = m_loops[0]->classifyPoint(uv);
  if (inOuter == krGeom::kOutsidePolygon) return SurfaceSample::kOutside;
  if (inOuter == krGeom::kOnPolygonBoundary) return SurfaceSample::kOnBoundary;
  SurfaceSample::State state = SurfaceSample::kInside;
  m_holeTree.forEachMeeting(Range2d(uv), [&](int i) {
    // The tree goes on visiting after a hole has decided, so later calls must leave the state
    // alone.
    if (state != SurfaceSample::kInside || !m_loops[i]->hasPolygon()) return;
    const krGeom::pointPolygonRelation inHole = m_loops[i]->classifyPoint(uv);
    if (inHole == krGeom::kInsidePolygon) state = SurfaceSample::kOutside;
    if (inHole == krGeom::kOnPolygonBoundary) state = SurfaceSample::kOnBoundary;
  });
  return state;
}

boxBoundaryClassifyType ShellFaceTesselation::classifyBox(const Range2d& box) const {
  if (m_loops.isEmpty() || m_loops[0]->getPoints().size() < 3) return kBoxOutside;
  boxBoundaryClassifyType result = m_loops[0]->classifyBox(box);
  if (result != kBoxInside) return result;
  m_holeTree.forEachMeeting(box, [&](int i) {
    if (result == kBoxOutside || result == kBoxCrossesLoop || !m_loops[i]->hasPolygon()) return;
    const boxBoundaryClassifyType inHole = m_loops[i]->classifyBox(box);
    // Being inside a hole means being outside the face. A box that merely contains a loop is not
    // settled yet: a further hole may still cross it, which is why the test above stops only at
    // outside or crossing.
    if (inHole != kBoxOutside) result = inHole == kBoxInside ? kBoxOutside : inHole;
  });
  return result;
}

krLinear::Point ShellFaceTesselation::evaluate(const Point2& uv) const {
  return evaluateFace(getFaceSurface(), uv).point;
}

void ShellFaceTesselation::evaluateWithNormal(const Point2& uv, krLinear::Point& point,
                                              krLinear::Normal& normal) const {
  const FacePoint p = evaluateFace(getFaceSurface(), uv);
  point = p.point;
  normal = p.normal;
}

Point2 ShellFaceTesselation::projectPoint(const krLinear::Point& point) {
  if (!m_projector) m_projector = std::make_unique<krNQ::nqCompactSurfacePointProjector>(m_surface);
  Point2 uv;
  m_projector->project(point, uv.x, uv.y);
  return uv;
}

}  // namespace krTess
