/*
 * Builds the mesh of a face in its parameter plane. init loads the points of the loops and then
 * samples of the quad tree into m_workSpace, and scalePoints derives m_points from them; a vertex
 * has the same number in both, and the loops come first. The loops are then tried as they are,
 * with near points united, and with crossings undone. If all of this fails, it starts again from
 * init without the invalid holes. Only after a success does finalize drop flat triangles and fill
 * the mesh. initFace has to come before computeCDT.
 */
#include "tessellation/shell/TessFaceToCompactMeshTriangulator.h"

#include <algorithm>
#include <numeric>
#include <vector>

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "tessellation/PhaseTimer.h"
#include "tessellation/boundary/ShellTesselation.h"
#include "tessellation/plane/UncrossLoops.h"
#include "tessellation/surface/MendTriangles.h"

namespace krTess {

using krLinear::Point2;

namespace {

bool isSettled(boxBoundaryClassifyType type) { return type == kBoxInside || type == kBoxOutside; }

// A settled type is handed on by forEachQuad without testing the boxes below. Otherwise the quad
// keeps its own type and its sub-quads are tested. A quad that already has a mark is still
// descended into, since some below it may have none.
void classifyBoxes(const ShellFaceTesselation& face, SurfaceQuad& quad) {
  if (quad.getClassification() == kBoxUnclassified) {
    const boxBoundaryClassifyType type = face.classifyBox(quad.getUVBBox());
    if (isSettled(type))
      return quad.forEachQuad([=](SurfaceQuad& q) { q.setClassification(type); });
    quad.setClassification(type);
  }
  for (SurfaceQuad* subQuad : quad.getSubQuads())
    if (subQuad) classifyBoxes(face, *subQuad);
}

// Needs the marks of classifyBoxes: under a settled quad whose corners agree with it, the samples
// take over its state without a point test. If a corner disagrees, the descent goes on.
void classifySamples(const ShellFaceTesselation& face, SurfaceQuad& quad) {
  for (SurfaceSample* corner : quad.getSamples())
    if (corner->state == SurfaceSample::kUnclassified)
      corner->state = face.classifyPoint(corner->uv);
  // Means something only for a settled quad, which is checked below.
  const auto state =
      quad.getClassification() == kBoxInside ? SurfaceSample::kInside : SurfaceSample::kOutside;
  const auto agrees = [state](const SurfaceSample* corner) { return corner->state == state; };
  if (isSettled(quad.getClassification()) && std::ranges::all_of(quad.getSamples(), agrees)) {
    return quad.forEachQuad([state](const SurfaceQuad& q) {
      for (SurfaceSample* corner : q.getSamples()) corner->state = state;
    });
  }
  for (SurfaceQuad* subQuad : quad.getSubQuads())
    if (subQuad) classifySamples(face, *subQuad);
}

// Boundary points that are as good as one become equal. False if there are none.
bool uniteNearPoints(kr::vector<Point2>& points, const kr::vector<int>& successors) {
  constexpr double kNearShare = 1e-7;  // of the face: above rounding, below what models show
  std::vector<int> order(successors.size());
  std::iota(order.begin(), order.end(), 0);
  // Sorted by x, the inner loop can stop at the first point that is more than `near` to the right.
  std::ranges::sort(order, {}, [&](int i) { return points[i].x; });
  krLinear::Range2d box(points[0], points[0]);
  for (int i : order) box.include(points[i]);
  // A face with a diagonal of 100 gets 1e-5.
  const double near = kNearShare * distance(box.min, box.max);
  bool found = false;
  for (auto i = order.begin(); i != order.end(); ++i)
    for (auto j = i + 1; j != order.end() && points[*j].x - points[*i].x <= near; ++j) {
      // Pairs that are equal already do not count as found, or the caller would repeat a
      // triangulation with unchanged points.
      if (points[*i] == points[*j] || !(distance(points[*i], points[*j]) <= near)) continue;
      // The moved point is compared from its new place. With near = 1 and points at 0, 0.8 and 1.6
      // on a line, the second goes to 0 and the third stays, so a row of points does not collapse
      // into one.
      points[*j] = points[*i];
      found = true;
    }
  return found;
}

// Triangles with two corners at one place, as on a pole, go. Their other two sides lie on each
// other, so no gap opens. A mesh has shorter numbers than we have; only a face that is as small as
// a point in them keeps its triangles.
template <class Place>
kr::vector<int> withoutFlat(const kr::vector<int>& corners,
                            const kr::vector<krLinear::Point>& points) {
  // Only corners at one place count. A triangle with three different corners on one line stays.
  const auto areOne = [&](int a, int b) { return Place(points[a]) == Place(points[b]); };
  kr::vector<int> kept;
  kept.reserve(corners.size());
  for (int i = 0; i < corners.size(); i += 3) {
    const int a = corners[i], b = corners[i + 1], c = corners[i + 2];
    if (!areOne(a, b) && !areOne(b, c) && !areOne(c, a))
      for (int corner : {a, b, c}) kept.append(corner);
  }
  return kept;
}

// Of the segment that begins at a sample.
int faceBeyond(const BoundaryUVPoint& sample) {
  const ShellEdgeTesselation* const twin = sample.getOwner()->getTwin();
  return twin ? twin->getFace().getFaceIndex() : -1;
}

}  // namespace

void classifyQuadTree(const ShellFaceTesselation* face, SurfaceQuad* root) {
  if (!root) return;
  // The boxes go first, since their marks spare most samples near no loop a test of their own.
  classifyBoxes(*face, *root);
  classifySamples(*face, *root);
}

void TessFaceToCompactMeshTriangulator::initFace(ShellFaceTesselation* face, SurfaceQuad* root,
                                                 const tessImprintQuads& imprint) {
  m_face = face;
  m_root = root;
  m_imprint = &imprint;
  // The limit holds for one face, so keepWithin has to be called after this.
  m_deviation.reset();
}

bool TessFaceToCompactMeshTriangulator::computeCDT(krGeom::CompactMesh& mesh) {
  if (!computeCDT(true) && !computeCDT(false)) return false;
  PhaseTimer timer(3);
  const bool done = finalize(mesh);
  timer.report("    CDT convert to compactMesh : %s\n");
  return done;
}

// Loops of real models often cross by a hair where two edges meet at a sharp angle.
bool TessFaceToCompactMeshTriangulator::computeCDT(bool withInvalidHoles) {
  if (!init(withInvalidHoles)) return false;
  if (triangulate() || triangulateTouching()) {
    // These two work with the loops as loaded. After the rewiring below, m_neighbours no longer
    // matches the segments, and that way returns without them.
    turnEdgesAtBorder(m_face->getFaceSurface(), m_successors, m_neighbours, m_workSpace);
    if (m_deviation)
      splitStrayEdges(m_face->getFaceSurface(), m_successors, *m_deviation, m_workSpace);
    return true;
  }
  kr::vector<int> patches;
  // No patches means that nothing was rewired, and the same loops would fail again.
  if (!uncrossLoops(m_points, m_successors, patches) || patches.isEmpty()) return false;
  if (!triangulate()) return false;
  // Only now, because triangulate() writes the list anew. The patches turn the border back into
  // the loops as they were.
  m_workSpace.triangles.append(patches);
  return true;
}

bool TessFaceToCompactMeshTriangulator::init(bool withInvalidHoles) {
  m_workSpace.init();
  m_successors.clear();
  m_neighbours.clear();
  PhaseTimer timer(3);
  getBoundaries(withInvalidHoles);
  timer.report("    CDT prepare boundary constraints [%d]: %s\n",
               m_successors.size() + m_face->getNumBoundaries());
  // Also keeps m_points[0] below valid.
  if (m_successors.isEmpty()) return false;
  // A marked root stands for a marked tree, so it is not classified again.
  if (m_root && m_root->getClassification() == kBoxUnclassified) classifyQuadTree(m_face, m_root);
  timer.report("    CDT prepare classify samples : %s\n");
  const int numSamples = getSamples();
  scalePoints();
  timer.report("    CDT add samples[%d] and constrained lines:[%d] : %s\n", numSamples,
               m_imprint->getLines().size());
  // Reads the points as one run of doubles, x and y in turn.
  return areFinite({&m_points[0].x, 2 * std::size_t(m_points.size())});
}

void TessFaceToCompactMeshTriangulator::getBoundaries(bool withInvalidHoles) {
  for (int i = 0; i < m_face->getNumBoundaries(); ++i) {
    ShellBoundaryTesselation& loop = m_face->getBoundary(i);
    const kr::vector<BoundarySample>& points = loop.getPoints();
    if (!loop.hasPolygon() || (i > 0 && !loop.isValid() && !withInvalidHoles)) {
      // Without a polygon for the outline m_successors stays empty, and init fails.
      if (i == 0) return;
      // Tells triangulate() to leave out imprinted lines that end on this hole; an index from an
      // earlier attempt would point to a wrong vertex.
      for (const BoundarySample& point : points) point->setIndex(-1);
      continue;
    }
    // Models do not always keep to the rule that holes run clockwise and outlines don't.
    const int first = m_successors.size(), n = points.size() - 1;
    // One step back, modulo n: with first = 10 and n = 4, point 11 is followed by 12, or by 10 if
    // the loop runs backwards. The vertices keep their stored order either way.
    const int step = loop.runsBackwards() ? n - 1 : 1;
    for (int k = 0; k < n; ++k) {
      BoundaryUVPoint& p = *points[k];
      p.setIndex(m_workSpace.load(p.point(), p.uv(), p.getVertexNormal()->normal()));
      m_successors.append(first + (k + step) % n);
      // The faces beyond the segments before and after the point, in stored order even if the loop
      // runs backwards.
      m_neighbours.append({faceBeyond(*points[(k + n - 1) % n]), faceBeyond(p)});
    }
  }
}

int TessFaceToCompactMeshTriangulator::getSamples() {
  if (!m_root) return 0;
  m_root->resetVisited();
  int count = m_successors.size();
  return TessQuadTreeSampleCollector(false).collectSamples(m_root, m_workSpace, count);
}

// Loops may overlap by as much as their samples are off.
double TessFaceToCompactMeshTriangulator::foldWidth() const {
  double width = m_face->getShell().getChordalDeviation();
  m_face->forEachEdge(
      [&width](const ShellEdgeTesselation& edge) { width = std::max(width, edge.getEdge()->tol); });
  return width;
}

bool TessFaceToCompactMeshTriangulator::triangulate() {
  if (m_points.size() == 3) {  // the triangulator would hand them back as they are numbered
    // Follows the loop, so that one that runs backwards gives 0, 2, 1.
    m_workSpace.triangles = {0, m_successors[0], m_successors[m_successors[0]]};
    return true;
  }
  m_indices.clear();
  m_loopSizes.clear();
  std::vector<bool> listed(m_successors.size());
  // Follows the successors instead of the face's loops, because uncrossLoops may have split or
  // joined these. Successors 1 2 0 4 5 3 give the indices 0 1 2 0 3 4 5 3 and the sizes 4 and 4.
  for (int first = 0; first < m_successors.size(); ++first) {
    if (listed[first]) continue;
    const int before = m_indices.size();
    for (int i = first; !listed[i]; i = m_successors[i]) listed[i] = true, m_indices.append(i);
    m_indices.append(first);
    m_loopSizes.append(m_indices.size() - before);
  }
  for (const ImprintedLine& line : m_imprint->getLines()) {
    if (line.start.getIndex() < 0 || line.end.getIndex() < 0) continue;
    m_indices.append(line.start.getIndex());
    m_indices.append(line.end.getIndex());
    m_loopSizes.append(2);
  }
  // Set for each call, since the triangulator outlives the face.
  m_triangulator.keepBordersExact(foldWidth());
  return m_triangulator.triangulate(m_points, m_successors.size(), m_indices, m_loopSizes, true,
                                    m_workSpace.triangles);
}

// A hole may touch a seam or another hole in a point, and rounding then make them cross.
bool TessFaceToCompactMeshTriangulator::triangulateTouching() {
  const kr::vector<Point2> apart = m_points;
  if (uniteNearPoints(m_points, m_successors) && triangulate()) return true;
  // uncrossLoops has to start from the true positions. The mesh is not affected by the united
  // ones, as its points are in m_workSpace.
  m_points = apart;
  return false;
}

void TessFaceToCompactMeshTriangulator::scalePoints() {
  m_points = m_workSpace.uvs;
  double uScale, vScale;
  krNQ::findGoodSurfaceUVParamScale(m_face->getSurface(), uScale, vScale);
  const Point2 origin = m_face->getUVDomain().min;
  // With an origin of 5 and a scale of 2, u = 8 becomes 6. The uvs in m_workSpace stay as they
  // are.
  for (Point2& p : m_points) p.set((p.x - origin.x) * uScale, (p.y - origin.y) * vScale);
}

bool TessFaceToCompactMeshTriangulator::finalize(krGeom::CompactMesh& mesh) {
  kr::vector<int>& corners = m_workSpace.triangles;
  kr::vector<int> kept = withoutFlat<krLinear::PointFlt>(corners, m_workSpace.points);
  if (kept.isEmpty()) kept = withoutFlat<krLinear::Point>(corners, m_workSpace.points);
  // Leaves before the mesh is touched, as computeCDT promises.
  if (kept.isEmpty()) return false;
  corners = std::move(kept);
  fillMissingNormals(m_face->reversesNormals(), m_workSpace);
  m_workSpace.toCompactMesh(mesh);
  return true;
}

}  // namespace krTess
