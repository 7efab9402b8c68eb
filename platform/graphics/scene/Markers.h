#pragma once

#include "platform/graphics/scene/DrawQueue.h"

namespace QVR::Graphics {

float liftOf(const ARenderNode& node);  // that of its billboard, or 0

// The markers of a pass. Each lies some pixels before its place, so that the face there doesn't
// hide half of it. So they wait until all else is drawn, and those whose places are hidden then are
// left out.
class Markers {
 public:
  void Begin(ADrawContext& context);
  // False for what is no marker, or can be drawn without waiting. The box is that of its place.
  bool Add(IRenderItem* item, const TraversalState& state, const SBox3& box);
  void AddSeen(DrawQueue& queue);  // and forgets all

 private:
  struct Marker {
    AutoPtr<IRenderItem> item;
    AutoPtr<SharedMatrix> matrix;
    AutoPtr<GraphicScheme> scheme;
    SBox3 box;
  };
  void FindSeen();

  ADrawContext* mContext = nullptr;
  bool mWaits = false;
  mat4<double> mToClip;
  std::vector<Marker> mMarkers;
  std::vector<vec4<float>> mPlaces;  // of the markers, after the division; w: whether it is seen
};

}  // namespace QVR::Graphics
