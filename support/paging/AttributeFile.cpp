#include "support/paging/AttributeFile.h"

#include <algorithm>
#include <bit>
#include <cstdint>

#include "krOS/File.h"
#include "support/images/OutputFile.h"

namespace krSupport {

using krGeom::CompactMesh;
using krOS::File;
using krString::CString;
using krString::IString;

namespace {

static_assert(std::endian::native == std::endian::little, "numbers are stored as they lie");

constexpr int kMaxComponents = 4;  // of any channel of a mesh

struct RecordHeader {
  std::int32_t components = 0, elements = 0;

  bool hasValues() const { return components > 0 && elements > 0; }
  std::int64_t valueBytes() const { return std::int64_t(components) * elements * sizeof(float); }
};

// Knows how much is left, so that a record that is cut short changes nothing.
class Input {
 public:
  explicit Input(const IString& path) : m_file(path) {
    krOS::FileStatus status;
    if (m_file.open(File::kBinary | File::kRead).num() == 0 && m_file.query(status).num() == 0)
      m_left = status.getSize();
  }

  bool holds(std::int64_t bytes) const { return bytes <= m_left; }
  bool read(void* data, std::int64_t bytes) {
    std::size_t got = 0;
    if (!holds(bytes) || m_file.read(data, bytes, &got).num() != 0) return false;
    m_left -= got;
    return std::int64_t(got) == bytes;
  }

 private:
  File m_file;
  std::int64_t m_left = 0;
};

bool readRecord(Input& input, CompactMesh* mesh, const CString& name) {
  RecordHeader header;
  if (!input.read(&header, sizeof(header))) return false;
  if (!header.hasValues()) return true;
  if (!mesh || header.elements != mesh->getNumVertices() || header.components > kMaxComponents ||
      !input.holds(header.valueBytes()))
    return false;

  krGeom::MeshAttributes* channel = mesh->getAttributes(name);
  if (!channel) channel = mesh->allocAttributes(name, header.components);
  return channel && channel->getNumComponents() == header.components &&
         input.read(channel->asFloat(), header.valueBytes());
}

}  // namespace

bool saveAttributeToFile(const kr::vector<kr::Reference<CompactMesh>>& meshes, const CString& name,
                         const IString& path) {
  const auto canBeSaved = [&](const kr::Reference<CompactMesh>& mesh) {
    return mesh && (mesh->getNumVertices() == 0 || mesh->getAttributes(name));
  };
  if (meshes.isEmpty() || !std::ranges::all_of(meshes, canBeSaved)) return false;

  OutputFile file;
  if (!file.open(path)) return false;
  const std::int32_t count = meshes.size();
  file.write(&count, sizeof(count));
  for (const auto& mesh : meshes) {
    const krGeom::MeshAttributes* channel = mesh->getAttributes(name);
    RecordHeader header;
    if (channel) header = {channel->getNumComponents(), channel->getNumElements()};
    file.write(&header, sizeof(header));
    if (header.hasValues()) file.write(channel->asFloat(), header.valueBytes());
  }
  return file.close();
}

bool readAttributeFromFile(kr::vector<kr::Reference<CompactMesh>>& meshes, const CString& name,
                           const IString& path) {
  Input input(path);
  std::int32_t count = 0;
  if (!input.read(&count, sizeof(count)) || count != meshes.size()) return false;
  return std::ranges::all_of(meshes,
                             [&](const auto& mesh) { return readRecord(input, mesh.get(), name); });
}

}  // namespace krSupport
