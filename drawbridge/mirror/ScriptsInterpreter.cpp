#include "drawbridge/mirror/ScriptsInterpreter.h"

namespace krDrawBridge {

void ScriptsInterpreter::releaseTarget() {
  if (mTarget) mTarget->EndUse();
  mTarget = nullptr;
  if (mTargetParameter) mTargetParameter->AsTarget(nullptr);
}

void ScriptsInterpreter::releaseTarget(AParameter* parameter) {
  if (!parameter || parameter->Type() != AParameter::kTarget) return;
  parameter->AsTarget(nullptr);
  parameter->ClearAttachments();
}

void ScriptsInterpreter::releaseTarget(AFragment* fragment) {
  ListOfRawFragments fragments;
  if (auto* graph = queryAs<FragmentGraph>(fragment))
    krQVR::CollectFragments(graph, kScriptFragmentType, fragments);
  else if (fragment)
    fragments.Add(fragment);

  for (AFragment* each : fragments) {
    for (int i = 0; i < each->InputCount(); ++i) releaseTarget(each->Input(i));
    for (int i = 0; i < each->OutputCount(); ++i) releaseTarget(each->Output(i));
    if (auto* script = queryAs<ScriptFragment>(each)) {
      AParameterSet& parameters = script->ParameterSet();
      for (int i = 0; i < parameters.Count(); ++i) releaseTarget(parameters.At(i));
      parameters.Reset();
    }
  }
}

}  // namespace krDrawBridge
