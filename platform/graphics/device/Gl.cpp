/*
 * Makes textures and buffers whose storage has a fixed size, and counts their memory. Both kinds
 * of object take the device into use before their first GL call and keep a share in its trash.
 * Their destructors make no GL call but leave the name there, and the same share later tells which
 * device they belong to.
 */
#include "platform/graphics/device/Gl.h"

#include "platform/graphics/device/DeviceData.h"

namespace QVR::Devices {

// The flag matters only for formats of one byte per channel; float and depth formats come out the
// same either way.
GlFormat glFormat(EFormat format, bool forSurfaces) {
  const GLenum bytes = forSurfaces ? GL_SRGB8_ALPHA8 : GL_RGBA8;
  switch (format) {
    case kFormatRGBA8:
    case kFormatRGBX8:
      return {bytes, GL_RGBA, GL_UNSIGNED_BYTE, 4};
    case kFormatRGBA32F:
      return {GL_RGBA32F, GL_RGBA, GL_FLOAT, 16};
    case kFormatRGBA16F:
      return {GL_RGBA16F, GL_RGBA, GL_HALF_FLOAT, 8};
    case kFormatRG16F:
      return {GL_RG16F, GL_RG, GL_HALF_FLOAT, 4};
    case kFormatR32F:
      return {GL_R32F, GL_RED, GL_FLOAT, 4};
    case kFormatRG32F:
      return {GL_RG32F, GL_RG, GL_FLOAT, 8};
    case kFormatDepthStencil:
      return {GL_DEPTH24_STENCIL8, GL_DEPTH_STENCIL, GL_UNSIGNED_INT_24_8, 4};
    // Every format not named above is taken as BGRA bytes. Only the order in transfers differs,
    // the storage is the same as for RGBA.
    default:
      return {bytes, GL_BGRA, GL_UNSIGNED_BYTE, 4};
  }
}

bool hasAlpha(EFormat format) { return format != kFormatBGRX8 && format != kFormatRGBX8; }

GlTexture::GlTexture(AVirtualDevice& device, const Shape& shape)
    : mTrash(device.Data().Trash()), mShape(shape) {
  device.Data().Use();
  glCreateTextures(shape.target, 1, &mId);
  if (shape.target == GL_TEXTURE_2D_MULTISAMPLE)
    glTextureStorage2DMultisample(mId, shape.samples, shape.internal, shape.width, shape.height,
                                  GL_TRUE);
  else if (shape.target == GL_TEXTURE_3D)
    glTextureStorage3D(mId, shape.levels, shape.internal, shape.width, shape.height, shape.depth);
  else
    glTextureStorage2D(mId, shape.levels, shape.internal, shape.width, shape.height);
  // A full chain of levels adds about a third: 1 + 1/4 + 1/16 and so on. So 256 x 256 pixels of 4
  // bytes count as 262144 alone and 349525 with levels. The cast comes first to keep the product
  // in 64 bits.
  mBytes = std::int64_t(shape.width) * shape.height * shape.depth * shape.samples *
           shape.bytesPerPixel * (shape.levels > 1 ? 4 : 3) / 3;
  AMemoryMonitor::CountDeviceMemory(mBytes);
}

GlTexture::~GlTexture() {
  mTrash->Add(GlTrash::kTexture, mId);
  AMemoryMonitor::CountDeviceMemory(-mBytes);
}

// A texture whose storage failed has width 0. The error is fetched only then, so that a later
// check doesn't come upon it.
bool GlTexture::IsMade() const {
  GLint width = 0;
  glGetTextureLevelParameteriv(mId, 0, GL_TEXTURE_WIDTH, &width);
  if (width == 0) glGetError();  // told by the answer
  return width > 0;
}

// As the texture shares the trash, its address can't be reused by a later device while the texture
// lives.
bool GlTexture::BelongsTo(AVirtualDevice& device) const { return mTrash == device.Data().Trash(); }

GlBuffer::GlBuffer(AVirtualDevice& device, std::size_t size, const void* data, bool changes)
    : mTrash(device.Data().Trash()), mSize(std::max<std::size_t>(size, 4)) {
  device.Data().Use();
  glCreateBuffers(1, &mId);
  // GL refuses storage of size zero, so an empty buffer has 4 bytes and its data pointer is not
  // read. Without the dynamic bit, Write would fail.
  glNamedBufferStorage(mId, GLsizeiptr(mSize), size ? data : nullptr,
                       changes ? GL_DYNAMIC_STORAGE_BIT : 0);
  AMemoryMonitor::CountDeviceMemory(std::int64_t(mSize));
}

GlBuffer::~GlBuffer() {
  mTrash->Add(GlTrash::kBuffer, mId);
  AMemoryMonitor::CountDeviceMemory(-std::int64_t(mSize));
}

bool GlBuffer::IsMade() const {
  GLint64 size = 0;
  glGetNamedBufferParameteri64v(mId, GL_BUFFER_SIZE, &size);
  if (size == 0) glGetError();  // told by the answer
  return size > 0;
}

void GlBuffer::Write(const void* data, std::size_t size) {
  // The storage can't grow: what exceeds it is cut off, and after a shorter write the rest keeps
  // its old bytes.
  glNamedBufferSubData(mId, 0, GLsizeiptr(std::min(size, mSize)), data);
}

bool GlBuffer::BelongsTo(AVirtualDevice& device) const { return mTrash == device.Data().Trash(); }

}  // namespace QVR::Devices
