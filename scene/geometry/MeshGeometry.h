#pragma once

#include <atomic>
#include <optional>

#include "kr/pair.h"
#include "scene/geometry/Geometry.h"
#include "support/paging/GeometryData.h"

namespace krScene {

// A leaf that draws the meshes of pageable data, which several may share. Its box leaves its own
// matrix out, so place it by a group. It is drawn only if it or a node above has a material.
class MeshGeometry : public Geometry, public krSupport::Guard {
 public:
  // Whether what the renderer has built matches the data.
  enum State { kUncompiled, kCompiled, kNeedsRecompile };

  // For each patch of the renderer's merged meshes, ascending pairs of a first element and the
  // patch of the data that the elements from there on came from.
  using PatchMap = kr::vector<kr::vector<kr::pair<int, int>>>;

  // New, copied and assigned ones are uncompiled and have empty data of their own.
  MeshGeometry() = default;
  MeshGeometry(const MeshGeometry& other);
  MeshGeometry& operator=(const MeshGeometry& other);
  ~MeshGeometry() override;

  kr::Reference<krSupport::GeometryData> getGeometryData() const;
  // May be null. For a node that is shown, call requestRecompile() next: setState alone leaves the
  // old shape.
  void setGeometryData(const kr::Reference<krSupport::GeometryData>& data);

  State getState() const { return m_state; }  // any thread may ask
  void setState(State state);
  // Who edits meshes in place ends with setLoadState of their data, then calls this for each node
  // that shows them. Nodes that share paged data have it read once for each of them.
  void requestRecompile();

  // Only kept. Backs are hidden by getAppearance()->forceDrawPropertyS(u"sided", u"single"), unless
  // "normal" is "automatic".
  bool getDoubleSided() const { return m_doubleSided; }
  void setDoubleSided(bool on);

  PatchMap& getPatchMap() { return m_patchMap; }
  const PatchMap& getPatchMap() const { return m_patchMap; }
  int convertOptimizedPatchIndex(int patch, int element) const override;

  bool isDegenerate() const;  // loaded, and without a triangle that has an area

  void accept(NodeVisitor& visitor) override { visitor.apply(*this); }
  bool getIsRelativeToOriginal() const override { return true; }
  const krString::IString& getGuardType() const override;

 protected:
  void onOwnedObjectDirty(krSupport::OwnedObject* object) override;
  // The paging thread calls the node as long as that owns data, so a derived class begins its
  // destructor with this.
  void leaveGeometryData();

 private:
  krSupport::BoundingBox calculateBoundingBox(bool useBridge) const override;
  krSupport::GeometryData* heldData() const { return m_data ? m_data->get() : nullptr; }

  mutable std::optional<kr::Reference<krSupport::GeometryData>> m_data;  // made on first use
  PatchMap m_patchMap;
  bool m_doubleSided = true;
  std::atomic<State> m_state = kUncompiled;
};

}  // namespace krScene
