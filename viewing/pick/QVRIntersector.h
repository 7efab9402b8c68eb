#pragma once

#include <vector>

#include "viewing/pick/Intersector.h"
#include "viewing/pick/QVRSelector.h"
#include "viewing/render/NativeRenderer.h"

// The pickers of a renderer's viewport. Once that is cleaned up they find nothing.
namespace krViewing {

class QVRIntersector : public Intersector, public QVRSelector {
 public:
  QVRIntersector(ARenderCamera& camera, AutoPtr<NativeRenderer> renderer, WorldList& worlds);

  bool intersect(double x, double y) override;
  bool intersectManips(double x, double y, kr::Reference<krScene::Node>) override {
    return intersect(x, y);
  }
  int hitCount() override { return int(m_hits.size()); }
  kr::Reference<krScene::Node> getHit(int index) override;
  krLinear::Point getIntersectionPoint(int index) override { return hit(index).point; }
  krLinear::Normal getNormalAtIntersection(int index) override;
  double getDistanceAtIntersection(int index) override { return hit(index).distance; }
  int getPatchIndexAtIntersection(kr::Reference<krScene::Node> node, int index) override;
  krLinear::Point2 getUVAtIntersection(int index) override;
  // The weights of the triangle's second and third corner.
  virtual krLinear::Point2 getBarycentricAtIntersection(int index);

 protected:
  ISelectionRegion2D* getSelectionRegion() override { return &m_region; }
  int getSelectionOutputType() const override { return 2; }
  int getSelectionLevel() const override { return 2; }

 private:
  struct HitRecord {
    krLinear::Point point{0, 0, 0};
    double distance = -1;
    int intersectionIndex = -1;
  };

  HitRecord hit(int index) const;  // the defaults when there is none
  void sortHits();

  std::vector<HitRecord> m_hits;
  PointRegion m_region;
  AutoPtr<NativeRenderer> m_renderer;
};

class QVRBoxIntersector : public BoxIntersector, public QVRSelector {
 public:
  QVRBoxIntersector(ARenderCamera& camera, AutoPtr<NativeRenderer> renderer, WorldList& worlds);

  int intersect(kr::Reference<krScene::Group>, int x0, int y0, int x1, int y1) override;
  kr::Reference<krScene::Node> getHit(int index) override { return getHitSceneNode(index); }

 protected:
  ISelectionRegion2D* getSelectionRegion() override { return &m_region; }

 private:
  RectangleRegion m_region;
  AutoPtr<NativeRenderer> m_renderer;
};

}  // namespace krViewing
