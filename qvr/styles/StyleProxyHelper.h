#pragma once

#include <memory>

#include "qvr/Types.h"
#include "scene/appearance/Appearance.h"

namespace krQVR {

// What the numbers of an appearance's style stand for.
enum Style : krScene::Appearance::StyleType {
  kStyleOff,
  kStyleFlatColor,
  kStyleToonColor,
  kStyleShadedTextures,
  kStyleTech,
  kStyleRealisticEdges,
  kStyleScannedStroke,
  kStyleStrokeAndPencil,
};

constexpr bool isStrokeStyle(krScene::Appearance::StyleType style) {
  return style == kStyleScannedStroke || style == kStyleStrokeAndPencil;
}

// What a StyleProxy needs to draw the lines of a model as strokes of a pen: the graph that makes
// strokes of lines, and the passes that find the lines before each frame. Copies share them.
class StyleProxyHelper {
 public:
  // Builds all of it at the first call with a draw context, which must outlive the helper.
  AutoPtr<FragmentGraph> loadSausageStyleGraph(ADrawContext* context);

  // The next two do nothing before that.
  void initFragmentParameters(krScene::Appearance::StyleType style, AFragment* fragment);
  // Finds the lines that the camera sees, and leaves them with the nodes.
  void prepareScannedStrokeStyle(IWorld* world, ATarget* target, ATarget* depthStencil,
                                 IRenderCamera* camera);
  void clearScannedStrokeStyleData(IWorld* world);  // takes them away again

 private:
  ADrawContext* myDrawContext = nullptr;
  AutoPtr<FragmentGraph> myStrokeGraph;
  std::shared_ptr<ScriptInterpreter> myInterpreter;  // the stage's
  AutoPtr<ItemBufferStage> myItemBufferStage;
  APipeline myPipeline;
};

}  // namespace krQVR
