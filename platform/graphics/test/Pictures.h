#pragma once

#include "QVR/Scripts.h"

// What the tests that draw share.
namespace QVR::Test {

using namespace Graphics;

constexpr int kWidth = 160, kHeight = 120;

// The process's device, with its toolkit started. Null, and a failed test, when there is none.
Devices::AVirtualDevice* device();

// A colour and a depth target, bound and cleared.
struct Canvas {
  explicit Canvas(Objects::EFormat format = Objects::kFormatBGRA8, int samples = 1);
  ~Canvas();
  Objects::AutoPtr<Devices::ATarget> color, depth;
};

struct Pixel {
  int red, green, blue, alpha;
  bool operator==(const Pixel&) const = default;
};
void PrintTo(const Pixel& pixel, std::ostream* out);

// The target's pixels as bytes, whatever its format.
std::vector<Pixel> pixels(Devices::ATarget& target);
Pixel pixelAt(Devices::ATarget& target, int x, int y);  // y from the top

// Compares with the picture stored under that name: the mean difference stays below one step of
// 255, and fewer than one pixel in 200 is off by more than 16. What was drawn is written to the
// folder for temporary files when it differs. With a `grain`, squares of so many pixels count as
// one: releases of the font libraries smooth the edges of letters differently.
void expectPicture(Devices::ATarget& target, const char* name, int grain = 1);

// A camera at `eye` that looks at the origin, z up.
Devices::ARenderCamera* camera(const vec3<float>& eye, float fovDegrees = 40);

// A ball of radius 1 with normals and coordinates, a box from -0.5 to 0.5, and a square from -1 to
// 1 in the plane z = 0, that face outwards and upwards.
Devices::SimpleMesh* ball(int segments = 32);
Devices::SimpleMesh* box();
Devices::SimpleMesh* square();

// For graphs of fragments. The names are outputs and inputs; a null output is the first.
AutoPtr<AFragment> fragment(const char16_t* name, const char* text);
void connect(AFragment* from, const char16_t* output, AFragment* to, const char16_t* input);
// Passes one of its inputs through, which are called `prefix`0 and so on.
AutoPtr<AFragment> selector(const char16_t* name, const char16_t* prefix, int count,
                            AParameter::EType type);
// Sums its input "value" over all elements of that selector.
AutoPtr<AFragment> accumulator(const char16_t* selector, AParameter::EType type);
struct ScriptInput {
  const char16_t* name;
  AParameter::EType type;
  unsigned count = 0;
};
// With the standard parameters, those inputs and the output "output".
AutoPtr<ScriptFragment> script(const char16_t* name, const char* text,
                               std::initializer_list<ScriptInput> inputs);
// The light that a matt white surface gets from all lights.
AutoPtr<AFragment> diffuseLight();
// A matt surface.
Devices::EffectInstance* matt(float red, float green, float blue);

// Draws a world's normals, between 0 and 1, and depths into two targets; with objects, those come
// first, told apart by their colour.
ARenderer* surfaceRenderer(bool withObjects);

// An effect with the fragment as its colour.
Devices::EffectInstance* effect(Devices::AFragment* fragment);
Devices::EffectInstance* solid(float red, float green, float blue, float opacity = 1);

Graphics::GeometryNode* node(Devices::SimpleMesh* mesh, Devices::EffectInstance* effect,
                             const vec3<float>& place = {}, float size = 1);

}  // namespace QVR::Test
