#pragma once

// The passes of a viewer's frame in the script language. "@name" is a parameter of the fragment
// that runs the text; whoever makes that fragment declares them.
namespace QVR::FrameScripts {

// A world: what is opaque, then what is transparent, from far to near.
inline constexpr char kSceneText[] = R"(
SetRenderer ScriptPipeRenderer @drawAgents
Declare transpList TraversalStateList
SetRenderParameter ScriptPipeRenderer TransparencyList transpList
SetRenderParameter ScriptPipeRenderer MultiThreaded @multiThreaded
AssignTarget localSceneTarget @final @finalDesc
SetTarget 0 localSceneTarget
SetDepthStencil @depthstencil
SetCamera @camera
SetViewport @viewport
Declare scene_ss stateSetter
SetStateCommand SetStateParameter scene_ss CullMode ECullNone
SetStateCommand SetStateParameter scene_ss DepthFunction LessEqual
SetStateCommand CommitNewState scene_ss
If @isWireframe
  Declare wire_ss stateSetter
  SetStateCommand SetStateParameter wire_ss FillMode EFillWireFrame
  SetStateCommand CommitNewState wire_ss
EndIf
If @disableColorWrite
  Declare disableColorWrite_ss stateSetter
  SetStateCommand SetRenderState disableColorWrite_ss ColorOff
  SetStateCommand CommitNewState disableColorWrite_ss
EndIf
Render @world
If @drawTransparency
  Call VE_SortRenderListByZ transpList @camera
  Declare transp_ss stateSetter
  SetStateCommand SetRenderState transp_ss BlendMultOver
  SetStateCommand SetRenderState transp_ss ZLessNoW
  SetStateCommand CommitNewState transp_ss
  Render transpList
EndIf
SetStateCommand RestorePreviousState scene_ss
Declare transpList TraversalStateList
SetRenderParameter ScriptPipeRenderer TransparencyList transpList
SetParameter @output localSceneTarget
)";

// A world over the picture, without a depth test.
inline constexpr char kOverlayText[] = R"(
SetRenderer ScriptPipeRenderer @drawAgents
SetCamera @camera
SetViewport @viewport
SetTarget 0 @final
Declare overlay_ss stateSetter
SetStateCommand SetStateParameter overlay_ss CullMode ECullNone
SetStateCommand SetStateParameter overlay_ss DepthEnable false
SetStateCommand SetRenderState overlay_ss BlendMultOver
SetStateCommand CommitNewState overlay_ss
Render @world
SetStateCommand RestorePreviousState overlay_ss
SetParameter @output @final
)";

// The highlight, blended over those surfaces that can be seen.
inline constexpr char kSelectionText[] = R"(
SetRenderer ScriptPipeRenderer @drawAgents
SetRenderParameter ScriptPipeRenderer MultiThreaded @multiThreaded
SetCamera @camera
SetViewport @viewport
SetTarget 0 @final
SetDepthStencil @depthstencil
Declare selection_ss stateSetter
SetStateCommand SetStateParameter selection_ss DepthWriteEnable false
SetStateCommand SetStateParameter selection_ss DepthFunction LessEqual
SetStateCommand SetStateParameter selection_ss CullMode ECullNone
SetStateCommand SetStateParameter selection_ss SetBlendEnable true 0
SetStateCommand SetStateParameter selection_ss SourceBlend SourceAlpha 0
SetStateCommand SetStateParameter selection_ss DestinationBlend InvSourceAlpha 0
SetStateCommand SetStateParameter selection_ss AlphaDestinationBlend InvSourceAlpha 0
SetStateCommand CommitNewState selection_ss
If @isWireframe
  Declare wire_ss stateSetter
  SetStateCommand SetStateParameter wire_ss FillMode EFillWireFrame
  SetStateCommand CommitNewState wire_ss
EndIf
Render @world
SetStateCommand RestorePreviousState selection_ss
SetParameter @output @final
)";

// Mixes a picture with a colour, or with another picture.
inline constexpr char kFadeText[] = R"(
SetViewport @viewport
SetTarget 0 @final
Declare posteffect stateSetter
SetStateCommand SetStateParameter posteffect DepthEnable false
SetStateCommand SetStateParameter posteffect DepthWriteEnable false
SetStateCommand SetStateParameter posteffect CullMode ECullNone
SetStateCommand CommitNewState posteffect
SetFragmentEffect FadeProcess krFadeOut
SetTexture FadeProcess fadeOutMap PointWrap @fadetexture
SetTexture FadeProcess sceneMap PointWrap @scenetexture
SetEffectParameter FadeProcess fadeFactor @blendfactor
SetEffectParameter FadeProcess useFadeColor @usefadecolor
SetEffectParameter FadeProcess fadeOutColor @fadecolor
Render Quad
SetTexture FadeProcess fadeOutMap '' ''
SetTexture FadeProcess sceneMap '' ''
SetStateCommand RestorePreviousState posteffect
RestoreOverrideEffect
SetParameter @output @final
)";

// Takes the bright spots at half size, spreads them, blurs them twice across and twice down, and
// adds them.
// They are read with a filter, at the corners of pixels: the nearest one would depend on rounding.
inline constexpr char kBloomText[] = R"(
Declare posteffect stateSetter
SetStateCommand SetStateParameter posteffect DepthEnable false
SetStateCommand SetStateParameter posteffect DepthWriteEnable false
SetStateCommand SetStateParameter posteffect CullMode ECullNone
SetStateCommand CommitNewState posteffect
SetViewport 0,0,1,1
SetScissorRect @viewport
Declare scissorState stateSetter
SetStateCommand SetStateParameter scissorState ScissorEnable true
SetStateCommand CommitNewState scissorState
SetEffect HotspotProcess ZelvinBloomHotspot
SetTexture HotspotProcess gSceneMap LinearClamp @scenetexture
SetEffectParameter HotspotProcess gThreshold @threshold
SetEffectParameter HotspotProcess gIntensity @intensity
AcquireTarget hotspotRegionsMap EFORMAT_R16G16B16A16_FLOAT @scenetexture.size 0.5,0.5
SetTarget 0 hotspotRegionsMap
Clear 0,0,0,0
Render Quad
SetTexture HotspotProcess gSceneMap '' ''
SetStateCommand RestorePreviousState scissorState
SetEffect SpreadProcess ZelvinBloomSpread
SetEffectParameter SpreadProcess gSampleArray @sampleArray
SetEffectParameter SpreadProcess gTexelScale 2.0
SetEffectParameter SpreadProcess gTexelSize @texelsize
SetTexture SpreadProcess gHotspotMap LinearClamp hotspotRegionsMap
SetEffectParameter SpreadProcess gHorizontal true
AcquireTarget tempQuarterSizeBuffer EFORMAT_R16G16B16A16_FLOAT @scenetexture.size 0.5,0.5
SetTarget 0 tempQuarterSizeBuffer
Clear 0,0,0,0
Render Quad
SetTexture SpreadProcess gHotspotMap LinearClamp tempQuarterSizeBuffer
SetEffectParameter SpreadProcess gHorizontal false
SetTarget 0 hotspotRegionsMap
Render Quad
SetTexture SpreadProcess gHotspotMap '' ''
SetEffect ConvolutionProcess ZelvinBloomConvolution
SetEffectParameter ConvolutionProcess gSampleArray @sampleArray
SetEffectParameter ConvolutionProcess gTexelScale 2.0
SetEffectParameter ConvolutionProcess gTexelSize @texelsize
SetTexture ConvolutionProcess gSrcMap PointClamp '' ''
SetTexture ConvolutionProcess gHotspotMap '' hotspotRegionsMap
SetEffectParameter ConvolutionProcess gHotspotSampler LinearClamp
SetEffectParameter ConvolutionProcess gHorizontal true
SetTarget 0 tempQuarterSizeBuffer
Render Quad
SetTexture ConvolutionProcess gSrcMap PointClamp '' ''
SetTexture ConvolutionProcess gHotspotMap '' tempQuarterSizeBuffer
SetEffectParameter ConvolutionProcess gHotspotSampler LinearClamp
SetEffectParameter ConvolutionProcess gHorizontal false
SetTarget 0 hotspotRegionsMap
Render Quad
SetTexture ConvolutionProcess gSrcMap PointClamp '' ''
SetTexture ConvolutionProcess gHotspotMap '' hotspotRegionsMap
SetEffectParameter ConvolutionProcess gHotspotSampler LinearClamp
SetEffectParameter ConvolutionProcess gHorizontal true
SetTarget 0 tempQuarterSizeBuffer
Render Quad
SetTexture ConvolutionProcess gSrcMap PointClamp '' ''
SetTexture ConvolutionProcess gHotspotMap '' tempQuarterSizeBuffer
SetEffectParameter ConvolutionProcess gHotspotSampler LinearClamp
SetEffectParameter ConvolutionProcess gHorizontal false
SetTarget 0 hotspotRegionsMap
Render Quad
SetEffectParameter ConvolutionProcess gTexelScale 0.0
SetStateCommand CommitNewState scissorState
SetTexture ConvolutionProcess gSrcMap PointClamp @scenetexture
SetTexture ConvolutionProcess gHotspotMap PointClamp hotspotRegionsMap
SetTarget 0 @final
Render Quad
SetTexture ConvolutionProcess gSrcMap '' ''
SetTexture ConvolutionProcess gHotspotMap '' ''
SetStateCommand RestorePreviousState posteffect
RestoreOverrideEffect
SetParameter @output @final
)";

// The depths of the casters as the environment's light sees them, the farthest on top.
inline constexpr char kCastersDepthText[] = R"(
If @drawAgents
  SetRenderer ScriptPipeRenderer @drawAgents
Else
  SetRenderer ScriptPipeRenderer ::StdShadowMapAgents
EndIf
SetRenderParameter ScriptPipeRenderer MultiThreaded @multiThreaded
SetViewport 0.0,0.0,1.0,1.0
SetTarget 0 @shadowMapTarget
SetDepthStencil ''
Clear 0.0,0.0,0.0,0.0 0.0 0
Declare localState stateSetter
SetStateCommand SetStateParameter localState CullMode ECullNone
SetStateCommand SetStateParameter localState DepthFunction Greater
SetStateCommand CommitNewState localState
SetEffect MyDepthMapEffect CastersDepthMap
SetEffectParameter MyDepthMapEffect gLightViewMatrix @lightCamera.ViewMatrix
SetEffectParameter MyDepthMapEffect gDepthRangeInfo @depthRangeInfo
SetCamera @lightCamera
Render @world
SetStateCommand RestorePreviousState localState
RestoreOverrideEffect
SetViewport 0.0,0.0,1.0,1.0
SetParameter @output @shadowMapTarget
)";

// The soft shadow: a blur radius from those depths, blurred itself, by which the shadow is blurred.
inline constexpr char kShadowTextureText[] = R"(
If @drawAgents
  SetRenderer ScriptPipeRenderer @drawAgents
Else
  SetRenderer ScriptPipeRenderer ::StdShadowMapAgents
EndIf
SetRenderParameter ScriptPipeRenderer MultiThreaded @multiThreaded
SetViewport 0.0,0.0,1.0,1.0
AcquireTarget localBuffer_RG16F_BR_01 EFORMAT_R16G16_FLOAT @inputTexture.size 1.0,1.0 @finalDesc.NumMSAASamples
SetTarget 0 localBuffer_RG16F_BR_01
SetDepthStencil ''
Clear 0.0,0.0,0.0,0.0 1.0 0
Declare localState stateSetter
SetStateCommand SetStateParameter localState CullMode ECullNone
SetStateCommand SetStateParameter localState DepthFunction LessEqual
SetStateCommand CommitNewState localState
SetEffect MyShadowBlurRadiusEffect ComputeBlurRadius
SetTexture MyShadowBlurRadiusEffect gCasterDepthMapTex PointClamp @inputTexture
SetEffectParameter MyShadowBlurRadiusEffect gLightProjMatrix @lightCamera.ProjectionMatrix
SetEffectParameter MyShadowBlurRadiusEffect gLightViewMatrix @lightCamera.ViewMatrix
SetEffectParameter MyShadowBlurRadiusEffect gDepthRangeInfo @depthRangeInfo
SetEffectParameter MyShadowBlurRadiusEffect gShadowParameters @shadowParameters
SetCamera @lightCamera
Render @world
SetTexture MyShadowBlurRadiusEffect gCasterDepthMapTex '' ''
SetEffect ''
AcquireTarget localBuffer_RG16F_01 EFORMAT_R16G16_FLOAT @inputTexture.size 1.0,1.0 @finalDesc.NumMSAASamples
SetTarget 0 localBuffer_RG16F_01
SetEffect MyBlurTheRadiusEffect BlurTheRadius
SetEffectParameter MyBlurTheRadiusEffect gKernel9sArray @kernel9sArray
SetTexture MyBlurTheRadiusEffect gBlurRadiusMapTex LinearClamp localBuffer_RG16F_BR_01
Render Quad
SetTexture MyBlurTheRadiusEffect gBlurRadiusMapTex '' ''
AcquireTarget localBuffer_RG16F_02 EFORMAT_R16G16_FLOAT @inputTexture.size 1.0,1.0 @finalDesc.NumMSAASamples
SetTarget 0 localBuffer_RG16F_02
SetTexture MyBlurTheRadiusEffect gBlurRadiusMapTex LinearClamp localBuffer_RG16F_01
Render Quad
SetTexture MyBlurTheRadiusEffect gBlurRadiusMapTex '' ''
If @applyExtraSmoothing
  AcquireTarget localBuffer_R32F_01 @shadowMapTarget.format @shadowMapTarget.size 1.0,1.0 @finalDesc.NumMSAASamples
  SetTarget 0 localBuffer_R32F_01
Else
  SetTarget 0 @shadowMapTarget
EndIf
SetEffect MyBlurTheShadowEffect BlurTheShadow
SetEffectParameter MyBlurTheShadowEffect gKernel25sArray @kernel25sArray
SetEffectParameter MyBlurTheShadowEffect isSmoothed @applyExtraSmoothing
SetTexture MyBlurTheShadowEffect gBlurShadowMapTex LinearClamp localBuffer_RG16F_02
Render Quad
SetTexture MyBlurTheShadowEffect gBlurShadowMapTex '' ''
If @applyExtraSmoothing
  SetTarget 0 @shadowMapTarget
  SetEffect MySmoothTheShadowEffect SmoothTheShadow
  SetEffectParameter MySmoothTheShadowEffect gScaledKernel25sArray @scaledKernel25sArray
  SetTexture MySmoothTheShadowEffect gBlurShadowMapTex LinearClamp localBuffer_R32F_01
  Render Quad
  SetTexture MySmoothTheShadowEffect gBlurShadowMapTex '' ''
EndIf
SetStateCommand RestorePreviousState localState
RestoreOverrideEffect
SetViewport 0.0,0.0,1.0,1.0
SetParameter @output @shadowMapTarget
)";

}  // namespace QVR::FrameScripts
