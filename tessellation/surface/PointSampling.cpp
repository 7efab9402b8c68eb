/*
 * Fills the vertices of a target mesh with points and, on request, normals taken from a trimmed
 * face, a surface or another mesh. Faces and surfaces share PointWriter, which reads the
 * parameters from a channel of the target and evaluates the surface at each of them. For a mesh,
 * the triangles are sorted by their area in (u, v) and handed to a scan converter, which calls
 * GridFiller back for the grid vertices it meets. There the first triangle to reach a vertex keeps
 * it, so the sorting decides which one wins.
 */
#include "tessellation/surface/PointSampling.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "geometry/plane/MeshScanConverter.h"
#include "nq/Ring.h"
#include "nq/nq_topo.h"
#include "tessellation/EvalContext.h"
#include "tessellation/plane/Predicates.h"
#include "tessellation/surface/SurfaceSample.h"

namespace krTess {

using krGeom::BitVector;
using krGeom::CompactMesh;
using krGeom::PointMesh;
using krLinear::Point2;

namespace {

// Writes surface points to the vertices of a point set.
class PointWriter {
 public:
  // Prepares the target even if the channel is absent: the normals are allocated and the mask is
  // replaced by one of the target's size, whatever it held before.
  PointWriter(const krNQ::nqCompactSurface& surface, PointMesh& target,
              const krString::CString& uvChannel, bool normals, bool flipNormals, BitVector* mask)
      : m_surface(surface),
        m_context(borrowContext(surface)),
        m_target(target),
        m_normals(normals),
        m_flipNormals(flipNormals) {
    if (normals) target.allocNormalArray();
    if (mask) *mask = BitVector(target.getNumVertices());
    if (const auto* channel = target.getAttributes(uvChannel)) m_uvs = channel->asMeshUV();
  }

  // Without the channel the size is 0, which keeps the callers' loops from reading through the
  // null m_uvs.
  int size() const { return m_uvs ? m_target.getNumVertices() : 0; }
  Point2 uv(int i) const { return {m_uvs[i].u, m_uvs[i].v}; }

  void evaluate(int i) {
    // One sample serves all vertices, so its parameters are replaced before each evaluation.
    m_sample.uv = uv(i);
    m_sample.set(m_surface, m_context.get(), m_flipNormals, false, false);
    write(i, m_sample.point, m_sample.normal);
  }
  void write(int i, const krLinear::Point& point, const krLinear::Vector& normal) {
    m_target.getVertices()[i].set(&point.x);
    if (m_normals) m_target.getNormals()[i].set(&normal.x);
  }

 private:
  // The surface and the target are held by reference and have to outlive the writer.
  const krNQ::nqCompactSurface& m_surface;
  const SurfaceContext m_context;
  PointMesh& m_target;
  const bool m_normals, m_flipNormals;
  const krGeom::MeshUV* m_uvs = nullptr;
  SurfaceSample m_sample;
};

bool isOnTrimmedFace(const nq_face* face, const Point2& uv) {
  int status;
  // A face with a predecessor is tested alone, even if its ring has more faces.
  if (face->prev) return nq_q_f_uv_act(face, &uv.x, &status) > 0;
  // The head of an open chain stands for all its faces, which are pieces of one surface.
  for (const nq_face* piece : nqi::Ring(face))
    if (nq_q_f_uv_act(piece, &uv.x, &status) > 0) return true;
  return false;
}

// A triangle of the source, with its uvs mapped into the unit square.
struct Candidate {
  krGeom::MeshVertex corners[3];
  double area;
  int triangle;
};

// The areas are compared in the unit square, the space in which the grid is laid, not in space.
std::vector<Candidate> largestFirst(const CompactMesh& source) {
  const krLinear::Range2d range = source.getUVRange();
  std::vector<Candidate> candidates;
  for (int t = 0; t < source.getNumTriangles(); ++t) {
    Candidate candidate{{}, 0, t};
    Point2 mapped[3];
    for (int k = 0; k < 3; ++k) {
      const krGeom::MeshUV uv = source.getUVs()[source.getTriangles()[t][k]];
      // With u from 0 to 8, a corner at u = 6 lands at 0.75.
      mapped[k] = {(uv.u - range.min.x) / range.size().x, (uv.v - range.min.y) / range.size().y};
      candidate.corners[k].set(mapped[k].x, mapped[k].y, 1.0);
    }
    // Without the sign, triangles that run clockwise in (u, v) count like the others.
    candidate.area = std::abs(area2d(mapped[0], mapped[1], mapped[2]));
    // Drops slivers. If all uvs share one u or v, the mapping gives 0 / 0, and an area that is not
    // a number fails this comparison too.
    if (2 * candidate.area > krLinear::epsilonTolFlt) candidates.push_back(candidate);
  }
  // Stable, so that triangles of equal area keep the source's order and the same one wins each
  // time.
  std::ranges::stable_sort(candidates, std::greater(), &Candidate::area);
  return candidates;
}

// Fills the grid vertices that the scan converter reports for one triangle.
struct GridFiller {
  const CompactMesh& source;
  krGeom::GridMesh& grid;
  bool normals;
  double normalSign;
  BitVector covered;
  // The callback only learns the place and the weights, so sampleMesh sets this before each scan.
  int triangle = 0;

  template <class Record>
  krLinear::Vector interpolate(const Record* records, double w1, double w2) const {
    const auto at = [&](int corner) {
      const Record& r = records[source.getTriangles()[triangle][corner]];
      return krLinear::Vector(r.x, r.y, r.z);
    };
    // The weights add up to 1: with w1 = 0.25 and w2 = 0.5, corner 0 gets the remaining 0.25.
    return at(0) * (1 - w1 - w2) + at(1) * w1 + at(2) * w2;
  }

  void fill(int x, int y, double w1, double w2) {
    const int i = grid.getWidth() * y + x;
    // An earlier triangle, which is at least as large, has filled this vertex already.
    if (covered.isBitSet(i)) return;
    covered.setBit(i);
    const krLinear::Vector point = interpolate(source.getVertices(), w1, w2);
    grid.getVertices()[i].set(&point.x);
    if (!normals) return;
    const krLinear::Vector normal = interpolate(source.getNormals(), w1, w2) * normalSign;
    grid.getNormals()[i].set(&normal.x);
  }
};

}  // namespace

int sampleFace(const nq_face* face, PointMesh& target, const krString::CString& uvChannel,
               bool normals, bool flipNormals, BitVector* mask) {
  if (!face || !face->srf) return 0;
  const krNQ::nqCompactSurface surface(face->srf);
  PointWriter writer(surface, target, uvChannel, normals, flipNormals, mask);
  int count = 0;
  for (int i = 0; i < writer.size(); ++i) {
    // Without a mask the trimming is not looked at, and every vertex is evaluated and counted.
    if (mask && !isOnTrimmedFace(face, writer.uv(i))) {
      writer.write(i, {0, 0, 0}, {0, 0, -1});
      continue;
    }
    writer.evaluate(i);
    if (mask) mask->setBit(i);
    ++count;
  }
  return count;
}

void sampleSurface(const krNQ::nqCompactSurface& surface, PointMesh& target,
                   const krString::CString& uvChannel, bool normals, bool flipNormals,
                   BitVector* mask) {
  const krLinear::Range2d domain = domainOf(surface);
  PointWriter writer(surface, target, uvChannel, normals, flipNormals, mask);
  for (int i = 0; i < writer.size(); ++i) {
    // The domain only decides the bit; the vertex is evaluated either way.
    if (mask && domain.contains(writer.uv(i))) mask->setBit(i);
    writer.evaluate(i);
  }
}

void sampleSurface(const nq_surface* surface, PointMesh& target, const krString::CString& uvChannel,
                   bool normals, bool flipNormals, BitVector* mask) {
  if (surface)
    sampleSurface(krNQ::nqCompactSurface(surface), target, uvChannel, normals, flipNormals, mask);
}

int sampleMesh(const CompactMesh* source, krGeom::GridMesh& grid, const krString::CString&,
               bool normals, bool flipNormals, BitVector* mask) {
  if (!source || !source->getUVs()) return 0;
  if (normals) grid.allocNormalArray();
  // The flag is off where the source has no normals, as interpolate would otherwise read through a
  // null pointer.
  GridFiller filler{*source, grid, normals && source->getNormals(), flipNormals ? -1.0 : 1.0,
                    BitVector(grid.getNumVertices())};
  // The half moves the vertices to the centres of their cells: in a grid 4 wide, x = 1 lies at 1.5
  // / 4 = 0.375 of the range.
  krGeom::MeshScanConverter scanner(grid.getWidth(), grid.getHeight(), 0.5f);
  scanner.setPointSampleCB([](void* user, int x, int y, float w1,
                              float w2) { static_cast<GridFiller*>(user)->fill(x, y, w1, w2); },
                           &filler);
  for (const Candidate& candidate : largestFirst(*source)) {
    filler.triangle = candidate.triangle;
    scanner.scanTriangle(candidate.corners[0], candidate.corners[1], candidate.corners[2]);
  }
  // Counted before the swap, which gives the bits away to the caller's mask.
  const int count = filler.covered.numSet();
  if (mask) mask->swap(filler.covered);
  return count;
}

}  // namespace krTess
