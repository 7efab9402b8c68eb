/*
 * Reads binary and text STL files into meshes and writes the text form. openBinary() decides by
 * the size of the file which reader is used, and its -1 sends the file to the text reader, which
 * opens it anew. Both readers give every corner a vertex of its own at first and leave it to
 * meshCompact() to join those at the same place. They fill a separate mesh, which replaces the
 * caller's after success, so they may stop halfway through.
 */
#include "geometry/files/MeshStlFile.h"

#include <algorithm>
#include <bit>
#include <cerrno>
#include <cstring>

#include "geometry/files/TextFile.h"
#include "geometry/mesh/elements/MeshTriangles.h"
#include "geometry/mesh/repair/MeshCompact.h"
#include "krOS/StopWatch.h"
#include "krUtil/Progress.h"

namespace krGeom {
namespace {

static_assert(std::endian::native == std::endian::little);  // as the files

// The header is a text of 80 bytes and a count of 4. A facet has 12 bytes for the normal, 36 for
// three corners and 2 more.
constexpr int kHeader = 84, kFacet = 50, kNormal = 12;  // bytes

krUtil::Error broken(const char* what) { return krUtil::Error(EINVAL, what); }

// Opens the file and returns how many triangles it has, -1 if it is no binary one: their number
// follows a text of 80 bytes.
std::int64_t openBinary(krOS::File& file) {
  krOS::FileStatus status;
  char header[kHeader];
  std::size_t got = 0;
  if (file.query(status).num() != 0 || !status.isFile()) return -1;
  if (file.open(krOS::File::kRead).num() != 0) return -1;
  // On success the file stays open just behind the header, where readFacets() goes on.
  if (file.read(header, kHeader, &got).num() != 0 || got < std::size_t(kHeader)) return -1;
  std::uint32_t count;
  std::memcpy(&count, header + kHeader - sizeof count, sizeof count);
  const std::int64_t numTriangles = count;
  // The size decides and not the first word, as the text in a binary header may begin with "solid"
  // too. Two triangles need 84 + 2 * 50 = 184 bytes, no more and no less. The sum is done in 64
  // bits, since large counts would wrap around in 32.
  return kHeader + numTriangles * kFacet == status.getSize() ? numTriangles : -1;
}

// Each triangle with corners of its own.
krUtil::Error readFacets(krOS::File& file, int numTriangles, CompactMesh& mesh) {
  // The product is an int, so callers must ask for few triangles at a time. A full part of
  // readBinary() takes 26,214,400 bytes.
  std::string data(numTriangles * kFacet, 0);
  std::size_t got = 0;
  const krUtil::Error error = file.read(data.data(), data.size(), &got);
  if (error.num() != 0) return error;
  if (got < data.size()) return broken("Its end is missing");
  mesh.resizeVertexArray(3 * numTriangles);
  mesh.resizeTriangleArray(numTriangles);
  for (int t = 0; t < numTriangles; ++t) {
    // Copies three corners at once, which needs vertices of exactly three floats without gaps.
    // Those of triangle 1 start at byte 50 + 12 = 62.
    std::memcpy(static_cast<void*>(mesh.getVertices() + 3 * t), &data[t * kFacet + kNormal],
                3 * sizeof(MeshVertex));
    mesh.getTriangles()[t] = {{3 * t, 3 * t + 1, 3 * t + 2}};
  }
  return {};
}

// Corners are joined part by part, so that they never all take memory at once, and then those of
// different parts.
krUtil::Error readBinary(krOS::File& file, std::int64_t numTriangles, CompactMesh& mesh) {
  constexpr int kPart = 1 << 19;
  // Before they are joined there are three vertices for each triangle, and their numbers must fit
  // into an int.
  if (numTriangles > INT_MAX / 3) return krUtil::Error(EFBIG, "It has too many triangles");
  krOS::StopWatch watch;
  watch.start();
  krUtil::Progress progress;
  mesh.resizeTriangleArray(int(numTriangles));
  for (int first = 0, n; first < numTriangles; first += n) {
    // The last part takes what is left, so `first` ends exactly at the number of triangles.
    n = std::min(kPart, int(numTriangles) - first);
    CompactMesh part;
    if (const krUtil::Error error = readFacets(file, n, part); error.num() != 0) return error;
    meshCompact(part, progress);
    const int firstVertex = mesh.getNumVertices();
    mesh.resizeVertexArray(firstVertex + part.getNumVertices());
    std::copy_n(part.getVertices(), part.getNumVertices(), mesh.getVertices() + firstVertex);
    // The numbers in a part start at 0 and are moved up by the vertices already in the mesh.
    // Copying 3 * n of them relies on meshCompact() keeping all triangles, even those without
    // area.
    std::transform(part.getTrianglesRaw(), part.getTrianglesRaw() + 3 * n,
                   mesh.getTrianglesRaw() + 3 * first, [&](int v) { return firstVertex + v; });
  }
  // Joins the vertices along the borders between parts. A single part has been joined already.
  if (numTriangles > kPart) meshCompact(mesh, progress);
  debugChannel().print("read binary STL file (%d triangles): %g s\n", int(numTriangles),
                       watch.stop());
  return {};
}

// Some programs write all words in capitals.
bool isKeyword(std::string_view word, std::string_view keyword) {
  const auto toCapital = [](char letter) { return char(letter - 'a' + 'A'); };
  return word == keyword || std::ranges::equal(word, keyword, {}, {}, toCapital);
}

class AsciiReader {
 public:
  explicit AsciiReader(TextReader& reader) : m_reader(reader) {}

  // A file may hold a solid for each body. What else follows the last one is ignored.
  krUtil::Error read(Array<MeshVertex>& corners) {
    std::string_view word;
    // Unlike the later words, the first is read without skipping space, so a file that begins with
    // an empty line is refused.
    if (!m_reader.readWord(word) || !isKeyword(word, "solid")) return broken("It is no STL file");
    do {
      m_reader.readLine();  // the rest is a name
      while (readWord(word) && isKeyword(word, "facet")) {
        // Leaves room for the three corners that readFacet() appends.
        if (corners.size() > INT_MAX - 3) return krUtil::Error(EFBIG, "It has too many triangles");
        if (!readFacet(corners)) return broken("A triangle in it is broken");
      }
      // The loop above ends at the first word that is not "facet", or where the text ends.
      // Anything but "endsolid" here means that the solid is cut off or damaged.
      if (!isKeyword(word, "endsolid")) return broken("Its end is missing");
      m_reader.readLine();
    } while (readWord(word) && isKeyword(word, "solid"));
    return {};
  }

 private:
  bool readWord(std::string_view& word) {
    m_reader.skipSpace();
    return m_reader.readWord(word);
  }
  bool readWords(std::initializer_list<std::string_view> words) {
    std::string_view word;
    // Stops at the first word that differs, so the words must come in exactly this order. Line
    // breaks between them do not matter.
    return std::ranges::all_of(
        words, [&](auto expected) { return readWord(word) && isKeyword(word, expected); });
  }
  bool readPoint(MeshVertex& p) {
    for (float* value : {&p.x, &p.y, &p.z}) {
      m_reader.skipSpace();
      if (!m_reader.readFloat(*value)) return false;
    }
    return true;
  }
  // Expects that "facet" has been read. After a failure some corners may have been appended, which
  // does no harm as read() then gives up the whole file.
  bool readFacet(Array<MeshVertex>& corners) {
    MeshVertex p;
    std::string_view unused;  // the normal, of which some programs write "nan"
    if (!readWords({"normal"}) || !readWord(unused) || !readWord(unused) || !readWord(unused) ||
        !readWords({"outer", "loop"}))
      return false;
    for (int i = 0; i < 3; ++i) {
      if (!readWords({"vertex"}) || !readPoint(p)) return false;
      corners.append(p);
    }
    return readWords({"endloop", "endfacet"});
  }

  TextReader& m_reader;
};

krUtil::Error readAscii(const krOS::Filename& file, CompactMesh& mesh) {
  TextReader reader(file);
  if (!reader.isOpen()) return reader.error();
  Array<MeshVertex> corners;
  const krUtil::Error error = AsciiReader(reader).read(corners);
  if (error.num() != 0) return error;
  mesh.copyVertices(corners.size(), corners.data());
  mesh.resizeTriangleArray(corners.size() / 3);
  // Corner i is vertex i for now, and each three in a row are a triangle.
  for (int i = 0; i < corners.size(); ++i) mesh.getTrianglesRaw()[i] = i;
  krUtil::Progress progress;
  meshCompact(mesh, progress);
  return {};
}

}  // namespace

bool meshReadSTL(CompactMesh& mesh, const krOS::Filename& name, krUtil::Error* reason) {
  CompactMesh result;
  krOS::File file(name);
  const std::int64_t numTriangles = openBinary(file);
  const krUtil::Error error =
      numTriangles >= 0 ? readBinary(file, numTriangles, result) : readAscii(name, result);
  if (reason) *reason = error;
  if (error.num() != 0) return false;
  mesh.swap(result);
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
  return true;
}

bool meshWriteAsciiSTL(const CompactMesh& mesh, const krOS::Filename& file) {
  if (lacksTriangles(mesh)) return false;
  TextWriter out(file);
  const char* name = file.basename().asMultibyte();
  out << "solid " << name << '\n';
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& triangle = mesh.getTriangles()[t];
    const krLinear::Normal n = meshTriNormal(mesh.getVerticesRaw(), triangle.vertices);
    out << "  facet normal";
    for (const double value : {n.x, n.y, n.z}) (out << ' ').number(float(value), 6);
    out << "\n    outer loop\n";
    for (const int corner : triangle.vertices) {
      const MeshVertex& p = mesh.getVertices()[corner];
      out << "    vertex";
      // Coordinates are written so that the same floats are read back. With fewer digits, close
      // vertices could fall together and be joined on reading.
      for (const float value : {p.x, p.y, p.z}) (out << ' ').number(value);
      out << '\n';
    }
    out << "    endloop\n  endfacet\n";
  }
  out << "endsolid " << name << '\n';
  return out.close();
}

bool meshWriteBinarySTL(const CompactMesh&, const krOS::Filename&) { return false; }

}  // namespace krGeom
