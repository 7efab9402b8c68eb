/*
 * Turns one face into triangles, either alone or as a step in the work on a whole shell. Alone,
 * compute wraps the kernel face in a temporary shell and leaves the rest to a TesselateShell. In
 * steps, the surface is sampled into a quad tree, the tree is classified against the face and
 * imprinted on its boundary, and the triangulation then uses tree and imprint together. These live
 * in members between the calls, so the tree has to stay until the triangles are made.
 */
#include "tessellation/shell/tessFaceTesselator.h"

#include "geometry/mesh/editing/MeshWinding.h"
#include "nq/nq_topo.h"
#include "tessellation/PhaseTimer.h"
#include "tessellation/TesselateShell.h"
#include "tessellation/boundary/ShellTesselation.h"
#include "tessellation/shell/TesselationMetrics.h"
#include "tessellation/surface/QuadTreeSubdivision.h"
#include "tessellation/surface/TessSurfaceTovra.h"

namespace krTess {

namespace {

constexpr int kTimingLevel = 2;

// Makes a face the only one of a new shell, and puts it back at the end of the scope.
class ShellOfOneFace {
 public:
  explicit ShellOfOneFace(nq_face* face)
      : m_face(face),
        m_shell(nq_sh_face(face)),
        m_next(face->next),
        m_previous(face->prev),
        m_owner(face->sh) {
    // The face becomes a ring of one, so a walk along next or prev comes straight back to it
    // instead of running on into its real shell.
    face->next = face->prev = face;
  }
  ~ShellOfOneFace() {
    // The face is only borrowed, so the shell lets go of it before it is deleted.
    m_shell->face = nullptr;
    nq_delete(&m_shell);
    m_face->next = m_next, m_face->prev = m_previous, m_face->sh = m_owner;
  }
  // A copy would delete the shell and restore the links a second time.
  ShellOfOneFace(const ShellOfOneFace&) = delete;
  ShellOfOneFace& operator=(const ShellOfOneFace&) = delete;

  nq_shell* get() const { return m_shell; }

 private:
  nq_face* m_face;
  nq_shell* m_shell;
  nq_face *m_next, *m_previous;
  nq_shell* m_owner;
};

void stopIndented(tessTimer timer) {
  const krOS::AppOutputStatusTab tab(0);
  TesselationMetrics::getInstance().stop(timer, kTimingLevel);
}

}  // namespace

bool tessFaceTesselator::compute() {
  if (!m_bareFace) return false;
  // Declared before the tessellator, so that it is destroyed after it: the tessellator works on
  // this shell until its own end. The cast is needed because the links of the face change for a
  // while.
  const ShellOfOneFace shell(const_cast<nq_face*>(m_bareFace));
  TesselateShell tessellator(shell.get(), *this);
  const bool computed = tessellator.compute();
  // The contents are copied, so a mesh that getFaceMesh handed out earlier receives the result
  // too.
  if (tessellator.getNumFaces() == 1) *getFaceMesh() = *tessellator.getMesh(0, false);
  return computed;
}

krGeom::CompactMesh* tessFaceTesselator::getFaceMesh() {
  if (!m_faceMesh) m_faceMesh = new krGeom::CompactMesh;
  return m_faceMesh.get();
}

bool tessFaceTesselator::tesselateFaceAndImprint(int face, int faceCount) {
  // The flag is set before the work, so a face counts as imprinted even if no tree could be built.
  // The driver relies on getting true just once per face to keep its count of active faces.
  if (std::exchange(m_imprinted, true)) return false;
  computeFaceTesselation(face, faceCount);
  TesselationMetrics::getInstance().start(kImprintTimer);
  computeQuadBoundaryImprint(face, faceCount);
  stopIndented(kImprintTimer);
  return true;
}

bool tessFaceTesselator::computeFaceTesselation(int, int) {
  // Whatever an earlier run left goes first, so a failure below leaves a null root and not an old
  // tree.
  freeQuadTree();
  if (!m_face || !m_face->hasSurface()) return false;
  TesselationMetrics& metrics = TesselationMetrics::getInstance();
  const krOS::AppOutputStatusTab tab(0);
  metrics.start(kSurfaceTimer);
  m_root = isAdaptive() ? buildAdaptiveTree() : buildGridTree();
  metrics.stop(kSurfaceTimer, kTimingLevel);
  metrics.start(kClassifyTimer);
  classifyQuadTree(m_face, m_root);
  metrics.stop(kClassifyTimer, kTimingLevel);
  return m_root;
}

// Many faces hold their trees at a time. So a tree grows in the shell's work area, and the face
// keeps a copy without all that only served to measure.
SurfaceQuad* tessFaceTesselator::buildAdaptiveTree() {
  SurfaceWorkArea& area = m_face->getShell().getSurfaceWorkArea();
  TesselateSurface surface(m_face->getSurface(), *this, m_face->reversesNormals());
  TessSurfaceTovra builder(surface);
  builder.provideAllocator(&area.allocator);
  if (!builder.createQuadTree(area.uKnots, area.vKnots, area.uMults, area.vMults)) return nullptr;
  // Made only now because its size comes from the finished tree. After a failure above the face
  // has no allocator, as freeQuadTree dropped the old one.
  m_allocator = std::make_unique<SurfaceQuadAllocator>(area.allocator.getNumQuads());
  return builder.getQuadTree()->copy(*m_allocator, nullptr);
}

SurfaceQuad* tessFaceTesselator::buildGridTree() {
  constexpr double kClosestLines = 5 * kSameUVTol;  // imprinting must tell them apart
  if (!sampleSurfaceFixed(m_face->getSurface(), m_face->reversesNormals(), *this, kClosestLines,
                          m_grid))
    return nullptr;
  m_allocator = std::make_unique<SurfaceQuadAllocator>(0);
  return buildGridQuadTree(m_grid, *m_allocator);
}

void tessFaceTesselator::computeQuadBoundaryImprint(int face, int faceCount) {
  PhaseTimer timer(3);
  // This also drops the lines of an earlier run. With a null root, compute then adds none.
  m_imprint.init(m_root, m_face);
  m_imprint.compute(face);
  timer.report("    Quad/Boundary imprint on face %d of %d: %s\n", face + 1, faceCount);
}

bool tessFaceTesselator::computeFaceTriangulation(int face, int faceCount,
                                                  krGeom::CompactMesh& mesh,
                                                  TessFaceToCompactMeshTriangulator& triangulator) {
  const auto warn = [=](const char* format) {
    krOS::AppOutput::getInstance().error(1, format, face + 1, faceCount);
  };
  if (!m_face || m_face->getNumBoundaries() == 0) {
    warn("Warning: CDT failed on face %d of %d due to zero boundaries\n");
    return false;
  }
  if (ShellBoundaryTesselation& outer = m_face->getBoundary(0); !outer.isValid()) {
    // A bad outer boundary that still has a polygon is worth a try, with a warning; without one
    // there is nothing to triangulate.
    if (!outer.hasPolygon()) {
      warn("Warning: CDT failed on face %d of %d due to bad outer boundary\n");
      return false;
    }
    warn("Warning: CDT on face %d of %d with a bad outer boundary\n");
  }

  // Started after the early returns, so that each start here is matched by the stop below.
  TesselationMetrics::getInstance().start(kTriangulationTimer);
  triangulator.initFace(m_face, m_root, m_imprint);
  // The triangulator is held to the chordal deviation only if the tree itself promises it.
  if (m_root && promisesDeviation(*this, *m_root)) triangulator.keepWithin(getChordalDeviation());
  const bool done = triangulator.computeCDT(mesh);
  if (!done) warn("Warning: CDT failed on face %d of %d\n");
  if (done && m_face->reversesNormals()) krGeom::meshReverseWinding(mesh, false);
  stopIndented(kTriangulationTimer);
  return done;
}

void tessFaceTesselator::freeQuadTree() {
  m_root = nullptr;
  // The imprinted lines point into the tree, so they go before the allocator that holds its quads.
  m_imprint.init(nullptr, m_face);
  m_allocator.reset();
  m_grid = {};
}

}  // namespace krTess
