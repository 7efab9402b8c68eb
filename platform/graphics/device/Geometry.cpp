// QVR/Geometry.h: vertex formats, buffers, simple meshes and what lays textures on them.
#include <cstdlib>
#include <cstring>
#include <numbers>

#include "kr/core.h"
#include "kr/fetch.h"
#include "platform/graphics/device/DeviceData.h"

namespace QVR::Devices {

int AVertexFormat::Find(int key) const {
  for (int i = 0; i < Count(); ++i)
    if (mFields[i].key == key) return i;
  return -1;
}

void AVertexFormat::Arrange() {
  int offset = 0;
  for (Field& field : mFields) {
    field.offset = offset;
    offset += field.type + 1;
  }
}

void AVertexFormat::Add(const Field& field) {
  mFields.push_back(field);
  Arrange();
}

void AVertexFormat::FieldType(int i, int type) {
  mFields[i].type = std::clamp(type, 0, 3);
  Arrange();
}

int AVertexFormat::Stride() const {
  return mFields.empty() ? 0 : 4 * (mFields.back().offset + mFields.back().type + 1);
}

AVertexFormat* AVertexFormat::Clone() const {
  auto* copy = new AVertexFormat;
  copy->mFields = mFields;
  return copy;
}

// Asked for each mesh, so a known format is found without making it anew.
AVertexFormat* FormatCache::Acquire(unsigned bits) {
  static const struct {
    unsigned bit;
    int key, type;
  } kFields[] = {
      {kVertexPosition, AVertexFormat::Key(kUsagePosition), 2},
      {kVertexNormal, AVertexFormat::Key(kUsageNormal), 2},
      {kVertexFourFloats, AVertexFormat::Key(kUsageFourFloats), 3},
      {kVertexColor, AVertexFormat::Key(kUsageColor), 3},
      {kVertexCoordinates, AVertexFormat::Key(kUsageCoordinates), 1},
      {kVertexCoordinates2, AVertexFormat::Key(kUsageCoordinates, 1), 1},
  };
  AVertexFormat::Field fields[std::size(kFields)];
  int count = 0, offset = 0;
  for (const auto& [bit, key, type] : kFields) {
    if (!((bits | kVertexPosition) & bit)) continue;
    fields[count++] = {key, type, offset};
    offset += type + 1;
  }
  for (const auto& known : mFormats)
    if (known->Count() == count && std::equal(fields, fields + count, &known->At(0))) return known;
  AVertexFormat* const format = mFormats.emplace_back(new AVertexFormat);
  for (int i = 0; i < count; ++i) format->Add(fields[i]);
  return format;
}

AVertexFormat* FormatCache::Acquire(AVertexFormat* format) {
  if (!format) return nullptr;
  for (const auto& known : mFormats)
    if (*known == *format) return known;
  return mFormats.emplace_back(format->Clone());
}

ABuffer::ABuffer(std::vector<unsigned char> bytes)
    : mBytes(std::move(bytes)), mSize(mBytes.size()) {}
ABuffer::~ABuffer() = default;

void* ABuffer::Lock(int mode) {
  Data();
  if (mode & kLockWrite) {
    ++mVersion;
    mMakeAgain = nullptr;
  }
  return mBytes.data();
}

const GlRoom& ABuffer::Upload(AVirtualDevice& device) {
  if (mRoom && mUploaded == mVersion && mRoom->buffer->BelongsTo(device)) return *mRoom;
  Lies({std::make_shared<GlBuffer>(device, mSize, Data(), false)});
  return *mRoom;
}

void ABuffer::UploadTogether(AVirtualDevice& device, std::span<ABuffer* const> buffers) {
  constexpr std::size_t kUnit = 16;
  std::vector<std::size_t> offsets;
  std::size_t size = 0;
  for (const ABuffer* buffer : buffers) {
    offsets.push_back(size);
    size += (buffer->Size() + kUnit - 1) / kUnit * kUnit;
  }
  // Software drivers take buffers from the heap. This way it gets large pages for them.
  const std::unique_ptr<unsigned char, decltype(&std::free)> bytes(
      static_cast<unsigned char*>(kr::allocateAligned(kUnit, size)), &std::free);
  for (std::size_t i = 0; i < buffers.size(); ++i)
    std::copy_n(buffers[i]->Data(), buffers[i]->Size(), bytes.get() + offsets[i]);
  const auto all = std::make_shared<const GlBuffer>(device, size, bytes.get(), false);
  for (std::size_t i = 0; i < buffers.size(); ++i) buffers[i]->Lies({all, offsets[i]});
}

void ABuffer::Lies(GlRoom room) {
  mRoom = std::make_unique<GlRoom>(std::move(room));
  mUploaded = mVersion;
  if (mMakeAgain) mBytes = std::vector<unsigned char>();
}

void ABuffer::FetchCopy() const { kr::fetch(mRoom.get()); }

void ABuffer::LeaveDevice() { mRoom = nullptr; }

AVertexBuffer::AVertexBuffer(AVertexFormat* format, std::vector<unsigned char> bytes)
    : ABuffer(std::move(bytes)),
      mFormat(format),
      mStride(format->Stride()),
      mCount(mStride ? int(Size() / mStride) : 0) {}

AIndexBuffer::AIndexBuffer(int indexSize, std::vector<unsigned char> bytes)
    : ABuffer(std::move(bytes)), mIndexSize(indexSize) {}

namespace {

// `from` has Width floats for each vertex, of which the field takes the first ones.
template <int Width>
void copyField(const float* from, float* to, int n, std::size_t stride, int width) {
  const auto copy = [&](auto count) {
    for (int i = 0; i < n; ++i, from += Width, to += stride)
      for (int k = 0; k < count; ++k) to[k] = from[k];
  };
  width == Width ? copy(std::integral_constant<int, Width>()) : copy(width);
}

}  // namespace

void VertexBufferBuilder::SetVertices(int n, const float* positions, const float* normals,
                                      const float* colors, const float* coordinates,
                                      const float* coordinates2, const float* fourFloats) {
  mBytes.clear();
  if (!mFormat || n <= 0) return;
  const std::size_t stride = mFormat->Stride();
  mBytes.resize(stride * n);
  const struct {
    int key, width;
    const float* values;
  } sources[] = {
      {AVertexFormat::Key(kUsagePosition), 3, positions},
      {AVertexFormat::Key(kUsageNormal), 3, normals},
      {AVertexFormat::Key(kUsageColor), 4, colors},
      {AVertexFormat::Key(kUsageCoordinates), 2, coordinates},
      {AVertexFormat::Key(kUsageCoordinates, 1), 2, coordinates2},
      {AVertexFormat::Key(kUsageFourFloats), 4, fourFloats},
  };
  for (const auto& source : sources) {
    const int field = mFormat->Find(source.key);
    if (field < 0 || !source.values) continue;
    const auto& [key, type, offset] = mFormat->At(field);
    const int width = std::min(source.width, type + 1);
    auto* const to = reinterpret_cast<float*>(mBytes.data()) + offset;
    const auto copy = source.width == 2   ? copyField<2>
                      : source.width == 3 ? copyField<3>
                                          : copyField<4>;
    copy(source.values, to, n, stride / 4, width);
  }
}

void VertexBufferBuilder::Reset() {
  mFormat = nullptr;
  mBytes.clear();
}

AVertexBuffer* VertexBufferBuilder::ToVertexBuffer(int, int, int) {
  return mFormat ? new AVertexBuffer(mFormat, std::move(mBytes)) : nullptr;
}

template <class Index>
void IndexBufferBuilder::Append(const Index* indices, int count, unsigned firstVertex) {
  unsigned largest = 0;
  for (int i = 0; i < count; ++i) largest = std::max(largest, firstVertex + unsigned(indices[i]));
  if (largest > 0xFFFF) Widen();
  const std::size_t begin = mBytes.size();
  mBytes.resize(begin + std::size_t(count) * mIndexSize);
  const auto write = [&]<class To>(To* to) {
    for (int i = 0; i < count; ++i) to[i] = To(firstVertex + unsigned(indices[i]));
  };
  unsigned char* const end = mBytes.data() + begin;
  mIndexSize == 2 ? write(reinterpret_cast<std::uint16_t*>(end))
                  : write(reinterpret_cast<std::uint32_t*>(end));
}

// Edges come one index at a time, in millions.
void IndexBufferBuilder::Add(unsigned index) {
  if (index > 0xFFFF) Widen();
  const auto* const bytes = reinterpret_cast<const unsigned char*>(&index);  // the lowest first
  mBytes.insert(mBytes.end(), bytes, bytes + mIndexSize);
}

void IndexBufferBuilder::Add(std::span<const int> indices) {
  Append(indices.data(), int(indices.size()), 0);
}

void IndexBufferBuilder::Add(const AIndexBuffer& indices, unsigned firstVertex) {
  const unsigned char* const from = indices.Data();
  indices.IndexSize() == 2
      ? Append(reinterpret_cast<const std::uint16_t*>(from), indices.IndexCount(), firstVertex)
      : Append(reinterpret_cast<const std::uint32_t*>(from), indices.IndexCount(), firstVertex);
}

void IndexBufferBuilder::Widen() {
  if (mIndexSize == 4) return;
  const std::vector<unsigned char> narrow = std::move(mBytes);
  mBytes.resize(2 * narrow.size());
  std::copy_n(reinterpret_cast<const std::uint16_t*>(narrow.data()), narrow.size() / 2,
              reinterpret_cast<std::uint32_t*>(mBytes.data()));
  mIndexSize = 4;
}

AIndexBuffer* IndexBufferBuilder::ToIndexBuffer(bool small, int, int, int) {
  if (small || mIndexSize == 4) return new AIndexBuffer(mIndexSize, mBytes);
  IndexBufferBuilder wide(*this);
  wide.Widen();
  return new AIndexBuffer(wide.mIndexSize, std::move(wide.mBytes));
}

void IndexBufferBuilder::Reset() {
  mBytes.clear();
  mIndexSize = 2;
}

SimpleMesh::SimpleMesh() = default;

SimpleMesh::SimpleMesh(EPrimitiveType type, AVertexBuffer* vertices, AIndexBuffer* indices,
                       const SBox3* box)
    : mType(type), mVertices(vertices), mIndices(indices), mOwnBox(!box) {
  if (box) mBox = *box;
}

SimpleMesh::~SimpleMesh() = default;

void SimpleMesh::VertexBuffer(AVertexBuffer* buffer) {
  mVertices = buffer;
  mOwnBox = true;
  mBoxVersion = mRunBoxesVersion = mFormVersion = 0;
}

void SimpleMesh::IndexBuffer(AIndexBuffer* buffer) {
  mIndices = buffer;
  mRunBoxesVersion = mFormVersion = 0;
}

int SimpleMesh::ElementCount() const {
  return mIndices ? mIndices->IndexCount() : mVertices ? mVertices->VertexCount() : 0;
}

int SimpleMesh::PrimitiveCount() const {
  const int n = ElementCount();
  switch (mType) {
    case kLineList:
      return n / 2;
    case kTriangleList:
      return n / 3;
    case kTriangleStrip:
      return std::max(n - 2, 0);
    default:
      return 0;
  }
}

SBox3 SimpleMesh::ModelBox() {
  if (!mOwnBox || !mVertices || mBoxVersion == mVertices->Version()) return mBox;
  SBox3 box;
  for (int i = 0, count = mVertices->VertexCount(); i < count; ++i) {
    const float* p = Position(i);
    box.IncludePoint(p[0], p[1], p[2]);
  }
  mBox = box;
  mBoxVersion = mVertices->Version();
  return mBox;
}

IRenderGeom* SimpleMesh::Clone() {
  return new SimpleMesh(mType, mVertices, mIndices, mOwnBox ? nullptr : &mBox);
}

bool SimpleMesh::Triangle(int primitive, unsigned corners[3]) const {
  const int odd = primitive & 1;
  const int list[3] = {3 * primitive, 3 * primitive + 1, 3 * primitive + 2};
  const int strip[3] = {primitive, primitive + 1 + odd, primitive + 2 - odd};
  for (int k = 0; k < 3; ++k) {
    const int element = mType == kTriangleStrip ? strip[k] : list[k];
    corners[k] = mIndices ? mIndices->Index(element) : unsigned(element);
    if (corners[k] >= unsigned(mVertices->VertexCount())) return false;
  }
  return true;
}

unsigned SimpleMesh::Version() const {
  return mVertices ? mVertices->Version() + (mIndices ? mIndices->Version() : 0) : 0;
}

const std::vector<SBox3>& SimpleMesh::RunBoxes() {
  if (Version() == mRunBoxesVersion) return mRunBoxes;
  mRunBoxesVersion = Version();
  mRunBoxes.clear();
  const int count = PrimitiveCount();
  for (int i = 0; i < count; ++i) {
    if (i % kRun == 0) mRunBoxes.emplace_back();
    unsigned corners[3];
    if (!Triangle(i, corners)) continue;
    for (const unsigned corner : corners) {
      const float* p = Position(corner);
      mRunBoxes.back().IncludePoint(p[0], p[1], p[2]);
    }
  }
  return mRunBoxes;
}

void SimpleMesh::LeaveDevice() {
  if (mVertices) mVertices->LeaveDevice();
  if (mIndices) mIndices->LeaveDevice();
}

void SimpleMesh::FetchBuffers() const {
  kr::fetch(mVertices.Get());
  kr::fetch(mIndices.Get());
}

void SimpleMesh::FetchCopies() const {
  if (mVertices) mVertices->FetchCopy();
  if (mIndices) mIndices->FetchCopy();
}

AVertexBuffer* MeshSupplement::ComputeMissingData(AVertexBuffer* vertices, AIndexBuffer* indices,
                                                  EPrimitiveType type, AVertexFormat* format) {
  if (!vertices || !format) return vertices;
  const AVertexFormat& from = *vertices->Format();
  const int n = vertices->VertexCount(), stride = format->Stride();
  std::vector<unsigned char> bytes(std::size_t(n) * stride);
  for (int i = 0; i < format->Count(); ++i) {
    const auto& to = format->At(i);
    const int source = from.Find(to.key);
    if (source < 0) continue;
    const std::size_t size = 4 * (std::min(to.type, from.At(source).type) + 1);
    for (int v = 0; v < n; ++v)
      std::memcpy(
          &bytes[std::size_t(v) * stride + 4 * to.offset],
          vertices->Data() + std::size_t(v) * vertices->Stride() + 4 * from.At(source).offset,
          size);
  }
  const int normalKey = AVertexFormat::Key(kUsageNormal);
  const int normalField = format->Find(normalKey);
  if (normalField >= 0 && from.Find(normalKey) < 0) {
    SimpleMesh mesh(type, vertices, indices, nullptr);
    std::vector<vec3<float>> normals(n);
    const bool hasTriangles = type == kTriangleList || type == kTriangleStrip;
    for (int t = 0; t < mesh.PrimitiveCount() && hasTriangles; ++t) {
      unsigned c[3];
      if (!mesh.Triangle(t, c)) continue;
      vec3<float> p[3];
      for (int k = 0; k < 3; ++k) std::copy_n(mesh.Position(c[k]), 3, &p[k].x);
      const vec3<float> area = cross(p[1] - p[0], p[2] - p[0]);
      for (const unsigned corner : c) normals[corner] = normals[corner] + area;
    }
    for (int v = 0; v < n; ++v) {
      const vec3<float> normal = normalize(normals[v]);
      std::memcpy(&bytes[std::size_t(v) * stride + 4 * format->At(normalField).offset], &normal.x,
                  12);
    }
  }
  return new AVertexBuffer(format, std::move(bytes));
}

void AMeshTexturer::Initialize(AVertexBuffer* vertices, AIndexBuffer* indices,
                               EPrimitiveType type) {
  const AutoPtr<AVertexBuffer> given(vertices);
  mIndices = indices;
  mVertices = nullptr;
  if (!vertices) return;
  const AutoPtr<AVertexFormat> format(vertices->Format()->Clone());
  for (const int key : {AVertexFormat::Key(kUsageNormal), AVertexFormat::Key(kUsageCoordinates)})
    if (format->Find(key) < 0)
      format->Add({key, key == AVertexFormat::Key(kUsageNormal) ? 2 : 1, 0});
  mVertices = MeshSupplement::ComputeMissingData(vertices, indices, type, format);
}

void AMeshTexturer::ApplyTexture() {
  if (!mVertices) return;
  const AVertexFormat& format = *mVertices->Format();
  auto* data = static_cast<unsigned char*>(mVertices->Lock(kLockWrite));
  const int normal = format.At(format.Find(AVertexFormat::Key(kUsageNormal))).offset;
  const int target = format.At(format.Find(AVertexFormat::Key(kUsageCoordinates))).offset;
  for (int i = 0; i < mVertices->VertexCount(); ++i, data += mVertices->Stride()) {
    vec3<float> p, n;
    std::memcpy(&p.x, data, 12);
    std::memcpy(&n.x, data + 4 * normal, 12);
    const vec2<float> uv =
        Coordinates(transformPoint(p, mTransform), transformVector(n, mTransform));
    std::memcpy(data + 4 * target, &uv.x, 8);
  }
  mVertices->Unlock();
  mVertexOutput = mVertices;
}

vec2<float> MeshTexturePlane::Coordinates(const vec3<float>& p, const vec3<float>&) const {
  return {p.x, p.y};
}

// Projects the point from the side that the normal looks along most.
vec2<float> MeshTextureBox::Coordinates(const vec3<float>& p, const vec3<float>& n) const {
  const float x = std::abs(n.x), y = std::abs(n.y), z = std::abs(n.z);
  if (z >= x && z >= y) return {p.x, p.y};
  return x >= y ? vec2<float>{p.y, p.z} : vec2<float>{p.x, p.z};
}

vec2<float> MeshTextureSphere::Coordinates(const vec3<float>& p, const vec3<float>&) const {
  constexpr float kPi = std::numbers::pi_v<float>;
  const vec3<float> d = normalize(p - vec3<float>{0.5f, 0.5f, 0.5f});
  return {std::atan2(-d.y, d.x) / (2 * kPi) + 0.25f,
          std::asin(std::clamp(d.z, -1.0f, 1.0f)) / kPi + 0.5f};
}

vec2<float> MeshTextureCylinder::Coordinates(const vec3<float>& p, const vec3<float>&) const {
  constexpr float kPi = std::numbers::pi_v<float>;
  const float round = std::atan2(p.x - 0.5f, p.y - 0.5f);
  return {mWrap ? round / (2 * kPi) + 0.5f : round, p.z};
}

}  // namespace QVR::Devices
