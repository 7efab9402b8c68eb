// Whether a pixel is drawn at all, and which side of its surface it shows.
#include "drawbridge/fragments/FragmentCatalogue.h"

namespace krDrawBridge::fragments {

void addClippingFragments(Catalogue& catalogue) {
  const InputSetting position{kClipPosition, {0, 0, 0}, kNotSharable};
  const InputSetting direction{kClipDirection, {0, 0, 1}, kNotSharable};
  // clang-format off
  catalogue.add({
    {kClipPlane, R"(float krClipPlane(float3 clipPosition, float3 clipDirection, float3 PwInside) {
       clip(dot(clipPosition - PwInside, clipDirection));
       return 0.0;
     })", {position, direction}},
    // Cuts out the open octant that the three axes span.
    {kClipBox,
     R"(float krClipBox(float3 clipPosition, float3 clipDirection, float3 clipAxisMajor,
                        float3 clipAxisMinor, float3 PwInside) {
       float3 d = PwInside - clipPosition;
       clip(-min(dot(d, clipDirection), min(dot(d, clipAxisMajor), dot(d, clipAxisMinor))));
       return 0.0;
     })", {position, direction, {kClipAxisMajor, {1, 0, 0}, kNotSharable},
           {kClipAxisMinor, {0, 1, 0}, kNotSharable}}},
    {Intern(u"krCutOut"), R"(float4 krCutOut(float4 color, float coverage) {
       clip(coverage - 0.5);
       return color;
     })"},
    {kClipIterator, "float krClipIterator(float clipResult) { return clipResult; }",
     {{kClipResult, {0}}}},
    // Above 0 on the front of a surface, also when its object is mirrored.
    {kFace, R"(float krFace(float facingFactor, float mirrorsense) {
       return facingFactor * mirrorsense;
     })", {}, kCgTarget},
    {kFaceCamera3,
     "float3 krFaceCamera3(float3 scVector, float krFace) { return scVector * sign(krFace); }"},
    {kBackFaceCull, R"(float4 krBackFaceCull(float4 color, float krFace) {
       clip(krFace);
       return color;
     })"},
    {kSolid, R"(float4 krSolid(float3 Vw, float3 Nw, float solidPatchState) {
       float3 color = solidPatchState == 0.0 ? float3(0.69, 0.58, 0.69) : float3(0.85);
       return float4(color * abs(dot(Vw, Nw)), 1.0);
     })", {{kSolidPatchState, {0}}}},
  });
  // clang-format on
  catalogue.addAccumulator(kClipAccumulator, {kScaledClip}, AParameter::kFloat);
}

}  // namespace krDrawBridge::fragments
