#include "geometry/files/MeshStlFile.h"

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

constexpr std::size_t kHeader = 84, kFacet = 50, kNormal = 12;  // bytes

krUtil::Error broken(const char* what) { return krUtil::Error(EINVAL, what); }

// The number of triangles follows a text of 80 bytes.
bool isBinary(const std::string& data, std::size_t& numTriangles) {
  if (data.size() < kHeader) return false;
  std::uint32_t count;
  std::memcpy(&count, data.data() + kHeader - sizeof count, sizeof count);
  numTriangles = count;
  return numTriangles * kFacet + kHeader == data.size();
}

krUtil::Error readBinary(const std::string& data, std::size_t numTriangles,
                         Array<MeshVertex>& corners) {
  if (numTriangles > INT_MAX / 3) return krUtil::Error(EFBIG, "It has too many triangles");
  corners.resize(int(3 * numTriangles));
  const char* facet = data.data() + kHeader + kNormal;
  for (int i = 0; i < corners.size(); i += 3, facet += kFacet) {
    std::memcpy(static_cast<void*>(&corners[i]), facet, 3 * sizeof(MeshVertex));
  }
  return {};
}

class AsciiReader {
 public:
  explicit AsciiReader(TextReader& reader) : m_reader(reader) {}

  krUtil::Error read(Array<MeshVertex>& corners) {
    std::string_view word;
    if (!m_reader.readWord(word) || word != "solid") return broken("It is no STL file");
    m_reader.readLine();  // the rest is a name
    while (readWord(word) && word == "facet") {
      if (corners.size() > INT_MAX - 3) return krUtil::Error(EFBIG, "It has too many triangles");
      if (!readFacet(corners)) return broken("A triangle in it is broken");
    }
    return word == "endsolid" ? krUtil::Error() : broken("Its end is missing");
  }

 private:
  bool readWord(std::string_view& word) {
    m_reader.skipSpace();
    return m_reader.readWord(word);
  }
  bool readWords(std::initializer_list<std::string_view> words) {
    std::string_view word;
    return std::ranges::all_of(words,
                               [&](auto expected) { return readWord(word) && word == expected; });
  }
  bool readPoint(MeshVertex& p) {
    for (float* value : {&p.x, &p.y, &p.z}) {
      m_reader.skipSpace();
      if (!m_reader.readFloat(*value)) return false;
    }
    return true;
  }
  bool readFacet(Array<MeshVertex>& corners) {
    MeshVertex p;
    if (!readWords({"normal"}) || !readPoint(p) || !readWords({"outer", "loop"})) return false;
    for (int i = 0; i < 3; ++i) {
      if (!readWords({"vertex"}) || !readPoint(p)) return false;
      corners.append(p);
    }
    return readWords({"endloop", "endfacet"});
  }

  TextReader& m_reader;
};

krUtil::Error read(const krOS::Filename& file, Array<MeshVertex>& corners) {
  krOS::StopWatch watch;
  watch.start();
  TextReader reader(file);
  if (!reader.isOpen()) return reader.error();
  std::size_t numTriangles;
  if (!isBinary(reader.text(), numTriangles)) return AsciiReader(reader).read(corners);
  const krUtil::Error error = readBinary(reader.text(), numTriangles, corners);
  debugChannel().print("read binary STL file (%d triangles): %g s\n", int(numTriangles),
                       watch.stop());
  return error;
}

}  // namespace

bool meshReadSTL(CompactMesh& mesh, const krOS::Filename& file, krUtil::Error* reason) {
  Array<MeshVertex> corners;
  const krUtil::Error error = read(file, corners);
  if (reason) *reason = error;
  if (error.num() != 0) return false;
  CompactMesh result;
  result.copyVertices(corners.size(), corners.data());
  result.resizeTriangleArray(corners.size() / 3);
  for (int i = 0; i < corners.size(); ++i) result.getTrianglesRaw()[i] = i;
  krUtil::Progress progress;
  meshCompact(result, progress);
  mesh.swap(result);
  MeshModification modification(&mesh, MeshModification::kContentChanged, nullptr);
  mesh.modified(modification);
  return true;
}

bool meshWriteAsciiSTL(const CompactMesh& mesh, const krOS::Filename& file) {
  TextWriter out(file);
  const auto writePoint = [&](const char* key, double x, double y, double z) {
    (out << key).number(x, 6);
    (out << ' ').number(y, 6);
    (out << ' ').number(z, 6) << '\n';
  };
  const char* name = file.basename().asMultibyte();
  out << "solid " << name << '\n';
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    const MeshTriangle& triangle = mesh.getTriangles()[t];
    const krLinear::Normal n = meshTriNormal(mesh.getVerticesRaw(), triangle.vertices);
    writePoint("  facet normal ", float(n.x), float(n.y), float(n.z));
    out << "    outer loop\n";
    for (const int corner : triangle.vertices) {
      const MeshVertex& p = mesh.getVertices()[corner];
      writePoint("    vertex ", p.x, p.y, p.z);
    }
    out << "    endloop\n  endfacet\n";
  }
  out << "endsolid " << name << '\n';
  return out.close();
}

bool meshWriteBinarySTL(const CompactMesh&, const krOS::Filename&) { return false; }

}  // namespace krGeom
