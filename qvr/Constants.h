#pragma once

#include "qvr/Types.h"

// The names under which the system talks to the graphics layer. They are ready once this library
// is loaded, and never change.
namespace krQVR {

extern const IString kMemTexPrefix;  // of textures that the device keeps in memory
extern const IString kDynTexPrefix;  // of textures that the host keeps changing
extern const KString kDefaultTextureName;

// Whether the name is kDynTexPrefix, in any case of letters, and something after it.
bool isDynamicTextureName(const IString& name);

// Shading languages and samplers.
extern UString* const kQVRRenderer;
extern UString* const kHLSL;
extern UString* const kCg;
extern UString* const kPointClamp;

// Scripts, fragments and the parameters of passes.
extern UString* const kSceneScript;
extern UString* const kSSAOSceneScript;
extern UString* const kDrawDummy;
extern UString* const kFinal;
extern UString* const kWorld;
extern UString* const kBackground;
extern UString* const kClearColor;
extern UString* const kOutColor;
extern UString* const kDrawAgents;
extern UString* const kRenderer;
extern UString* const kDrawTransparency;
extern UString* const kMultiThreaded;
extern UString* const kComputeMissingChannel;

// Values that every shader can read.
extern UString* const kBackplateTransform;
extern UString* const kCameraWindowSize;
extern UString* const kSelectionGridOffset;
extern UString* const kSelectionGridScale;
extern UString* const kMirrorSense;
extern UString* const kGroundShadowMode;

// Options and progress of the ray tracer.
extern UString* const kRTSyncTimeout;
extern UString* const kRTUseDoubleBuffering;
extern UString* const kRTProgressive;
extern UString* const kRTAdaptiveSampling;
extern UString* const kRTIBLMethod;
extern UString* const kRTClusterEnable;
extern UString* const kRTClusterMasterHostname;
extern UString* const kRTClusterMasterPort;
extern UString* const kRTClusterMaxTotalRenderThreads;
extern UString* const kRTClusterMaxTotalRenderCPUs;
extern UString* const kProgressiveRenderProgress;
extern UString* const kTimeSinceProgressiveRestart;
extern UString* const kStaticFrame;

// Screen-space ambient occlusion.
extern UString* const kSampleCount;
extern UString* const kSampleRadius;
extern UString* const kBlurAmount;
extern UString* const kBlurDouble;
extern UString* const kCompositeFactor;
extern UString* const kCompositeColor;

// Drawing styles.
extern UString* const kEdgeDilateRadius;
extern UString* const kSilhouetteDilateRadius;
extern UString* const kEdgeWidth;
extern UString* const kSilhouetteWidth;
extern UString* const kUseMLAA;
extern UString* const kInvScreen;
extern UString* const kEdgeCompMapColor;
extern UString* const kHaloWidth;
extern UString* const kBlurWidth;
extern UString* const kImageBlurWidth;
extern UString* const kDarkControl;
extern UString* const kWhiteControl;
extern UString* const kGrayLevel;
extern UString* const kDarkLevel;
extern UString* const kWhiteLevel;
extern UString* const kNormalWhiteLevel;
extern UString* const kPostBrightness;
extern UString* const kPostContrast;
extern UString* const kPostPower;
extern UString* const kNormalEdgeMultiplier;
extern UString* const kNormalEdgeOffset;
extern UString* const kDepthEdgeMultiplier;
extern UString* const kDepthEdgeOffset;
extern UString* const kPosterize;
extern UString* const kPosterizeTexture;
extern UString* const kTextureScale;
extern UString* const kComplement;
extern UString* const kColorPencilRaster;
extern UString* const kCelLightColor;
extern UString* const kCelDarkColor;
extern UString* const kSteps;
extern UString* const kPosterSteps;
extern UString* const kPosterOffset;
extern UString* const kGamma;
extern UString* const kNColors;
extern UString* const kMultiply;
extern UString* const kUseAnalyticPosterization;
extern UString* const kEnableTextNPR;
extern UString* const kNoCullTransparency;

// Photographic tone mapping.
extern UString* const kActive;
extern UString* const kCm2Factor;
extern UString* const kWhitePoint;
extern UString* const kFilmIso;
extern UString* const kCameraShutter;
extern UString* const kFNumber;
extern UString* const kVignetting;
extern UString* const kCrushBlacks;
extern UString* const kBurnHighlights;
extern UString* const kSaturation;
extern UString* const kPhototoneGamma;

// Camera and image.
extern UString* const kFocalLength;
extern UString* const kAperture;
extern UString* const kAspectRatio;
extern UString* const kImageXResolution;
extern UString* const kIMageYResolution;

}  // namespace krQVR
