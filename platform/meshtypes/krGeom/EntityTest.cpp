/*
 * Checks that a listener hears only modified() on its own entity and the end of that entity. The
 * listener logs each signal and remembers the entity it named, so the test can compare both after
 * every step.
 */
#include <gtest/gtest.h>

#include <string>

#include "krGeom/CompactMesh.h"
#include "krGeom/Entity.h"
#include "krRTB/Signal.h"

namespace krGeom {
namespace {

// The callbacks point to this object, so it must stay in place while the entity can send.
struct Listener {
  explicit Listener(const Entity& entity) {
    entity.getModifiedSignal().addCallback(
        new krRTB::FunctionArgMember<EntityModification&, Listener>(this, &Listener::onModified));
    entity.getDeletedSignal().addCallback(
        new krRTB::FunctionArgMember<Entity*, Listener>(this, &Listener::onDeleted));
  }
  void onModified(EntityModification& modification) {
    log += "modified ";
    entity = modification.getEntity();
  }
  void onDeleted(Entity* deleted) {
    log += "deleted ";
    entity = deleted;
  }

  std::string log;
  const Entity* entity = nullptr;
};

TEST(Entity, OnlyModifiedAndDeletionAreHeard) {
  kr::Reference<CompactMesh> mesh = new CompactMesh;
  Listener listener(*mesh);
  // The copy starts without listeners, and changing, swapping or assigning contents sends nothing
  // by itself.
  CompactMesh copy(*mesh);
  copy.resizeVertexArray(3);
  mesh->swap(copy);
  *mesh = copy;
  mesh->copyTriangles(0, static_cast<const int*>(nullptr));
  MeshModification change(mesh.get(), MeshModification::kContentChanged, nullptr);
  // The change names mesh but is sent by the copy, and the sender decides who hears it.
  copy.modified(change);
  EXPECT_EQ(listener.log, "");

  change.vertexAttribsModified(PointMesh::UVsName);
  // Valid and modified are separate marks, so setting one leaves the other alone.
  change.normalsValid();
  EXPECT_TRUE(change.isModified(MeshModification::kUVs));
  EXPECT_FALSE(change.isModified(MeshModification::kNormals));
  EXPECT_TRUE(change.isValid(MeshModification::kNormals));
  mesh->modified(change);
  EXPECT_EQ(listener.log, "modified ");
  EXPECT_EQ(listener.entity, mesh.get());

  // Kept because mesh is null after the reset, which drops the last reference and destroys the
  // entity.
  const Entity* address = mesh.get();
  mesh.reset();
  EXPECT_EQ(listener.log, "modified deleted ");
  EXPECT_EQ(listener.entity, address);
}

}  // namespace
}  // namespace krGeom
