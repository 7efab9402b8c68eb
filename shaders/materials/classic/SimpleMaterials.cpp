/*
 * Four materials that find their colour without asking for lights: one shows ambient occlusion,
 * two tint the surface by its state and darken it at grazing angles, and one gives the camera a
 * fixed colour. Each overrides the methods that its flags name, reads its settings from the fields
 * in ZBQ_PARAMETERS and writes its answer into the context. Only the occlusion needs the services.
 */
#include "shaders/shared/Blocks.h"

namespace zbq {

using namespace shading;

// Shows nothing but the ambient occlusion, in grey.
struct halcyon_Mtl_AmbientOnly final : Material<halcyon_Mtl_AmbientOnly, kShade> {
  Occlusion occlusion;
  static constexpr auto uv1 = ClassicVaryings::uv1;
  static constexpr auto vtxcolor = ClassicVaryings::vtxcolor;
  Masking masking;
  ZBQ_PARAMETERS(occlusion, uv1, vtxcolor, masking)

  void shade(ShadingServices& services, ShadingContext& context) const override {
    // Stays white unless the display is asked for and a source of occlusion is on; precalculated
    // occlusion alone does not count with mode 0.
    float visible = 1;
    const bool wanted = occlusion.usingRaytracedAO ||
                        (occlusion.usePrecalcAO && occlusion.ambientOcclusionMode > 0);
    // The darkest channel stands for all three, which keeps the picture grey.
    if (occlusion.showAmbientOnly && wanted)
      visible = minComponent(occlusion.evaluateAmbientOcclusion(
          services, Hit(context, ClassicVaryings()), Vec3f(), 1));
    context.color = {visible, visible, visible, 1};
  }
};

// Colours a surface by the side that the ray meets.
struct halcyon_Mtl_NormalsOnly final : Material<halcyon_Mtl_NormalsOnly, kShade> {
  bool reverseNormal = false;
  bool faceForward = false;
  bool faceLight = false;
  ZBQ_PARAMETERS(reverseNormal, faceForward, faceLight)

  void shade(ShadingServices&, ShadingContext& context) const override {
    const Vec3f front(0.05f, 0.05f, 0.8f), back(1, 1, 0);
    // The first switch that is on wins. Without either, reverseNormal swaps the sides, so a front
    // hit with it on turns yellow.
    const Vec3f color = faceForward                          ? Vec3f(0.05f, 0.8f, 0.05f)
                        : faceLight                          ? Vec3f(0.45f, 0.65f, 0.35f)
                        : context.frontSide != reverseNormal ? front
                                                             : back;
    const float facing = std::fabs(dot(context.rayDirection, context.shadingNormal));
    context.color = {clamp(color * facing, 0, 1), 1};
  }
};

// Colours a surface by the state of its patch. The two switches for normals make no difference
// here, since only the size of the cosine counts.
struct halcyon_Mtl_Solid final : Material<halcyon_Mtl_Solid, kShade> {
  bool reverseNormal = false;
  bool faceForward = false;
  int patchState = 0;
  ZBQ_PARAMETERS(reverseNormal, faceForward, patchState)

  void shade(ShadingServices&, ShadingContext& context) const override {
    // A patchState other than 0, 1 and 2 leaves this black.
    Vec3f color;
    if (patchState == 0 || patchState == 1) color = {0.69f, 0.58f, 0.69f};
    if (patchState == 2) color = Vec3f(0.85f);
    const float facing = std::fabs(dot(context.rayDirection, context.shadingNormal));
    context.color = {clamp(color * facing, 0, 1), context.color.w};
  }
};

// A plain colour for the camera; nothing else sees the surface.
struct halcyon_Mtl_Unlit final : Material<halcyon_Mtl_Unlit, kShade | kTransmission> {
  Vec3f diffuseColor{1, 1, 0};
  ZBQ_PARAMETERS(diffuseColor)

  void shade(ShadingServices&, ShadingContext& context) const override {
    // Other rays get no colour, only the flag to go on; with the full transmission below, the
    // surface casts no shadow either.
    if (context.rayKind == kCamera)
      context.color = {diffuseColor, context.color.w};
    else
      context.cutoutPassThrough = true;
  }
  void transmission(ShadingServices&, ShadingContext& context) const override {
    context.transmission = Vec3f(1);
  }
};

}  // namespace zbq

ZBQ_EXPORT_SHADER(halcyon_Mtl_AmbientOnly)
ZBQ_EXPORT_SHADER(halcyon_Mtl_NormalsOnly)
ZBQ_EXPORT_SHADER(halcyon_Mtl_Solid)
ZBQ_EXPORT_SHADER(halcyon_Mtl_Unlit)
