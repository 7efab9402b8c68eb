// No tree is needed for a click: one pass marks on which side of the rectangle each vertex lies,
// and only the few triangles whose corners have no side in common are tried. All in linear time, at
// the speed of memory.

#include "geometry/mesh/queries/ScreenPicking.h"

#include <cfloat>

#include "geometry/mesh/elements/PrimitiveIterators.h"
#include "geometry/space/RayTriangle.h"
#include "krUtil/ThreadPool.h"

namespace krGeom {
namespace {

using krLinear::Line;
using krLinear::ParamLine;
using krLinear::Point;
using krLinear::PointFlt;
using krLinear::ProjMatrix;
using krLinear::ProjMatrixFlt;
using krLinear::Vector;

void run(krUtil::ThreadedAlg& algorithm, int numItems) {
  krUtil::ThreadPool* pool =
      numItems >= 10000 ? krUtil::ThreadPool::get() : krUtil::ThreadPool::getSingleThreadedPool();
  pool->execute(algorithm);
}

struct Vertices {
  const float* xyz;
  int count, stride;

  const float* operator[](int i) const { return xyz + long(stride) * i; }
};

struct Rectangle {
  double x0, x1, y0, y1;

  Rectangle(float x0, float x1, float y0, float y1) : x0(x0), x1(x1), y0(y0), y1(y1) {}
  Rectangle(int x, int y, int r)
      : Rectangle(float(x - r), float(x + r), float(y - r), float(y + r)) {}
};

// On which sides of the rectangle each vertex lies: 1 left, 2 right, 4 below, 8 above. Vertices
// behind the eye have no place on the screen and count as if they were in the rectangle.
class MeshProjectToScreen : public krUtil::ThreadedAlg {
 public:
  MeshProjectToScreen(const Vertices& vertices, const ProjMatrix& matrix, const Rectangle& bounds)
      : m_vertices(vertices), m_matrix(matrix), m_bounds(bounds), m_codes(vertices.count) {
    run(*this, vertices.count);
  }

  bool allOutside() const { return m_common != 0; }
  unsigned char code(int vertex) const { return m_codes[vertex]; }

  void initialize(int numThreads) override { m_commons.resize(numThreads); }
  void execute(int thread, int numThreads) override {
    const int begin = getBeginIndex(thread, numThreads, m_vertices.count);
    const int end = getEndIndex(thread, numThreads, m_vertices.count);
    const double* m = m_matrix.data();
    const auto [x0, x1, y0, y1] = m_bounds;
    unsigned char common = 15;
    for (int i = begin; i < end; ++i) {
      const float* v = m_vertices[i];
      const double w = v[0] * m[3] + v[1] * m[7] + v[2] * m[11] + m[15];
      const double x = v[0] * m[0] + v[1] * m[4] + v[2] * m[8] + m[12];
      const double y = v[0] * m[1] + v[1] * m[5] + v[2] * m[9] + m[13];
      const int code = (x < x0 * w) | (x > x1 * w) << 1 | (y < y0 * w) << 2 | (y > y1 * w) << 3;
      common &= m_codes[i] = w > 0 ? code : 0;
    }
    m_commons[thread] = common;
  }
  void finalize() override {
    m_common = 15;
    for (const unsigned char common : m_commons) m_common &= common;
  }

 private:
  const Vertices& m_vertices;
  const ProjMatrix& m_matrix;
  const Rectangle m_bounds;
  Array<unsigned char> m_codes, m_commons;
  unsigned char m_common = 0;
};

// The tests know which line they belong to and give t, u and v of a hit.
class ParamLineTest {
 public:
  explicit ParamLineTest(const ParamLine& line)
      : m_from(line.origin), m_to(line.eval(1)), m_direction(line.vector) {}
  bool operator()(const float* a, const float* b, const float* c, double& t, double& u,
                  double& v) const {
    if (!checkRayTriangle(&m_from.x, &m_to.x, a, b, c)) return false;
    rayTriangleCoord(&m_from.x, &m_direction.x, a, b, c, t, u, v);
    return true;
  }

 private:
  Point m_from, m_to;
  krLinear::Normal m_direction;
};

class LineTest {
 public:
  explicit LineTest(const Line& line) : m_origin(line.origin), m_direction(line.direction) {}
  bool operator()(const float* a, const float* b, const float* c, double& t, double& u,
                  double& v) const {
    return intersectRayTriangle(&m_direction.x, &m_origin.x, a, b, c, t, u, v);
  }

 private:
  PointFlt m_origin;
  Vector m_direction;
};

struct Hit {
  double distance = DBL_MAX;
  MeshCoord coord;

  template <class Test>
  void tryTriangle(int triangle, const Vertices& vertices, const int corners[3], const Test& test) {
    double t, u, v;
    if (!test(vertices[corners[0]], vertices[corners[1]], vertices[corners[2]], t, u, v) ||
        !(t >= krLinear::epsilonTol && t < distance)) {
      return;
    }
    distance = t;
    coord.triangle = triangle;
    coord.w[0] = 1 - u - v, coord.w[1] = u, coord.w[2] = v;
  }
};

// Calls take(corners) for the cursor's next n triangles that may reach into the rectangle.
template <class Iterator, class Take>
void forEachCandidate(Iterator& it, int n, const MeshProjectToScreen& screen, Take take) {
  for (int i = 0; i < n; ++i, it.next()) {
    int corners[3];
    it.get(corners[0], corners[1], corners[2]);
    const auto [a, b, c] = corners;
    if (a != b && b != c && !(screen.code(a) & screen.code(b) & screen.code(c))) take(i, corners);
  }
}

template <class Iterator, class Test>
class MeshClickIntersect : public krUtil::ThreadedAlg {
 public:
  MeshClickIntersect(const Vertices& vertices, const Iterator& triangles,
                     const MeshProjectToScreen& screen, const Test& test)
      : m_vertices(vertices), m_triangles(triangles), m_screen(screen), m_test(test) {
    run(*this, triangles.numTri());
  }

  const Hit& getHit() const { return m_hit; }

  void initialize(int numThreads) override { m_hits.setSize(numThreads); }
  void execute(int thread, int numThreads) override {
    const int begin = getBeginIndex(thread, numThreads, m_triangles.numTri());
    const int end = getEndIndex(thread, numThreads, m_triangles.numTri());
    const auto it = m_triangles.clone();
    it->seek(begin);
    Hit hit;  // not in the array, where threads would share its cache line
    forEachCandidate(*it, end - begin, m_screen, [&](int i, const int corners[3]) {
      hit.tryTriangle(begin + i, m_vertices, corners, m_test);
    });
    m_hits[thread] = hit;
  }
  void finalize() override {
    for (const Hit& hit : m_hits) {
      if (hit.distance < m_hit.distance) m_hit = hit;
    }
  }

 private:
  const Vertices& m_vertices;
  const Iterator& m_triangles;
  const MeshProjectToScreen& m_screen;
  const Test& m_test;
  kr::vector<Hit> m_hits;
  Hit m_hit;
};

template <class Iterator, class Test>
Hit pick(const Vertices& vertices, const Iterator& triangles, const ProjMatrix& matrix,
         const Rectangle& bounds, const Test& test) {
  const MeshProjectToScreen screen(vertices, matrix, bounds);
  if (screen.allOutside()) return {};
  return MeshClickIntersect(vertices, triangles, screen, test).getHit();
}

template <class Test>
MeshCoord pick(const float* xyz, int numVertices, const int* triangles, int numTriangles,
               const ProjMatrixFlt& matrix, const Rectangle& bounds, const Test& test) {
  return pick(Vertices{xyz, numVertices, 3}, RawTriIterator(numTriangles, triangles),
              ProjMatrix(matrix), bounds, test)
      .coord;
}

template <class Test>
MeshCoord pick(const CompactMesh& mesh, const ProjMatrixFlt& matrix, const Rectangle& bounds,
               const Test& test) {
  return pick(mesh.getVerticesRaw(), mesh.getNumVertices(), mesh.getTrianglesRaw(),
              mesh.getNumTriangles(), matrix, bounds, test);
}

}  // namespace

MeshCoord meshRayIntersectScreen(const float* xyz, int numVertices, const int* triangles,
                                 int numTriangles, const ProjMatrixFlt& matrix, int x, int y, int r,
                                 const ParamLine& line) {
  return pick(xyz, numVertices, triangles, numTriangles, matrix, {x, y, r}, ParamLineTest(line));
}
MeshCoord meshRayIntersectScreen(const CompactMesh& mesh, const ProjMatrixFlt& matrix, int x, int y,
                                 int r, const ParamLine& line) {
  return pick(mesh, matrix, {x, y, r}, ParamLineTest(line));
}
MeshCoord meshRayIntersectScreen(const float* xyz, int numVertices, const int* triangles,
                                 int numTriangles, const ProjMatrixFlt& matrix, int x, int y, int r,
                                 const Line& line) {
  return pick(xyz, numVertices, triangles, numTriangles, matrix, {x, y, r}, LineTest(line));
}
MeshCoord meshRayIntersectScreen(const CompactMesh& mesh, const ProjMatrixFlt& matrix, int x, int y,
                                 int r, const Line& line) {
  return pick(mesh, matrix, {x, y, r}, LineTest(line));
}
MeshCoord meshRayIntersectScreen(const float* xyz, int numVertices, const int* triangles,
                                 int numTriangles, const ProjMatrixFlt& matrix, const Line& line) {
  return pick(xyz, numVertices, triangles, numTriangles, matrix, {0, 0, 1}, LineTest(line));
}
MeshCoord meshRayIntersectScreen(const CompactMesh& mesh, const ProjMatrixFlt& matrix,
                                 const Line& line) {
  return pick(mesh, matrix, {0, 0, 1}, LineTest(line));
}

MeshCoord meshRayIntersectScreen(const float* xyz, int numVertices, int stride,
                                 const MeshSequenceShort& strips, const ProjMatrixFlt& matrix,
                                 int x, int y, int r, const ParamLine& line, double& distance) {
  const Hit hit = pick(Vertices{xyz, numVertices, stride}, ShortTriStripIterator(strips),
                       ProjMatrix(matrix), {x, y, r}, ParamLineTest(line));
  distance = hit.distance;
  return hit.coord;
}

void meshRayIntersectScreen(const float* xyz, int numVertices, int stride,
                            const MeshSequenceShort& strips, const ProjMatrix& matrix, float x0,
                            float x1, float y0, float y1, const kr::vector<ParamLine>& lines,
                            kr::vector<double>& distances, kr::vector<MeshCoord>& coords) {
  struct Search {
    ParamLineTest test;
    int line;
    Hit hit;
  };
  kr::vector<Search> searches;
  for (int i = 0; i < lines.size(); ++i) {
    if (lines[i].vector != Vector::zero) searches.append({ParamLineTest(lines[i]), i, {}});
  }
  const Vertices vertices{xyz, numVertices, stride};
  const MeshProjectToScreen screen(vertices, matrix, {x0, x1, y0, y1});
  if (!screen.allOutside()) {
    ShortTriStripIterator it(strips);
    forEachCandidate(it, it.numTri(), screen, [&](int triangle, const int corners[3]) {
      for (Search& search : searches) {
        search.hit.tryTriangle(triangle, vertices, corners, search.test);
      }
    });
  }
  distances.clear();
  distances.setSize(lines.size(), DBL_MAX);
  coords.clear();
  coords.setSize(lines.size());
  for (const Search& search : searches) {
    distances[search.line] = search.hit.distance;
    coords[search.line] = search.hit.coord;
  }
}

}  // namespace krGeom
