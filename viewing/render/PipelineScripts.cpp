/*
 * Builds one script after another from a name, a list of typed inputs and a text, and hands each
 * to the class factory through a fragment builder. A small wrapper fixes the order: its
 * constructor starts the script, the input calls add parameters, and a final create adds the
 * output and text. Renderer code such as applyBloom and applyFade later sets these inputs by name,
 * so names, types and array lengths here must agree with what is set there.
 */
#include "viewing/render/PipelineScripts.h"

#include <mutex>

#include "QVR/FrameScripts.h"
#include "qvr/FragmentBuilders.h"

namespace krViewing {
namespace {

// Each script has the standard parameters of a pipeline already: "camera", "world", "drawAgents",
// "multiThreaded", "final", "finalDesc", "depthstencil" and "viewport".
class Script {
 public:
  explicit Script(UString* name) { m_builder.start(name); }

  // Returns the new parameter so that a caller can chain a default onto it. A count of 0 declares
  // a single value, any other count an array of that length.
  InParameter& input(UString* name, AParameter::EType type, unsigned count = 0) {
    return *m_builder.createInParameter(name, type, false, "", count);
  }
  InParameter& input(const char16_t* name, AParameter::EType type, unsigned count = 0) {
    return input(Intern(name), type, count);
  }
  // In a graph of several scripts, each has its own.
  InParameter& unsharedSwitch(UString* name) {
    return *m_builder.createInParameter(name, AParameter::kBool, true, "", 0);
  }
  // Comes last, after every input is declared. Each script gets the same single output, a target
  // under kOutput.
  void create(const char* text) {
    m_builder.createOutParameter(kOutput, AParameter::kTarget, "");
    m_builder.addScript(text);
    m_builder.create();
  }

 private:
  krQVR::ScriptFragmentBuilder m_builder;
};

// applyFade switches kUseFadeColor on and supplies a colour and factor, but no kFadeTexture.
void registerFade() {
  Script script(kFadeScript);
  script.input(kBlendFactor, AParameter::kFloat);
  script.input(kFadeColor, AParameter::kFloat3);
  script.input(kFadeTexture, AParameter::kTexture2D);
  script.input(kSceneTexture, AParameter::kTarget);
  script.input(kUseFadeColor, AParameter::kBool);
  script.create(QVR::FrameScripts::kFadeText);
}

void registerBloom() {
  Script script(kBloomScript);
  script.input(kSceneTexture, AParameter::kTarget);
  script.input(kThreshold, AParameter::kFloat);
  script.input(kIntensity, AParameter::kFloat);
  script.input(kTexelSize, AParameter::kFloat2);
  // setBloomParameters fills this with 15 pairs of offset and weight, for k from -7 to 7. Entry 7
  // is the middle: offset 0, weight 0.10662181. A change of length must be made in both places.
  script.input(kSampleArray, AParameter::kFloat2, 15);
  script.create(QVR::FrameScripts::kBloomText);
}

void registerScene() {
  Script script(kSceneScript);
  script.input(kClearColor, AParameter::kFloat4);
  script.input(kIsWireframe, AParameter::kBool);
  script.unsharedSwitch(kDrawTransparency).AsBool(true);
  script.unsharedSwitch(kDisableColorWrite).AsBool(false);
  script.create(QVR::FrameScripts::kSceneText);
}

void registerSelection() {
  Script script(kSelectionScript);
  script.input(kIsWireframe, AParameter::kBool);
  script.create(QVR::FrameScripts::kSelectionText);
}

void registerCastersDepth() {
  Script script(Intern(u"krELGS_CastersDepthMapScript"));
  script.input(u"lightCamera", AParameter::kCamera);
  script.input(u"shadowMapTarget", AParameter::kTarget);
  script.input(u"depthRangeInfo", AParameter::kFloat4);
  script.create(QVR::FrameScripts::kCastersDepthText);
}

void registerShadowTexture() {
  Script script(Intern(u"krELGS_ComputeShadowTextureMapScript"));
  script.input(u"lightCamera", AParameter::kCamera);
  script.input(u"inputTexture", AParameter::kTarget);
  script.input(u"shadowMapTarget", AParameter::kTarget);
  // Has a default here, whereas the casters' pass declares the same name without one.
  script.input(u"depthRangeInfo", AParameter::kFloat4).AsFloat4({1, 1, 1, 1});
  script.input(u"shadowParameters", AParameter::kFloat4).AsFloat4({1, 0, 0, 0});
  script.input(u"applyExtraSmoothing", AParameter::kBool).AsBool(false);
  script.input(u"kernel9sArray", AParameter::kFloat2, 9);
  script.input(u"kernel25sArray", AParameter::kFloat2, 25);
  script.input(u"scaledKernel25sArray", AParameter::kFloat2, 25);
  script.create(QVR::FrameScripts::kShadowTextureText);
}

}  // namespace

void registerRendererScripts() {
  static std::once_flag once;
  // Concurrent callers wait here until the first has finished, so on return all the scripts are
  // registered.
  std::call_once(once, [] {
    registerFade();
    registerBloom();
    registerScene();
    // Needs no inputs beyond the standard ones, so a temporary is enough.
    Script(kOverlayScript).create(QVR::FrameScripts::kOverlayText);
    registerSelection();
    registerCastersDepth();
    registerShadowTexture();
  });
}

}  // namespace krViewing
