#include "platform/graphics/device/ClearSurfaces.h"

#include <bit>

#include "krOS/Environment.h"
#include "platform/graphics/device/DeviceData.h"

namespace QVR::Devices {
namespace {

constexpr std::string_view kVersion = "#version 450 core\n";

// The lists stand for `uPart` of the target, its left, top, width and height. They begin with the
// first surface of each pixel, or 0. Then come a mark for each tile of 16 pixels a side that has
// surfaces, and the numbers of those tiles. A surface takes two places: the next one of its pixel,
// how near it is, and how that grows to the next pixel across and down; then how uncertain that is
// with how it is blended and over which samples, its colour, and its rank.
constexpr char kLists[] = R"(
layout(std430, binding = 0) buffer Lists { uint surfaceCount, tileCount, lists[]; };
layout(std430, binding = 1) buffer Surfaces { uvec4 surfaces[]; };
layout(location = 7) uniform ivec4 uPart;
int tilesAcross() { return (uPart.z + 15) / 16; }
int listOf(ivec2 pixel) { return pixel.y * uPart.z + pixel.x; }
int markOf(int tile) { return uPart.z * uPart.w + tile; }
int numberAt(int place) { return markOf(tilesAcross() * ((uPart.w + 15) / 16)) + place; }
)";

// A bent surface rises above its flat triangles. With the order of the triangles, things that touch
// but are meshed apart would show stripes. So each corner tells of the surface there.
constexpr char kCorners[] = R"(
out vec3 vWay, vNormal;  // from the eye
out float vHeight;       // the way along the normal
void main() {
  place();
  vWay = (mat3x4(uWorld) * aPosition + (uWorld[3] - vec4(uEye.xyz, 0.0))).xyz;
  vNormal = unit(worldNormal());
  vHeight = dot(vWay, vNormal);
}
)";
constexpr char kBent[] = "in vec3 vWay, vNormal; in float vHeight;\n";
constexpr char kFlat[] =
    "const vec3 vWay = vec3(0.0), vNormal = vWay; const float vHeight = 0.0;\n";

// What a shader does with its colour instead of drawing it. Where a driver can't tell which samples
// are hidden, it runs for each of the others. Some run it also just outside of the scissor
// rectangle.
constexpr char kExtension[] = R"(
#ifdef GL_ARB_post_depth_coverage
#extension GL_ARB_post_depth_coverage : enable
#endif
)";
constexpr char kCollect[] = R"(
layout(early_fragment_tests) in;
#ifdef GL_ARB_post_depth_coverage
layout(post_depth_coverage) in;
#endif
layout(location = 8) uniform ivec4 uSurface;  // ranks of front and back, blending, sag
// By how much what stands that high on a surface is nearer. What is grazed gets a part of it.
float nearerBy(float height, vec3 normal, float near) {
  vec3 ray = uEye.w != 0.0 ? vWay : uViewDirection.xyz;
  float slope = dot(ray, normal);
  float along = height * slope / max(slope * slope, 0.01 * dot(ray, ray) + 1e-30);
  return uEye.w != 0.0 ? near * clamp(along, -0.5, 0.5) : along * abs(uProjection[2].z);
}
void main() {
  // In a parallel view the depth from the eye on. What a projection adds to it, as that of liquids
  // for the depth test, cancels out.
  float near = uEye.w != 0.0 ? gl_FragCoord.w : uProjection[3].z - gl_FragCoord.z;
  // Between the corners, the height along the normals falls short by twice what the surface rises
  // above its triangle. Normals that were smoothed over edges tell of much more than the sag: there
  // the surface may lie anywhere between it and the triangle, and where they lie far from those of
  // the sides, on both sides of it. With a limit of 2 in place of 4, bowls that are stacked closely
  // are mixed up: theirs tell of more than the sag, too.
  float sag = intBitsToFloat(uSurface.w);
  vec3 side = cross(dFdx(vWay), dFdy(vWay));
  float bend = 0.5 * (dot(vWay, vNormal) - vHeight);
  bool isClose = abs(dot(side, vNormal)) >= 0.96 * length(side);
  float height = isClose ? clamp(bend, -sag, sag) : sag;
  float above = nearerBy(height, isClose ? vNormal : side / length(side), near);
  float share = !isClose ? 0.0 : abs(bend) > 4.0 * sag ? 0.5 : 1.0;
  near += share * above;
  vec2 growth = vec2(dFdx(near), dFdy(near));
  // Cards may move corners by 1/512 of a pixel.
  float uncertain = max(1.0 - share, 0.1) * abs(above) + (abs(growth.x) + abs(growth.y)) / 512.0;
  int samples = gl_SampleMaskIn[0];
#ifndef GL_ARB_post_depth_coverage
  samples = 1 << gl_SampleID;
  growth = vec2(0.0);
#endif
  shade();
  ivec2 pixel = ivec2(gl_FragCoord.xy) - uPart.xy;
  if (any(lessThan(pixel, ivec2(0))) || any(greaterThanEqual(pixel, uPart.zw))) return;
  uint at = 2u * atomicAdd(surfaceCount, 1u) + 2u;
  if (at >= surfaces.length()) return;
  uint next = atomicExchange(lists[listOf(pixel)], at);
  int tile = pixel.y / 16 * tilesAcross() + pixel.x / 16;
  if (next == 0u && atomicExchange(lists[markOf(tile)], 1u) == 0u)
    lists[numberAt(int(atomicAdd(tileCount, 1u)))] = uint(tile);
  surfaces[at] = uvec4(next, floatBitsToUint(vec3(near, growth)));
  uint look = floatBitsToUint(uncertain) & 0xffff0000u | uint(uSurface.z | samples & 15);
  surfaces[at + 1u] = uvec4(look, packHalf2x16(o0.rg), packHalf2x16(o0.ba),
                            gl_FrontFacing ? uSurface.x : uSurface.y);
}
)";

// Sorts each pixel's list and blends it over the pixel's samples, whose new colours then stand
// where the list began. Mostly one order is right for all samples. Those for which it isn't are
// blended again, in the order that is right for the first of them.
constexpr char kBlend[] = R"(
layout(local_size_x = 16, local_size_y = 16) in;
layout(location = 8) uniform float uMost;      // the highest value of a colour
layout(location = 9) uniform mat2x4 uSamples;  // their places from the pixel's middle

float nearness(uint surface, vec2 place) {
  vec3 one = uintBitsToFloat(surfaces[surface].yzw);
  return one.x + dot(one.yz, place);
}
// Half of the bits are enough for it.
float uncertainty(uvec4 look) { return uintBitsToFloat(look.x & 0xffff0000u); }
// Surfaces that are as near as rounding and meshes can tell are in the same place.
bool isBehind(uint a, uint b, vec2 place) {
  float x = nearness(a, place), y = nearness(b, place);
  uvec4 p = surfaces[a + 1u], q = surfaces[b + 1u];
  return abs(x - y) > 2e-6 * abs(x) + uncertainty(p) + uncertainty(q) ? x < y : p.w < q.w;
}

// Moves each surface that is behind the one before it to its place. Lists mostly come from near to
// far, so that it goes to the front. Where hundreds lie in disorder, a limit for the steps keeps
// cards from hanging.
uint sorted(uint first, vec2 place) {
  uint last = first;
  int steps = 0;
  for (uint at = surfaces[last].x; at != 0u; at = surfaces[last].x) {
    if (!isBehind(at, last, place)) {
      last = at;
      continue;
    }
    uint before = 0u, after = first;
    for (; after != last && steps < 20000 && !isBehind(at, after, place); ++steps)
      before = after, after = surfaces[after].x;
    surfaces[last].x = surfaces[at].x;
    surfaces[at].x = after;
    if (before == 0u) first = at;
    else surfaces[before].x = at;
  }
  return first;
}

vec4 factor(uint kind, vec4 c) {  // by the numbers of EBlend
  vec4 f = kind > 4u ? c.aaaa : kind > 2u ? c : vec4(1.0);
  return kind == 1u || kind == 4u || kind == 6u ? 1.0 - f : f;
}

vec4 colors[SAMPLES];

// Tells for which of the samples the order is wrong.
uint blend(uint first, uint samples) {
  uint wrong = 0u;
  vec4 last = vec4(-1e30);
  for (uint at = first; at != 0u; at = surfaces[at].x) {
    vec3 one = uintBitsToFloat(surfaces[at].yzw);
    vec4 near = one.x + uSamples * one.yz;
    uvec4 look = surfaces[at + 1u];
    vec4 c = clamp(vec4(unpackHalf2x16(look.y), unpackHalf2x16(look.z)), 0.0, uMost);
    uvec4 kinds = uvec4(look.x) >> uvec4(4, 7, 10, 13) & 7u;
    vec4 own = c * vec4(factor(kinds.x, c).rgb, factor(kinds.z, c).a);
    vec4 behind = vec4(factor(kinds.y, c).rgb, factor(kinds.w, c).a);
    for (int i = 0; i < SAMPLES; ++i) {
      if ((look.x & samples & 1u << i) == 0u) continue;
      if (near[i] + uncertainty(look) < last[i] - 2e-6 * abs(last[i])) wrong |= 1u << i;
      last[i] = near[i] - uncertainty(look);
      colors[i] = min(own + colors[i] * behind, uMost);
    }
  }
  return wrong;
}

uvec2 pack(vec4 color) { return uvec2(packHalf2x16(color.rg), packHalf2x16(color.ba)); }

void main() {
  int tile = int(lists[numberAt(int(gl_WorkGroupID.x))]);
  ivec2 pixel = 16 * ivec2(tile % tilesAcross(), tile / tilesAcross()) +
                ivec2(gl_LocalInvocationID.xy);
  if (any(greaterThanEqual(pixel, uPart.zw))) return;
  uint head = lists[listOf(pixel)], first = head;
  if (head == 0u) return;
  for (uint left = (1u << SAMPLES) - 1u; left != 0u;) {
    int one = findLSB(left);
    first = sorted(first, vec2(uSamples[0][one], uSamples[1][one]));
    for (int i = 0; i < SAMPLES; ++i)
      if ((left >> i & 1u) != 0u) colors[i] = texelFetch(target, uPart.xy + pixel, i);
    left &= blend(first, left) & ~(1u << one);
  }
  for (int i = 0; i < SAMPLES; i += 2)
    surfaces[head + i / 2] = uvec4(pack(colors[i]), pack(colors[min(i + 1, SAMPLES - 1)]));
}
)";

// Puts the new colours into the target, in those tiles that have lists. Drivers may have no storage
// buffers for vertices.
constexpr char kTiles[] = R"(
layout(location = 0) in int aTile;
layout(location = 7) uniform ivec4 uPart;
void main() {
  int across = (uPart.z + 15) / 16;
  ivec2 tile = ivec2(aTile % across, aTile / across);
  ivec2 corner = min(16 * (tile + ivec2(gl_VertexID & 1, gl_VertexID >> 1)), uPart.zw);
  vec2 place = vec2(corner) / vec2(uPart.zw) * 2.0 - 1.0;
  gl_Position = vec4(place.x, -place.y, 0.0, 1.0);
}
)";
constexpr char kColors[] = R"(
out vec4 color;
void main() {
  uint head = lists[listOf(ivec2(gl_FragCoord.xy) - uPart.xy)];
  if (head == 0u) discard;
  uvec4 two = surfaces[head + uint(gl_SampleID) / 2u];
  uvec2 own = (gl_SampleID & 1) == 0 ? two.xy : two.zw;
  color = vec4(unpackHalf2x16(own.x), unpackHalf2x16(own.y));
}
)";

std::string joined(std::initializer_list<std::string_view> parts) {
  std::string text;
  for (const std::string_view part : parts) text += part;
  return text;
}

bool isDisabled() {
  bool disabled = false;
  krOS::GetEnv(u"LUMIVIST_DISABLE_NEW_TRANSPARENCY", disabled, false);
  return disabled;
}

void setPart(const GlProgram& program, const PixelArea& part) {
  glProgramUniform4i(program.id, Program::kPartLocation, part.left, part.top, part.width,
                     part.height);
}

std::size_t tilesIn(const PixelArea& part) {
  return std::size_t((part.width + 15) / 16) * ((part.height + 15) / 16);
}
// Of the counts and the lists.
std::size_t listsSize(const PixelArea& part) {
  return 4 * (2 + std::size_t(part.width) * part.height + 2 * tilesIn(part));
}
constexpr std::size_t kSurfaceSize = 32;

constexpr int kDraws = 256;  // of one thing that can be told apart

}  // namespace

ClearSurfaces::ClearSurfaces(DeviceData& data) : mData(data), mIsDisabled(isDisabled()) {}

// A large picture is drawn in strips, each as high as there is room for if it is as full as the
// last ones. If there turns out to be more in it, it is drawn again.
void ClearSurfaces::Blend(const std::function<void()>& draw) {
  if (mIsDisabled || !mData.mTargets.Color(0) || mData.mTargets.Color(1)) return draw();
  mData.BindTargets();
  mPart = mData.ToPixels(mData.mState.viewport) &
          PixelArea{0, 0, mData.mTargets.Width(), mData.mTargets.Height()};
  if (mPart.width < 1 || !MakePrograms()) return draw();
  const int end = mPart.top + mPart.height;
  std::size_t most = 1;
  mIsDrawing = true;
  while (mPart.top < end) {
    if (mIsDisabled || !MakeRoom(end - mPart.top)) {
      mPart.height = end - mPart.top;
      draw();
      break;
    }
    const Counts found = Collect(draw);
    if (mIsDisabled) continue;
    const std::size_t inARow = found.surfaces / mPart.height + 1;
    if (found.surfaces >= mSurfaces->Size() / kSurfaceSize) {
      mInARow = inARow;
      continue;
    }
    if (found.tiles > 0) BlendLists(found.tiles);
    mPart.top += mPart.height;
    most = std::max(most, inARow);
  }
  mIsDrawing = false;
  mInARow = most;
}

// Chooses the height of the next strip. False when even a row doesn't fit into the device's memory.
// Drivers may allow no buffers above 128 MB, and no more than 65,535 tiles at once.
bool ClearSurfaces::MakeRoom(int rowsLeft) {
  constexpr std::size_t kMostSurfaces = 3 << 20, kMostPixels = 8 << 20;
  if (mInARow > kMostSurfaces) return false;
  const std::size_t rows = std::min(kMostSurfaces / mInARow, kMostPixels / mPart.width);
  mPart.height = int(std::clamp<std::size_t>(rows, 1, rowsLeft));
  const auto make = [&](std::unique_ptr<GlBuffer>& buffer, std::size_t size) {
    if (buffer && buffer->Size() >= size) return true;
    buffer = std::make_unique<GlBuffer>(mData.mDevice, size + size / 4, nullptr, true);
    if (!buffer->IsMade()) buffer = nullptr;
    return bool(buffer);
  };
  return make(mLists, listsSize(mPart)) &&
         make(mSurfaces, kSurfaceSize * (1 + mInARow * mPart.height));
}

ClearSurfaces::Counts ClearSurfaces::Collect(const std::function<void()>& draw) {
  glClearNamedBufferSubData(mLists->Id(), GL_R32UI, 0, GLsizeiptr(listsSize(mPart)), GL_RED_INTEGER,
                            GL_UNSIGNED_INT, nullptr);
  glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 0, mLists->Id());
  glBindBufferBase(GL_SHADER_STORAGE_BUFFER, 1, mSurfaces->Id());
  mIsCollecting = true;
  draw();
  mIsCollecting = false;
  glMemoryBarrier(GL_SHADER_STORAGE_BARRIER_BIT | GL_BUFFER_UPDATE_BARRIER_BIT);
  Counts counts;
  glGetNamedBufferSubData(mLists->Id(), 0, sizeof counts, &counts);
  return counts;
}

Program ClearSurfaces::Collecting(Program program) {
  const auto rename = [](std::string& text, const char* name) {
    text.replace(text.rfind("main()"), 4, name);
  };
  const bool isStroke = !program.geometry.empty();
  if (!isStroke) rename(program.vertex, "place"), program.vertex += kCorners;
  rename(program.fragment, "shade");
  program.fragment.insert(kVersion.size(), kExtension);
  program.fragment.append(kLists).append(isStroke ? kFlat : kBent).append(kCollect);
  return program;
}

void ClearSurfaces::Adapt(RasterizerValues& rasterizer, DepthStencilValues& depth,
                          BlendValues& blend, PixelArea& scissor) {
  if (!mIsDrawing) return;
  scissor = rasterizer.scissorEnable ? scissor & mPart : mPart;
  rasterizer.scissorEnable = true;
  if (!mIsCollecting) return;
  const BlendValues::Target way =
      blend.targets[0].enable ? blend.targets[0] : BlendValues::Target();
  const int kinds =
      way.source | way.destination << 3 | way.alphaSource << 6 | way.alphaDestination << 9;
  const GlProgram& program = *mData.mActiveProgram;
  setPart(program, mPart);
  // As the shader reads negative ranks, they are the highest: where two things touch, one leaves
  // the nearer one before one enters the other.
  glProgramUniform4i(program.id, Program::kSurfaceLocation, kDraws * mRank + mDraws,
                     -kDraws * mRank + mDraws, kinds << 4, std::bit_cast<int>(mSag));
  mDraws = std::min(mDraws + 1, kDraws - 1);
  rasterizer.multiSampleEnable = true;  // without it, drivers tell the shader other samples
  depth.depthWriteEnable = false;
  for (auto& target : blend.targets) target.colorWrite = kWriteNone;
}

// For the number of samples, which may be higher than was asked for.
bool ClearSurfaces::MakePrograms() {
  GLint samples = 0;  // of a plain target
  glGetIntegerv(GL_SAMPLES, &samples);
  if (samples > 4) return false;
  if (mBlend && mColors && samples == mSamples) return true;
  mSamples = samples;
  Program blend, colors;
  blend.compute =
      joined({kVersion, "#define SAMPLES ", std::to_string(std::max(samples, 1)),
              "\nuniform sampler2D", samples ? "MS" : "", " target;\n", kLists, kBlend});
  colors.vertex = joined({kVersion, kTiles});
  colors.fragment = joined({kVersion, kLists, kColors});
  mBlend = mData.Link(std::move(blend));
  mColors = mData.Link(std::move(colors));
  return mBlend && mColors;
}

void ClearSurfaces::BlendLists(int tiles) {
  ATarget& target = *mData.mTargets.Color(0);
  float places[8] = {};  // across and down, of up to four samples
  for (int i = 0; i < mSamples; ++i) {
    float place[2];
    glGetMultisamplefv(GL_SAMPLE_POSITION, i, place);
    places[i] = place[0] - 0.5f, places[4 + i] = place[1] - 0.5f;
  }
  const bool hasBytes = glFormat(target.Format(), false).type == GL_UNSIGNED_BYTE;
  glProgramUniform1f(mBlend->id, Program::kSurfaceLocation, hasBytes ? 1 : 65504);
  glProgramUniformMatrix2x4fv(mBlend->id, Program::kSurfaceLocation + 1, 1, GL_FALSE, places);
  setPart(*mBlend, mPart);
  mData.BindTexture(0, &target.DrawingTexture(), mData.Sampler({}, false));
  mData.UseProgram(*mBlend);
  glTextureBarrier();
  glDispatchCompute(tiles, 1, 1);

  glMemoryBarrier(GL_SHADER_STORAGE_BARRIER_BIT | GL_VERTEX_ATTRIB_ARRAY_BARRIER_BIT);
  setPart(*mColors, mPart);
  mData.DrawSquares(*mColors, *mLists, listsSize(mPart) - 4 * tilesIn(mPart), tiles, mPart);
  // Some drivers would clear the next lists before these are drawn.
  glMemoryBarrier(GL_SHADER_STORAGE_BARRIER_BIT | GL_BUFFER_UPDATE_BARRIER_BIT);
}

}  // namespace QVR::Devices
