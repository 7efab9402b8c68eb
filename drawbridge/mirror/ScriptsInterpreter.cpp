/*
 * Lets go of render targets held by an interpreter, a parameter or a whole fragment. The fragment
 * overload descends through nested graphs to their scripts and hands each parameter to the
 * parameter overload, which acts on targets only.
 */
#include "drawbridge/mirror/ScriptsInterpreter.h"

namespace krDrawBridge {

void ScriptsInterpreter::releaseTarget() {
  if (mTarget) mTarget->EndUse();
  // Cleared so that a second call doesn't end the same use twice.
  mTarget = nullptr;
  if (mTargetParameter) mTargetParameter->AsTarget(nullptr);
}

void ScriptsInterpreter::releaseTarget(AParameter* parameter) {
  if (!parameter || parameter->Type() != AParameter::kTarget) return;
  parameter->AsTarget(nullptr);
  parameter->ClearAttachments();
}

void ScriptsInterpreter::releaseTarget(AFragment* fragment) {
  if (const auto* graph = queryAs<FragmentGraph>(fragment)) {
    for (int i = 0; i < graph->FragmentCount(); ++i)
      if (AFragment* member = graph->Fragment(i);
          member->FragmentType() == kScriptFragmentType || queryAs<FragmentGraph>(member))
        releaseTarget(member);
    // The graph's own inputs and outputs are not visited, only those of its members.
    return;
  }
  if (!fragment) return;
  for (int i = 0; i < fragment->InputCount(); ++i) releaseTarget(fragment->Input(i));
  for (int i = 0; i < fragment->OutputCount(); ++i) releaseTarget(fragment->Output(i));
  if (auto* script = queryAs<ScriptFragment>(fragment)) {
    AParameterSet& parameters = script->ParameterSet();
    for (int i = 0; i < parameters.Count(); ++i) releaseTarget(parameters.At(i));
    parameters.Reset();
  }
}

}  // namespace krDrawBridge
