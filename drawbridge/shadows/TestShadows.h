#pragma once

#include "QVR/FrameScripts.h"
#include "drawbridge/fragments/TestDrawing.h"
#include "drawbridge/shadows/FilterShadowIdAgent.h"
#include "qvr/FragmentBuilders.h"

// For tests that draw shadows without a viewer.
namespace krDrawBridge::drawing {

inline void registerScript(const char16_t* name, const char* text) {
  krQVR::ScriptFragmentBuilder builder;
  builder.start(Intern(name));
  const std::tuple<UString*, AParameter::EType, unsigned> inputs[] = {
      {kShadowMapLightCamera, AParameter::kCamera, 0},
      {kShadowInputTexture, AParameter::kTarget, 0},
      {kShadowMapTarget, AParameter::kTarget, 0},
      {kShadowDepthRangeInfo, AParameter::kFloat4, 0},
      {kShadowParameters, AParameter::kFloat4, 0},
      {kShadowApplyExtraSmoothing, AParameter::kBool, 0},
      {kShadowKernel9sArray, AParameter::kFloat2, 9},
      {kShadowKernel25sArray, AParameter::kFloat2, 25},
      {kShadowScaledKernel25sArray, AParameter::kFloat2, 25}};
  for (const auto& [input, type, count] : inputs)
    builder.createInParameter(input, type, false, "", count);
  builder.createOutParameter(Intern(u"output"), AParameter::kTarget, "");
  builder.addScript(text);
  builder.create();
}

// What a viewer registers.
inline ADrawContext* newContext() {
  device();
  ClassFactory& factory = ObjModel::Factory();
  factory.AddObject(Intern(u"FilterShadowIdAgent"), new FilterShadowIdAgent);
  factory.AddObject(Intern(u"LodAgent"), factory.Create(Intern(u"LODAgent")));
  registerScript(u"krELGS_CastersDepthMapScript", QVR::FrameScripts::kCastersDepthText);
  registerScript(u"krELGS_ComputeShadowTextureMapScript", QVR::FrameScripts::kShadowTextureText);
  return new ADrawContext(device());
}

}  // namespace krDrawBridge::drawing
