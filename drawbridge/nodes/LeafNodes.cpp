#include "drawbridge/nodes/LeafNodes.h"

#include "drawbridge/nodes/ChangePackets.h"
#include "scene/geometry/ImageGeometry.h"

namespace krDrawBridge {

namespace {

using krScene::ImageGeometry;

constexpr int kFacesCamera = 2, kTurnsAboutAxis = 3;  // the modes of a billboard
constexpr float kImagePixelsPerUnit = 16;             // so the quad is 32 pixels wide

void attach(ARenderNode& node, Billboard* billboard) {
  node.AddRefCountedAttachment(Billboard::InterfaceID(), billboard);
  node.SetFlag(kNodeHasBillboard);
}

vec3<double> toVector(const krLinear::Point& p) { return {p.x, p.y, p.z}; }

void paint(EffectInstance* effect, const vec3<float>& color) {
  if (auto* solid = queryAs<SolidEffectInstance>(effect)) solid->Color(color.x, color.y, color.z);
}

EffectInstance* newSolidEffect(ADrawContext& context, const vec3<float>& color) {
  static UString* const kSolid = Intern(u"Stock_Solid");
  AVirtualDevice* device = context.VirtualDevice();
  ARenderEffect* effect = device ? AcquireEffect(device, kSolid) : nullptr;
  EffectInstance* instance = effect ? effect->NewInstance() : nullptr;
  paint(instance, color);
  return instance;
}

}  // namespace

ImageNode::ImageNode(const ImageNode& other)
    : RenderNode(other),
      m_fixedPixelSize(other.m_fixedPixelSize),
      m_depthState(other.m_depthState) {
  setGeometry(other.m_geometry ? other.m_geometry->Clone() : nullptr);
  setOrientationConstraint(other.m_orientationConstraint);
}

void ImageNode::setGeometry(IRenderGeom* geometry) {
  m_geometry = geometry;
  ClearFlag(kNodeBoxValid);
  SetFlag(kNodeItemsBuilt);
}

void ImageNode::setOrientationConstraint(int mode) {
  if (mode < 0 || mode > ImageGeometry::kTurnAboutY) mode = ImageGeometry::kUnconstrained;
  if (mode == m_orientationConstraint) return;
  m_orientationConstraint = mode;
  ClearFlag(kNodeBoxValid);
  if (mode == ImageGeometry::kUnconstrained) {
    RemoveAttachment(Billboard::InterfaceID());
    return ClearFlag(kNodeHasBillboard);
  }

  auto* billboard = new Billboard;
  if (m_fixedPixelSize) {
    billboard->FixedScaleFactor(kImagePixelsPerUnit);
    billboard->Lift(1);  // else a face that it lies on and that is seen from above hides it all
  }
  billboard->Mode(mode == ImageGeometry::kFaceViewer ? kFacesCamera : kTurnsAboutAxis);
  if (mode == ImageGeometry::kTurnAboutZ) billboard->RotationAxis({0, 0, 1});
  if (mode == ImageGeometry::kTurnAboutX) billboard->RotationAxis({1, 0, 0});
  if (mode == ImageGeometry::kTurnAboutY) billboard->RotationAxis({0, 1, 0});
  attach(*this, billboard);
}

void ImageNode::setFixedPixelSize(bool on) {
  m_fixedPixelSize = on;
  setOrientationConstraint(std::exchange(m_orientationConstraint, ImageGeometry::kUnconstrained));
}

bool ImageNode::setDepthState(RenderItem::_State state) {
  m_depthState = state;
  return true;
}

IChangePacket* ImageNode::NewChangePacket() { return new ImageNodeChangePacket(this); }

void ImageNode::RealizeNode(ADrawContext& context, QVR::Graphics::TraversalState& state,
                            IWorldIterator**) {
  if (!m_geometry || !context.VirtualDevice()) return;
  if (!m_item) {
    const RenderStateCache& states = *context.VirtualDevice()->Caches()->RenderStates();
    m_item = new RenderItem;
    m_item->setBlendState(queryAs<ABlendState>(states.Acquire(Intern(u"BlendOver"))));
    m_item->setDepthEnable(m_depthState);
  }
  m_item->RenderGeometry(m_geometry);
  m_item->EffectInst(EffectInst());
  state.AddItem(m_item);
}

SBox3 ImageNode::ComputeWorldBox() {
  SBox3 box = m_geometry ? m_geometry->ModelBox() : SBox3();
  if (isMarker()) {
    box = {};  // only its place, as its size is in pixels
    box.IncludePoint(0, 0, 0);
  }
  return toWorld(box);
}

IChangePacket* TextNode::NewChangePacket() { return new TextNodeChangePacket(this); }

IChangePacket* LineNode::NewChangePacket() { return new LineNodeChangePacket(this); }

PointNode::PointNode(const krLinear::Point& position, double radius) {
  Model({.mCenter = toVector(position), .mRadius = radius});
  mModelBox = {};  // without the radius, as that is in pixels
  mModelBox.IncludePoint(position.x, position.y, position.z);
  auto* billboard = new Billboard;
  billboard->Mode(kFacesCamera);
  billboard->FixedScaleFactor(1);
  // Else the part that is marked would hide half of it. Now a face hides some of it only where it
  // is seen at less than 45 degrees, and a quarter at 20.
  billboard->Lift(float(radius));
  billboard->AnchorPosition({float(position.x), float(position.y), float(position.z)});
  attach(*this, billboard);
}

void PointNode::setColor(float r, float g, float b) {
  m_color = {r, g, b};
  paint(mEffectInst, m_color);
}

void PointNode::RealizeNode(ADrawContext& context, QVR::Graphics::TraversalState& state,
                            IWorldIterator** children) {
  if (!mEffectInst) mEffectInst = newSolidEffect(context, m_color);
  ASurfaceNode::RealizeNode(context, state, children);
}

CircleNode::CircleNode(const krLinear::Point& p1, const krLinear::Point& p2,
                       const krLinear::Point& p3) {
  Model({toVector(p1), toVector(p2), toVector(p3)});
}

void CircleNode::setColor(float r, float g, float b) {
  m_color = {r, g, b};
  paint(mEffectInst, m_color);
}

void CircleNode::RealizeNode(ADrawContext& context, QVR::Graphics::TraversalState& state,
                             IWorldIterator** children) {
  if (!mEffectInst) mEffectInst = newSolidEffect(context, m_color);
  ALineNode::RealizeNode(context, state, children);
}

}  // namespace krDrawBridge
