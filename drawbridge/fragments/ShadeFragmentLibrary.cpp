#include "drawbridge/fragments/ShadeFragmentLibrary.h"

#include "drawbridge/fragments/FragmentCatalogue.h"

namespace krDrawBridge {
namespace {

using namespace fragments;

// Inputs of these two names are fed by the per-vertex fragments of the same names.
void addPixelInputs() {
  if (FragmentInputs::mPixelInputs.Count() == 0) FragmentInputs::CreateDefaultPixelInputs();
  static const AutoPtr<AParameter> inputs[] = {
      new AParameter(kNvScaled, Intern(u"TEXTURE"), AParameter::kFloat3, false, 0),
      new AParameter(kNormalDepthSSAO, Intern(u"TEXTURE"), AParameter::kFloat4, false, 0)};
  for (AParameter* input : inputs) FragmentInputs::mPixelInputs.Add(input);
}

}  // namespace

void buildShadeFragmentLibrary() {
  static bool sBuilt = false;
  if (sBuilt) return;
  addPixelInputs();
  Catalogue catalogue;
  addArithmeticFragments(catalogue);
  addColorFragments(catalogue);
  addLightingFragments(catalogue);
  addClippingFragments(catalogue);
  addShadowFragments(catalogue);
  addTextureFragments(catalogue);
  addNormalFragments(catalogue);
  addToolFragments(catalogue);
  addFlakeFragments(catalogue);
  addReflectionFragments(catalogue);  // uses a pass-through of the arithmetic ones
  sBuilt = true;
}

}  // namespace krDrawBridge
