#include "geometry/mesh/editing/ReduceTolerance.h"

#include <algorithm>
#include <cmath>

#include "krLinear/operations.h"
#include "krUtil/ThreadPool.h"

namespace krGeom {

using krLinear::Point;
using krLinear::Vector;

namespace {

// Finds the triangle closest to each of some points: pairs of triangle and point.
class TriangleToVertices : public krUtil::ThreadedAlg {
 public:
  TriangleToVertices(const CompactMesh& mesh, const Octree& octree, const OctreeTris& tris,
                     const Array<Point>& points, const Array<int>& toPlace, int* pairs)
      : m_mesh(mesh),
        m_octree(octree),
        m_tris(tris),
        m_points(points),
        m_toPlace(toPlace),
        m_pairs(pairs) {}

  double getLargestDistance() const {
    return m_largest.size() ? *std::max_element(m_largest.begin(), m_largest.end()) : 0;
  }

  void initialize(int numThreads) override { m_largest.resize(numThreads); }
  void execute(int thread, int numThreads) override {
    MeshClosestPoint closest(m_mesh, m_octree, m_tris);
    const int begin = getBeginIndex(thread, numThreads, m_toPlace.size());
    const int end = getEndIndex(thread, numThreads, m_toPlace.size());
    double largest = 0;
    for (int i = begin; i < end; ++i) {
      if ((i - begin) % 1000 == 0) {
        if (cancelled(thread)) break;
        updateProgress(thread, double(i - begin) / (end - begin));
      }
      MeshCoord coord;
      const double distance = closest.compute(m_points[m_toPlace[i]], &coord);
      m_pairs[2L * i] = coord.triangle;
      m_pairs[2L * i + 1] = m_toPlace[i];
      if (coord.triangle >= 0) largest = std::max(largest, distance);
    }
    m_largest[thread] = largest;
  }

 private:
  const CompactMesh& m_mesh;
  const Octree& m_octree;
  const OctreeTris& m_tris;
  const Array<Point>& m_points;
  const Array<int>& m_toPlace;
  int* m_pairs;
  Array<double> m_largest;
};

}  // namespace

ReduceTolerance::ReduceTolerance(const CompactMesh& mesh, SimpleMeshCache& cache, double tolerance,
                                 const Array<Point>& removed)
    : m_mesh(mesh),
      m_cache(cache),
      m_tolerance(tolerance),
      m_hasPicture(mesh.getUVs() || mesh.getSTs()),
      m_removed(removed),
      m_old(mesh.getNumVertices(), mesh.getVertices(), nullptr, nullptr, nullptr) {
  m_old.copyTriangles(mesh.getNumTriangles(), mesh.getTriangles());
}

// Expects the number of candidates to go on falling as from the first iteration to the second,
// until a hundredth is left.
void ReduceTolerance::beginIteration(int numCandidates, krUtil::Progress& progress) {
  const int iteration = m_iteration++;
  if (iteration == 1) {
    const double decay = std::log(double(numCandidates) / m_numCandidates);
    const double estimate = decay < 0 ? std::ceil(std::log(0.01) / decay) : 1;
    m_expectedIterations = int(std::clamp(estimate, 1.0, 1000.0));
  }
  double share = 0.1;
  if (iteration > 0) {
    share = iteration == 1 || iteration < m_expectedIterations ? 0.9 / m_expectedIterations
                                                               : m_usedShare / 2;
  }
  progress.subPhase(share, m_progress);
  m_usedShare += share;
  m_numCandidates = numCandidates;
}

void ReduceTolerance::endIteration() {
  m_progress.set(1);
  krString::CString caption;
  caption.format("Reducing (%d verts)", m_mesh.getNumVertices());
  m_progress.setCaption(caption.asChar());
}

bool ReduceTolerance::isNear(const Point& p, const Point& a, const Point& b, const Point& c) const {
  MeshCoordBase coord;
  return coord.project(a, b, c, p) &&
         distance2(coord.evaluate(a, b, c), p) <= m_tolerance * m_tolerance;
}

// Whether the filled star passes near a point; with a texel, near enough where it shows that.
bool ReduceTolerance::isNear(const Point& p, const ReduceStar& star, const Texel* texel) const {
  for (TopoMeshFace face = star.filling().firstFace(); face; face = face.next()) {
    const TopoMeshEdge e = face.edge();
    const Point a = e.firstVertex().point(), b = e.secondVertex().point();
    const Point c = e.prev().firstVertex().point();
    MeshCoordBase coord;
    if (coord.project(a, b, c, p) &&
        distance2(coord.evaluate(a, b, c), p) <= m_tolerance * m_tolerance &&
        (!texel || shows(*texel, star, face, coord))) {
      return true;
    }
  }
  return false;
}

ReduceTolerance::Texel ReduceTolerance::texelAt(int vertex) const {
  const MeshUV *uvs = m_mesh.getUVs(), *sts = m_mesh.getSTs();
  Texel texel{};
  if (uvs) texel[0] = uvs[vertex].u, texel[1] = uvs[vertex].v;
  if (sts) texel[2] = sts[vertex].u, texel[3] = sts[vertex].v;
  return texel;
}

ReduceTolerance::Texels ReduceTolerance::texelsOf(const ReduceStar& star) const {
  const int vertex = star.vertexOn(false), beyond = star.vertexOn(true);
  return {texelAt(vertex), texelAt(beyond < 0 ? vertex : beyond)};
}

// Whether a place of a face shows the texel or lies so near to one that does that the picture
// hardly slides. Each coordinate counts for itself, by the way over which it changes as much.
bool ReduceTolerance::shows(const Texel& texel, const ReduceStar& star, TopoMeshFace face,
                            const MeshCoordBase& place) const {
  constexpr double kMostSlide = 3;     // tolerances
  constexpr double kInvisible = 1e-4;  // half a pixel of a picture with 4096
  const MeshTriangle corners = star.verticesOf(face);
  const Texel a = texelAt(corners[0]), b = texelAt(corners[1]), c = texelAt(corners[2]);
  for (int i = 0; i < 4; ++i) {
    const double shown = place.w[0] * a[i] + place.w[1] * b[i] + place.w[2] * c[i];
    const double difference = std::abs(texel[i] - shown);
    if (difference <= kInvisible) continue;
    const Vector u = face.edge().vector(), v = -face.edge().prev().vector(), n = cross(u, v);
    const Vector steepness = cross(v, n) * (b[i] - a[i]) + cross(n, u) * (c[i] - a[i]);
    if (difference * n.length2() > kMostSlide * m_tolerance * steepness.length()) return false;
  }
  return true;
}

bool ReduceTolerance::accept(const ReduceStar& star) {
  if (!keepsPlaces(star) || (!star.isSmooth() && !keepsOpenings(star)) || !keepsAttached(star)) {
    return false;
  }
  if (m_hasPicture) m_texels.append(texelsOf(star));
  return true;
}

// Whether the filled star passes near its vertex and near the places halfway to the neighbours.
// Without these, coarse surfaces move farther there than at their vertices, and narrow bridges
// between openings go.
bool ReduceTolerance::keepsPlaces(const ReduceStar& star) const {
  const auto at = [&](int vertex) { return m_mesh.getVertices()[vertex].asPoint(); };
  const Point place = at(star.vertex());
  if (!m_hasPicture && !isNear(place, star)) return false;
  if (m_hasPicture) {
    for (const Texel& texel : texelsOf(star)) {
      if (!isNear(place, star, &texel)) return false;
    }
  }
  return std::all_of(star.corners().begin() + 1, star.corners().end(),
                     [&](int neighbour) { return isNear(combine(place, at(neighbour)), star); });
}

bool ReduceTolerance::keepsAttached(const ReduceStar& star) const {
  if (m_attached.size() == 0) return true;
  const auto isStillNear = [&](int removed) {
    const Point& p = m_removed[removed];
    if (!m_hasPicture) return isNear(p, star);
    const auto& [texel, beyond] = m_texels[removed];
    return isNear(p, star, &texel) || (beyond != texel && isNear(p, star, &beyond));
  };
  return std::ranges::all_of(star.triangles(), [&](int t) {
    const int* attached = m_attached.getSet(t);
    return std::all_of(attached, attached + m_attached.getSetSize(t), isStillNear);
  });
}

// In a thin plate, both sides and the rim of an opening lie within the tolerance of one plane. So
// there a vertex could move across the opening and cover it. That makes the surface larger, which
// thinning out a flat place doesn't: only then it is looked at whether the new triangles lie where
// the surface was.
bool ReduceTolerance::keepsOpenings(const ReduceStar& star) {
  double grown = 0;
  for (TopoMeshFace face = star.filling().firstFace(); face; face = face.next()) {
    grown += cross(face.edge().vector(), face.edge().next().vector()).length();
  }
  if (grown <= star.area() * (1 + 1e-6)) return true;
  for (const TopoMeshEdge e : star.newEdges()) {
    if (!isCovered(e.firstVertex().point(), e.secondVertex().point())) return false;
  }
  for (TopoMeshFace face = star.filling().firstFace(); face; face = face.next()) {
    const Point middle = face.centroid();
    for (const TopoMeshEdge e : {face.edge(), face.edge().next(), face.edge().prev()}) {
      if (!isCovered(e.firstVertex().point(), middle)) return false;
    }
  }
  return true;
}

// Whether a line lies within the tolerance of the old surface. What is near a triangle at both ends
// is near it all along; else both halves are looked at.
bool ReduceTolerance::isCovered(const Point& a, const Point& b) {
  if (distance2(a, b) < 0.01 * m_tolerance * m_tolerance) return true;
  if (!m_closestOld) {
    m_closestOld.emplace(m_old, *m_cache.getOctree(m_old, 0), *m_cache.getOctreeTris(m_old));
  }
  const Point middle = combine(a, b);
  MeshCoord foot;
  if (m_closestOld->compute(middle, &foot) > m_tolerance) return false;
  const auto& corners = m_old.getTriangles()[foot.triangle].vertices;
  const auto isNearFoot = [&](const Point& end) {
    const auto at = [&](int i) { return m_old.getVertices()[corners[i]].asPoint(); };
    return isNear(end, at(0), at(1), at(2));
  };
  return (isNearFoot(a) || isCovered(a, middle)) && (isNearFoot(b) || isCovered(middle, b));
}

void ReduceTolerance::beforeChange() {
  if (m_attached.size()) m_oldTriangles.assign(m_mesh.getTriangles(), m_mesh.getNumTriangles());
}

int ReduceTolerance::findTriangle(const MeshAdjTris& adjacency, const MeshTriangle& corners) const {
  for (int i = 0; i < adjacency.numTris(corners[0]); ++i) {
    const int t = adjacency.triIndices(corners[0])[i];
    if (std::equal(corners.vertices, corners.vertices + 3, m_mesh.getTriangles()[t].vertices))
      return t;
  }
  return -1;
}

void ReduceTolerance::afterChange(const Remap& vertexMap) {
  Array<int> pairs;
  BitVector isPlaced(m_removed.size());
  const kr::Reference<MeshAdjTris> adjacency = m_cache.getAdjTris(m_mesh);
  for (int t = 0; t < m_oldTriangles.size(); ++t) {
    if (m_attached.getSetSize(t) == 0) continue;
    MeshTriangle corners;
    for (int i = 0; i < 3; ++i) corners[i] = vertexMap(m_oldTriangles[t][i]);
    if (std::find(corners.vertices, corners.vertices + 3, -1) != corners.vertices + 3) continue;
    const int now = findTriangle(*adjacency, corners);
    for (int k = 0; now >= 0 && k < m_attached.getSetSize(t); ++k) {
      const int place = m_attached.getSet(t)[k];
      pairs.append(now);
      pairs.append(place);
      isPlaced.setBit(place);
    }
  }

  Array<int> toPlace;
  for (int i = 0; i < m_removed.size(); ++i) {
    if (!isPlaced.isBitSet(i)) toPlace.append(i);
  }
  const int numKept = pairs.size();
  pairs.resize(numKept + 2 * toPlace.size());
  const kr::Reference<Octree> octree = m_cache.getOctree(m_mesh, 64);
  TriangleToVertices placing(m_mesh, *octree, *m_cache.getOctreeTris(m_mesh), m_removed, toPlace,
                             pairs.data() + numKept);
  placing.setProgress(&m_progress);
  krUtil::ThreadPool::get()->execute(placing);
  m_deviation = std::max(m_deviation, placing.getLargestDistance());
  if (m_progress.cancelled()) return;
  m_attached.assignFromPairs(m_mesh.getNumTriangles(), pairs.size() / 2, pairs.data());
  m_oldTriangles.clear();
}

}  // namespace krGeom
