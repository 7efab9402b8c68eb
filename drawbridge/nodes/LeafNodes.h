#pragma once

#include "QVR/Text.h"
#include "drawbridge/nodes/RenderItems.h"
#include "drawbridge/nodes/RenderNode.h"
#include "krLinear/Point.h"

// The render nodes of pictures, texts, lines, points and circles.
namespace krDrawBridge {

// A textured quad that is blended over what lies behind it, and may turn to face the viewer.
class ImageNode : public RenderNode {
 public:
  QVR_INTERFACE(ImageNode, RenderNode, u"krDrawBridge.ImageNode")
  ImageNode() = default;

  void setGeometry(IRenderGeom* geometry);
  // Of ImageGeometry::OrientationConstraint. Taking a constraint back leaves the node turning.
  int orientationConstraint() const { return m_orientationConstraint; }
  void setOrientationConstraint(int mode);
  bool fixedPixelSize() const { return m_fixedPixelSize; }  // counts only with a constraint
  void setFixedPixelSize(bool on);
  bool isMarker() const { return m_fixedPixelSize && m_orientationConstraint; }
  bool setDepthState(RenderItem::_State state);  // before it is first drawn; always true
  const IString& label() const { return getName(); }

  ImageNode* Clone() override { return new ImageNode(*this); }
  IChangePacket* NewChangePacket() override;
  void RealizeNode(ADrawContext& context, QVR::Graphics::TraversalState& state,
                   IWorldIterator**) override;

 protected:
  ImageNode(const ImageNode& other);
  SBox3 ComputeWorldBox() override;

 private:
  AutoPtr<IRenderGeom> m_geometry;
  AutoPtr<RenderItem> m_item;
  int m_orientationConstraint = 0;
  bool m_fixedPixelSize = false;
  RenderItem::_State m_depthState = RenderItem::kUnchanged;
};

class TextNode : public QVR::Text::SimpleTextNode {
 public:
  QVR_INTERFACE(TextNode, SimpleTextNode, u"krDrawBridge.TextNode")

  const IString& getName() const { return m_name; }
  void setName(const IString& name) { m_name = name; }
  IChangePacket* NewChangePacket() override;

 private:
  IString m_name;
};

// Its width and colour are those of the stroke in its style.
class LineNode : public GeometryNode {
 public:
  QVR_INTERFACE(LineNode, GeometryNode, u"krDrawBridge.LineNode")

  const IString& getName() const { return m_name; }
  void setName(const IString& name) { m_name = name; }
  IChangePacket* NewChangePacket() override;

 private:
  IString m_name;
};

// A disk that faces the viewer; its radius is in pixels. White at first.
class PointNode : public DiskNode<double> {
 public:
  QVR_INTERFACE(PointNode, DiskNode<double>, u"krDrawBridge.PointNode")
  PointNode(const krLinear::Point& position, double radius);

  void setColor(float r, float g, float b);
  void RealizeNode(ADrawContext& context, QVR::Graphics::TraversalState& state,
                   IWorldIterator** children) override;

 private:
  vec3<float> m_color{1, 1, 1};
};

// The circle through three points. Yellow at first.
class CircleNode : public QVR::Graphics::CircleNode<double> {
 public:
  QVR_INTERFACE(CircleNode, ALineNode, u"krDrawBridge.CircleNode")
  CircleNode(const krLinear::Point& p1, const krLinear::Point& p2, const krLinear::Point& p3);

  void setColor(float r, float g, float b);
  void RealizeNode(ADrawContext& context, QVR::Graphics::TraversalState& state,
                   IWorldIterator** children) override;

 private:
  vec3<float> m_color{1, 1, 0};
};

}  // namespace krDrawBridge
