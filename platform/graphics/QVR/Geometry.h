#pragma once

#include <cstring>
#include <functional>
#include <span>

#include "QVR/Fragments.h"

namespace QVR::Devices {

class ADrawContext;
struct GlRoom;

enum EVertexFieldUsage : int {
  kUsagePosition = 0,
  kUsageNormal = 3,
  kUsageCoordinates = 5,
  kUsageFourFloats = 6,
  kUsageColor = 10,
};

// The fields of a vertex. The key tells usage and set apart: usage + 16 x set.
class AVertexFormat : public ARefCounted {
 public:
  struct Field {
    int key;
    int type;    // 0 to 3: one to four floats
    int offset;  // in floats
    bool operator==(const Field&) const = default;
  };
  static int Key(EVertexFieldUsage usage, int set = 0) { return usage + 16 * set; }

  int Count() const { return int(mFields.size()); }
  const Field& At(int i) const { return mFields[i]; }
  int Find(int key) const;       // index, -1: none
  void Add(const Field& field);  // behind the others; its offset is set here
  int FieldType(int i) const { return mFields[i].type; }
  void FieldType(int i, int type);
  int Stride() const;  // in bytes
  AVertexFormat* Clone() const;
  bool operator==(const AVertexFormat& other) const { return mFields == other.mFields; }

 private:
  void Arrange();
  std::vector<Field> mFields;
};

class FormatCache {
 public:
  AVertexFormat* Acquire(unsigned bits);          // EVertexFormat
  AVertexFormat* Acquire(AVertexFormat* format);  // the shared one of the same content

 private:
  std::vector<AutoPtr<AVertexFormat>> mFormats;
};

// Buffers live in memory; the device gets a copy at the first draw, after each write lock and after
// LeaveDevice.
class ABuffer : public ARefCounted {
 public:
  ~ABuffer() override;
  void* Lock(int mode);
  void Unlock() {}
  std::size_t Size() const { return mSize; }
  unsigned Flags() const { return mFlags; }
  void Flags(unsigned flags) { mFlags = flags; }

  const unsigned char* Data() const {
    if (mBytes.empty() && mMakeAgain) mBytes = mMakeAgain();
    return mBytes.data();
  }
  // With a function that makes the same bytes again, they leave the memory when the device has
  // them, and come back when somebody asks for them. It goes with the first write lock.
  void MakeAgainWith(std::function<std::vector<unsigned char>()> make) {
    mMakeAgain = std::move(make);
  }
  unsigned Version() const { return mVersion; }  // changes with each write lock
  const GlRoom& Upload(AVirtualDevice& device);
  // Into one buffer of the device: drivers take long for many small ones.
  static void UploadTogether(AVirtualDevice& device, std::span<ABuffer* const> buffers);
  void FetchCopy() const;  // asks for the memory of what Upload returns
  void LeaveDevice();

 protected:
  explicit ABuffer(std::vector<unsigned char> bytes);

 private:
  void Lies(GlRoom room);

  mutable std::vector<unsigned char> mBytes;
  std::function<std::vector<unsigned char>()> mMakeAgain;
  const std::size_t mSize;
  unsigned mFlags = 0, mVersion = 1, mUploaded = 0;
  std::unique_ptr<GlRoom> mRoom;
};

class AVertexBuffer : public ABuffer {
 public:
  AVertexBuffer(AVertexFormat* format, std::vector<unsigned char> bytes);
  AVertexFormat* Format() const { return mFormat; }
  int VertexCount() const { return mCount; }
  int Stride() const { return mStride; }  // in bytes

 private:
  AutoPtr<AVertexFormat> mFormat;
  int mStride, mCount;
};

class AIndexBuffer : public ABuffer {
 public:
  AIndexBuffer(int indexSize, std::vector<unsigned char> bytes);
  int IndexSize() const { return mIndexSize; }  // 2 or 4 bytes
  int IndexCount() const { return int(Size()) / mIndexSize; }
  unsigned Index(int i) const {
    const unsigned char* const at = Data() + std::size_t(i) * mIndexSize;
    return mIndexSize == 4 ? Read<std::uint32_t>(at) : Read<std::uint16_t>(at);
  }

 private:
  template <class T>
  static T Read(const unsigned char* at) {
    T value;
    std::memcpy(&value, at, sizeof value);
    return value;
  }

  int mIndexSize;
};

class BufferCache {};

class VertexBufferBuilder {
 public:
  explicit VertexBufferBuilder(AVirtualDevice*) {}
  AVertexFormat* VertexFormat() const { return mFormat; }
  void VertexFormat(AVertexFormat* format) { mFormat = format; }
  // Three floats for positions and normals, four for colours, two for coordinates. What the
  // format doesn't have is ignored; a field of the format without values is 0.
  void SetVertices(int n, const float* positions, const float* normals = nullptr,
                   const float* colors = nullptr, const float* coordinates = nullptr,
                   const float* coordinates2 = nullptr, const float* fourFloats = nullptr);
  void Reset();
  // The buffer takes the vertices along. Null without a format.
  AVertexBuffer* ToVertexBuffer(int usage, int access, int state);

 private:
  AutoPtr<AVertexFormat> mFormat;
  std::vector<unsigned char> mBytes;
};

class IndexBufferBuilder {
 public:
  explicit IndexBufferBuilder(int capacity) { Reserve(capacity); }
  void Reserve(int n) { mBytes.reserve(std::size_t(std::max(n, 0)) * mIndexSize); }
  void Add(unsigned index);
  void Add(std::span<const int> indices);
  void Add(const AIndexBuffer& indices, unsigned firstVertex);  // of which they count from there
  int Count() const { return int(mBytes.size()) / mIndexSize; }
  int IndexSize() const { return mIndexSize; }  // of what TakeBytes gives
  std::vector<unsigned char> TakeBytes() { return std::move(mBytes); }
  void Reset();
  // With `small`, 16 bits for each index when they fit.
  AIndexBuffer* ToIndexBuffer(bool small, int usage, int access, int state);

 private:
  template <class Index>
  void Append(const Index* indices, int count, unsigned firstVertex);
  void Widen();

  std::vector<unsigned char> mBytes;
  int mIndexSize = 2;  // 4 bytes once one needs it
};

class IRenderGeom : public ARefCounted, public IBaseInterface {
 public:
  QVR_INTERFACE(IRenderGeom, IBaseInterface, u"QVR.Devices.IRenderGeom")
  virtual EPrimitiveType PrimitiveType() const = 0;
  virtual int PrimitiveCount() const = 0;
  virtual SBox3 ModelBox() = 0;
  virtual AVertexFormat* VertexFormat() const = 0;
  virtual IRenderGeom* Clone() = 0;
  // Who draws many asks ahead for the memory that a draw reads: the buffers, and later what the
  // device has of them.
  virtual void FetchBuffers() const {}
  virtual void FetchCopies() const {}
};

class GeomList {
 public:
  virtual ~GeomList() = default;
  int Count() const { return int(mItems.size()); }
  IRenderGeom* At(int i) const { return mItems[i]; }
  void Add(IRenderGeom* geometry) { mItems.emplace_back(geometry); }

 private:
  std::vector<AutoPtr<IRenderGeom>> mItems;
};

// What tells which of two clear things is around the other where they touch.
struct MeshForm {
  // Each lies on those before it. Lids and dishes have room but look mostly one way. Covers have
  // none, or go only partly round things, as labels do. The less bent one lies on the other, up to
  // flat ones.
  enum { kBody, kLid, kSleeve, kCover, kFlat = 8 };
  int layer = kFlat;
  float sag = 0;       // how far it lies below the bent surface that it is for
  float girth = 0;     // how far a sleeve lies from its middle
  float fullness = 0;  // the volume of a body or lid for its area, 1 for balls
};

class SimpleMesh : public IRenderGeom {
 public:
  QVR_INTERFACE(SimpleMesh, IRenderGeom, u"QVR.Devices.SimpleMesh")

  SimpleMesh();
  // Without a box it is worked out from the vertices.
  SimpleMesh(EPrimitiveType type, AVertexBuffer* vertices, AIndexBuffer* indices, const SBox3* box);
  ~SimpleMesh() override;

  AVertexBuffer* VertexBuffer() const { return mVertices; }
  void VertexBuffer(AVertexBuffer* buffer);
  AIndexBuffer* IndexBuffer() const { return mIndices; }
  void IndexBuffer(AIndexBuffer* buffer);
  EPrimitiveType PrimitiveType() const override { return mType; }
  void PrimitiveType(EPrimitiveType type) { mType = type, mRunBoxesVersion = mFormVersion = 0; }
  int PrimitiveCount() const override;
  int ElementCount() const;  // indices, or vertices without them
  SBox3 ModelBox() override;
  AVertexFormat* VertexFormat() const override { return mVertices ? mVertices->Format() : nullptr; }
  void RequiredFormat(AVertexFormat*) {}  // fields that a mesh lacks are read as constants
  IRenderGeom* Clone() override;          // shares the buffers

  // The vertices of a triangle, for lists and strips; false when an index points nowhere.
  bool Triangle(int primitive, unsigned corners[3]) const;
  const float* Position(unsigned vertex) const {
    return reinterpret_cast<const float*>(mVertices->Data() +
                                          std::size_t(vertex) * mVertices->Stride());
  }
  // Boxes over runs of 32 triangles, made at the first call: picking skips most of a mesh.
  static constexpr int kRun = 32;
  const std::vector<SBox3>& RunBoxes();
  const MeshForm& Form();  // worked out at the first call

  void LeaveDevice();  // its buffers
  void FetchBuffers() const override;
  void FetchCopies() const override;

 private:
  unsigned Version() const;  // of its buffers

  EPrimitiveType mType = kTriangleList;
  AutoPtr<AVertexBuffer> mVertices;
  AutoPtr<AIndexBuffer> mIndices;
  SBox3 mBox;
  unsigned mBoxVersion = 0;  // of the vertices; 0: to be worked out
  bool mOwnBox = true;
  std::vector<SBox3> mRunBoxes;
  MeshForm mForm;
  unsigned mRunBoxesVersion = 0, mFormVersion = 0;
};

class MeshSupplement {
 public:
  // Vertices in the format asked for, with area-weighted normals where the old format had none.
  static AVertexBuffer* ComputeMissingData(AVertexBuffer* vertices, AIndexBuffer* indices,
                                           EPrimitiveType type, AVertexFormat* format);
};

// Gives a mesh texture coordinates by projection.
class AMeshTexturer {
 public:
  virtual ~AMeshTexturer() = default;
  void Initialize(AVertexBuffer* vertices, AIndexBuffer* indices, EPrimitiveType type);
  void MappingTransform(const mat4<float>& transform) { mTransform = transform; }
  void ApplyTexture();
  AVertexBuffer* VertexOutput() const { return mVertexOutput; }
  AIndexBuffer* IndexOutput() const { return mIndices; }

 protected:
  virtual vec2<float> Coordinates(const vec3<float>& position, const vec3<float>& normal) const = 0;

 private:
  AutoPtr<AVertexBuffer> mVertices, mVertexOutput;
  AutoPtr<AIndexBuffer> mIndices;
  mat4<float> mTransform;
};
class MeshTexturePlane : public AMeshTexturer {
  vec2<float> Coordinates(const vec3<float>& position, const vec3<float>& normal) const override;
};
class MeshTextureBox : public AMeshTexturer {
  vec2<float> Coordinates(const vec3<float>& position, const vec3<float>& normal) const override;
};
class MeshTextureSphere : public AMeshTexturer {
  vec2<float> Coordinates(const vec3<float>& position, const vec3<float>& normal) const override;
};
class MeshTextureCylinder : public AMeshTexturer {
 public:
  bool Wrap() const { return mWrap; }  // whether u runs round once, from 0 to 1
  void Wrap(bool on) { mWrap = on; }

 private:
  vec2<float> Coordinates(const vec3<float>& position, const vec3<float>& normal) const override;
  bool mWrap = true;
};

}  // namespace QVR::Devices
