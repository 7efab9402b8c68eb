#pragma once

#include "QVR/BrixtelShaderInterface.h"
#include "drawbridge/effects/EffectCreationData.h"

namespace krDrawBridge::RayTracing {

using QVR::BrixtelShaderInterface::AMaterial;
using QVR::BrixtelShaderInterface::AShader;

// Gives the effects of some material types their ray-traced material. Workers have no state; the
// effect factory owns them and asks them in order.
//
// On its way from the scene to a shader a value can have three names, as "reflectAbsorbance" of the
// scene's material does: the worker's rows put it into "reflect_absorb" of the instance, whose rows
// in raytracing/instances hand it to "reflectAbsorb" of the shader.
class MICWorker : public kr::Thing {
 public:
  virtual const char* name() const = 0;  // of its class
  // The type is the material's "RayTracingMaterialHint", where it has one.
  virtual bool accepts(const IString& materialType) const = 0;
  // Filled from the layer's record and updated, for the caller to put into the palette under the
  // effect. Null leaves the layer to the next worker.
  virtual AShader* createMaterial(DataRef data, EffectInstance* effect) = 0;
};

// All that there are, in the order in which they are to be asked.
std::vector<kr::Reference<MICWorker>> createMICWorkers();

// Null without a ray tracer, or for a name that isn't registered.
AShader* createNamedInstance(const char* name);

// Leaves out of the material's objects what real time does: what clip planes and clip boxes take
// away, and the inner side of surfaces that have but one.
void leaveOutHidden(AMaterial& material, EffectCreationData& data);

// The ray tracer shows the backplate that was made last. For an effect that is used again: if it is
// a backplate's, that one shows.
void showBackplateOf(EffectInstance& effect);

}  // namespace krDrawBridge::RayTracing
