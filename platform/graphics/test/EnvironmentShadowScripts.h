/*
 * Holds two scripts as text, one command to a line, that draw @world from @lightCamera. The first
 * leaves a depth map in @shadowMapTarget; the second reads a depth map as @inputTexture and turns
 * it into a blurred shadow through a chain of quads. Both choose their agents first, restore the
 * state they set, and hand @shadowMapTarget on as @output. Names with @ are parameters that must
 * be there when a script runs.
 */
#pragma once

// The two scripts by which a viewer draws the shadow of an environment's light.
namespace QVR::Test {

// The depth test keeps the largest value: of depths 0.3 and 0.7 at one pixel, 0.7 stays. This
// needs the clear to 0, since after a clear to 1 nothing would pass Greater. Without culling,
// faces turned either way count.
inline constexpr char kCastersDepth[] = R"(If @drawAgents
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

// Here the smallest depth stays, hence the clear to 1 with LessEqual. The radius goes into BR_01,
// is blurred into 01 and again into 02, and the shadow is made from that. A pass can't read the
// target it draws to, so extra smoothing needs localBuffer_R32F_01 in between, and textures are
// unbound after their quad.
inline constexpr char kShadowTexture[] = R"(If @drawAgents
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

}  // namespace QVR::Test
