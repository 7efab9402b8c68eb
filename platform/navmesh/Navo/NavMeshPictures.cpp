/*
 * Turns the mesh into triangles for a viewer: the surface itself, or the graph of neighbouring
 * polygons as thin ribbons. Each drawing walks the polygons of all tiles in mesh coordinates, and
 * a Painter converts them to the scene's. The count of graph vertices takes the same walk. Without
 * a mesh the count is zero and a picture is begun and ended with nothing in it.
 */
#include "Navo/NavMesh.h"
#include "Navo/polygons.h"

namespace Navo {
namespace {

using krLinear::PointFlt;
using krLinear::VectorFlt;

// In metres. The raster already puts the surface a little above the floor.
constexpr VectorFlt kGraphLift(0, 0.05f, 0);
constexpr float kGraphHalfWidth = 0.02f;

// Sums offsets from corner 0, which adds none itself: (2,0), (2,2), (0,2) over 4 corners give
// (1,1).
PointFlt centreOf(const Polygon& polygon) {
  VectorFlt sum;
  for (int i = 1; i < polygon.size(); ++i) sum += polygon.corner(i) - polygon.corner(0);
  return polygon.corner(0) + sum / static_cast<float>(polygon.size());
}

// Indices run through the polygon's corners first, then its extra vertices: with 5 corners, index
// 6 is the one at vertBase + 1.
PointFlt detailVertex(const Polygon& polygon, const dtPolyDetail& detail, int i) {
  if (i < polygon.size()) return polygon.corner(i);
  return PointFlt(polygon.tile->detailVerts + 3 * (detail.vertBase + i - polygon.size()));
}

// From the beginning of a picture to its end.
class Painter {
 public:
  Painter(IVisualGeometry& picture, CoordSystem coordinates)
      : m_picture(picture), m_coordinates(coordinates) {
    m_picture.begin();
  }
  ~Painter() { m_picture.end(); }

  void triangle(const PointFlt& a, const PointFlt& b, const PointFlt& c) {
    m_picture.pushTriangle(toScene(a), toScene(b), toScene(c));
  }

  // Lies level, and both triangles are wound to face up, as the picture expects.
  void ribbon(const PointFlt& from, const PointFlt& to) {
    VectorFlt left(to.z - from.z, 0, from.x - to.x);
    left.normalize();
    left *= kGraphHalfWidth;
    triangle(from - left, to - left, to + left);
    triangle(from - left, to + left, from + left);
  }

 private:
  PointFlt toScene(const PointFlt& p) const { return m_coordinates.toScene(p); }

  IVisualGeometry& m_picture;
  const CoordSystem m_coordinates;
};

}  // namespace

int NavMesh::graphVertexCount() const {
  int count = 0;
  if (m_mesh) forEachPolygon(*m_mesh, [&](const Polygon&) { ++count; });
  return count;
}

void NavMesh::showSurface(IVisualGeometry& picture) const {
  Painter painter(picture, m_coordinates);
  if (!m_mesh) return;
  forEachPolygon(*m_mesh, [&](const Polygon& polygon) {
    // Detail meshes are stored in the order of the tile's polygons, so the polygon's index finds
    // its own.
    const dtPolyDetail& detail = polygon.tile->detailMeshes[polygon.poly - polygon.tile->polys];
    for (int i = 0; i < detail.triCount; ++i) {
      // Four bytes a triangle: three vertex indices, then edge flags.
      const unsigned char* t = polygon.tile->detailTris + 4 * (detail.triBase + i);
      painter.triangle(detailVertex(polygon, detail, t[0]), detailVertex(polygon, detail, t[1]),
                       detailVertex(polygon, detail, t[2]));
    }
  });
}

// Each polygon draws its half of every edge of the graph: up to the middle of its own side.
void NavMesh::showGraph(IVisualGeometry& picture) const {
  Painter painter(picture, m_coordinates);
  if (!m_mesh) return;
  forEachPolygon(*m_mesh, [&](const Polygon& polygon) {
    forEachNeighbour(*m_mesh, polygon, [&](const Polygon&, int edge) {
      const PointFlt a = polygon.corner(edge), b = polygon.corner(edge + 1);
      painter.ribbon(centreOf(polygon) + kGraphLift, a + (b - a) * 0.5f + kGraphLift);
    });
  });
}

}  // namespace Navo
