// A face can be triangulated only when it and all its neighbours have imprinted their quad trees on
// the common edges, and its tree has to be kept until then. So faces are finished along a front
// that grows over the shell, first those that open the fewest new ones.
#include "tessellation/shell/tessShellTovra.h"

#include <algorithm>

#include "krLinear/operations.h"
#include "krNQ/shells.h"
#include "nq/nq_curve.h"
#include "tessellation/PhaseTimer.h"
#include "tessellation/curve/SplineSampling.h"
#include "tessellation/shell/TesselationMetrics.h"
#include "tessellation/surface/QuadTreeMesher.h"

namespace krTess {

namespace {

constexpr int kProgressLevel = 2;
constexpr int kFaceTesselatorSetting = 25;

template <class... Arguments>
void printProgress(const char* format, const Arguments&... arguments) {
  krOS::AppOutput::getInstance()(kProgressLevel, format, arguments...);
}

}  // namespace

tessShellTovra::tessShellTovra(const TessellationProperties& properties, nq_shell* shell)
    : tessShellImpl(properties, shell) {
  // This changes the caller's shell, which is why it is not const here although the base class
  // keeps it as such.
  krNQ::nqCleanupShell(shell);
}

bool tessShellTovra::compute() {
  // The tessellators point to faces of the model, so they go before computeBoundaries replaces it.
  m_faces.clear();
  clearResults();
  m_numActive = m_numProcessed = 0;
  // Has to come before computeBoundaries, which passes the properties on to the model and to each
  // tessellator.
  setMissingTolerances(getTessProperties());

  TesselationMetrics& metrics = TesselationMetrics::getInstance();
  printProgress("\n--------------------\n");
  metrics.reset();
  metrics.start(kShellTimer);
  const int count = nq_count(getShell());
  printProgress("Tessellating shell 0x%p with %d face%s\n", getShell(), count,
                krOS::AppOutputStream::plural(count));
  const krOS::AppOutputStatusTab tab(0);

  metrics.start(kBoundaryTimer);
  computeBoundaries();
  metrics.stop(kBoundaryTimer, kProgressLevel);

  // One pass finishes all that can be reached from its face, and the passes for those faces then
  // return at once. The loop is still needed for separate parts of the shell and for the
  // neighbours of a face with a bad boundary, which opens none.
  for (int face = 0; face < m_faces.size(); ++face) {
    FaceList open;
    processSingleFace(face, open);
    processConnectedFaces(open);
  }

  metrics.start(kTriStripTimer);
  meshToDisplayFormat(getTessProperties().getGenerateStrips());
  metrics.stop(kTriStripTimer, kProgressLevel);
  metrics.stop(kShellTimer, kProgressLevel);
  metrics.report();
  return true;
}

void tessShellTovra::setMissingTolerances(TessellationProperties& properties) const {
  krLinear::Point low, high;
  // A box from (0, 0, 0) to (30, 40, 0) has a diagonal of 50, which gives a deviation of 0.5. If
  // the kernel finds no box, the value stays as it was.
  if (properties.getChordalDeviation() <= 0 && nq_box_get(getShell(), &low.x, &high.x) == 0)
    properties.setChordalDeviation(0.01 * distance(low, high));
  if (properties.getNormalTolerance() <= 0) properties.setNormalTolerance(45);
}

void tessShellTovra::computeBoundaries() {
  m_model = std::make_unique<ShellTesselation>(getShell(), getTessProperties());
  if (m_isSurface) m_model->setIsSurface();
  m_model->compute();
  for (int i = 0; i < m_model->getNumFaces(); ++i) {
    // forEachNeighbour reports faces by this index, so it has to equal the position in m_faces.
    m_model->getFace(i).setFaceIndex(i);
    m_faces.append(
        new tessFaceTesselator(&m_model->getFace(i), getTessProperties(), kFaceTesselatorSetting));
  }
}

template <class Visit>
void tessShellTovra::forEachNeighbour(int face, const Visit& visit) const {
  // Goes by edges: a neighbour is visited once for each common edge, and the face itself can turn
  // up across a seam. Visitors have to cope with both. Edges without a twin are passed over.
  m_model->getFace(face).forEachEdge([&](const ShellEdgeTesselation& edge) {
    if (edge.getTwin()) visit(edge.getTwin()->getFace().getFaceIndex());
  });
}

void tessShellTovra::processSingleFace(int face, FaceList& open) {
  // Created before anything can fail, because meshToDisplayFormat expects a mesh for each face, if
  // only an empty one.
  const Mesh mesh = getMesh(face, true);
  tessFaceTesselator& tessellator = *m_faces[face];
  if (tessellator.isProcessed()) return;
  // False if a neighbour has already had this face imprinted, and then it has been counted as
  // active there.
  if (tessellator.tesselateFaceAndImprint(face, m_faces.size())) ++m_numActive;
  if (!m_model->getFace(face).isValid()) {
    finishFace(face);
    printProgress("Tessellation of face %d failed, as it has a bad outer boundary\n", face + 1);
    return;
  }
  // Neighbours add samples to the common edges, so they come before the triangulation and before
  // the edges are gathered.
  tesselateNeighborsAndImprint(face, open);
  tessellator.computeFaceTriangulation(face, m_faces.size(), *mesh, m_triangulator);
  gatherFaceEdgeTessellations(face);
  finishFace(face);
  printProgress("Processed face %d.  %d of %d processed. %d faces active\n", face + 1,
                m_numProcessed, m_faces.size(), m_numActive);
}

void tessShellTovra::finishFace(int face) {
  m_faces[face]->freeQuadTree();
  m_faces[face]->setProcessed();
  --m_numActive;
  ++m_numProcessed;
}

void tessShellTovra::tesselateNeighborsAndImprint(int face, FaceList& open) {
  forEachNeighbour(face, [&](int neighbour) {
    // Just the first imprint of a face gets past this line, so no face enters the list twice, and
    // a face that meets itself across a seam is not added.
    if (!m_faces[neighbour]->tesselateFaceAndImprint(neighbour, m_faces.size())) return;
    ++m_numActive;
    open.push_back(neighbour);
  });
}

void tessShellTovra::processConnectedFaces(FaceList& open) {
  const auto costOf = [this](int face) { return m_faces[face]->cost; };
  const auto process = [&](FaceList::iterator entry) {
    printProgress("Processing face %d with cost %d\n", *entry + 1, costOf(*entry));
    // Adds to the list while entry points into it, so FaceList has to be a container whose
    // iterators survive push_back.
    processSingleFace(*entry, open);
    return open.erase(entry);
  };
  while (!open.empty()) {
    // Repeated each round, since the face processed last may have sampled others and so lowered
    // the costs around it.
    for (int face : open) calculateFaceCost(face);
    // Faces of cost 0 go first, as finishing them frees their trees and opens no new ones. For the
    // same reason the other costs still hold when the cheapest of the rest is chosen below.
    for (auto entry = open.begin(); entry != open.end();)
      entry = costOf(*entry) == 0 ? process(entry) : std::next(entry);
    if (!open.empty()) process(std::ranges::min_element(open, {}, costOf));
  }
}

// The number of neighbours that are not sampled yet.
void tessShellTovra::calculateFaceCost(int face) {
  // A fresh stamp marks the neighbours counted in this call, with no marks to clear. If one
  // unsampled neighbour shares two edges with the face and another shares one, the cost is 2, not
  // 3.
  ++m_costStamp;
  m_faces[face]->cost = 0;
  forEachNeighbour(face, [&](int i) {
    tessFaceTesselator& neighbour = *m_faces[i];
    if (!neighbour.isTesselatedAndImprinted() &&
        std::exchange(neighbour.visitStamp, m_costStamp) != m_costStamp)
      ++m_faces[face]->cost;
  });
}

void tessShellTovra::gatherFaceEdgeTessellations(int face) {
  m_model->getFace(face).forEachEdge([this](const ShellEdgeTesselation& edge) {
    // Requested before the test, so an edge that is not active has a mesh as well.
    const Mesh mesh = getMesh(edge.getEdge(), true);
    if (!edge.isActive()) return;
    EdgeSamples& strip = m_model->getEdgeSamples(true);
    for (const BoundarySample& sample : edge.getSamples()) {
      strip.points.append(sample->point());
      strip.parameters.append(sample->getParameter());
    }
    appendCurveStrip(*mesh, strip.points, strip.parameters);
  });
}

void tessShellTovra::meshToDisplayFormat(bool strips) {
  const krOS::AppOutputStatusTab tab(0);
  PhaseTimer timer(kProgressLevel);
  for (int i = 0; i < m_faces.size(); ++i) {
    const Mesh mesh = getMesh(i, false);
    if (strips) buildTriangleStrips(mesh.get());
    timer.report("Tri-strip face %d of %d has %d vertices and %d strips: %s\n", i + 1,
                 m_faces.size(), mesh->getNumVertices(), mesh->getNumTriStrips());
  }
}

// Imprints divide only the face's own edges, so the neighbours' neighbours keep their meshes unless
// their edges had to be refined.
bool tessShellTovra::recompute(nq_face* kernelFace, const TessellationProperties& properties,
                               kr::vector<int>& changed) {
  changed.clear();
  const int face = faceIndex(kernelFace);
  // Also the way out when compute has not run yet, as there are no faces to find then.
  if (face < 0) return false;
  m_faces[face]->replace(properties);
  // The new properties may lack tolerances again, just like those given to compute.
  setMissingTolerances(*m_faces[face]);
  clearFaceBoundaryTessellation(face);
  std::set<int> others = m_model->retessellateBoundary(face, *m_faces[face]);
  // Faces whose edges were refined and direct neighbours may be the same, and the set keeps each
  // once.
  others.merge(connectedFaces(face));
  for (int other : others) setFaceEdgeImprintable(other, false, true);
  // Has to follow the loop above, which closed the neighbours' sides of the common edges too. Now
  // these are open on both sides, while the neighbours' edges towards the rest of the shell stay
  // closed.
  setFaceEdgeImprintable(face, true, false);

  imprintAgain(face);
  for (int other : others) {
    // Just the other faces are listed; the caller already knows about its own.
    changed.append(other);
    imprintAgain(other);
    triangulateAgain(other);
  }
  // Comes last, when all neighbours have put their samples on the common edges.
  triangulateAgain(face);
  // Opens the edges again for the next call.
  for (int other : others) setFaceEdgeImprintable(other, true, true);
  return true;
}

int tessShellTovra::faceIndex(const nq_face* face) const {
  for (int i = 0; i < m_faces.size(); ++i)
    if (m_model->getFace(i).getFace() == face) return i;
  return -1;
}

std::set<int> tessShellTovra::connectedFaces(int face) const {
  std::set<int> neighbours;
  forEachNeighbour(face, [&](int neighbour) { neighbours.insert(neighbour); });
  neighbours.erase(face);  // across a seam
  return neighbours;
}

void tessShellTovra::setFaceEdgeImprintable(int face, bool imprintable, bool thisSideOnly) {
  m_model->getFace(face).forEachEdge([=](ShellEdgeTesselation& edge) {
    edge.setImprintable(imprintable);
    if (!thisSideOnly && edge.getTwin()) edge.getTwin()->setImprintable(imprintable);
  });
}

void tessShellTovra::clearFaceBoundaryTessellation(int face) {
  m_model->getFace(face).forEachEdge([](const ShellEdgeTesselation& edge) {
    // The twins belong to the neighbours' boundaries, so clearing the loops of this face would not
    // reach them.
    if (edge.getTwin()) edge.getTwin()->clearSamples();
  });
  for (const auto& loop : m_model->getFace(face).getBoundaries()) loop->clear();
}

void tessShellTovra::imprintAgain(int face) {
  // Without this the next call would return at once and leave the face without a tree.
  m_faces[face]->enableTesselateAndImprint();
  m_faces[face]->tesselateFaceAndImprint(face, m_faces.size());
}

void tessShellTovra::triangulateAgain(int face) {
  // The triangles go into a new mesh, so whoever still holds a reference to the old one keeps it
  // unchanged.
  m_faces[face]->computeFaceTriangulation(face, m_faces.size(), *replaceMesh(face), m_triangulator);
  m_faces[face]->freeQuadTree();
}

}  // namespace krTess
