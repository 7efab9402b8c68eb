/*
 * Round trips through memory check the mesh packets. write() turns a mesh into the bytes of a
 * file, read() turns bytes into a status and a mesh, and contentOf() flattens a mesh into numbers
 * that can be compared at once. The tests send meshes through unharmed, put a false index into the
 * text form, and cut or alter bytes to see that whatever mesh results still has valid indices.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "krGeom/packets.h"

namespace krGeom {
namespace {

// Writes append to the bytes while reads advance a position of their own, so the content can also
// be set directly before reading.
class Memory : public krOS::IOStream {
 public:
  std::string bytes;

  // A request beyond the end gives what is left along with an error: with 3 bytes left, asking for
  // 8 copies 3.
  krUtil::Error read(void* buffer, std::size_t size, std::size_t* got) override {
    const std::size_t n = bytes.copy(static_cast<char*>(buffer), size, m_position);
    m_position += n;
    if (got) *got = n;
    return n == size ? krUtil::Error() : krUtil::Error(1, "end");
  }
  krUtil::Error write(const void* buffer, std::size_t size, std::size_t* sent) override {
    bytes.append(static_cast<const char*>(buffer), size);
    if (sent) *sent = size;
    return {};
  }

 private:
  std::size_t m_position = 0;
};

std::string write(const CompactMesh* mesh, int method, double scale = 1) {
  Memory memory;
  ioPacketRegistry registry(false);
  packetFile::registerTypes(&registry, nullptr);
  ioBufferedStreamOutput output;
  output.openStream(memory);
  const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(output, method, &registry));
  context->startFile();
  packetFile::writeMesh(*context, mesh, scale, true);
  context->endFile();
  // The output is buffered, so it is closed before the bytes are taken.
  output.close();
  return memory.bytes;
}

struct Result {
  int status;
  kr::Reference<CompactMesh> mesh;
};

Result read(const std::string& bytes) {
  Memory memory;
  memory.bytes = bytes;
  ioBufferedStreamInput input;
  input.openStream(memory);
  ioPacketRegistry registry(true);
  const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(input, &registry));
  if (!context) return {ioContext::kUnreadable, nullptr};
  packetFile::ReadInterface reader(*context);
  // The reader needs the context and the registry needs the reader, which leaves this as the first
  // point where the types can be registered.
  packetFile::registerTypes(&registry, &reader);
  context->readFile(reader);
  // The result takes its own reference before the reader, which holds the mesh until then, is
  // destroyed.
  return {context->getStatus(), reader.getLastMesh(true)};
}

template <class T>
std::vector<T> list(const T* data, int n) {
  return {data, data + n};
}

// Everything in the mesh, and whether its indices are those of vertices.
std::vector<float> contentOf(const CompactMesh& mesh, bool& sound) {
  std::vector<float> content;
  const auto add = [&](const auto* data, int n) { content.insert(content.end(), data, data + n); };
  // Indices are stored as floats, which are exact for integers up to 2^24, far more than these
  // meshes need.
  const auto addIndices = [&](const int* indices, int n) {
    add(indices, n);
    for (const int i : list(indices, n)) sound = sound && i >= 0 && i < mesh.getNumVertices();
  };
  sound = true;
  for (int i = 0; const MeshAttributes* channel = mesh.getAttributes(i); ++i) {
    for (const char c : std::string(channel->getName().asChar())) content.push_back(c);
    add(channel->asFloat(), channel->getNumElements() * channel->getNumComponents());
  }
  addIndices(mesh.getTrianglesRaw(), 3 * mesh.getNumTriangles());
  if (mesh.getTriangleNormals()) add(mesh.getTriangleNormalsRaw(), 3 * mesh.getNumTriangles());
  addIndices(mesh.getLinesRaw(), 2 * mesh.getNumLines());
  for (const MeshSequence* runs :
       {&mesh.getTriStrips(), &mesh.getTriFans(), &mesh.getPolys(), &mesh.getLineStrips()}) {
    addIndices(runs->indices(), runs->numIndices());
    add(runs->lengths(), runs->size());
    const std::vector<int> lengths = list(runs->lengths(), runs->size());
    long sum = 0;
    for (const int length : lengths) sound = sound && length >= 0, sum += length;
    sound = sound && sum == runs->numIndices();
  }
  content.push_back(mesh.getNormalsComputed());
  return content;
}

CompactMesh example() {
  // The 0.1f comes back equal only if a text form writes enough digits for it.
  const MeshVertex vertices[] = {{0, 0, 0}, {1.5, 0, 0}, {0, 1, 0}, {0, 0, 0.1f}};
  const MeshUV uvs[] = {{0, 0}, {1, 0}, {0, 1}, {1, 1}};
  CompactMesh mesh(4, vertices, nullptr, uvs, nullptr);
  mesh.allocAttributes("heat", 1)->asFloat()[2] = 37;
  mesh.setNormalsComputed(true);
  const int corners[] = {0, 1, 2, 0, 2, 3};
  mesh.copyTriangles(2, corners);
  mesh.allocTriangleNormalArray();
  mesh.getTriangleNormals()[0].set(0., 0., 1.);
  mesh.resizeLineArray(1);
  mesh.getLines()[0][1] = 3;
  MeshSequence({{0, 1, 2, 3}}).swap(mesh.getTriStrips());
  // Two runs, held as the indices 3 2 1 0 1 and the lengths 3 and 2.
  MeshSequence({{3, 2, 1}, {0, 1}}).swap(mesh.getLineStrips());
  return mesh;
}

TEST(MeshPackets, ComeBackAsTheyWere) {
  CompactMesh mesh = example();
  bool sound;
  for (int method = 0; method < 4; ++method) {
    const Result result = read(write(&mesh, method));
    ASSERT_EQ(result.status, 0);
    EXPECT_EQ(contentOf(*result.mesh, sound), contentOf(mesh, sound)) << method;
    EXPECT_TRUE(sound);
  }
  EXPECT_EQ(read(write(&mesh, 1, 2)).mesh->getVertices()[1].x, 3);
  // For null no packet is written, so readMesh() does not run and the reader's mesh stays null.
  EXPECT_FALSE(read(write(nullptr, 1)).mesh);
  const CompactMesh empty;
  EXPECT_EQ(read(write(&empty, 1)).status, 0);

  // What must not be kept, and strips that an edit left behind.
  mesh.getAttributes("heat")->setStoreable(false);
  // With four vertices the highest index is 3. The writer then stores zero counts for the strips,
  // so the file itself is valid and the status stays 0.
  mesh.getTriStripPoints()[0] = 4;
  const Result result = read(write(&mesh, 1));
  EXPECT_EQ(result.status, 0);
  EXPECT_FALSE(result.mesh->getAttributes("heat"));
  EXPECT_EQ(result.mesh->getNumTriStrips(), 0);
  EXPECT_EQ(result.mesh->getNumLineStrips(), 2);
}

TEST(MeshPackets, LeavesOutWhatNamesNoVertex) {
  const CompactMesh mesh = example();
  std::string text = write(&mesh, 0);
  // The count 2, then three corners for each triangle. The last corner becomes 4, one past the
  // highest vertex, and the counts stay right, so the reader drops the triangles and still reaches
  // the line strips.
  const std::string triangles = "2 0 1 2 0 2 3 ";
  text.replace(text.find(triangles), triangles.size(), "2 0 1 2 0 2 4 ");
  const Result result = read(text);
  EXPECT_EQ(result.status, ioContext::kCorrupt);
  EXPECT_EQ(result.mesh->getNumTriangles(), 0);
  EXPECT_EQ(result.mesh->getNumLineStrips(), 2);
}

TEST(MeshPackets, DamageEndsWithAnErrorAndASoundMesh) {
  const CompactMesh mesh = example();
  std::mt19937 random(1);
  bool sound;
  for (int method = 0; method < 4; ++method) {
    const std::string bytes = write(&mesh, method);
    // Every proper prefix must fail, the empty one included.
    for (std::size_t length = 0; length < bytes.size(); ++length) {
      EXPECT_NE(read(bytes.substr(0, length)).status, 0) << length;
    }
    // The fixed seed repeats the same damage in each run. The status is not checked, since an
    // altered coordinate, for example, can still make a valid packet.
    for (int i = 0; i < 2000; ++i) {
      std::string falsified = bytes;
      falsified[random() % bytes.size()] = char(random());
      if (i % 2) falsified[random() % bytes.size()] = char(random());
      const Result result = read(falsified);
      if (!result.mesh) continue;
      contentOf(*result.mesh, sound);
      EXPECT_TRUE(sound);
      // The reader accepts a vertex count only up to bytesLeft() / 6, so 600 bytes left allow 100
      // vertices, and a false count cannot make it allocate a huge array.
      EXPECT_LT(result.mesh->getNumVertices(), int(bytes.size()));
      EXPECT_LT(result.mesh->getNumTriangles(), int(bytes.size()));
    }
  }
}

}  // namespace
}  // namespace krGeom
