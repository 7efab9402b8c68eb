#include "platform/graphics/scene/Markers.h"

#include <algorithm>
#include <cstring>

#include "platform/graphics/device/DeviceData.h"
#include "platform/graphics/objects/Widen.h"

namespace QVR::Graphics {
namespace {

// How far the surface that is drawn may lie before the place that was marked on it.
constexpr float kTolerancePixels = 1;
constexpr double kDepthTolerance = 2e-7;  // three steps of 24 bits

// Each place becomes a point of 8 x 8 pixels. However a face through it is tilted, it lies behind
// the place at the middle of one of the inner 2 x 2. A line may hide these, but not most of the
// others, while a tilted wall before the place hides half of them.
constexpr int kPointSize = 8;
constexpr unsigned kMost = 40;
constexpr char kPoints[] = R"(#version 450 core
layout(location = 0) in vec3 aPosition;
flat out int vNumber;
void main() {
  gl_Position = vec4(aPosition, 1.0);
  vNumber = gl_VertexID;
}
)";
constexpr char kNotes[] = R"(#version 450 core
layout(early_fragment_tests) in;
layout(std430, binding = 0) buffer Seen { uint seen[]; };
flat in int vNumber;
void main() {
  bool isInner = all(lessThan(abs(gl_PointCoord - 0.5), vec2(0.125)));
  atomicAdd(seen[vNumber], isInner ? 100u : 1u);
}
)";

}  // namespace

float liftOf(const ARenderNode& node) {
  if (!(node.Flags() & kNodeHasBillboard)) return 0;
  const void* const billboard = node.GetAttachmentVoidData(Billboard::InterfaceID());
  return billboard ? static_cast<const Billboard*>(billboard)->Lift() : 0;
}

// The markers of an earlier pass hide the places below them, so those that are put over them, as to
// highlight one, don't wait.
void Markers::Begin(ADrawContext& context) {
  mMarkers.clear();
  mPlaces.clear();
  mContext = &context;
  AVirtualDevice* const device = context.VirtualDevice();
  const ATarget* const depths = device ? device->DepthTarget() : nullptr;
  mWaits = device && device->IsOpen() && device->DepthStencilState()->DepthEnable() &&
           device->DepthStencilState()->DepthWriteEnable() &&
           !device->BlendState()->BlendEnable(0) && context.ViewMatrix() && context.ProjMatrix() &&
           !(depths && depths->HoldsMarkers());
  if (mWaits)
    mToClip =
        widen(context.ViewMatrix()->mMatrix.mMatrix) * widen(context.ProjMatrix()->mMatrix.mMatrix);
}

// Nothing tells whether a place beside the view is hidden.
bool Markers::Add(IRenderItem* item, const TraversalState& state, const SBox3& box) {
  if (!mWaits || box.IsEmpty() || liftOf(*state.RenderNode()) <= kTolerancePixels) return false;
  const vec3<double> center = box.Center();
  const vec4<double> clip = vec4<double>{center.x, center.y, center.z, 1} * mToClip;
  const auto isWithin = [&](double from, double value) { return value >= from && value <= clip.w; };
  if (!isWithin(-clip.w, clip.x) || !isWithin(-clip.w, clip.y) || !isWithin(0, clip.z))
    return false;
  const float* const projection = mContext->ProjMatrix()->mMatrix.mMatrix.m;
  const double depthPerUnit =
      projection[11] != 0 ? std::abs(projection[14]) / (clip.w * clip.w) : std::abs(projection[10]);
  const double pixel = pixelSize(*mContext, {float(center.x), float(center.y), float(center.z)});
  const double depth =
      clip.z / clip.w - std::max(kTolerancePixels * pixel * depthPerUnit, kDepthTolerance);
  mPlaces.push_back({float(clip.x / clip.w), float(clip.y / clip.w), float(std::max(depth, 0.0))});
  mMarkers.push_back({item, state.WorldMatrix(), state.RenderNode()->LocalGraphicScheme(), box});
  return true;
}

void Markers::AddSeen(DrawQueue& queue) {
  if (mMarkers.empty()) return;
  const std::vector<unsigned> seen = FindSeen();
  for (std::size_t i = 0; i < mMarkers.size(); ++i) {
    const Marker& marker = mMarkers[i];
    if (seen[i] > kMost) queue.Add(marker.item, marker.matrix, marker.scheme, marker.box);
  }
  if (ATarget* const depths = mContext->VirtualDevice()->DepthTarget()) depths->HoldsMarkers(true);
  mMarkers.clear();
  mPlaces.clear();
}

// One draw for all of them, for which the device is waited for once.
std::vector<unsigned> Markers::FindSeen() const {
  static const AutoPtr<AVertexFormat> format(FormatCache().Acquire(kVertexPosition));
  AVirtualDevice& device = *mContext->VirtualDevice();
  DeviceData& data = device.Data();
  Program program;
  program.vertex = kPoints;
  program.fragment = kNotes;
  data.mActiveProgram = data.Link(std::move(program));
  if (!data.mActiveProgram) return std::vector<unsigned>(mPlaces.size(), kMost + 1);
  std::vector<unsigned> seen(mPlaces.size());
  const GlBuffer notes(device, 4 * seen.size(), seen.data(), true);
  const std::size_t size = sizeof mPlaces[0] * mPlaces.size();
  const StreamRing::Room points = data.mStream.Allocate(size);
  std::memcpy(points.data, mPlaces.data(), size);

  StateSetter states(&device);
  states.RenderState(Intern(u"ColorOff"));
  states.DepthWriteEnable(false);
  states.Commit();
  data.BindTargets();
  data.ApplyStates();
  data.UseProgram(*data.mActiveProgram);
  data.BindGeometry(*format, points.buffer, points.offset, 0);
  glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, notes.Id());
  glPointSize(kPointSize);
  glDrawArrays(GL_POINTS, 0, int(mPlaces.size()));
  states.Restore();
  glMemoryBarrier(GL_BUFFER_UPDATE_BARRIER_BIT);
  glGetNamedBufferSubData(notes.Id(), 0, GLsizeiptr(4 * seen.size()), seen.data());
  return seen;
}

}  // namespace QVR::Graphics
