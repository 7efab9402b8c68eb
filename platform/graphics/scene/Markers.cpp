#include "platform/graphics/scene/Markers.h"

#include <algorithm>

#include "platform/graphics/device/DeviceData.h"
#include "platform/graphics/objects/Widen.h"

namespace QVR::Graphics {
namespace {

// How far the surface that is drawn may lie before the place that was marked on it.
constexpr float kTolerancePixels = 1;
constexpr double kDepthTolerance = 2e-7;  // three steps of 24 bits

// A place is seen if what is drawn at one of the four pixels around it lies behind it, also when it
// is continued up to the place itself; else a tilted wall close before it would hide it in some
// frames only. A line may hide these pixels, but not most of 8 x 8; a wall hides half of them.
constexpr char kFindSeen[] = R"(
layout(local_size_x = 64) in;
layout(std430, binding = 0) buffer Places { vec4 places[]; };
layout(location = 8) uniform vec4 uView;  // left, top, width and height in pixels
float depthAt(vec2 pixel, int part) {  // of its samples
  return texelFetch(depths, ivec2(clamp(pixel, uView.xy, uView.xy + uView.zw - 1.0)), part).r;
}
void main() {
  uint number = gl_GlobalInvocationID.x;
  if (number >= places.length()) return;
  // From the middle of the first pixel.
  vec2 place = uView.xy + uView.zw * (0.5 + vec2(0.5, -0.5) * places[number].xy) - 0.5;
  float wanted = places[number].z;
  int count = 0;
  for (int i = 0; i < 64; ++i)
    count += int(depthAt(floor(place) + vec2(i % 8, i / 8) - 3.0, 0) >= wanted);
  bool isSeen = count > 40;
  for (int i = 0; i < 4 * SAMPLES && !isSeen; ++i) {
    vec2 pixel = floor(place) + vec2(i % 2, i / 2 % 2), x = vec2(1.0, 0.0), y = x.yx;
    int part = i / 4;
    float depth = depthAt(pixel, part);
    vec2 before = depth - vec2(depthAt(pixel - x, part), depthAt(pixel - y, part));
    vec2 after = vec2(depthAt(pixel + x, part), depthAt(pixel + y, part)) - depth;
    vec2 way = place - pixel, change = max(before * way, after * way);  // on edges the deeper face
    isSeen = depth >= wanted && depth + change.x + change.y >= wanted;
  }
  places[number].w = float(isSeen);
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
  mPlaces.push_back(
      {float(clip.x / clip.w), float(clip.y / clip.w), float(std::max(depth, 0.0)), 1});
  mMarkers.push_back({item, state.WorldMatrix(), state.RenderNode()->LocalGraphicScheme(), box});
  return true;
}

void Markers::AddSeen(DrawQueue& queue) {
  if (mMarkers.empty()) return;
  FindSeen();
  for (std::size_t i = 0; i < mMarkers.size(); ++i) {
    const Marker& marker = mMarkers[i];
    if (mPlaces[i].w > 0) queue.Add(marker.item, marker.matrix, marker.scheme, marker.box);
  }
  if (ATarget* const depths = mContext->VirtualDevice()->DepthTarget()) depths->HoldsMarkers(true);
  mMarkers.clear();
  mPlaces.clear();
}

// All at once, for which the device is waited for once.
void Markers::FindSeen() {
  AVirtualDevice& device = *mContext->VirtualDevice();
  DeviceData& data = device.Data();
  data.BindTargets();
  ATarget* const depths = data.mTargets.BoundDepth();
  if (!depths) return;
  GLint samples = 0;  // of a plain target
  glGetIntegerv(GL_SAMPLES, &samples);
  Program program;
  program.compute = "#version 450 core\n#define SAMPLES " + std::to_string(std::max(samples, 1)) +
                    "\nuniform sampler2D" + (samples > 0 ? "MS" : "") + " depths;" + kFindSeen;
  const GlProgram* const find = data.Link(std::move(program));
  if (!find) return;
  const PixelArea view = data.ToPixels(data.mState.viewport);
  glProgramUniform4f(find->id, Program::kSurfaceLocation, float(view.left), float(view.top),
                     float(view.width), float(view.height));
  const GlBuffer places(device, sizeof mPlaces[0] * mPlaces.size(), mPlaces.data(), true);
  glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, places.Id());
  data.BindTexture(0, &depths->DrawingTexture(),
                   data.Sampler({kFilterNearest, {}, false, {}}, false));
  data.UseProgram(*find);
  glTextureBarrier();
  glDispatchCompute(GLuint(mPlaces.size() + 63) / 64, 1, 1);
  glMemoryBarrier(GL_BUFFER_UPDATE_BARRIER_BIT);
  glGetNamedBufferSubData(places.Id(), 0, GLsizeiptr(places.Size()), mPlaces.data());
}

}  // namespace QVR::Graphics
