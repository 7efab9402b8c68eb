#pragma once

#include "drawbridge/effects/workers/EFWorker.h"

namespace krDrawBridge {

// The system's own materials: diffuse, reflection and clear coat, with bump, decal and
// transparency. Their type begins with "TPF", "LumiVist", "Q7T" or "Imported".
//
// What they usually hold, all of it optional. Colours are Double4 from 0 to 1 as on a screen, on
// the curve of sRGB, but for transparencyColor: that is the share of the light that passes. Numbers
// are Double, textures the paths of pictures, and the rest words; both are String.
//
//   diffuseColor         a colour, at first white
//   diffuseSource        "color" or "texture"
//   diffuseTexture       shown times the colour diffuseTextureTintColor
//   transparencyColor    black is opaque, white clear
//   transparencySource   "color", "texture", or "alpha" for that of the diffuse texture
//   transparencyTexture
//   reflectSource        "none", "value", or "fresnel" for more at grazing angles
//   reflectValue         the share that is mirrored, a number
//   fresnel              that share by the angle, a Double4: bias, scale, exponent, maximum
//   reflectType          "normal", "metallic" in the diffuse colour, "custom" in the specular one
//   specularSource       "none", "color" or "texture"
//   specularColor        a colour
//   eccentricity         how wide the highlights are on what reflects, a number
//   rolloff              how strong they are, a number
//   specular2Source      "color" for a clear coat
//   clearCoatFresnel     as `fresnel`, of that coat
//   bumpSource           "none" or "texture"
//   bumpTexture          a normal map, but its red counts against u
//
// Each texture is laid by four more, here for the diffuse one:
//
//   diffuseProjection    "none" for the mesh's own coordinates, "planar", "triplanar", "cylinder"
//                        or "equirectangular"
//   diffuseProjMatrix    an AffineMatrix from the part to the unit square or cube that the picture
//                        fills
//   diffuseUVMatrix      an AffineMatrix for "none" alone; the others have it in their ProjMatrix.
//                        That of a bump texture turns the picture, but not its slopes
//   diffuseRepeatU, V    "Repeat" or "Clamp"
//
// For all textures at once, "wrapMode" is "Repeat" or "Clamp", and "minFilter" and "magFilter" are
// "Linear" or "Nearest"; a "magFilter" has no effect without a "minFilter". A model's meshes have
// the parameters of their surfaces as coordinates, in any range; the UVMatrix scales them.
//
// Round a "cylinder" pictures run clockwise, seen from above, which mirrors texts. They can be
// read, with their middle towards +y, if the ProjMatrix of a part that stands on z = 0 is
// AffineMatrix().translate(0.5, 0.5, 0).scale(-1 / width, 1 / width, 1 / height).
//
// A label is such a material as a layer (Appearance::insertLayerMaterial). It covers the part where
// "decalTexture" is opaque if "decalSource" is "alpha", and where it is bright if that is
// "texture": such a picture must be grey. "decalProjection", "decalProjMatrix", "decalRepeatU" and
// "decalRepeatV" lay it as above, but it is left out where the matrix gives a height below -1 or
// above 1. Give clear parts of its picture the colour of what is beside them, or the drawn label
// has a dark rim. Printed colours come out darker and more saturated by the film curve; see
// PhotographicTonemapData. On clear glass it is drawn in the glass's turn, maybe behind what the
// glass holds, so there a label wants a surface of its own.
//
// A ground that only takes shadows has "shadowReceiveType" = "shadowReceiveEnv". The ray tracer
// shows an opaque one as it is drawn only if it has "RayTracingMaterialHint" =
// "BackgroundGeometryMIC" and its node the property kEnvironment; else it may be black.
//
// A type that begins with "Unlit" shows the same values without light. In real time, occlusion that
// was baked for the part still darkens it, unless the type holds "_AS": "Unlit_AS" shows the very
// colours of a scale, such as that of a measured distance. Its texture needs "minFilter" =
// "Linear", or neighbours in the scale are mixed where it changes quickly.
//
// A type that holds "NcrMaterial" is a material asset (NacreneParameterGroup), and "X-Rite" is
// measured paint. A material of any other type shows its normals, and an error is reported.
class EFWorkerLumiVist : public EFWorker {
 public:
  EFWorkerLumiVist(AVirtualDevice& device, bool unlit);

  bool accepts(const IString& type) const override;
  DataRef createData(AppearanceRef appearance, int layer, ParametersRef overrides) override;
  SchemeDataRef createGraphicSchemeData(AppearanceRef appearance) override;
  Source buildEffectGraph(GraphBuilder& graph, AFragment*& bump) override;
  Source buildTransparencyGraph(GraphBuilder& graph) override;

 protected:
  void classifyMaterial(EffectCreationData& data) const;  // the decal too
  static void classifyDecal(EffectCreationData& data);
  void prepareDecal(EffectCreationData& data) const;  // derives its placement and its sampler

 private:
  void setLightingWeight(EffectCreationData& data) const;
  void setSamplers(const ParametersRef& values) const;

  const bool m_unlit;
  bool m_lightingBalance = false;
};

}  // namespace krDrawBridge
