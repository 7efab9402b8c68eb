#include "qvr/Constants.h"

namespace krQVR {

const IString kMemTexPrefix(u"mem:");
const IString kDynTexPrefix(u"dtx:");
const KString kDefaultTextureName((kMemTexPrefix + u"DefaultTexture").asWChar());

bool isDynamicTextureName(const IString& name) {
  return name.length() > kDynTexPrefix.length() &&
         name.substr(0, kDynTexPrefix.length()).compareNoCase(kDynTexPrefix) == 0;
}

UString* const kQVRRenderer = Intern(u"QVRRenderer");
UString* const kHLSL = Intern(u"HLSL");
UString* const kCg = Intern(u"Cg");
UString* const kPointClamp = Intern(u"PointClamp");

UString* const kSceneScript = Intern(u"krSceneScript");
UString* const kSSAOSceneScript = Intern(u"krSSAOSceneScript");
UString* const kDrawDummy = Intern(u"krDrawDummy");
UString* const kFinal = Intern(u"final");
UString* const kWorld = Intern(u"world");
UString* const kBackground = Intern(u"background");
UString* const kClearColor = Intern(u"clearcolor");
UString* const kOutColor = Intern(u"outColor");
UString* const kDrawAgents = Intern(u"drawAgents");
UString* const kRenderer = Intern(u"renderer");
UString* const kDrawTransparency = Intern(u"drawTransparency");
UString* const kMultiThreaded = Intern(u"multiThreaded");
UString* const kComputeMissingChannel = Intern(u"EnableComputeMissingChannel");

UString* const kBackplateTransform = Intern(u"backplatetransform");
UString* const kCameraWindowSize = Intern(u"camerawindowsize");
UString* const kSelectionGridOffset = Intern(u"selectiongridoffset");
UString* const kSelectionGridScale = Intern(u"selectiongridscale");
UString* const kMirrorSense = Intern(u"mirrorsense");
UString* const kGroundShadowMode = Intern(u"groundshadowmode");

UString* const kRTSyncTimeout = Intern(u"brixtelSyncTimeout");
UString* const kRTUseDoubleBuffering = Intern(u"brixtelUseDoubleBuffering");
UString* const kRTProgressive = Intern(u"brixtelProgressive");
UString* const kRTAdaptiveSampling = Intern(u"brixtelAdaptiveSampling");
UString* const kRTIBLMethod = Intern(u"iblMethod");
UString* const kRTClusterEnable = Intern(u"brixtelClusterEnable");
UString* const kRTClusterMasterHostname = Intern(u"brixtelClusterMasterHostname");
UString* const kRTClusterMasterPort = Intern(u"brixtelClusterMasterPort");
UString* const kRTClusterMaxTotalRenderThreads = Intern(u"brixtelClusterMaxTotalRenderThreads");
UString* const kRTClusterMaxTotalRenderCPUs = Intern(u"brixtelClusterMaxTotalRenderCPUs");
UString* const kProgressiveRenderProgress = Intern(u"renderProgress");
UString* const kTimeSinceProgressiveRestart = Intern(u"timeSinceProgressiveRestart");
UString* const kStaticFrame = Intern(u"staticFrame");

UString* const kSampleCount = Intern(u"SampleCount");
UString* const kSampleRadius = Intern(u"SampleRadius");
UString* const kBlurAmount = Intern(u"BlurAmount");
UString* const kBlurDouble = Intern(u"BlurDouble");
UString* const kCompositeFactor = Intern(u"CompositeFactor");
UString* const kCompositeColor = Intern(u"CompositeColor");

UString* const kEdgeDilateRadius = Intern(u"EdgeDilateRadius");
UString* const kSilhouetteDilateRadius = Intern(u"SilhouetteDilateRadius");
UString* const kEdgeWidth = Intern(u"edgeWidth");
UString* const kSilhouetteWidth = Intern(u"silhouetteWidth");
UString* const kUseMLAA = Intern(u"useMLAA");
UString* const kInvScreen = Intern(u"invScreen");
UString* const kEdgeCompMapColor = Intern(u"edgeCompMapColor");
UString* const kHaloWidth = Intern(u"haloWidth");
UString* const kBlurWidth = Intern(u"blurWidth");
UString* const kImageBlurWidth = Intern(u"ImageBlurWidth");
UString* const kDarkControl = Intern(u"darkControl");
UString* const kWhiteControl = Intern(u"whiteControl");
UString* const kGrayLevel = Intern(u"grayLevel");
UString* const kDarkLevel = Intern(u"darkLevel");
UString* const kWhiteLevel = Intern(u"whiteLevel");
UString* const kNormalWhiteLevel = Intern(u"normalWhiteLevel");
UString* const kPostBrightness = Intern(u"postBrightness");
UString* const kPostContrast = Intern(u"postContrast");
UString* const kPostPower = Intern(u"postPower");
UString* const kNormalEdgeMultiplier = Intern(u"normalEdgeMultiplier");
UString* const kNormalEdgeOffset = Intern(u"normalEdgeOffset");
UString* const kDepthEdgeMultiplier = Intern(u"depthEdgeMultiplier");
UString* const kDepthEdgeOffset = Intern(u"depthEdgeOffset");
UString* const kPosterize = Intern(u"posterize");
UString* const kPosterizeTexture = Intern(u"posterizeTexture");
UString* const kTextureScale = Intern(u"textureScale");
UString* const kComplement = Intern(u"complement");
UString* const kColorPencilRaster = Intern(u"ColorPencil_raster");
UString* const kCelLightColor = Intern(u"celLightColor");
UString* const kCelDarkColor = Intern(u"celDarkColor");
UString* const kSteps = Intern(u"steps");
UString* const kPosterSteps = Intern(u"posterizeSteps");
UString* const kPosterOffset = Intern(u"posterizeOffset");
UString* const kGamma = Intern(u"gamma");
UString* const kNColors = Intern(u"ncolors");
UString* const kMultiply = Intern(u"multiply");
UString* const kUseAnalyticPosterization = Intern(u"useAnalyticPosterization");
UString* const kEnableTextNPR = Intern(u"EnableTextNPR");
UString* const kNoCullTransparency = Intern(u"noculltransparency");

UString* const kActive = Intern(u"active");
UString* const kCm2Factor = Intern(u"cm2_factor");
UString* const kWhitePoint = Intern(u"whitepoint");
UString* const kFilmIso = Intern(u"film_iso");
UString* const kCameraShutter = Intern(u"camera_shutter");
UString* const kFNumber = Intern(u"f_number");
UString* const kVignetting = Intern(u"vignetting");
UString* const kCrushBlacks = Intern(u"crush_blacks");
UString* const kBurnHighlights = Intern(u"burn_highlights");
UString* const kSaturation = Intern(u"saturation");
UString* const kPhototoneGamma = Intern(u"phototone_gamma");

UString* const kFocalLength = Intern(u"focal_length");
UString* const kAperture = Intern(u"aperture");
UString* const kAspectRatio = Intern(u"aspect_ratio");
UString* const kImageXResolution = Intern(u"image_x_resolution");
UString* const kIMageYResolution = Intern(u"image_y_resolution");

}  // namespace krQVR
