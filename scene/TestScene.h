/*
 * Builds nodes, groups and one-triangle meshes in one call each, and reads their state back as
 * plain values that a test can compare. Calling clean on a graph before a change lets flagsOf show
 * just the flags raised since. The listeners hand each notice to the function they were given, so
 * a test can record it or act in the middle of it.
 */
#pragma once

// For tests: small graphs, and listeners that call a function.

#include <gtest/gtest.h>

#include <functional>

#include "krLinear/operations.h"
#include "scene/geometry/MeshGeometry.h"
#include "scene/node/Group.h"
#include "scene/node/NodeSignals.h"

namespace krScene::test {

template <class T>
using Ref = kr::Reference<T>;

inline krLinear::AffineMatrix shift(double x, double y = 0, double z = 0) {
  return krLinear::AffineMatrix().translate(x, y, z);
}

inline krLinear::AffineMatrix worldOf(const Node& node) {
  krLinear::AffineMatrix world;
  node.getWorldTransform(world, true);
  return world;
}

template <class T = Node>
Ref<T> make(const krString::IString& id = {}) {
  const Ref<T> node = new T;
  node->setUniqueId(id);
  return node;
}

inline Ref<Group> groupOf(std::initializer_list<Ref<Node>> children) {
  const Ref<Group> group = new Group;
  for (const Ref<Node>& child : children) group->insertChild(child);
  return group;
}

// One triangle whose box reaches from the origin to (size, size, size).
inline void addTriangle(krSupport::GeometryData& data, double size) {
  const double corners[] = {0, 0, 0, size, 0, 0, size, size, size};
  const int triangle[] = {0, 1, 2};
  data.createMesh(corners, 3);
  // back() is the mesh that createMesh has just added.
  data.compactMeshes().back()->copyTriangles(1, triangle);
}

inline Ref<MeshGeometry> makeMesh(double size = 1) {
  const Ref<MeshGeometry> mesh = new MeshGeometry;
  addTriangle(*mesh->getGeometryData(), size);
  // No loader runs here, so the state is set by hand, once the triangle is in.
  mesh->getGeometryData()->setLoadState(krSupport::GeometryData::kLoaded);
  return mesh;
}

// A group with one text parameter.
inline Appearance::Values makeValues(const krString::IString& name,
                                     const krString::IString& value) {
  const Appearance::Values group = new krSupport::ValueParameterGroup(u"", u"", u"material");
  group->createParameter(name, krSupport::Parameter::kString, value);
  return group;
}

// Gives "missing" for an absent parameter, so a comparison fails with a readable text instead of a
// null access.
inline std::string valueOf(const Appearance::Material& group, const krString::IString& name) {
  const auto parameter = group->getParameterByName(name);
  return parameter ? parameter->getValueAsString().asUTF8() : "missing";
}

// Clears the flags of a subgraph, as the renderer does.
inline void clean(Node& node) {
  for (int flag = 0; flag < 64; ++flag) node.setDirty(flag, false);
  // A child that sits in two groups is visited twice, which does no harm.
  for (const Ref<Node>& child : node.getChildren()) clean(*child);
}

// In rising order: with flags 3 and 17 up, the result is {3, 17}.
inline std::vector<int> flagsOf(const Node& node) {
  std::vector<int> flags;
  for (int flag = 0; flag < 64; ++flag)
    if (node.isDirty(flag)) flags.push_back(flag);
  return flags;
}

// Whatever the function captures by reference must outlive the listener. An empty function would
// throw std::bad_function_call at the first notice.
struct OnDirty : NodeDirtyListener {
  explicit OnDirty(std::function<void(Node*)> call) : call(std::move(call)) {}
  void onNodeDirty(Node* node) override { call(node); }
  std::function<void(Node*)> call;
};

struct OnDeleted : NodeDeletionListener {
  explicit OnDeleted(std::function<void(Node*)> call) : call(std::move(call)) {}
  void onNodeDeleted(Node* node) override { call(node); }
  std::function<void(Node*)> call;
};

}  // namespace krScene::test
