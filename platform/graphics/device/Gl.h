#pragma once

#include <epoxy/gl.h>

#include <memory>
#include <mutex>
#include <vector>

#include "QVR/Devices.h"

namespace QVR::Devices {

// Names that may go. Objects can die on any thread and after their device; the device frees their
// names when it next draws.
class GlTrash {
 public:
  enum Kind { kTexture, kBuffer, kKinds };
  void Add(Kind kind, GLuint name) {
    std::lock_guard lock(mMutex);
    if (mOpen) mNames[kind].push_back(name);
  }
  void Take(std::vector<GLuint> (&names)[kKinds]) {
    std::lock_guard lock(mMutex);
    for (int i = 0; i < kKinds; ++i) names[i].swap(mNames[i]);
  }
  void Close() {
    std::lock_guard lock(mMutex);
    mOpen = false;
  }

 private:
  std::mutex mMutex;
  bool mOpen = true;
  std::vector<GLuint> mNames[kKinds];
};

// How a format looks to the device.
struct GlFormat {
  GLenum internal, format, type;
  int bytes;  // of a pixel
};
GlFormat glFormat(EFormat format, bool forSurfaces);  // surfaces keep their bytes as sRGB
bool hasAlpha(EFormat format);

class GlTexture {
 public:
  struct Shape {
    GLenum target = GL_TEXTURE_2D;
    GLenum internal = GL_RGBA8;
    int width = 1, height = 1, depth = 1, levels = 1, samples = 1;
    int bytesPerPixel = 4;
  };
  GlTexture(AVirtualDevice& device, const Shape& shape);
  ~GlTexture();
  GlTexture(const GlTexture&) = delete;

  GLuint Id() const { return mId; }
  GLenum Target() const { return mShape.target; }
  bool IsMade() const;  // false when there was no memory for it
  bool BelongsTo(AVirtualDevice& device) const;

 private:
  std::shared_ptr<GlTrash> mTrash;
  Shape mShape;
  GLuint mId = 0;
  std::int64_t mBytes = 0;
};

class GlBuffer {
 public:
  GlBuffer(AVirtualDevice& device, std::size_t size, const void* data, bool changes);
  ~GlBuffer();
  GlBuffer(const GlBuffer&) = delete;

  void Write(const void* data, std::size_t size);
  GLuint Id() const { return mId; }
  std::size_t Size() const { return mSize; }
  bool IsMade() const;  // false when there was no memory for it
  bool BelongsTo(AVirtualDevice& device) const;

 private:
  std::shared_ptr<GlTrash> mTrash;
  GLuint mId = 0;
  std::size_t mSize;
};

// Where vertices or indices lie on the device.
struct GlRoom {
  std::shared_ptr<const GlBuffer> buffer;
  std::size_t offset = 0;
};

}  // namespace QVR::Devices
