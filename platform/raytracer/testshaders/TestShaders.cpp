/*
 * Nine shaders whose results can be worked out by hand: seven materials, a light and an
 * environment. Each keeps its parameters in a struct called values, and declareParameters reports
 * the entry points and the addresses of the parameters, if there are some. New values then arrive
 * through updateParameters, so the order is declare, update, shade. The shading methods are const:
 * they read values and the context, may ask the services for light or further rays, and leave
 * their result in the context.
 */
#include <limits>

#include "zbq/shader.h"

// Shaders that the ray tracer's tests load like any others.
namespace zbq {
namespace {

// Offers a shader's few parameters and copies them as the interface asks.
template <class Base, class Own>
class Simple : public Base {
 public:
  // The block mirrors the object: device.cpp stores a parameter at its distance from the object's
  // start. That is why the object itself is passed along with the member to be filled.
  void updateParameters(const void* block) override {
    // The cast is valid only if Own is the class that derives from this base, as in Matte :
    // Simple<MaterialShader, Matte>.
    updateFrom(block, *this, static_cast<Own&>(*this).values);
  }
};

}  // namespace

// Diffuse: direct light times occlusion, ambient and indirect light.
class Matte final : public Simple<MaterialShader, Matte> {
 public:
  struct Values {
    Vec3f color{0.5f, 0.5f, 0.5f};
    float occlusion = 0, ambient = 0, indirect = 0;
    TextureHandle map;
  } values;

  // The result is that of the last declaration alone. The uv pair takes bytes 8 to 15 of the
  // varyings, and shade must read it from the same offset.
  int declareParameters(ParameterDeclarator& d) override {
    d.beginDeclarations(this, kShade | kTransmission | kEvaluate | kSample);
    d.declareFloat3(this, "color", &values.color);
    d.declareFloat(this, "occlusion", &values.occlusion);
    d.declareFloat(this, "ambient", &values.ambient);
    d.declareFloat(this, "indirect", &values.indirect);
    d.declareTexture2D(this, "map", &values.map);
    return d.declareVarying(this, kVaryingFloat2, "uv", 8);
  }
  void shade(ShadingServices& s, ShadingContext& c) const override {
    Vec3f light;
    // A null list means no light and ends the loop at once. The sample's weight is the only factor
    // here; the shader adds no cosine of its own.
    for (const LightSample* l = s.lightSamples(0, c.position, c.shadingNormal); l; l = l->next)
      light += l->color * l->weight;
    // A share of zero skips the service altogether, here and in the two steps below.
    if (values.ambient > 0) light += s.ambientLight(c.position, c.shadingNormal) * values.ambient;
    if (values.indirect > 0)
      light += s.indirectDiffuse(c.position, c.shadingNormal, 1) * values.indirect;
    // Comes last because it dims the whole sum, not just the direct light. With an occlusion of
    // 0.25 and a service result of 0.6 the factor is 1 + 0.25 * (0.6 - 1) = 0.9.
    if (values.occlusion > 0)
      light *= lerp(Vec3f(1), s.ambientOcclusion(c.position, c.shadingNormal, 1), values.occlusion);
    Vec3f color = values.color;
    if (values.map.texture) color *= lookupTexture(values.map, c.varying<Vec2f>(8)).rgb();
    c.color = {light * color, 1};
  }
  bool isOpaque() const override { return true; }
  // The value leaves out the cosine, which goes into a field of its own. Dividing by pi keeps a
  // surface from scattering more than its colour allows.
  void evaluateScattering(ShadingServices&, ShadingContext& c) const override {
    c.sampleValue = values.color * (1 / 3.1415927f);
    c.sampleCosine = dot(c.sampleDirection, c.shadingNormal);
  }
  void sampleScattering(ShadingServices& s, ShadingContext& c) const override {
    const Vec2f r = s.randomSample2D();
    // Uniform on the unit sphere, since equal steps in z cut off equal areas: r = (0.5, 0) gives z
    // = 0, side = 1 and the point (1, 0, 0). The factor 1.0001 below keeps the sum from vanishing
    // when the point lies exactly opposite the normal.
    const float z = 2 * r.x - 1, around = 6.2831853f * r.y, side = std::sqrt(1 - z * z);
    // A point on the sphere that touches the surface: distributed like the cosine.
    const Vec3f d = normalize(c.shadingNormal * 1.0001f +
                              Vec3f(side * std::cos(around), side * std::sin(around), z));
    c.sampleDirection = d;
    c.sampleValue = values.color * (1 / 3.1415927f);
    c.sampleCosine = dot(d, c.shadingNormal);
    // The density is cosine / pi, so value * cosine * inverse density comes to the plain colour
    // for whatever direction was drawn. The cosine stays above zero thanks to the slightly
    // lengthened normal.
    c.sampleInversePdf = 3.1415927f / c.sampleCosine;
    c.sampleKind = kDiffuse;
  }
};

// Bends light on both sides, without reflections; keeps nine tenths at each.
class ClearGlass final : public Simple<MaterialShader, ClearGlass> {
 public:
  struct Values {
    float ior = 1.5f, roughness = 0;
  } values;

  int declareParameters(ParameterDeclarator& d) override {
    d.beginDeclarations(this, kShade | kTransmission);
    d.declareFloat(this, "roughness", &values.roughness);
    return d.declareFloat(this, "ior", &values.ior);
  }
  void shade(ShadingServices& s, ShadingContext& c) const override {
    // The ratio of the index on the ray's side to that beyond: 1 / 1.5 on the way in, 1.5 on the
    // way out.
    const float eta = c.frontSide ? 1 / values.ior : values.ior;
    const float cosine = -dot(c.rayDirection, c.shadingNormal);
    // The squared cosine of the refracted ray by Snell's law. On the way out with cosine 0.6 it is
    // 1 - 2.25 * 0.64 = -0.44: no refracted ray exists, and the direction is mirrored instead. The
    // square root is taken only when k isn't negative.
    const float k = 1 - eta * eta * (1 - cosine * cosine);
    const Vec3f direction =
        k < 0 ? c.rayDirection + c.shadingNormal * (2 * cosine)
              : c.rayDirection * eta + c.shadingNormal * (eta * cosine - std::sqrt(k));
    c.color = {s.traceRefraction(c.position, direction, values.roughness, 0.9f).rgb() * 0.9f, 1};
  }
  // The same 0.9 as in shade, but without the bend; a pane with two sides lets 0.81 through.
  void transmission(ShadingServices&, ShadingContext& c) const override {
    c.transmission = Vec3f(0.9f);
  }
};

class PerfectMirror final : public Simple<MaterialShader, PerfectMirror> {
 public:
  struct Values {
    float roughness = 0;
  } values;

  int declareParameters(ParameterDeclarator& d) override {
    d.beginDeclarations(this, kShade);
    return d.declareFloat(this, "roughness", &values.roughness);
  }
  // The normal enters twice, so its sign doesn't matter. The ray (0.6, 0, -0.8) on a normal along
  // z leaves as (0.6, 0, 0.8).
  void shade(ShadingServices& s, ShadingContext& c) const override {
    const Vec3f& n = c.shadingNormal;
    const Vec3f direction = c.rayDirection - n * (2 * dot(c.rayDirection, n));
    c.color = {s.traceGlossyReflection(c.position, direction, values.roughness, 1), 1};
  }
};

// Sends out two rays as if each were all that is seen.
class Lacquer final : public Simple<MaterialShader, Lacquer> {
 public:
  // Empty but required, because Simple names values in updateParameters.
  struct Values {
  } values;
  int declareParameters(ParameterDeclarator& d) override {
    return d.beginDeclarations(this, kShade);
  }
  void shade(ShadingServices& s, ShadingContext& c) const override {
    const Vec3f &n = c.shadingNormal, &d = c.rayDirection;
    const Vec3f mirrored = s.traceReflection(c.position, d - n * (2 * dot(d, n)), 1);
    // Halving the sum keeps white at white: 0.8 mirrored and 0.4 from behind give 0.6. The second
    // ray goes on in the old direction, unbent.
    c.color = {(mirrored + s.traceRefraction(c.position, d, 0, 1).rgb()) * 0.5f, 1};
  }
};

class Invisible final : public Simple<MaterialShader, Invisible> {
 public:
  struct Values {
  } values;
  int declareParameters(ParameterDeclarator& d) override {
    return d.beginDeclarations(this, kShade | kTransmission | kSample);
  }
  // Sets a flag instead of a colour; c.color stays as it was. sampleScattering does the same, so
  // that both entry points agree.
  void shade(ShadingServices&, ShadingContext& c) const override { c.cutoutPassThrough = true; }
  void transmission(ShadingServices&, ShadingContext& c) const override {
    c.transmission = Vec3f(1);
  }
  void sampleScattering(ShadingServices&, ShadingContext& c) const override {
    c.cutoutPassThrough = true;
  }
};

// A share of what lies behind, the rest in its colour.
class Veil final : public Simple<MaterialShader, Veil> {
 public:
  struct Values {
    Vec3f color{1, 0, 0};
    float clear = 0.5f;
  } values;
  int declareParameters(ParameterDeclarator& d) override {
    d.beginDeclarations(this, kShade | kTransmission);
    d.declareFloat(this, "clear", &values.clear);
    return d.declareFloat3(this, "color", &values.color);
  }
  // Mixes alpha along with the colour. With clear at 0.25 the result is three quarters of the own
  // colour and a quarter of what the ray brings back.
  void shade(ShadingServices& s, ShadingContext& c) const override {
    c.color =
        lerp(Vec4f(values.color, 1), s.traceBehind(c.position, c.rayDirection, 1), values.clear);
  }
  void transmission(ShadingServices&, ShadingContext& c) const override {
    c.transmission = Vec3f(values.clear);
  }
  // The answer hangs on a parameter, so it holds only until the next update. Shader::update
  // therefore asks again after handing over new values.
  bool isOpaque() const override { return values.clear == 0; }
};

class NotANumber final : public Simple<MaterialShader, NotANumber> {
 public:
  struct Values {
  } values;
  int declareParameters(ParameterDeclarator& d) override {
    return d.beginDeclarations(this, kShade);
  }
  // Red is not a number and blue is negative, while green and alpha are ordinary, so a test can
  // tell how bad channels are treated next to good ones.
  void shade(ShadingServices&, ShadingContext& c) const override {
    c.color = {std::numeric_limits<float>::quiet_NaN(), 1, -1, 1};
  }
};

class Lamp final : public Simple<LightShader, Lamp> {
 public:
  struct Values {
    Vec3f color{1, 1, 1};
  } values;
  int declareParameters(ParameterDeclarator& d) override {
    d.beginDeclarations(this, kLight);
    return d.declareFloat3(this, "color", &values.color);
  }
  // The colour doesn't fall off with distance, which keeps expected values simple. What blocks the
  // way to the lamp is reported separately and not multiplied in.
  void shade(ShadingServices& s, ShadingContext& c) const override {
    c.lightColor = values.color;
    c.lightTransmission = s.shadowTransmission(c.position, c.lightPosition);
  }
};

// A panorama, or one colour below the horizon and another above; alpha 0 for the camera.
class Sky final : public Simple<EnvironmentShader, Sky> {
 public:
  struct Values {
    Vec3f above{1, 1, 1}, below{1, 1, 1};
    bool isLight = false;  // indirect light must not find it again
    TextureHandle panorama;
  } values;
  int declareParameters(ParameterDeclarator& d) override {
    d.beginDeclarations(this, kEnvironment);
    d.declareFloat3(this, "above", &values.above);
    d.declareFloat3(this, "below", &values.below);
    d.declareTexture2D(this, "panorama", &values.panorama);
    // Setters find a parameter by the declared string, not by the member's name, and here the two
    // differ.
    return d.declareBool(this, "u_hasLightRepresentation", &values.isLight);
  }
  void shade(ShadingServices&, ShadingContext& c) const override {
    // Leaves c.color untouched.
    if (c.rayKind == kIndirect && values.isLight) return;
    // A ray exactly along the horizon, z = 0, takes the lower colour. A panorama replaces both.
    Vec3f color = c.rayDirection.z > 0 ? values.above : values.below;
    if (values.panorama.texture)
      color = lookupTexture(values.panorama, directionToLatLong(c.rayDirection)).rgb();
    c.color = {color, c.rayKind == kCamera ? 0.f : 1.f};
  }
};

}  // namespace zbq

// TestScene asks for shaders by these names as strings, so renaming a class means changing the
// callers too.
ZBQ_EXPORT_SHADER(Matte)
ZBQ_EXPORT_SHADER(ClearGlass)
ZBQ_EXPORT_SHADER(PerfectMirror)
ZBQ_EXPORT_SHADER(Lacquer)
ZBQ_EXPORT_SHADER(Invisible)
ZBQ_EXPORT_SHADER(Veil)
ZBQ_EXPORT_SHADER(NotANumber)
ZBQ_EXPORT_SHADER(Lamp)
ZBQ_EXPORT_SHADER(Sky)
