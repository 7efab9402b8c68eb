#pragma once

#include <array>
#include <optional>

#include "QVR/Scene.h"
#include "scene/node/Node.h"
#include "viewing/pick/WorldList.h"

namespace krViewing {

// Asks the graphics system what lies in a region of a viewport, and answers questions about the
// intersections, in the order in which they were found. They keep their render nodes and geometry
// alive, so the scene may change in between. For the thread that draws.
class QVRSelector {
 public:
  explicit QVRSelector(WorldList& worlds) : m_worlds(&worlds) {}
  QVRSelector(const QVRSelector&) = delete;  // the stage points at the members
  QVRSelector& operator=(const QVRSelector&) = delete;
  virtual ~QVRSelector() = default;

  int doSelect();  // returns the number of intersections; 0 before `initialize`
  const QVR::Devices::IIntersectionList& getIntersectionList() const { return m_intersections; }
  int intersectionCount() const { return m_intersections.Count(); }

 protected:
  using Float2 = QVR::vec2<float>;
  using Float3 = QVR::vec3<float>;

  virtual QVR::Devices::ISelectionRegion2D* getSelectionRegion() = 0;
  virtual int getSelectionHint() const { return 0; }
  virtual int getSelectionOutputType() const { return 0; }
  virtual int getSelectionLevel() const { return 1; }  // 1: a hit for each node, 2: for each item

  // Only the first call counts. The camera is followed as it moves.
  bool initialize(QVR::Devices::ARenderCamera& camera, int width, int height);
  void clearIntersections();

  int getHitElement(int index) const { return m_elements[index]; }  // see WorldList::Entry

  // All answer null or false for an index without an intersection.
  QVR::Graphics::ARenderNode* getHitRenderNode(int index) const;
  kr::Reference<krScene::Node> getHitSceneNode(int index) const;  // unless kViewUnselectable
  bool getIntersectionPointOnRenderNode(int index, float& x, float& y, float& z) const;

  // These also when no triangle was hit. Its corners have the weights 1 - u - v, u and v.
  QVR::Devices::IRenderItem* getHitIRendertem(int index, int& primitive, float& u, float& v) const;
  bool getIntersectionFaceVertices(int index, bool toWorld, Float3& p0, Float3& p1,
                                   Float3& p2) const;
  bool getIntersectionFaceTexcoords(int index, Float2& t0, Float2& t1, Float2& t2) const;
  bool getTexCoordAtIntersectionPoint(int index, double& s, double& t) const;
  bool getNormalAtIntersectionPoint(int index, double& x, double& y, double& z) const;

 private:
  using Corners = std::array<const float*, 3>;

  const QVR::Devices::Intersection* find(int index) const;
  std::optional<Corners> cornerValues(int index, QVR::Devices::EVertexFieldUsage field) const;

  kr::Reference<WorldList> m_worlds;
  QVR::Objects::AutoPtr<QVR::Devices::ARenderCamera> m_camera;
  QVR::Devices::SelectionContext m_context;
  QVR::Devices::IIntersectionList m_intersections;
  std::vector<int> m_elements;  // for each of them
  QVR::Objects::AutoPtr<QVR::Graphics::SelectionStage> m_stage;
};

}  // namespace krViewing
