#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "QVR/Effects.h"

namespace QVR::Devices {

// Slots of four floats that a value takes in a uniform block; 0 for textures, texts and objects.
int slotCount(const AParameter& parameter);
// Writes the value as the shaders read it.
void writeSlots(const AParameter& parameter, float* slots);
// The light slot that an input of a light's fragment reads, or -1.
int lightSlotOf(const AParameter& input);
// The light slot that a scheme's value stands in, by the value's owner, or -1. A shadower takes
// only its matrix from its light, which may have no position and cone, as where it only carries the
// shadow.
int lightSlotOf(const AParameter& input, int owner);

// Equal for fragments that compile to the same text, whatever their values.
std::uint64_t structureKey(AFragment* fragment);

// An effect's fragments and the parameters that they leave open.
struct EffectShape {
  AFragment *pixel = nullptr, *normal = nullptr, *gloss = nullptr;  // not counted
  OutParameter* root = nullptr;                                     // of the pixel fragment
  struct Parameter {
    AutoPtr<InParameter> input;  // its name, type and first value
    std::vector<InParameter*> sameAs;
    int slot;
  };
  std::vector<Parameter> parameters;
  std::vector<UString*> vertexValues;  // those that the fragments read

  static EffectShape of(AFragment* pixel, AFragment* normal, AFragment* gloss);
};

// What kinds of light and environment a scheme has. Programs depend on this, not on the lights'
// values, and of their number only on whether a kind has one or several.
struct SchemeShape {
  static constexpr int kLights = 33;  // the environment light, then 32 others
  // For halls with more lamps. Their values still fit into the 64 kB that drivers take in a block.
  static constexpr int kManyLights = 257;
  static constexpr int kLightSlots = 12;
  enum LightSlot {
    kColor = 0,
    kSpecularColor = 1,
    kPosition = 2,
    kDirection = 3,
    kAttenuation = 4,
    kCone = 5,
    kShadowMatrix = 6,  // 6 to 9
    kNumber = 11,       // the light's place in the scheme
  };

  struct Kind {
    AutoPtr<AFragment> light, shadower;
    bool single;  // stands for one light; these kinds come first, so kind k is light k of the block
  };
  int room = kLights;                 // how many lights the block can hold
  bool hasFirst = false;              // the first kind is the environment light's alone
  std::vector<Kind> kinds;            // group k of the block holds the lights of kind k
  AutoPtr<AFragment> environment[3];  // ambient, sharp, specular

  // What the fragments need besides the light slots. Owner 0 to 2 is an environment shader,
  // 3 + 2 k the light of kind k and 4 + 2 k its shadower. Input -1 is the light's shadow map.
  struct Value {
    int owner, input;
    InParameter* parameter;
    int slot;
  };
  std::vector<Value> values;  // numbers, textures and samplers
  int slots = 0;
  std::uint64_t key = 0;

  void finish();  // fills values, slots and key from the fragments
};

// The shader texts and what to feed them with.
struct Program {
  std::string vertex, geometry, fragment;  // most have no geometry shader
  std::string compute;                     // stands alone

  enum Origin { kOfEffect, kOfScheme, kOfSystem };
  struct Texture {  // uniform t<i>, texture unit i
    Origin origin;
    int texture, sampler;  // places in the effect's parameters, the scheme's values or the system
                           // textures; -1: none
    AParameter::EType type;
    bool operator==(const Texture&) const = default;
  };
  std::vector<Texture> textures;

  static constexpr int kWorldLocation = 0, kWorldInverseLocation = 4, kObjectIDLocation = 5,
                       kStrokeLocation = 6, kPartLocation = 7, kSurfaceLocation = 8;
  static constexpr int kFirstSystemLocation = 9;
  // Asked from the functions of system shader parameters: uniform y<i>, and textures.
  std::vector<AutoPtr<AParameter>> systemValues, systemTextures;
  bool usesScheme = false;
};

Program compile(const EffectShape& effect, const SchemeShape& scheme);

}  // namespace QVR::Devices
