// ADrawContext and DrawManager of QVR/Devices.h: from an effect and a geometry to a draw call.
#include <cstring>

#include "platform/graphics/device/DeviceData.h"

namespace QVR::Devices {
namespace {

GLenum glPrimitive(EPrimitiveType type) {
  return type == kLineList ? GL_LINES : type == kTriangleStrip ? GL_TRIANGLE_STRIP : GL_TRIANGLES;
}

void drawGeometry(DeviceData& data, IRenderGeom& geometry) {
  auto* mesh = dynamic_cast<SimpleMesh*>(&geometry);
  if (!mesh || !data.mActiveProgram || !mesh->VertexBuffer() || mesh->PrimitiveCount() < 1) return;
  data.BindTargets();
  data.ApplyStates();
  data.mTargets.MarkDrawn();
  AVertexBuffer& vertices = *mesh->VertexBuffer();
  AIndexBuffer* const indices = mesh->IndexBuffer();
  const GlRoom& points = vertices.Upload(data.mDevice);
  const GlRoom* const elements = indices ? &indices->Upload(data.mDevice) : nullptr;
  data.BindGeometry(*vertices.Format(), points.buffer->Id(), points.offset,
                    elements ? elements->buffer->Id() : 0);
  const GLenum primitive = glPrimitive(mesh->PrimitiveType());
  if (elements)
    glDrawElements(primitive, indices->IndexCount(),
                   indices->IndexSize() == 2 ? GL_UNSIGNED_SHORT : GL_UNSIGNED_INT,
                   reinterpret_cast<const void*>(elements->offset));
  else
    glDrawArrays(primitive, 0, vertices.VertexCount());
}

}  // namespace

ADrawContext::~ADrawContext() = default;

void ADrawContext::ViewMatrix(SharedMatrix* matrix) { mView = matrix; }

void ADrawContext::ProjMatrix(SharedMatrix* matrix, SharedMatrix*) { mProjection = matrix; }

int ADrawContext::SizeToLOD(int size) {
  int level = 0;
  while (level < 15 && (1 << level) < size) ++level;
  return level;
}

template <class Draw>
void ADrawContext::RunPasses(Draw draw) {
  if (!mDevice || !mDevice->IsOpen() || !mActiveEffect) return;
  const AutoPtr<EffectInstance> instance = mActiveEffect;
  ARenderEffect& effect = *instance->Effect();
  if (mActivated != &effect || (mFlags & 2)) {
    TerminateEffect();
    effect.Activate(*this, true);
    mActivated = &effect;
    mFlags &= ~2u;
  }
  effect.Update(*this, *instance);
  const unsigned passes = effect.GetPassCount(*this);
  for (unsigned pass = 0; pass < passes; ++pass) {
    effect.ActivatePass(*this, pass);
    draw(mDevice->Data());
  }
  effect.PassesFinished(*this);
}

void ADrawContext::DrawActive() {
  const AutoPtr<IRenderGeom> geometry = mActiveGeometry;
  if (geometry) RunPasses([&](DeviceData& data) { drawGeometry(data, *geometry); });
}

void ADrawContext::TerminateEffect() {
  if (const AutoPtr<ARenderEffect> old = std::exchange(mActivated, nullptr)) old->Terminate();
}

void RenderItem::Draw(ADrawContext& context, bool) {
  context.ActiveGeometry(RenderGeometry());
  context.DrawActive();
}

namespace {
// The draw manager's viewport holds for its own draws only.
class ManagerViewport {
 public:
  ManagerViewport(DeviceData& data, const DrawManager& manager) : mData(data) {
    const vec4<float> area = manager.Viewport();
    if (manager.ViewportSet() && area.z > area.x && area.w > area.y) mData.mPixelViewport = area;
  }
  ~ManagerViewport() { mData.mPixelViewport.reset(); }

 private:
  DeviceData& mData;
};
}  // namespace

void DrawManager::StdDraw(ADrawContext& context) {
  if (!context.VirtualDevice() || !context.VirtualDevice()->IsOpen()) return;
  const ManagerViewport viewport(context.VirtualDevice()->Data(), *this);
  context.DrawActive();
}

bool DrawManager::DrawIndexedPrimitive(ADrawContext& context, EPrimitiveType type, int vertices,
                                       const float* positions, EffectInstance* effect, bool,
                                       const unsigned* indices, int count, const float* normals,
                                       const float* colors, int sets,
                                       const float* const* coordinates, const int* widths) {
  AVirtualDevice* device = context.VirtualDevice();
  if (!device || !device->IsOpen() || !effect || vertices < 1 || !positions || count < 0)
    return false;
  for (int i = 0; indices && i < count; ++i)
    if (indices[i] >= unsigned(vertices)) return false;
  DeviceData& data = device->Data();
  data.Use();
  const ManagerViewport viewport(data, *this);

  // Position, normal, colour and two sets of coordinates, whatever was given.
  static const AutoPtr<AVertexFormat> format(FormatCache().Acquire(
      kVertexPosition | kVertexNormal | kVertexColor | kVertexCoordinates | kVertexCoordinates2));
  constexpr int kFloats = 3 + 3 + 4 + 2 + 2;
  const std::size_t vertexBytes = std::size_t(vertices) * kFloats * 4;
  const std::size_t indexBytes = indices ? std::size_t(count) * 4 : 0;
  const StreamRing::Room stream = data.mStream.Allocate(vertexBytes + indexBytes);
  auto* out = static_cast<float*>(stream.data);
  static const float defaults[kFloats] = {0, 0, 0, 0, 0, 1, 1, 1, 1, 1, 0, 0, 0, 0};
  for (int i = 0; i < vertices; ++i, out += kFloats) {
    std::copy_n(defaults, kFloats, out);
    std::copy_n(positions + 3 * std::size_t(i), 3, out);
    if (normals) std::copy_n(normals + 3 * std::size_t(i), 3, out + 3);
    if (colors) std::copy_n(colors + 4 * std::size_t(i), 4, out + 6);
    for (int set = 0; set < std::min(sets, 2); ++set)
      if (coordinates && coordinates[set])
        std::copy_n(coordinates[set] + std::size_t(i) * widths[set], std::min(widths[set], 2),
                    out + 10 + 2 * set);
  }
  if (indexBytes) std::memcpy(out, indices, indexBytes);

  const AutoPtr<EffectInstance> before(context.ActiveEffectInstance());
  context.ActiveEffectInstance(effect);
  context.RunPasses([&](DeviceData&) {
    if (!data.mActiveProgram) return;
    data.BindTargets();
    data.ApplyStates();
    data.mTargets.MarkDrawn();
    data.BindGeometry(*format, stream.buffer, stream.offset, indices ? stream.buffer : 0);
    if (indices)
      glDrawElements(glPrimitive(type), count, GL_UNSIGNED_INT,
                     reinterpret_cast<const void*>(stream.offset + vertexBytes));
    else
      glDrawArrays(glPrimitive(type), 0, vertices);
  });
  context.ActiveEffectInstance(before);
  return true;
}

}  // namespace QVR::Devices
