#include "viewing/pick/QVRSelector.h"

#include "drawbridge/effects/Clips.h"
#include "drawbridge/mirror/QVRBridge.h"
#include "drawbridge/nodes/RenderNode.h"
#include "viewing/agents/SelectionFilterHiddenAgent.h"

namespace krViewing {

using namespace QVR::Graphics;
using krDrawBridge::queryAs;
using krDrawBridge::QVRBridge;

namespace {

UString* const kWorldArgument = Intern(u"World");
UString* const kCameraArgument = Intern(u"Camera");

const StringList& agentNames() {
  static const StringList names = [] {
    ObjModel::Factory().AddObject(Intern(u"SelectionFilterHiddenAgent"),
                                  new SelectionFilterHiddenAgent);
    StringList list;
    for (const char16_t* name :
         {u"RealizeBoxAgent", u"SelectionFilterHiddenAgent", u"RegionCullingAgent", u"EntityAgent",
          u"SwapAgent", u"SWPickAgent"})
      list.Add(Intern(name));
    return list;
  }();
  return names;
}

// The group that a clone is drawn in, or null.
ARenderNode* parentOf(ARenderNode* node) {
  const auto* leaf = queryAs<krDrawBridge::RenderNode>(node);
  return leaf ? leaf->getParent() : nullptr;
}

// The matrix of a clone holds within its group.
QVR::mat4<float> worldMatrixOf(ARenderNode* node) {
  QVR::mat4<float> world;
  for (; node; node = parentOf(node))
    if (const SharedMatrix* matrix = node->WorldMatrix()) world = world * matrix->mMatrix.mMatrix;
  return world;
}

}  // namespace

bool QVRSelector::initialize(ARenderCamera& camera, int width, int height) {
  if (m_stage) return true;
  m_camera = &camera;
  m_context.Level(getSelectionLevel());
  m_context.Hint(getSelectionHint());
  m_context.OutputType(getSelectionOutputType());
  ISelectionRegion2D* region = getSelectionRegion();
  region->WindowSize({float(width), float(height)});

  m_stage = new SelectionStage(nullptr);
  m_stage->Initialize(true);
  const auto argument = [&](const char16_t* name) {
    return m_stage->Arguments().Get(Intern(name));
  };
  argument(u"Selection Context")->AsPointer(&m_context);
  argument(u"List of Agent Strings")->AsStringArray(agentNames());
  argument(u"Intersection List")->AsPointer(&m_intersections);
  argument(u"Selection Region")->AsPointer(region);
  static krDrawBridge::ClipCuts sCuts;
  argument(u"Cuts")->AsPointer(static_cast<QVR::Devices::ICuts*>(&sCuts));
  return true;
}

int QVRSelector::doSelect() {
  if (!m_stage) return 0;
  clearIntersections();
  AParameter* const worldArgument = m_stage->Arguments().Get(kWorldArgument);
  AParameter* const cameraArgument = m_stage->Arguments().Get(kCameraArgument);
  for (const auto& [world, element] : *m_worlds) {
    if (world->Count() == 0) continue;
    AutoPtr<ARenderCamera> camera = m_worlds->getOwnCamera(element);
    if (!camera) camera = m_camera;
    m_context.Perspective(camera->IsPerspective());
    cameraArgument->AsCamera(camera);
    worldArgument->AsWorld(world);
    m_stage->Run(0, nullptr);
    m_elements.resize(intersectionCount(), element);
  }
  cameraArgument->AsCamera(nullptr);
  worldArgument->AsWorld(nullptr);
  return intersectionCount();
}

void QVRSelector::clearIntersections() {
  m_intersections.Clear();
  m_elements.clear();
}

const Intersection* QVRSelector::find(int index) const {
  return index >= 0 && index < intersectionCount() ? &m_intersections.At(index) : nullptr;
}

ARenderNode* QVRSelector::getHitRenderNode(int index) const {
  const Intersection* hit = find(index);
  return hit ? hit->RenderNode.Get() : nullptr;
}

kr::Reference<krScene::Node> QVRSelector::getHitSceneNode(int index) const {
  ARenderNode* node = getHitRenderNode(index);
  if (node && !QVRBridge::of(*node)) node = parentOf(node);
  const QVRBridge* bridge = node ? QVRBridge::of(*node) : nullptr;
  if (!bridge || bridge->getSceneNode()->hasProperty(krScene::Node::kViewUnselectable)) return {};
  return bridge->getSceneNode();
}

bool QVRSelector::getIntersectionPointOnRenderNode(int index, float& x, float& y, float& z) const {
  const Intersection* hit = find(index);
  if (hit) x = hit->Point.x, y = hit->Point.y, z = hit->Point.z;
  return hit;
}

IRenderItem* QVRSelector::getHitIRendertem(int index, int& primitive, float& u, float& v) const {
  primitive = -1;
  const Intersection* hit = find(index);
  if (!hit || !(hit->Flags & Intersection::kTriangleHit)) return nullptr;
  primitive = hit->Primitive;
  u = hit->U;
  v = hit->V;
  return hit->RenderItem;
}

// Where the field begins in each vertex of the triangle that was hit.
std::optional<QVRSelector::Corners> QVRSelector::cornerValues(int index,
                                                              EVertexFieldUsage field) const {
  int primitive;
  float u, v;
  const IRenderItem* item = getHitIRendertem(index, primitive, u, v);
  const SimpleMesh* mesh = item ? queryAs<SimpleMesh>(item->RenderGeometry()) : nullptr;
  unsigned vertices[3];
  if (!mesh || !mesh->VertexFormat() || !mesh->Triangle(primitive, vertices)) return {};
  const AVertexFormat& format = *mesh->VertexFormat();
  const int place = format.Find(AVertexFormat::Key(field));
  if (place < 0) return {};
  Corners corners;
  for (int i = 0; i < 3; ++i) corners[i] = mesh->Position(vertices[i]) + format.At(place).offset;
  return corners;
}

bool QVRSelector::getIntersectionFaceVertices(int index, bool toWorld, Float3& p0, Float3& p1,
                                              Float3& p2) const {
  const std::optional<Corners> corners = cornerValues(index, kUsagePosition);
  if (!corners) return false;
  const QVR::mat4<float> matrix = worldMatrixOf(toWorld ? getHitRenderNode(index) : nullptr);
  const auto place = [&](const float* p) {
    return transformPoint(Float3{p[0], p[1], p[2]}, matrix);
  };
  p0 = place((*corners)[0]);
  p1 = place((*corners)[1]);
  p2 = place((*corners)[2]);
  return true;
}

bool QVRSelector::getIntersectionFaceTexcoords(int index, Float2& t0, Float2& t1,
                                               Float2& t2) const {
  const std::optional<Corners> corners = cornerValues(index, kUsageCoordinates);
  if (!corners) return false;
  const auto& [a, b, c] = *corners;
  t0 = {a[0], a[1]};
  t1 = {b[0], b[1]};
  t2 = {c[0], c[1]};
  return true;
}

bool QVRSelector::getTexCoordAtIntersectionPoint(int index, double& s, double& t) const {
  Float2 t0, t1, t2;
  if (!getIntersectionFaceTexcoords(index, t0, t1, t2)) return false;
  const float u = find(index)->U, v = find(index)->V;
  const Float2 between = t0 * (1 - u - v) + t1 * u + t2 * v;
  s = between.x;
  t = between.y;
  return true;
}

// The edges are turned, not the corners: far from the origin those have too few digits left. A
// mirrored part's triangles are wound the other way round.
bool QVRSelector::getNormalAtIntersectionPoint(int index, double& x, double& y, double& z) const {
  Float3 p0, p1, p2;
  if (!getIntersectionFaceVertices(index, false, p0, p1, p2)) return false;
  const QVR::mat4<float> matrix = worldMatrixOf(getHitRenderNode(index));
  const auto inWorld = [&](const Float3& edge) {
    const Float3 turned = transformVector(edge, matrix);
    return QVR::vec3<double>{turned.x, turned.y, turned.z};
  };
  const auto axis = [&](float x, float y, float z) { return inWorld({x, y, z}); };
  const bool isMirrored = dot(cross(axis(1, 0, 0), axis(0, 1, 0)), axis(0, 0, 1)) < 0;
  const QVR::vec3<double> normal =
      normalize(cross(inWorld(p1 - p0), inWorld(p2 - p1))) * (isMirrored ? -1. : 1.);
  x = normal.x, y = normal.y, z = normal.z;
  return true;
}

}  // namespace krViewing
