/*
 * Writes meshes as OBJ text and reads them back. Writing streams the vertices and then the faces
 * through an ObjWriter, whose close() decides about success. Reading first parses the whole text
 * into the flat arrays of an ObjReader, which may be used once read() has returned no error. Until
 * then the caller's mesh is not touched, so a refused file cannot leave it half changed. The
 * listeners of the mesh hear of the new content last.
 */
#include "geometry/files/MeshObjFile.h"

#include <cfloat>

#include "geometry/files/TextFile.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/topo/MeshTwin.h"
#include "kr/unordered_map.h"

namespace krGeom {
namespace {

// Where the vertices are in the picture. Some meshes have that in their STs alone.
const MeshUV* pictureOf(const CompactMesh& mesh) {
  return mesh.getUVs() ? mesh.getUVs() : mesh.getSTs();
}

// The OBJ file is opened on construction, the material file not before writeMtlFile(). Both share
// directory and trunk: "part.obj" goes with "part.mtl".
class ObjWriter {
 public:
  explicit ObjWriter(const krOS::Filename& file)
      : m_out(file), m_mtlFile(file.dirname().getPath(), file.baseTrunk() + u".mtl") {}

  TextWriter& out() { return m_out; }
  bool isOpen() const { return m_out.isOpen(); }
  bool close() { return m_out.close(); }

  // Each list has one entry per vertex, in the same order. This is why writeTriangle() can use one
  // number for position, texture coordinates and normal.
  void writeVertices(const CompactMesh& mesh) {
    const int n = mesh.getNumVertices();
    for (int v = 0; v < n; ++v) writeFloats("v", &mesh.getVertices()[v].x, 3);
    if (const MeshNormal* normals = mesh.getNormals()) {
      for (int v = 0; v < n; ++v) writeFloats("vn", &normals[v].x, 3);
    }
    if (const MeshUV* uvs = pictureOf(mesh)) {
      for (int v = 0; v < n; ++v) writeFloats("vt", &uvs[v].u, 2);
    }
  }
  // Passes on doubles, as writeFloats() would round 3512345.678 to a multiple of 0.25.
  void writePosition(const krLinear::Point& p) {
    m_out << 'v';
    for (const double value : {p.x, p.y, p.z}) (m_out << ' ').number(value);
    m_out << '\n';
  }
  // Reads `n` floats on from the address of the first, so the fields of a vertex, normal or UV
  // must lie side by side in this order.
  void writeFloats(const char* key, const float* values, int n) {
    m_out << key;
    for (int i = 0; i < n; ++i) (m_out << ' ').number(values[i]);
    m_out << '\n';
  }
  void writeTriangle(const CompactMesh& mesh, int triangle) {
    const bool hasPicture = pictureOf(mesh);
    m_out << "f ";
    for (int i = 0; i < 3; ++i) {
      const int corner = mesh.getTriangles()[triangle][i] + 1;
      m_out << corner;
      // The slashes tell which number is which: "1/1/1" has all three, "1//1" lacks the texture
      // coordinates and "1/1" the normal.
      if (hasPicture) m_out << '/' << corner;
      if (mesh.getNormals()) m_out << (hasPicture ? "/" : "//") << corner;
      if (!hasPicture && !mesh.getNormals()) m_out << ' ';
      if (i < 2) m_out << ' ';
    }
    m_out << '\n';
  }

  void writeMtlName() { m_out << "mtllib " << m_mtlFile.basename().asMultibyte() << '\n'; }
  // Names count up in the order of the colours, just as "usemtl" counts the subsets. Both lists
  // must therefore run in the same order, with a colour for each subset.
  bool writeMtlFile(const kr::list<krUtil::Color>& colors) const {
    TextWriter out(m_mtlFile);
    int k = 0;
    for (const krUtil::Color& color : colors) {
      out << "newmtl mat" << k++ << "\nNs 100.0\nd 1.0\nillum 2\nKd";
      for (const float value : {color.red, color.green, color.blue}) (out << ' ').number(value, 6);
      out << "\nKa 1.0 1.0 1.0\nKs 1.0 1.0 1.0\nKe 0.0 0.0 0.0\n\n";
    }
    return out.close();
  }

 private:
  TextWriter m_out;
  krOS::Filename m_mtlFile;
};

// Faces keep the numbers of the file, which count from 1, until all positions are known.
template <class Position>  // of floats or doubles
class ObjReader {
 public:
  Array<Position> positions;
  Array<int> corners;  // of one face after the other
  // How many corners each face has. Together they add up to the size of `corners`, which
  // readFace() and dropBadFaces() both maintain.
  Array<int> lengths;

  explicit ObjReader(const krOS::Filename& file) : m_reader(file) {}

  krUtil::Error read() {
    if (!m_reader.isOpen()) return m_reader.error();
    const std::string& text = m_reader.text();
    // A corner takes at least a digit and a separator, so a text within this limit cannot have
    // more corners than an int can count.
    if (text.size() > INT_MAX * 2UL) return krUtil::Error(EFBIG, "The file is too large");
    if (text.find('\0') != text.npos) return krUtil::Error(EINVAL, "It is no text file");
    bool isEmpty = true, isObj = false;
    for (m_reader.skipSpace(); !m_reader.atEnd(); m_reader.skipSpace()) {
      std::string_view key;
      m_reader.readWord(key);
      // Comments do not count as content: a file with nothing else is read as an empty mesh, like
      // a file of no bytes.
      if (key[0] != '#' && key[0] != '$') {
        isEmpty = false;
        // One known keyword anywhere is enough. Unknown statements are passed over, but a text
        // made up of them alone is refused below.
        isObj |= isStatement(key);
        readStatement(key);
      }
      // Skips what the statement left unread, such as a fourth coordinate or a comment behind a
      // face.
      m_reader.readLine();
    }
    if (!isEmpty && !isObj) return krUtil::Error(EINVAL, "It is no Wavefront OBJ file");
    // Has to wait for the end of the text, since a face may stand before the positions it names.
    dropBadFaces();
    return {};
  }

  // Also true without any face, so a file of points gives a mesh with zero triangles and not one
  // of polygons.
  bool hasOnlyTriangles() const {
    return std::ranges::all_of(lengths, [](int n) { return n == 3; });
  }

 private:
  static bool isStatement(std::string_view key) {
    constexpr std::string_view kKeys[] = {"v", "vt", "vn", "vp",     "f",      "l",
                                          "p", "o",  "g",  "usemtl", "mtllib", "s"};
    return std::ranges::find(kKeys, key) != std::end(kKeys);
  }

  // Normals and texture coordinates are not kept.
  void readStatement(std::string_view key) {
    if (key == "f") return readFace();
    // A "v" with nothing behind it gets no number, so the positions after it move up by one.
    if (key != "v" || m_reader.atLineEnd()) return;
    double p[3] = {};
    for (double& coordinate : p) {
      double number = 0;
      // The first part that is no number, or is beyond the range of a float, ends the position.
      // That coordinate and those after it stay 0: "v 1 x 3" gives (1, 0, 0). The position is kept
      // all the same, so that later ones keep their numbers.
      if (!readPart([&] { return m_reader.readDouble(number); }) || std::abs(number) > FLT_MAX)
        break;
      coordinate = number;
    }
    Position position{};
    position.set(p[0], p[1], p[2]);
    positions.append(position);
  }

  // Behind a backslash a statement goes on in the next line.
  template <class Read>
  bool readPart(const Read& read) {
    // Tries again after each backslash, so several continued lines in a row work, even empty ones.
    // The rest of the line behind a backslash is dropped.
    while (!read()) {
      if (!m_reader.readChar('\\')) return false;
      m_reader.readLine();
    }
    return true;
  }

  void readFace() {
    const int first = corners.size();
    int corner;
    while (readPart([&] { return m_reader.readInt(corner); })) {
      // Negative numbers count back from the latest position so far, so they must be resolved
      // here, before more are read. With 4 positions, -1 becomes 4 and -4 becomes 1, while -5
      // becomes 0, which dropBadFaces() rejects.
      corners.append(corner < 0 ? corner + positions.size() + 1 : corner);
      for (int i = 0; i < 2 && m_reader.readChar('/'); ++i) {
        int ignored;
        // readInt() passes over blanks, as the loop above needs. Without the look at the digits,
        // "1/ 2/ 3" would lose corner 2 as a texture number of corner 1.
        if (m_reader.atDigits()) m_reader.readInt(ignored);
      }
    }
    // With fewer than three corners there is no face, and the corners already appended are taken
    // back.
    if (corners.size() - first >= 3)
      lengths.append(corners.size() - first);
    else
      corners.resize(first);
  }

  // Moves the good faces to the front within the same arrays and makes their numbers count from 0.
  // Writing never overtakes reading, as no more corners are written than were passed. With 4
  // positions, "1 2 9" goes, and "1 2 3" after it takes its place as 0 1 2.
  void dropBadFaces() {
    int numCorners = 0, numFaces = 0;
    const int* face = corners.data();
    for (const int length : lengths) {
      const bool isGood = std::all_of(face, face + length, [&](int corner) {
        return corner >= 1 && corner <= positions.size();
      });
      if (isGood) {
        for (int i = 0; i < length; ++i) corners[numCorners++] = face[i] - 1;
        lengths[numFaces++] = length;
      }
      face += length;
    }
    corners.resize(numCorners);
    lengths.resize(numFaces);
  }

  TextReader m_reader;
};

// Sets `reason` on success too, which clears an error left there by an earlier call.
bool succeeded(const krUtil::Error& error, krUtil::Error* reason) {
  if (reason) *reason = error;
  return error.num() == 0;
}

}  // namespace

bool meshWriteObj(const CompactMesh& mesh, const krOS::Filename& file) {
  if (lacksTriangles(mesh)) return false;
  ObjWriter writer(file);
  if (!writer.isOpen()) return false;
  writer.writeVertices(mesh);
  for (int t = 0; t < mesh.getNumTriangles(); ++t) writer.writeTriangle(mesh, t);
  return writer.close();
}

bool meshWriteObj(const CompactMesh& mesh, const kr::list<kr::Reference<MeshSubset>>& subsets,
                  const kr::list<krUtil::Color>& colors, const krOS::Filename& file) {
  if (lacksTriangles(mesh)) return false;
  ObjWriter writer(file);
  if (!writer.isOpen()) return false;
  writer.writeMtlName();
  writer.writeVertices(mesh);
  int k = 0;
  for (const kr::Reference<MeshSubset>& subset : subsets) {
    writer.out() << "usemtl mat" << k++ << '\n';
    for (int i = 0; i < subset->getNumTriangles(); ++i) {
      writer.writeTriangle(mesh, subset->getTriangles()[i]);
    }
  }
  const bool isWritten = writer.close();
  // The materials are written even if the OBJ file failed, as they come first in the expression.
  // Success needs both files.
  return writer.writeMtlFile(colors) && isWritten;
}

bool meshWriteObj(const TopoMesh& mesh, const krOS::Filename& file) {
  ObjWriter writer(file);
  if (!writer.isOpen()) return false;
  // The vertices are numbered from 1 in the order in which they are written, and the faces look
  // their numbers up here.
  kr::unordered_map<TopoMeshVertex, int> numbers;
  for (TopoMeshVertex v = mesh.firstVertex(); v; v = v.next()) {
    numbers.insert(v, numbers.size() + 1);
    writer.writePosition(v.point());
  }
  for (TopoMeshFace face = mesh.firstFace(); face; face = face.next()) {
    writer.out() << "f ";
    TopoMeshEdge edge = face.edge();
    // Goes round the face until it is back at the first edge, or stops where an edge has no next
    // one.
    do {
      const auto number = numbers.find(edge.firstVertex());
      if (number == numbers.end()) return false;
      writer.out() << number.value() << ' ';
      edge = edge.next();
    } while (edge && edge != face.edge());
    writer.out() << '\n';
  }
  return writer.close();
}

bool meshReadObj(CompactMesh& mesh, const krOS::Filename& file, krUtil::Error* reason) {
  ObjReader<MeshVertex> reader(file);
  if (!succeeded(reader.read(), reason)) return false;
  CompactMesh result;
  result.copyVertices(reader.positions.size(), reader.positions.data());
  if (reader.hasOnlyTriangles()) {
    result.copyTriangles(reader.lengths.size(), reader.corners.data());
  } else {
    result.resizePolyArrays(reader.corners.size(), reader.lengths.size());
    std::copy(reader.corners.begin(), reader.corners.end(), result.getPolyPoints());
    std::copy(reader.lengths.begin(), reader.lengths.end(), result.getPolyLengths());
  }
  mesh.swap(result);
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
  return true;
}

bool meshReadObj(TopoMesh& mesh, const krOS::Filename& file, krUtil::Error* reason) {
  ObjReader<krLinear::Point> reader(file);
  if (!succeeded(reader.read(), reason)) return false;
  kr::vector<TopoMeshVertex> vertices, face;
  vertices.reserve(reader.positions.size());
  // Entry i is the new vertex for position i. Corners go through this list because the mesh may
  // have had vertices before.
  for (const krLinear::Point& p : reader.positions) vertices.append(mesh.allocVertex(p));
  const int* corner = reader.corners.data();
  for (const int length : reader.lengths) {
    face.clear();
    for (int i = 0; i < length; ++i) face.append(vertices[*corner++]);
    mesh.allocFace(face);
  }
  // Pairs the edges of neighbouring faces, so all faces must be there.
  meshTwin(mesh);
  TopoMeshModification modification(&mesh, TopoMeshModification::kContentChanged);
  mesh.modified(modification);
  return true;
}

}  // namespace krGeom
