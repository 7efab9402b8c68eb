#pragma once

#include "qvr/Constants.h"
#include "qvr/ParameterProxy.h"

namespace krQVR {

// Screen-space ambient occlusion: its settings, and as its fragment a graph that draws what is
// opaque, darkens the corners, and draws what is transparent over that. The graph is made of the
// viewer's kSceneScript; until that is registered, or without a draw context, there is none.
class SSAOProxy : public ParameterProxy {
 public:
  SSAOProxy(ADrawContext* context, bool enabled);
  SSAOProxy(const SSAOProxy&) = default;
  SSAOProxy& operator=(const SSAOProxy&) = default;

  int getTileMargin(ScriptInterpreter* interpreter) override;
  bool updateFragment() override;

  void setSampleCount(const int& count) { setValue(kSampleCount, count); }
  int getSampleCount() const { return getValue<int>(kSampleCount); }
  void setSampleRadius(const float& radius) { setValue(kSampleRadius, radius); }
  float getSampleRadius() const { return getValue<float>(kSampleRadius); }
  void setBlurAmount(const int& pixels) { setValue(kBlurAmount, pixels); }
  int getBlurAmount() const { return getValue<int>(kBlurAmount); }
  void setBlurDouble(const bool& twice) { setValue(kBlurDouble, twice); }
  bool getBlurDouble() const { return getValue<bool>(kBlurDouble); }
  void setCompositeFactor(const float& factor) { setValue(kCompositeFactor, factor); }
  float getCompositeFactor() const { return getValue<float>(kCompositeFactor); }
  void setCompositeColor(const vec3<float>& color) { setValue(kCompositeColor, color); }
  vec3<float> getCompositeColor() const { return getValue<vec3<float>>(kCompositeColor); }

 protected:
  ~SSAOProxy() override = default;

  static void addSSAOParameters(const GroupRef& group);
  static AutoPtr<FragmentGraph> createSSAOGraph(bool withClear);  // null without its fragments

  // Gives the graph to the class factory, which serves all proxies from then on.
  static void registerGraph(FragmentGraph& graph, UString* name);
  // The pass draws with these agents, under an input name that no other pass shares.
  static void giveRenderer(AFragment& pass, const char16_t* inputName, const KString& agents);
  // What a pass of the proxy's fragment tells by its output "TileMargin", else 0.
  int marginOf(AFragment* pass, ScriptInterpreter* interpreter) const;

 private:
  void instantiateGraph();
};

}  // namespace krQVR
