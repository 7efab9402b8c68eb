/*
 * Writes meshes as plain text and reads them back, for indexed and half-edge meshes alike. Both
 * readers first run the Parser to its end, into a Content of points and corner numbers, and touch
 * the caller's mesh once that has worked. Then they fill the mesh and announce the change with
 * modified(). The writers stream through a TextWriter, whose close() tells whether all went well.
 */
#include "geometry/files/MeshTextFile.h"

#include "geometry/files/TextFile.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/topo/MeshTwin.h"
#include "kr/unordered_map.h"

namespace krGeom {
namespace {

using krLinear::Point;

struct Content {
  Array<Point> points;
  kr::vector<kr::vector<int>> polygons;
};

// Reads line by line or not, as it comes.
class Parser {
 public:
  explicit Parser(const krOS::Filename& file) : m_reader(file) {}

  // An unreadable file needs no check of its own: its text is empty, so the first count already
  // fails. Text after the last polygon is not looked at.
  bool read(Content& content) {
    int numPoints, numPolygons;
    if (!readInt(numPoints, 0, INT_MAX) || !readInt(numPolygons, 0, INT_MAX)) return false;
    for (int i = 0; i < numPoints; ++i) {  // grows as they come: the counts may be wrong
      Point p;
      if (!readDouble(p.x) || !readDouble(p.y) || !readDouble(p.z)) return false;
      content.points.append(p);
    }
    for (int i = 0; i < numPolygons; ++i) {
      int numCorners;
      if (!readInt(numCorners, 3, INT_MAX)) return false;
      kr::vector<int> polygon;
      for (int k = 0; k < numCorners; ++k) {
        int corner;
        // With no points the upper bound is -1, so any corner is refused. Later code uses these
        // numbers as indices without another check.
        if (!readInt(corner, 0, numPoints - 1)) return false;
        polygon.append(corner);
      }
      content.polygons.append(std::move(polygon));
    }
    return true;
  }

 private:
  bool readInt(int& value, int low, int high) {
    // The reader's own number functions stay on the line; this lets a number stand on a later one.
    m_reader.skipSpace();
    return m_reader.readInt(value) && value >= low && value <= high;
  }
  bool readDouble(double& value) {
    m_reader.skipSpace();
    return m_reader.readDouble(value);
  }

  TextReader m_reader;
};

// Ten digits bring a float back unchanged, while a double is rounded: 1/3 becomes 0.3333333333.
void writePoint(TextWriter& out, const Point& p) {
  out.number(p.x, 10) << ' ';
  out.number(p.y, 10) << ' ';
  out.number(p.z, 10) << '\n';
}

}  // namespace

bool meshWrite(const CompactMesh& mesh, const krOS::Filename& file) {
  if (lacksTriangles(mesh)) return false;
  TextWriter out(file);
  out << mesh.getNumVertices() << ' ' << mesh.getNumTriangles() << '\n';
  for (int v = 0; v < mesh.getNumVertices(); ++v) writePoint(out, mesh.getVertices()[v].asPoint());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = mesh.getTriangles()[t].vertices;
    out << "3 " << a << ' ' << b << ' ' << c << '\n';
  }
  return out.close();
}

bool meshWrite(TopoMesh& mesh, const krOS::Filename& file) {
  TextWriter out(file);
  out << mesh.numVertices() << ' ' << mesh.numFaces() << '\n';
  kr::unordered_map<TopoMeshVertex, int> numbers;
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    // size() is taken before the insertion, so vertices count 0, 1, 2 in the order in which their
    // points are written.
    numbers.insert(v, numbers.size());
    writePoint(out, v.point());
  }
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next()) {
    out << face.numVertices();
    TopoMeshEdge edge = face.edge();
    do out << ' ' << *numbers.getValuePtr(edge.firstVertex());
    while ((edge = edge.next()) != face.edge());
    out << '\n';
  }
  return out.close();
}

bool meshRead(CompactMesh& mesh, const krOS::Filename& file) {
  Content content;
  if (!Parser(file).read(content)) return false;
  CompactMesh result;
  result.resizeVertexArray(content.points.size());
  for (int v = 0; v < content.points.size(); ++v) result.getVertices()[v].set(&content.points[v].x);
  // Polygons are a step on the way to triangles and are dropped afterwards. A square 0 1 2 3 ends
  // as the triangles 0 1 2 and 0 2 3.
  result.getPolys() = MeshSequence(content.polygons);
  result.fullyPopulateTriangleArray();
  result.deletePolys();
  mesh.swap(result);
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
  return true;
}

bool meshRead(TopoMesh& mesh, const krOS::Filename& file) {
  Content content;
  if (!Parser(file).read(content)) return false;
  kr::vector<TopoMeshVertex> vertices;
  for (const Point& p : content.points) vertices.append(mesh.allocVertex(p));
  for (const kr::vector<int>& polygon : content.polygons) {
    kr::vector<TopoMeshVertex> corners;
    // Corner numbers count from the file's first point, not from the mesh's first vertex. Going
    // through `vertices` makes them right for a mesh that was not empty.
    for (const int corner : polygon) corners.append(vertices[corner]);
    mesh.allocFace(corners);
  }
  meshTwin(mesh);
  TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
  mesh.modified(modification);
  return true;
}

}  // namespace krGeom
