#include "tessellation/shell/TessFaceToCompactMeshTriangulator.h"

#include <algorithm>

#include "krNQ/functions.h"
#include "tessellation/PhaseTimer.h"
#include "tessellation/plane/Predicates.h"

namespace krTess {

using krLinear::Point2;

namespace {

bool isSettled(boxBoundaryClassifyType type) { return type == kBoxInside || type == kBoxOutside; }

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

void classifySamples(const ShellFaceTesselation& face, SurfaceQuad& quad) {
  for (SurfaceSample* corner : quad.getSamples())
    if (corner->state == SurfaceSample::kUnclassified)
      corner->state = face.classifyPoint(corner->uv);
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

}  // namespace

void classifyQuadTree(const ShellFaceTesselation* face, SurfaceQuad* root) {
  if (!root) return;
  classifyBoxes(*face, *root);
  classifySamples(*face, *root);
}

void TessFaceToCompactMeshTriangulator::initFace(ShellFaceTesselation* face, SurfaceQuad* root,
                                                 const tessImprintQuads& imprint) {
  m_face = face;
  m_root = root;
  m_imprint = &imprint;
}

bool TessFaceToCompactMeshTriangulator::computeCDT(krGeom::CompactMesh& mesh) {
  if (!computeCDT(true) && !computeCDT(false)) return false;
  PhaseTimer timer(3);
  const bool done = finalize(mesh);
  timer.report("    CDT convert to compactMesh : %s\n");
  return done;
}

bool TessFaceToCompactMeshTriangulator::computeCDT(bool withInvalidHoles) {
  if (!init(withInvalidHoles)) return false;
  scalePoints();
  return m_triangulator.triangulate(m_points, m_numBoundaryPoints, m_indices, m_loopSizes, true,
                                    m_workSpace.triangles);
}

bool TessFaceToCompactMeshTriangulator::init(bool withInvalidHoles) {
  m_workSpace.init();
  m_indices.clear();
  m_loopSizes.clear();
  PhaseTimer timer(3);
  m_numBoundaryPoints = getBoundaries(withInvalidHoles);
  timer.report("    CDT prepare boundary constraints [%d]: %s\n", m_indices.size());
  if (m_numBoundaryPoints == 0) return false;
  if (m_root && m_root->getClassification() == kBoxUnclassified) classifyQuadTree(m_face, m_root);
  timer.report("    CDT prepare classify samples : %s\n");
  const int numSamples = getSamples(), numLines = addImprintedLines();
  timer.report("    CDT add samples[%d] and constrained lines:[%d] : %s\n", numSamples, numLines);
  return true;
}

int TessFaceToCompactMeshTriangulator::getBoundaries(bool withInvalidHoles) {
  for (int i = 0; i < m_face->getNumBoundaries(); ++i) {
    ShellBoundaryTesselation& loop = m_face->getBoundary(i);
    const kr::vector<BoundarySample>& points = loop.getPoints();
    if (!loop.hasPolygon() || (i > 0 && !loop.isValid() && !withInvalidHoles)) {
      if (i == 0) return 0;
      for (const BoundarySample& point : points) point->setIndex(-1);
      continue;
    }
    for (int k = 0; k < points.size() - 1; ++k) {
      BoundaryUVPoint& p = *points[k];
      p.setIndex(m_workSpace.load(p.point(), p.uv(), p.getVertexNormal()->normal()));
    }
    for (const BoundarySample& point : points) m_indices.append(point->getIndex());
    m_loopSizes.append(points.size());
    // Models do not always keep to the rule that only holes run clockwise.
    if ((polygonArea(loop.getUVs()) < 0) == (i == 0))
      std::reverse(m_indices.end() - points.size(), m_indices.end());
  }
  return m_workSpace.points.size();
}

int TessFaceToCompactMeshTriangulator::getSamples() {
  if (!m_root) return 0;
  m_root->resetVisited();
  int count = m_numBoundaryPoints;
  return TessQuadTreeSampleCollector(false).collectSamples(m_root, m_workSpace, count);
}

int TessFaceToCompactMeshTriangulator::addImprintedLines() {
  const int numLoops = m_loopSizes.size();
  for (const ImprintedLine& line : m_imprint->getLines()) {
    if (line.start.getIndex() < 0 || line.end.getIndex() < 0) continue;
    m_indices.append(line.start.getIndex());
    m_indices.append(line.end.getIndex());
    m_loopSizes.append(2);
  }
  return m_loopSizes.size() - numLoops;
}

void TessFaceToCompactMeshTriangulator::scalePoints() {
  m_points = m_workSpace.uvs;
  if (!m_root) return;
  double uScale, vScale;
  krNQ::findGoodSurfaceUVParamScale(m_face->getSurface(), uScale, vScale);
  const Point2 origin = m_face->getUVDomain().min;
  for (Point2& p : m_points) p.set((p.x - origin.x) * uScale, (p.y - origin.y) * vScale);
}

// Triangles with two corners at one place, as on a pole, go. Their other two sides lie on each
// other, so no gap opens.
bool TessFaceToCompactMeshTriangulator::finalize(krGeom::CompactMesh& mesh) {
  kr::vector<int>& corners = m_workSpace.triangles;
  const kr::vector<krLinear::Point>& points = m_workSpace.points;
  int kept = 0;
  for (int i = 0; i < corners.size(); i += 3) {
    const int a = corners[i], b = corners[i + 1], c = corners[i + 2];
    if (points[a] == points[b] || points[b] == points[c] || points[c] == points[a]) continue;
    for (int corner : {a, b, c}) corners[kept++] = corner;
  }
  corners.setSize(kept);
  if (kept == 0) return false;
  m_workSpace.toCompactMesh(mesh);
  return true;
}

}  // namespace krTess
