#pragma once

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <new>

#include "zbq/math.h"

// The interface between the ray tracer and its shader modules. A module exports two functions
// for each of its shaders (ZBQ_EXPORT_SHADER) and needs nothing of the ray tracer but this header.
namespace zbq {

constexpr int kInterfaceVersion = 2724;  // the ray tracer loads no module of another version

enum RayKind {
  kCamera = 1,
  kReflection = 2,
  kContinued = 4,
  kOcclusion = 8,  // looks how open a place is
  kShadow = 16,    // goes to a light
  kIndirect = 32
};
enum LobeKind {
  kNoLobe = 0,
  kDiffuse = 1,
  kMixture = 2,
  kMirror = 4,
  kGlossy = 16,
  kStraight = 32
};

// Which operations a shader has; the sum is passed to beginDeclarations.
enum EntryFlag {
  kShade = 1,
  kTransmission = 2,
  kEvaluate = 4,
  kSample = 8,
  kLight = 32,
  kEnvironment = 64
};

enum VaryingKind { kVaryingFloat2 = 1, kVaryingFloat3 = 2, kVaryingFloat4 = 3 };

constexpr int kHighlightFree = 1000001;  // LightSample::kind of a light that makes no highlights

// Each lookup overwrites all four channels.
class HostTexture {
 public:
  virtual void lookup(Vec4f& out, float u) const = 0;
  virtual void lookup(Vec4f& out, const Vec2f& uv) const = 0;
  virtual void lookup(Vec4f& out, const Vec3f& direction) const = 0;

 protected:
  ~HostTexture() = default;
};

struct TextureHandle {
  const HostTexture* texture = nullptr;  // null: no texture
  std::int32_t id = -1;
  bool operator==(const TextureHandle&) const = default;
};

template <class Coordinates>  // float, Vec2f or, for a cube texture, a Vec3f direction
Vec4f lookupTexture(const TextureHandle& handle, const Coordinates& at) {
  Vec4f rgba(0, 0, 0, 1);
  if (handle.texture) handle.texture->lookup(rgba, at);
  return rgba;
}

// A hit and what the shader makes of it. Positions and directions are in world space, directions
// and normals have unit length. All three normals are turned toward the ray.
struct ShadingContext {
  // Start of this stretch of the ray. Where that comes out of a solid, it lies as far away as the
  // ray went through what sections leave of the solid.
  Vec3f rayOrigin;
  Vec3f rayDirection;  // toward the surface
  Vec3f position;
  Vec3f shadingNormal;
  Vec3f geometricNormal;
  Vec3f objectPosition;  // these two in the mesh's own space
  Vec3f objectNormal;
  Vec2f raster;  // pixels from the upper left corner of the viewport, with fractions
  std::int32_t imageSize[2] = {0, 0};  // viewport in pixels
  std::byte unused0[12];
  float mediumIor = 1;  // index of refraction before the surface
  float exitIor = 1;    // and beyond it; sampleScattering may change it
  Mat4f worldToObject;
  Mat4f objectTransform;  // object to world
  std::int32_t rayKind = kCamera;
  bool frontSide = true;  // the ray meets the outer side
  // Result on the outer side of a solid: what light loses inside, as exp(-absorption * length). The
  // shader takes it off where a ray comes out again, the ray tracer where it ends on something
  // inside or comes out of a section.
  Vec3f exitAbsorption;
  // Result, before anything is asked: the surface stands for one of the surroundings, on which only
  // the shadows of other things are shown. Its own kind doesn't occlude it.
  bool catchesShadows = false;
  bool wets = false;  // Result: a liquid, which leaves no air before what it stands against
  std::byte unused1[70];

  // Results of shade and transmission.
  Vec4f color{0, 0, 0, 1};
  Vec3f transmission;

  // evaluateScattering reads the direction, sampleScattering writes it; it points away from the
  // surface. Both write the rest.
  Vec3f sampleDirection;
  Vec3f sampleValue;
  float sampleCosine = 0;
  float sampleInversePdf = 0;
  std::int32_t sampleKind = kNoLobe;  // LobeKind
  bool allowDiffuseSample = false;    // lobes that sampleScattering may choose from
  bool allowGlossySample = false;
  bool allowMirrorSample = false;
  bool allowTransmission[3] = {false, false, false};  // the same three, through the surface

  // The light being asked, and what its shader answers.
  Vec3f lightPosition;
  Vec3f lightDirection;  // from the light toward the point
  Vec3f spotAxis;
  float lightDistance = 0;
  Vec3f lightColor;
  Vec3f lightTransmission{1, 1, 1};

  std::byte unused2[4];
  bool cameraPath = true;          // the ray has only passed through surfaces on its way here
  bool cutoutPassThrough = false;  // result: the ray goes on as if nothing were here
  bool totallyReflected = false;   // by glass, or it would be a camera path
  std::byte unused3[21];
  std::byte varyings[56] = {};  // each vertex attribute at the offset that the shader declared

  template <class T>
  T varying(int offset) const {
    T value;
    std::memcpy(&value, varyings + offset, sizeof value);
    return value;
  }

  // The normals of the outer side, whichever side the ray meets.
  void outwardNormals(Vec3f& normal, Vec3f& geometric) const {
    const bool turned = !frontSide && dot(rayDirection, geometricNormal) < 0;
    normal = turned ? -shadingNormal : shadingNormal;
    geometric = turned ? -geometricNormal : geometricNormal;
  }
};

// Shader modules are built apart from the ray tracer, so the places are part of the interface.
#define ZBQ_AT(member, offset) static_assert(offsetof(ShadingContext, member) == offset)
ZBQ_AT(rayOrigin, 0);
ZBQ_AT(rayDirection, 12);
ZBQ_AT(position, 24);
ZBQ_AT(shadingNormal, 36);
ZBQ_AT(geometricNormal, 48);
ZBQ_AT(objectPosition, 60);
ZBQ_AT(objectNormal, 72);
ZBQ_AT(raster, 84);
ZBQ_AT(imageSize, 92);
ZBQ_AT(mediumIor, 112);
ZBQ_AT(exitIor, 116);
ZBQ_AT(worldToObject, 120);
ZBQ_AT(objectTransform, 184);
ZBQ_AT(rayKind, 248);
ZBQ_AT(frontSide, 252);
ZBQ_AT(exitAbsorption, 256);
ZBQ_AT(catchesShadows, 268);
ZBQ_AT(wets, 269);
ZBQ_AT(color, 340);
ZBQ_AT(transmission, 356);
ZBQ_AT(sampleDirection, 368);
ZBQ_AT(sampleValue, 380);
ZBQ_AT(sampleCosine, 392);
ZBQ_AT(sampleInversePdf, 396);
ZBQ_AT(sampleKind, 400);
ZBQ_AT(allowDiffuseSample, 404);
ZBQ_AT(allowGlossySample, 405);
ZBQ_AT(allowMirrorSample, 406);
ZBQ_AT(allowTransmission, 407);
ZBQ_AT(lightPosition, 412);
ZBQ_AT(lightDirection, 424);
ZBQ_AT(spotAxis, 436);
ZBQ_AT(lightDistance, 448);
ZBQ_AT(lightColor, 452);
ZBQ_AT(lightTransmission, 464);
ZBQ_AT(cameraPath, 480);
ZBQ_AT(cutoutPassThrough, 481);
ZBQ_AT(varyings, 504);
#undef ZBQ_AT
static_assert(sizeof(ShadingContext) == 560 && sizeof(TextureHandle) == 16);

// Light arriving at a point from one light. Valid until the shading call that asked returns.
struct LightSample {
  Vec3f direction;        // toward the light
  float weight = 1;       // the share that falls on the surface: the cosine of direction and N
  Vec3f color;            // arriving, shadow applied
  Vec3f unshadowedColor;  // without the shadow
  Vec3f transmission;     // the shadow: 1 = unblocked
  std::int32_t kind = 0;  // the light's tag, kHighlightFree for one without highlights
  const LightSample* next = nullptr;
};

// What a shader may ask of the ray tracer during a shading call. P is a point on the surface and N
// a unit normal there. Importance is the share that the answer has in the caller's result; rays
// that matter too little come back black.
class ShadingServices {
 public:
  virtual const LightSample* lightSamples(int selector, const Vec3f& P, const Vec3f& N) = 0;
  virtual Vec3f ambientLight(const Vec3f& P, const Vec3f& N) = 0;
  virtual Vec3f shadowTransmission(const Vec3f& P, const Vec3f& lightPosition) = 0;

  virtual Vec3f traceRay(int kind, const Vec3f& origin, const Vec3f& direction,
                         float importance) = 0;
  virtual Vec3f traceReflection(const Vec3f& origin, const Vec3f& direction, float importance) = 0;
  // What lies behind the surface in a straight line.
  virtual Vec4f traceBehind(const Vec3f& P, const Vec3f& direction, float importance) = 0;
  virtual Vec3f traceAnisotropicReflection(const Vec3f& origin, const Vec3f& direction,
                                           const Vec3f& T, const Vec3f& B, float alongT,
                                           float alongB, float importance) = 0;
  virtual Vec3f traceGlossyReflection(const Vec3f& origin, const Vec3f& direction, float roughness,
                                      float importance) = 0;
  virtual Vec4f traceRefraction(const Vec3f& origin, const Vec3f& direction, float roughness,
                                float importance) = 0;

  virtual Vec3f ambientOcclusion(const Vec3f& P, const Vec3f& N, float importance) = 0;  // 1: open
  virtual Vec3f indirectDiffuse(const Vec3f& P, const Vec3f& N, float importance) = 0;

  virtual float randomFloat() = 0;  // these two in [0, 1)
  virtual Vec2f randomSample2D() = 0;

  // Smooth noise in [-1, 1].
  virtual float noise(const Vec4f& point) = 0;
  virtual float noise3D(const Vec3f& point) = 0;
  virtual float noise2D(const Vec2f& point) = 0;

  // Values of their own for each cell of the integer lattice, in [-1, 1].
  virtual float latticeNoise3(const Vec3f& cell) = 0;
  virtual Vec3f cellPoint(const Vec3f& cell) = 0;

  // Smooth noise in [0, 1], made for the Noise and Tile nodes of asset materials.
  virtual float noise4(const Vec4f& point) = 0;
  virtual float noise2(const Vec2f& point) = 0;
  virtual float noise1(float x) = 0;

 protected:
  ~ShadingServices() = default;
};

class IShaderBase;

// Takes down a shader's parameters: first beginDeclarations, then every parameter with its name
// and the member that holds it, then the vertex attributes with their place in
// ShadingContext::varyings. The results have no meaning.
class ParameterDeclarator {
 public:
  virtual int beginDeclarations(IShaderBase* shader, int entryFlags) = 0;
  virtual int declareBool(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareInt(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareFloat(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareFloat2(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareFloat3(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareFloat4(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareMatrix3(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareMatrix4(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareTexture1D(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareTexture2D(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareTextureCube(IShaderBase* shader, const char* name, void* member) = 0;
  virtual int declareVarying(IShaderBase* shader, int kind, const char* name, int offset) = 0;

 protected:
  ~ParameterDeclarator() = default;
};

// A shader holds nothing but its parameters. Shading calls run on several threads at once and
// never change it; updateParameters never runs beside them.
class IShaderBase {
 public:
  virtual ~IShaderBase() = default;
  virtual int declareParameters(ParameterDeclarator& declarator) = 0;
  // Copies every declared parameter from a block in which it lies as far from the start as in
  // this object; another object of the class will do.
  virtual void updateParameters(const void* block) = 0;
  virtual int getClassRevision() const = 0;
  virtual int getShaderKind() const = 0;
};

// Takes a member of a shader from such a block.
template <class T>
void updateFrom(const void* block, const IShaderBase& shader, T& member) {
  const std::ptrdiff_t offset =
      reinterpret_cast<const std::byte*>(&member) - reinterpret_cast<const std::byte*>(&shader);
  std::memcpy(&member, static_cast<const std::byte*>(block) + offset, sizeof member);
}

class MaterialShader : public IShaderBase {
 public:
  int getClassRevision() const override { return 1; }
  int getShaderKind() const override { return 0; }

  virtual void shade(ShadingServices& services, ShadingContext& context) const = 0;
  // How much light a shadow ray keeps as it crosses the surface.
  virtual void transmission(ShadingServices&, ShadingContext&) const {}
  // For indirect light: the reflectance toward sampleDirection, and a direction to go on in.
  virtual void evaluateScattering(ShadingServices&, ShadingContext&) const {}
  virtual void sampleScattering(ShadingServices&, ShadingContext&) const {}
  virtual void reservedOperation() {}
  // Whether transmission answers 0 wherever it is asked, as long as the parameters stay: shadow
  // rays then needn't ask.
  virtual bool isOpaque() const { return false; }
};

class LightShader : public IShaderBase {
 public:
  int getClassRevision() const override { return 1; }
  int getShaderKind() const override { return 1; }

  // Writes lightColor, and lightTransmission where a shadow falls.
  virtual void shade(ShadingServices& services, ShadingContext& context) const = 0;
};

class EnvironmentShader : public IShaderBase {
 public:
  int getClassRevision() const override { return 1; }
  int getShaderKind() const override { return 2; }

  // Writes into color what a ray sees that leaves the scene.
  virtual void shade(ShadingServices& services, ShadingContext& context) const = 0;
};

}  // namespace zbq

// Publishes class zbq::Name as shader "Name". The caller of Name_create owns the object.
#define ZBQ_EXPORT_SHADER(Name)                                                         \
  extern "C" __attribute__((visibility("default"))) zbq::IShaderBase* Name##_create() { \
    return new (std::nothrow) zbq::Name();                                              \
  }                                                                                     \
  extern "C" __attribute__((visibility("default"))) int Name##_getAPIVersion() {        \
    return zbq::kInterfaceVersion;                                                      \
  }

// Second names of the same things, as generated materials spell them.
namespace zbq {

using ShaderHost = ShadingServices;
using ShadingState = ShadingContext;
using TextureRef = TextureHandle;

inline void copyParameters(IShaderBase& s, const void* block) { s.updateParameters(block); }
inline int getKindRevision(const IShaderBase& s) { return s.getClassRevision(); }
inline int constantQuery(const IShaderBase& s) { return s.getClassRevision(); }
inline int shaderKind(const IShaderBase& s) { return s.getShaderKind(); }
inline void onShaderHook(MaterialShader& s) { s.reservedOperation(); }
inline void emptyHook(MaterialShader& s) { s.reservedOperation(); }
inline void computeTransparency(const MaterialShader& s, ShaderHost& host, ShadingState& state) {
  s.transmission(host, state);
}
inline void shadowTransmission(const MaterialShader& s, ShaderHost& host, ShadingState& state) {
  s.transmission(host, state);
}
inline void evaluateBrdf(const MaterialShader& s, ShaderHost& host, ShadingState& state) {
  s.evaluateScattering(host, state);
}
inline void sampleBrdf(const MaterialShader& s, ShaderHost& host, ShadingState& state) {
  s.sampleScattering(host, state);
}

inline int declareShaderFlags(ParameterDeclarator& d, IShaderBase* s, int entryFlags) {
  return d.beginDeclarations(s, entryFlags);
}
inline int declareGlobalTexture(ParameterDeclarator& d, IShaderBase* s, const char* name,
                                void* member) {
  return d.declareTexture1D(s, name, member);
}
inline int declareTexture(ParameterDeclarator& d, IShaderBase* s, const char* name, void* member) {
  return d.declareTexture2D(s, name, member);
}

inline const LightSample* getLightSamples(ShaderHost& host, std::nullptr_t, const Vec3f& P,
                                          const Vec3f& N) {
  return host.lightSamples(0, P, N);
}
inline Vec3f irradiance(ShaderHost& host, const Vec3f& P, const Vec3f& N) {
  return host.ambientLight(P, N);
}
inline Vec3f ambientLight(ShaderHost& host, const Vec3f& P, const Vec3f& N, float importance) {
  return host.indirectDiffuse(P, N, importance);
}
inline Vec4f traceContinuation(ShaderHost& host, const Vec3f& P, const Vec3f& direction,
                               float importance) {
  return host.traceBehind(P, direction, importance);
}
inline Vec3f traceReflection(ShaderHost& host, const Vec3f& P, const Vec3f& direction,
                             float glossiness, float importance) {
  return host.traceGlossyReflection(P, direction, glossiness, importance);
}
inline Vec3f occlusionQuery(ShaderHost& host, const Vec3f& P, const Vec3f& N, float importance) {
  return host.ambientOcclusion(P, N, importance);
}
inline float random1(ShaderHost& host) { return host.randomFloat(); }
inline Vec2f random2(ShaderHost& host) { return host.randomSample2D(); }
inline float noise3(ShaderHost& host, const Vec3f& point) { return host.noise3D(point); }

}  // namespace zbq
