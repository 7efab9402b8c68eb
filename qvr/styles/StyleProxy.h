#pragma once

#include "qvr/styles/SSAOProxy.h"
#include "qvr/styles/StyleProxyHelper.h"
#include "qvr/styles/ToneMapping.h"

namespace krQVR {

// Drawing styles that don't look like a photograph, and the settings of the tone curve. The proxy
// is enabled while it has a style. Its fragment is a graph that depends on the style, the switches
// and on whether there is blur; each such graph is built once for the process. Outlines are drawn
// only of parts whose appearance has the draw state kDrawObjectId. No pictures of hatching, paper
// or pen strokes come along: without the host's the styles compute their own.
//
// In both styles of pen strokes the lines behind a part without that state show through. A clear
// part with it hides those lines, too, so parts that are shown as ghosts want it off. The system's
// own materials look alike in FLATCOLOR, SHADEDTEXTURES and REALISTICEDGES, and also in TOONCOLOR
// and TECH.
class StyleProxy : public SSAOProxy {
 public:
  using StyleType = krScene::Appearance::StyleType;
  using Tuple2 = krLinear::Tuple2;
  using Tuple4 = krLinear::Tuple4;

  StyleProxy(ADrawContext* context, bool enabled);
  StyleProxy(const StyleProxy&) = default;
  StyleProxy& operator=(const StyleProxy&) = default;

  int getTileMargin(ScriptInterpreter* interpreter) override;
  // False when the graph cannot be made; the fragment then stays, and the next call tries again.
  bool updateFragment() override;

  // Unknown names and numbers stand for "OFF".
  void setStyleType(StyleType style);
  StyleType setStyleName(const IString& name);  // returns the style
  StyleType getStyleType() const { return myStyleType; }
  static StyleType getStyleType(const IString& name);
  static const IString& getStyleString(StyleType style);

  void setIsMLAAEnabled(bool on) { setSwitch(myMLAAEnabled, on); }  // smooth lines
  bool getIsMLAAEnabled() const { return myMLAAEnabled; }
  void setIsSSAOEnabled(bool on) { setSwitch(mySSAOEnabled, on); }  // only for realistic edges
  bool getIsSSAOEnabled() const { return mySSAOEnabled; }
  void setIsToneEnabled(bool on) { setSwitch(myToneEnabled, on); }
  bool getIsToneEnabled() const { return myToneEnabled; }

  // The width of the edges inside a part. Its outline has the parameter "silhouetteWidth" in
  // getParameters(); setDirty(kDirtyParameters, true) makes a change to that seen.
  void setEdgeWidth(const float& pixels) { setValue(kEdgeWidth, pixels); }
  float getEdgeWidth() const { return getValue<float>(kEdgeWidth); }
  void setBlurWidth(const float& pixels) { setValue(kBlurWidth, pixels); }
  float getBlurWidth() const { return getValue<float>(kBlurWidth); }
  void setImageBlurWidth(const float& pixels) { setValue(kImageBlurWidth, pixels); }
  float getImageBlurWidth() const { return getValue<float>(kImageBlurWidth); }
  void setInvScreen(const Tuple2& share) { setValue(kInvScreen, share); }
  Tuple2 getInvScreen() const { return getValue(kInvScreen, Tuple2{0.001, 0.001}); }
  void setEdgeCompMapColor(const Tuple4& color) { setValue(kEdgeCompMapColor, color); }
  Tuple4 getEdgeCompMapColor() const { return getValue(kEdgeCompMapColor, Tuple4{0, 0, 0, 1}); }
  void setNormalEdgeMultiplier(const float& factor) { setValue(kNormalEdgeMultiplier, factor); }
  float getNormalEdgeMultiplier() const { return getValue<float>(kNormalEdgeMultiplier); }
  void setNormalEdgeOffset(const float& offset) { setValue(kNormalEdgeOffset, offset); }
  float getNormalEdgeOffset() const { return getValue<float>(kNormalEdgeOffset); }
  void setDepthEdgeMultiplier(const float& factor) { setValue(kDepthEdgeMultiplier, factor); }
  float getDepthEdgeMultiplier() const { return getValue<float>(kDepthEdgeMultiplier); }
  void setDepthEdgeOffset(const float& offset) { setValue(kDepthEdgeOffset, offset); }
  float getDepthEdgeOffset() const { return getValue<float>(kDepthEdgeOffset); }
  void setPostContrast(const float& contrast) { setValue(kPostContrast, contrast); }
  float getPostContrast() const { return getValue<float>(kPostContrast); }
  void setPostBrightness(const float& brightness) { setValue(kPostBrightness, brightness); }
  float getPostBrightness() const { return getValue<float>(kPostBrightness); }
  void setPostPower(const float& power) { setValue(kPostPower, power); }
  float getPostPower() const { return getValue<float>(kPostPower); }
  void setPosterizeTexture(const IString& file) { setValue(kPosterizeTexture, file); }
  IString getPosterizeTexture() const { return getValue<IString>(kPosterizeTexture); }

  // The input that takes the target into which the scene is drawn before it is styled, or null.
  InParameter* getBeautyPassTarget() const { return myBeautyPassTarget; }

  // See StyleProxyHelper. Both do nothing for styles without strokes.
  bool hasScannedStroke() const { return isStrokeStyle(myStyleType); }
  void prepareScannedStrokeStyle(IWorld* world, ATarget* target, ATarget* depthStencil,
                                 IRenderCamera* camera);
  void clearScannedStrokeStyleData(IWorld* world);

  // The white point is a colour of three floats, or else that of the temperature.
  void setPhotographicToneMappingParams(bool active, float shutter, float fNumber, float filmIso,
                                        float burnHighlights, float gammaFactor, float crushBlacks,
                                        float saturation, bool useWhitePointColor,
                                        float whitePointKelvin, const float* whitePointColor,
                                        float vignetting, float gamma);
  void setPhysicalScale(float scale);
  void applyToneMappingParams(AFragment* toneMapper) const {
    myToneMappingParams.applyTo(toneMapper);
  }
  float reversePhotographicToneMappingIntensity(float displayed) const {
    return myToneMappingParams.reverse(displayed);
  }

 protected:
  ~StyleProxy() override = default;

 private:
  enum DirtyCategory { kDirtyStyle = 1, kDirtyToneMapping };

  void setSwitch(bool& member, bool on);
  void dirtyStyle();
  bool hasOcclusion() const { return mySSAOEnabled && myStyleType == kStyleRealisticEdges; }
  float dilateRadius() const;
  UString* graphName() const;
  QVR::Utilities::GraphBuildState buildState();
  AutoPtr<FragmentGraph> buildGraph();
  bool updateStyleFragment();
  void initFragmentParameters();
  void updateToneMapperIfNecessary();

  bool myMLAAEnabled = false, mySSAOEnabled = false, myToneEnabled = true;
  PhotographicToneMappingParams myToneMappingParams;
  StyleType myStyleType = kStyleOff;
  AutoPtr<InParameter> myBeautyPassTarget;
  StyleProxyHelper myHelper;
};

}  // namespace krQVR
