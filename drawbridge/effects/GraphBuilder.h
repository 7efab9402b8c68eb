#pragma once

#include <vector>

#include "drawbridge/effects/MaterialValues.h"
#include "drawbridge/fragments/Names.h"

namespace krDrawBridge {

// An output of a fragment, or none. A fragment stands for its first output.
struct Source {
  Source(AFragment* fragment = nullptr) : output(fragment ? fragment->Output(0) : nullptr) {}
  explicit Source(OutParameter* output) : output(output) {}
  Source(AFragment* fragment, UString* name) : output(fragment->Output(name)) {}
  explicit operator bool() const { return output; }
  OutParameter* output;
};

// The name of an effect's parameter: one of drawbridge/fragments/Names.h, or put together.
struct ParameterName {
  ParameterName(UString* name) : name(name) {}
  ParameterName(const IString& text) : name(intern(text)) {}
  UString* name;
};

// Puts the graph of one effect together, by the codes of a creation record. It holds every fragment
// that it makes, so keep it until a FragmentGraph has taken the result; the unused ones end with
// it.
class GraphBuilder {
 public:
  // What feeds an input: an output, or the effect's parameter of a name. Without both it stays
  // open.
  struct Link {
    Link(UString* input, Source source) : input(input), source(source) {}
    Link(UString* input, ParameterName parameter) : input(input), parameter(parameter.name) {}
    UString* input;
    Source source;
    UString* parameter = nullptr;
  };
  using Links = std::initializer_list<Link>;

  explicit GraphBuilder(EffectCreationData& data) : data(data) {}

  AFragment* make(UString* name, Links links = {});
  AFragment* makeNamed(UString* name, std::initializer_list<ParameterName> inputNames);
  static void link(AFragment* fragment, Links links);
  AFragment* filter(UString* name, Source color) { return make(name, {{kColor, color}}); }
  AFragment* component(int index, Source value);
  AFragment* keep(AFragment* fragment);

  Source toneChain(int channel, Source color);
  Source clipTest();  // whether a clip plane or box hides the pixel; none without any
  Source clipped(Source color);
  Source occluded(Source color);  // dimmed by the baked occlusion, if the material has any
  Source applyFeatures(Source normal, Source end, unsigned features);
  // After applyFeatures: the normal in the world, if the graph reverses it or turns it to the eye.
  AFragment* turnedNormal() const { return m_turnedNormal; }
  QVR::Devices::ECullMode hiddenSide() const { return m_hiddenSide; }  // that the graph leaves out

  // The surface keyword of a channel tells applyFeatures whose projection a fragment takes.
  static UString* surfaceKeyword(int channel);

  EffectCreationData& data;

 private:
  void addEnvironment(Source normal, Source end);
  void addProjections(Source end);
  Source projection(int channel);
  Source addFacing(Source end);
  void addClips(Source end);

  std::vector<AutoPtr<AFragment>> m_fragments;
  AFragment* m_turnedNormal = nullptr;
  QVR::Devices::ECullMode m_hiddenSide = QVR::Devices::kCullNone;
};

}  // namespace krDrawBridge
