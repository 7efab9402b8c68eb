#pragma once

// What stands before the functions in every shader, so that the callers' texts compile as they are.
// Matrices hold rows: M[i] is the stored row i, and mul(M, v) transforms v as a row vector.
namespace QVR::Devices {

inline constexpr char kCommonPrelude[] = R"(#version 450 core
#define float2 vec2
#define float3 vec3
#define float4 vec4
#define float2x2 mat2
#define float3x3 mat3
#define float4x4 mat4
#define texture1D int
#define texture2D int
#define texture3D int
#define textureCUBE int
#define sampler1D sampler2D
#define samplerCUBE samplerCube
#define lerp mix
#define frac fract
#define atan2 atan
#define rsqrt inversesqrt
struct irradiance { vec3 diffuseI, specularI, L; };
float saturate(float x) { return clamp(x, 0.0, 1.0); }
vec2 saturate(vec2 x) { return clamp(x, 0.0, 1.0); }
vec3 saturate(vec3 x) { return clamp(x, 0.0, 1.0); }
vec4 saturate(vec4 x) { return clamp(x, 0.0, 1.0); }
vec2 mul(mat2 m, vec2 v) { return m * v; }
vec2 mul(vec2 v, mat2 m) { return v * m; }
vec3 mul(mat3 m, vec3 v) { return m * v; }
vec3 mul(vec3 v, mat3 m) { return v * m; }
vec4 mul(mat4 m, vec4 v) { return m * v; }
vec4 mul(vec4 v, mat4 m) { return v * m; }
mat3 mul(mat3 a, mat3 b) { return a * b; }
mat4 mul(mat4 a, mat4 b) { return a * b; }
vec3 unit(vec3 v) { return v * inversesqrt(max(dot(v, v), 1e-30)); }
)";

inline constexpr char kVertexPrelude[] = R"(
layout(location = 0) in vec3 aPosition;
layout(location = 1) in vec3 aNormal;
layout(location = 2) in vec4 aColor;
layout(location = 3) in vec2 aU0;
layout(location = 4) in vec2 aU1;
invariant gl_Position;
)";

inline constexpr char kPixelPrelude[] = R"(
#define ddx dFdx
#define ddy dFdy
void clip(float x) { if (x < 0.0) discard; }
void clip(vec2 x) { if (any(lessThan(x, vec2(0.0)))) discard; }
void clip(vec3 x) { if (any(lessThan(x, vec3(0.0)))) discard; }
void clip(vec4 x) { if (any(lessThan(x, vec4(0.0)))) discard; }
vec4 tex1D(sampler2D s, float u) { return texture(s, vec2(u, 0.5)); }
vec4 tex2D(sampler2D s, vec2 uv) { return texture(s, uv); }
vec4 tex2D(sampler2D s, vec2 uv, vec2 dx, vec2 dy) { return textureGrad(s, uv, dx, dy); }
vec4 tex3D(sampler3D s, vec3 uvw) { return texture(s, uvw); }
vec4 texCUBE(samplerCube s, vec3 direction) { return texture(s, direction); }
)";

// `uEye.w` is 1 for a perspective camera and 0 for a parallel one. `uEyeToClip` is view and
// projection for places that are counted from `uEye`.
inline constexpr char kUniforms[] = R"(
layout(std140, binding = 0) uniform Pass {
  mat4 uView, uViewInverse, uProjection, uEyeToClip;
  vec4 uEye, uViewDirection;
};
layout(location = 0) uniform mat4 uWorld;
layout(location = 4) uniform mat4 uWorldInverse;
layout(location = 5) uniform vec4 uObjectID;
vec3 toEye(vec3 p) { return uEye.w != 0.0 ? unit(uEye.xyz - p) : -uViewDirection.xyz; }
)";

inline constexpr char kVertexFunctions[] = R"(
vec3 worldNormal() { return (vec4(aNormal, 0.0) * uWorldInverse).xyz; }
)";

// The directions in which the coordinates grow on the surface, from the pixel's neighbours.
inline constexpr char kPixelFunctions[] = R"(
vec3 along(vec3 p, vec2 uv, vec2 axis) {
  vec3 px = dFdx(p), py = dFdy(p);
  vec2 ux = dFdx(uv), uy = dFdy(uv);
  vec3 d = axis.x * (px * uy.y - py * ux.y) + axis.y * (py * ux.x - px * uy.x);
  return unit(d * sign(ux.x * uy.y - ux.y * uy.x));
}
vec3 alongU(vec3 p, vec2 uv) { return along(p, uv, vec2(1.0, 0.0)); }
vec3 alongV(vec3 p, vec2 uv) { return along(p, uv, vec2(0.0, 1.0)); }
)";

// One expression everywhere: what is drawn again must meet its own depth. The eye is taken from the
// node's place first: far from the origin, world coordinates leave the depths no digits.
inline constexpr char kVertexPosition[] = R"(  vec4 turned = mat3x4(uWorld) * aPosition;
  vec4 world = turned + uWorld[3];
  gl_Position = uEyeToClip * (turned + (uWorld[3] - vec4(uEye.xyz * world.w, 0.0)));
)";

// Draws wide lines, which the graphics interface leaves notched at their bends. A triangle stands
// for the line from its second corner to its third, and its first is where the line before began.
// The bend between the two is rounded on its outer side; ends stay straight.
inline constexpr char kStrokeShader[] = R"(#version 450 core
layout(triangles) in;
layout(triangle_strip, max_vertices = 22) out;
layout(location = 6) uniform vec3 uStroke;  // half the viewport and half the width, in pixels

float depth(vec4 p) { return p.z + p.w; }  // behind the near plane
vec4 inFront(vec4 p, vec4 other) {
  return depth(p) < 0.0 && depth(other) > 0.0
             ? mix(p, other, depth(p) / (depth(p) - depth(other))) : p;
}
vec2 sideOf(vec4 from, vec4 to) {
  vec2 way = (to.xy / to.w - from.xy / from.w) * uStroke.xy;
  return vec2(-way.y, way.x) * inversesqrt(max(dot(way, way), 1e-30)) * uStroke.z;
}
void put(vec4 p, vec2 pixels) {
  gl_Position = vec4(p.xy + pixels / uStroke.xy * p.w, p.zw);
  EmitVertex();
}

void main() {
  vec4 before = gl_in[0].gl_Position, start = gl_in[1].gl_Position, end = gl_in[2].gl_Position;
  if (max(depth(start), depth(end)) <= 0.0) return;
  vec4 from = inFront(start, end), to = inFront(end, start);
  vec2 side = sideOf(from, to);
  put(from, side);
  put(from, -side);
  put(to, side);
  put(to, -side);
  EndPrimitive();

  if (before == start || depth(start) < 0.0) return;
  vec2 old = sideOf(inFront(before, start), start);
  float angle = atan(old.x * side.y - old.y * side.x, dot(old, side));
  float outer = angle > 0.0 ? -1.0 : 1.0;
  int steps = 1 + int(abs(angle) * 2.5);
  for (int i = 0; i <= steps; ++i) {
    float c = cos(angle * i / steps), s = sin(angle * i / steps);
    vec2 turned = vec2(c * old.x - s * old.y, s * old.x + c * old.y);
    put(start, outer * (i < steps ? turned : side));
    put(start, vec2(0.0));
  }
  EndPrimitive();
}
)";

}  // namespace QVR::Devices
