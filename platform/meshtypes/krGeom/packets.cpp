#include "krGeom/packets.h"

#include <algorithm>

#include "io/MemberPacketType.h"

// The packet: version, number of vertices, channels (number; name, components, floats of each, the
// vertices first), the mark for computed normals, triangles, triangle normals, lines, and the four
// sequences. A later version adds chunks at the end.
namespace krGeom::packetFile {
namespace {

constexpr char kMeshPacket[] = "kr.geom.mesh";
constexpr int kVersion = 1;

// Eight at a time and without a branch, which compilers turn into one step. Negative ones are the
// largest as unsigned.
bool areVertices(const int* indices, int n, int numVertices) {
  constexpr int kWidth = 8;
  unsigned largest[kWidth] = {};
  int i = 0;
  for (; i + kWidth <= n; i += kWidth)
    for (int k = 0; k < kWidth; ++k) largest[k] = std::max(largest[k], unsigned(indices[i + k]));
  for (; i < n; ++i) largest[0] = std::max(largest[0], unsigned(indices[i]));
  return n <= 0 || *std::max_element(largest, largest + kWidth) < unsigned(numVertices);
}

// Whether the lengths add up and every index is that of a vertex.
bool isSound(const MeshSequence& runs, int numVertices) {
  long sum = 0;
  for (int i = 0; i < runs.size(); ++i) {
    if (runs.lengths()[i] < 0) return false;
    sum += runs.lengths()[i];
  }
  return sum == runs.numIndices() && areVertices(runs.indices(), runs.numIndices(), numVertices);
}

// Fills an empty mesh. What is damaged is left out, and a wrong count ends the reading, since
// nothing behind it can make sense.
class MeshReader {
 public:
  MeshReader(ioReadContext& in, CompactMesh& mesh) : m_in(in), m_mesh(mesh) {}

  // False when anything was left out.
  bool read() {
    return m_in.readInt() >= kVersion && readChannels() && readTriangles() && readLines() &&
           readRuns(m_mesh.getTriStrips()) && readRuns(m_mesh.getTriFans()) &&
           readRuns(m_mesh.getPolys()) && readRuns(m_mesh.getLineStrips()) && m_sound;
  }

 private:
  // Whether the packet has room for so many elements; no value takes less than two bytes.
  bool hasRoomFor(int n, int valuesEach) const {
    return n >= 0 && n <= m_in.bytesLeft() / (2 * valuesEach);
  }
  bool areVertices(const int* indices, int n) const {
    return m_in.good() && packetFile::areVertices(indices, n, m_mesh.getNumVertices());
  }

  bool readChannels() {
    const int numVertices = m_in.readInt(), numChannels = m_in.readInt();
    if (!hasRoomFor(numVertices, 3)) return false;
    m_mesh.resizeVertexArray(numVertices);
    for (int i = 0; i < numChannels; ++i) {
      const krString::CString name(m_in.readString());
      const int components = m_in.readInt();
      const bool fits = components >= 1 && components <= 4 && hasRoomFor(numVertices, components);
      MeshAttributes* channel = fits ? m_mesh.allocAttributes(name, components) : nullptr;
      if (channel) m_in.readFloats(channel->asFloat(), numVertices * components);
      if (!channel || !m_in.good()) {
        m_mesh.resizeVertexArray(0);
        return false;
      }
    }
    m_mesh.setNormalsComputed(m_in.readBool());
    return true;
  }

  bool readTriangles() {
    const int n = m_in.readInt();
    if (!hasRoomFor(n, 3)) return false;
    m_mesh.resizeTriangleArray(n);
    m_in.readInts(m_mesh.getTrianglesRaw(), 3 * n);
    if (m_in.readBool() && hasRoomFor(n, 3)) {
      m_mesh.allocTriangleNormalArray();
      m_in.readFloats(m_mesh.getTriangleNormalsRaw(), 3 * n);
    }
    if (!areVertices(m_mesh.getTrianglesRaw(), 3 * n)) {
      m_sound = false;
      m_mesh.deleteTriangles();
    }
    return true;
  }

  bool readLines() {
    const int n = m_in.readInt();
    if (!hasRoomFor(n, 2)) return false;
    m_mesh.resizeLineArray(n);
    m_in.readInts(m_mesh.getLinesRaw(), 2 * n);
    if (!areVertices(m_mesh.getLinesRaw(), 2 * n)) {
      m_sound = false;
      m_mesh.deleteLines();
    }
    return true;
  }

  bool readRuns(MeshSequence& runs) {
    const int numIndices = m_in.readInt(), numRuns = m_in.readInt();
    if (!hasRoomFor(numIndices, 1) || !hasRoomFor(numRuns, 1)) return false;
    runs.resize(numIndices, numRuns);
    m_in.readInts(runs.indices(), numIndices);
    m_in.readInts(runs.lengths(), numRuns);
    if (!m_in.good() || !isSound(runs, m_mesh.getNumVertices())) {
      m_sound = false;
      runs.resize(0, 0);
    }
    return true;
  }

  ioReadContext& m_in;
  CompactMesh& m_mesh;
  bool m_sound = true;
};

void writeChannel(ioWriteContext& out, const MeshAttributes& channel, double scale) {
  out.writeString(channel.getName().asChar());
  out.writeInt(channel.getNumComponents());
  const int n = channel.getNumElements() * channel.getNumComponents();
  if (scale == 1) {
    out.writeFloats(channel.asFloat(), n);
    return;
  }
  Array<float> scaled(n);
  for (int i = 0; i < n; ++i) scaled[i] = float(channel.asFloat()[i] * scale);
  out.writeFloats(scaled.data(), n);
}

// After edits, strips and the like may name vertices that are gone. They are left out here, since
// a reader would take the packet for damaged.
void writeRuns(ioWriteContext& out, const MeshSequence& runs, int numVertices) {
  const bool sound = isSound(runs, numVertices);
  const int numIndices = sound ? runs.numIndices() : 0, numRuns = sound ? runs.size() : 0;
  out.writeInt(numIndices);
  out.writeInt(numRuns);
  out.writeInts(runs.indices(), numIndices);
  out.writeInts(runs.lengths(), numRuns);
}

}  // namespace

void registerTypes(ioPacketRegistry* registry, ReadInterface* reader) {
  registry->supportedType(new ioMemberPacketType(kMeshPacket, reader, &ReadInterface::readMesh));
}

void ReadInterface::readMesh() {
  ioReadContext& in = getReadContext();
  m_lastMesh = new CompactMesh;
  if (in.getPacketReference()) {
    in.definePacketReference(m_lastMesh.get());
    m_defined.append(m_lastMesh);
  }
  if (!MeshReader(in, *m_lastMesh).read()) in.invalidPacket();
}

void writeMesh(ioWriteContext& out, const CompactMesh* mesh, double scale, bool define) {
  if (!mesh) return;
  const int numVertices = mesh->getNumVertices();
  out.startPacket(kMeshPacket, define ? mesh : nullptr);
  out.writeInt(kVersion);
  out.writeInt(numVertices);

  kr::vector<const MeshAttributes*> channels;
  for (int i = 1; const MeshAttributes* channel = mesh->getAttributes(i); ++i) {
    if (channel->isStoreable()) channels.append(channel);
  }
  out.writeInt(channels.size() + 1);
  writeChannel(out, *mesh->getAttributes(0), scale);
  for (const MeshAttributes* channel : channels) writeChannel(out, *channel, 1);
  out.writeBool(mesh->getNormalsComputed());

  const auto countSound = [&](const int* indices, int n, int corners) {
    return areVertices(indices, corners * n, numVertices) ? n : 0;
  };
  const int numTriangles = countSound(mesh->getTrianglesRaw(), mesh->getNumTriangles(), 3);
  out.writeInt(numTriangles);
  out.writeInts(mesh->getTrianglesRaw(), 3 * numTriangles);
  const bool hasNormals = numTriangles && mesh->getTriangleNormals();
  out.writeBool(hasNormals);
  if (hasNormals) out.writeFloats(mesh->getTriangleNormalsRaw(), 3 * numTriangles);

  const int numLines = countSound(mesh->getLinesRaw(), mesh->getNumLines(), 2);
  out.writeInt(numLines);
  out.writeInts(mesh->getLinesRaw(), 2 * numLines);

  writeRuns(out, mesh->getTriStrips(), numVertices);
  writeRuns(out, mesh->getTriFans(), numVertices);
  writeRuns(out, mesh->getPolys(), numVertices);
  writeRuns(out, mesh->getLineStrips(), numVertices);
  out.endPacket();
}

}  // namespace krGeom::packetFile
