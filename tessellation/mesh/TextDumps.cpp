/*
 * Writes curves, faces and meshes as nested text blocks, to an open file or to a path. The public
 * functions gather the data and hand it to a Dump, which applies the matrix, if there is one, and
 * prints a block for each list of curves or faces. Braces are often opened in one method and
 * closed in another, so a change to one must be matched in its partner.
 */
#include "tessellation/mesh/TextDumps.h"

#include "krString/CString.h"
#include "tessellation/mesh/RegionExport.h"

namespace krTess {
namespace {

using krLinear::AffineMatrix;
using Vertices = kr::vector<SurfaceVertex>;
using Kind = SurfaceStripInfo::Kind;

constexpr float kWhiskerLength = 0.1f;  // of the lines that show normals

// Borrows the file and the matrix, which must outlive it. Without a file it prints nothing;
// without a matrix, points and normals go out as they are.
class Dump {
 public:
  explicit Dump(std::FILE* file, const AffineMatrix* matrix = nullptr)
      : m_file(file), m_matrix(matrix) {
    bool invertible;
    if (matrix) m_normalMatrix = matrix->normalMatrix(invertible);
  }

  void curves(const CurveData& data) const {
    begin("curve");
    for (const CurveLineStrip* line : data) lineStrip(*line);
    print("}\n");
  }

  template <class Face>
  void faces(const kr::vector<const Face*>& list) const {
    // One face is a surface without a number; otherwise the faces carry their index in the list. A
    // null entry is skipped but keeps its index: in {a, null, b}, b is face 2.
    const bool single = list.size() == 1;
    begin(single ? "surface" : "shell");
    for (int i = 0; i < list.size(); ++i)
      if (list[i]) face(*list[i], single ? -1 : i);
    print("}\n");
  }

  // Unlike `faces`, it closes all three levels with the same indent.
  void meshTriangles(const Vertices& vertices, bool withNormals) const {
    begin("surface");
    print("  srf_triangles {\n");
    vertexLines(vertices, withNormals);
    print("  }\n  }\n  }\n");
  }

 private:
  template <class... Arguments>
  void print(const char* format, const Arguments&... arguments) const {
    if (!m_file) return;
    krString::CString text;
    text.format(format, arguments...);
    std::fputs(text.asChar(), m_file);
  }

  // Opens a brace that the caller has to close.
  void begin(const char* type) const { print("tesselation {\n  type { \"%s\" }\n", type); }

  krLinear::Point placed(const krLinear::Point& p) const { return m_matrix ? p * *m_matrix : p; }
  krLinear::Vector turned(krLinear::Vector normal) const {
    if (!m_matrix) return normal;
    // Normals turn by a matrix of their own, which may change their length, so they are brought
    // back to unit length.
    normal = normal * m_normalMatrix;
    normal.normalize();
    return normal;
  }

  void lineStrip(const CurveLineStrip& line) const {
    print("  crv_line_strip {\n    size { %d }\n    vertices {\n", line.size());
    for (const CurveVertex& vertex : line) {
      const krLinear::Point p = placed(vertex.point);
      print("      %f %f %f %f\n", p.x, p.y, p.z, vertex.parameter);
    }
    print("    }\n  }\n");
  }

  void vertexLines(const Vertices& vertices, bool withNormals) const {
    // Leaves the vertices block open for the caller to close along with its own. The (u, v) values
    // are written even without normals.
    print("   normals { %d }\n    size { %d }\n    vertices {\n", int(withNormals),
          vertices.size());
    for (const SurfaceVertex& vertex : vertices) {
      const krLinear::Point p = placed(vertex.point);
      const krLinear::Vector n = turned(vertex.normal);
      print("      %f %f %f", p.x, p.y, p.z);
      if (withNormals) print(" %f %f %f", n.x, n.y, n.z);
      print(" %f %f\n", vertex.uv.x, vertex.uv.y);
    }
  }

  void primitive(Kind kind, const Vertices& vertices, int faceNumber) const {
    // Indexed by kind, so the names must keep the order of the Kind values.
    constexpr const char* kNames[] = {"srf_triangles", "srf_tri_strip", "srf_tri_fan",
                                      "srf_quad_strip"};
    print("  %s {\n", kNames[kind]);
    if (faceNumber >= 0) print("    face_num { %d }\n", faceNumber);
    vertexLines(vertices, kind != Kind::kQuadStrip);
    print("    }\n  }\n");
  }

  void face(const FaceData& data, int number) const {
    Vertices corners;
    for (const SurfaceTriangle& triangle : data.triangles)
      for (const SurfaceVertex& vertex : triangle.vertices) corners.append(vertex);
    // All single triangles share one primitive, three vertices each; without this test a face of
    // strips alone would get an empty one.
    if (!corners.isEmpty()) primitive(Kind::kTriangle, corners, number);
    for (const Vertices* strip : data.triStrips) primitive(Kind::kTriStrip, *strip, number);
    for (const Vertices* fan : data.triFans) primitive(Kind::kTriFan, *fan, number);
    for (const Vertices* strip : data.quadStrips) primitive(Kind::kQuadStrip, *strip, number);
  }

  void face(const CompactFaceData& data, int number) const {
    const auto append = [&](int first, int count, Vertices& vertices) {
      for (int i = 0; i < count; ++i) data.get(first + i, *vertices.appendAndReturnPtr());
    };
    Vertices corners;
    for (const SurfaceStripInfo& info : data.infos) {
      // A triangle takes three vertices whatever numVertices says. Triangles are gathered over all
      // infos and written last, while strips and fans are written as they come.
      if (info.kind == Kind::kTriangle) {
        append(info.firstVertex, 3, corners);
      } else {
        Vertices vertices;
        append(info.firstVertex, info.numVertices, vertices);
        primitive(info.kind, vertices, number);
      }
    }
    if (!corners.isEmpty()) primitive(Kind::kTriangle, corners, number);
  }

  std::FILE* m_file;
  const AffineMatrix* m_matrix;
  AffineMatrix m_normalMatrix;
};

// Gives each vertex an open line of two points. The mesh must have normals; each is brought to
// unit length in a copy, so the mesh stays as it is.
CurveData normalWhiskers(const krGeom::CompactMesh& mesh) {
  CurveData whiskers;
  for (int i = 0; i < mesh.getNumVertices(); ++i) {
    const krLinear::PointFlt foot = mesh.getVertices()[i];
    krLinear::VectorFlt normal = mesh.getNormals()[i];
    normal.normalize();
    pointsToData(kr::vector<krLinear::Point>{foot, foot + normal * kWhiskerLength}, whiskers);
  }
  return whiskers;
}

}  // namespace

void write_kanvas_tt_curve_tess(std::FILE* file, const CurveData& data) { Dump(file).curves(data); }

void write_kanvas_tt_curve_tess(std::FILE* file, const CurveData& data, const AffineMatrix& matrix,
                                bool isIdentity) {
  // With isIdentity set, the matrix is ignored without a look at its values.
  Dump(file, isIdentity ? nullptr : &matrix).curves(data);
}

void write_kanvas_tt_curve_tess(const krOS::Filename& path, const CurveData& data) {
  writeDumpFile(path, [&](std::FILE* file) { Dump(file).curves(data); });
}

void write_kanvas_tt_face_tess(std::FILE* file, const kr::vector<const FaceData*>& faces) {
  Dump(file).faces(faces);
}

void write_kanvas_tt_face_tess(std::FILE* file, const FaceData* face) {
  // The type is spelled out because it cannot be deduced from a braced list. A null face gives a
  // surface block with nothing in it.
  Dump(file).faces<FaceData>({face});
}

void write_kanvas_tt_face_tess(const krOS::Filename& path,
                               const kr::vector<const FaceData*>& faces) {
  writeDumpFile(path, [&](std::FILE* file) { Dump(file).faces(faces); });
}

void write_kanvas_tt_face_tess(const krOS::Filename& path, const FaceData* face) {
  writeDumpFile(path, [&](std::FILE* file) { write_kanvas_tt_face_tess(file, face); });
}

void write_kanvas_tt_face_tess(std::FILE* file, const kr::vector<const CompactFaceData*>& faces,
                               const AffineMatrix& matrix, bool isIdentity) {
  Dump(file, isIdentity ? nullptr : &matrix).faces(faces);
}

void write_kanvas_tt_face_tess(std::FILE* file, const kr::vector<const CompactFaceData*>& faces) {
  Dump(file).faces(faces);
}

void write_kanvas_tt_face_tess(const krOS::Filename& path,
                               const kr::vector<const CompactFaceData*>& faces) {
  writeDumpFile(path, [&](std::FILE* file) { Dump(file).faces(faces); });
}

void write_kanvas_tt_compact_mesh(const krOS::Filename& path, const krGeom::CompactMesh& mesh) {
  // A mesh with vertices but no normals or no (u, v) values writes no file.
  if (mesh.getNumVertices() > 0 && (!mesh.getNormals() || !mesh.getUVs())) return;
  Vertices inSpace, inPlane;
  // Shared vertices are repeated for each corner: two triangles over four vertices give six
  // entries in both lists.
  for (int corner = 0; corner < 3 * mesh.getNumTriangles(); ++corner) {
    const int i = mesh.getTrianglesRaw()[corner];
    const auto [u, v] = mesh.getUVs()[i];
    inSpace.append({mesh.getVertices()[i], mesh.getNormals()[i], {u, v}});
    inPlane.append({{u, v, 0}, {0, 0, 0}, {0, 0}});
  }
  writeDumpFile(path, [&](std::FILE* file) {
    // The file gets three blocks: the mesh in space, its normals as short lines, and the mesh laid
    // out in the (u, v) plane.
    const Dump dump(file);
    dump.meshTriangles(inSpace, true);
    dump.curves(normalWhiskers(mesh));
    dump.meshTriangles(inPlane, false);
  });
}

void write_kanvas_tt_cdt_boundaries(const krOS::Filename& path,
                                    const kr::vector<krLinear::Point2>& points,
                                    const kr::vector<int>& indices,
                                    const kr::vector<int>& loopSizes) {
  writeDumpFile(path, [&](std::FILE* file) {
    // Runs on through all the loops: sizes 4 and 3 take the indices at 0 to 3, then at 4 to 6, so
    // the sizes must not add up to more than there are indices. Each loop becomes a block of its
    // own, whose last point is not joined to its first.
    int next = 0;
    for (const int size : loopSizes) {
      kr::vector<krLinear::Point2> loop;
      while (loop.size() < size) loop.append(points[indices[next++]]);
      CurveData data;
      pointsToData(loop, data);
      Dump(file).curves(data);
    }
  });
}

}  // namespace krTess
