#pragma once

#include "qvr/Constants.h"
#include "viewing/render/Types.h"

// The names of the passes and of their parameters.
namespace krViewing {

using krQVR::kActive;
using krQVR::kAspectRatio;
using krQVR::kCm2Factor;
using krQVR::kComputeMissingChannel;
using krQVR::kDrawAgents;
using krQVR::kDrawTransparency;
using krQVR::kFinal;
using krQVR::kImageXResolution;
using krQVR::kIMageYResolution;
using krQVR::kMultiThreaded;
using krQVR::kSceneScript;

inline UString* const kOverlayScript = Intern(u"krOverlayScript");
inline UString* const kSelectionScript = Intern(u"krSelectionScript");
inline UString* const kFadeScript = Intern(u"krFadeScript");
inline UString* const kBloomScript = Intern(u"krBloomScript");
inline UString* const kClearScript = Intern(u"VE_ClearFragment");
inline UString* const kPhotoToneOpScript = Intern(u"VE_PhotographicToneMapping");

inline UString* const kBlendFactor = Intern(u"blendfactor");
inline UString* const kCamera = Intern(u"camera");
inline UString* const kClearColor = Intern(u"clearColor");
inline UString* const kClearFlag = Intern(u"clearFlag");
inline UString* const kDepthStencil = Intern(u"depthstencil");
inline UString* const kDisableColorWrite = Intern(u"disableColorWrite");
inline UString* const kFadeColor = Intern(u"fadecolor");
inline UString* const kFadeTexture = Intern(u"fadetexture");
inline UString* const kFinalDesc = Intern(u"finalDesc");
inline UString* const kGLodStrategy = Intern(u"::gLODStrategy");
inline UString* const kInput = Intern(u"input");
inline UString* const kIntensity = Intern(u"intensity");
inline UString* const kIsCutOut = Intern(u"isCutOut");
inline UString* const kIsPageGone = Intern(u"isPageGone");
inline UString* const kIsWireframe = Intern(u"isWireframe");
inline UString* const kOutput = Intern(u"output");
inline UString* const kPage = Intern(u"page");
inline UString* const kSampleArray = Intern(u"sampleArray");
inline UString* const kSceneTexture = Intern(u"scenetexture");
inline UString* const kScissorRect = Intern(u"scissorRect");
inline UString* const kTexelSize = Intern(u"texelsize");
inline UString* const kThreshold = Intern(u"threshold");
inline UString* const kUseFadeColor = Intern(u"usefadecolor");
inline UString* const kViewport = Intern(u"viewport");

}  // namespace krViewing
