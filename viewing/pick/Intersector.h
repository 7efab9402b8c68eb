#pragma once

#include "krLinear/Point.h"
#include "scene/node/Group.h"
#include "support/objects/Thing.h"

// Picking, as a Display hands it out. A picker is made for the window's present size and may be
// used for any number of picks, between frames, on the thread that draws. It finds what the last
// frame showed. Each pick replaces the hits before it.
namespace krViewing {

// Finds what lies under a point. Hit 0 is the nearest; an index without a hit gives null, zeros,
// or -1 for distance and patch. A line counts within three pixels, and has no normal or uv. An edge
// that is drawn over its faces is among the hits, but not always the first.
class Intersector : public kr::Thing {
 public:
  // From -1 at the window's left and lower edge to 1. True when anything was hit.
  virtual bool intersect(double x, double y) = 0;
  virtual int hitCount() = 0;
  // Also null for a node that is kViewUnselectable, or gone by now.
  virtual kr::Reference<krScene::Node> getHit(int index) = 0;
  virtual krLinear::Point getIntersectionPoint(int index) = 0;
  virtual krLinear::Normal getNormalAtIntersection(int index) = 0;  // of the triangle's face
  // The distance from the camera's position; also in an orthographic view, where it is no depth.
  virtual double getDistanceAtIntersection(int index) = 0;
  // Which mesh of the node's data was hit; the node is the one that getHit gave. That is the face's
  // number if the node has the meshes of a shell as they come from the tessellator.
  virtual int getPatchIndexAtIntersection(kr::Reference<krScene::Node> node, int index) = 0;
  virtual krLinear::Point2 getUVAtIntersection(int index) = 0;
  virtual bool intersectManips(double x, double y, kr::Reference<krScene::Node>) = 0;
};

// Finds what reaches into a rectangle, in no order.
class BoxIntersector : public kr::Thing {
 public:
  // Two opposite corners, in pixels from the window's lower left. Returns the number of hits.
  virtual int intersect(kr::Reference<krScene::Group>, int x0, int y0, int x1, int y1) = 0;
  virtual kr::Reference<krScene::Node> getHit(int index) = 0;
};

}  // namespace krViewing
