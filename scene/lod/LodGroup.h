#pragma once

#include "krUtil/BitField.h"
#include "krUtil/values.h"
#include "scene/lod/DetailInfo.h"
#include "scene/node/Group.h"
#include "support/paging/SurfaceData.h"

namespace krScene {

// Mixed into the bridge of a LodGroup, which then knows best what is shown.
class LodBridgeMixin {
 public:
  virtual int getCurrentLevel() const = 0;  // -1 for none
  virtual ~LodBridgeMixin() = default;
};

// One object in several levels of detail: its children, the coarsest first. At most one is shown.
// To the rest of the scene it is a leaf, and its levels cannot be selected. Level -1 is none.
// Lines in it are never drawn: to change between such nodes, hide one and show the other. A group
// that the host makes needs the property kOriginal, or it isn't drawn.
class LodGroup : public Group, public krSupport::Guard {
 public:
  enum {
    kDirtyLodPreload = 10,
    kDirtyLodPendingLevel,
    kDirtyLodPriority,
    kDirtyLodPatches,
    kDirtyLodCollapseGroup,
  };

  // The higher, the sooner a strategy refines the object. Only one of the highest may be hidden.
  enum Priority : int { kPriority0, kPriority1, kPriority2 };

  // The numbers are the strategies' to fill in, in fractions of the screen.
  struct Statistics {
    float viewValue = 0;
    float screenOffset = 0;  // of the box's centre from the screen's
    float screenArea = 0;
    kr::unordered_map<Node*, kr::Reference<DetailInfo>> detailInfos;  // by level
  };

  // Copying and assigning share the surface data and leave the levels out.
  LodGroup();
  LodGroup(const LodGroup& other);
  LodGroup& operator=(const LodGroup& other);
  ~LodGroup() override;

  // A level that the renderer has not built becomes pending instead, unless another one is.
  void setCurrentLevel(int level);
  int getCurrentLevel() const;
  void setPendingLevel(int level);
  int getPendingLevel() const { return m_settings.pendingLevel; }
  void makeCurrentLevelPending();  // so that the renderer builds it again
  void triggerRecompile();         // of all levels; nothing happens while none is shown

  void requestPreload(bool on);  // of all levels, ahead of use
  bool isPreloadRequested() const { return m_settings.preloadRequested; }
  void setPriority(Priority priority);
  Priority getPriority() const { return m_settings.priority; }
  void setDoNotDisplay(bool on) { m_settings.doNotDisplay = on; }
  bool getDoNotDisplay() const { return m_settings.doNotDisplay; }

  kr::Reference<DetailInfo> getDetailInfo(int level) const;  // null outside the levels
  Statistics& getStatistics() { return statistics(); }
  const Statistics& getStatistics() const { return statistics(); }

  // For each patch, from its own (u, v) into the occlusion texture of the group. Normalized ones
  // include the scaling of the patch's domain.
  using TextureTransforms = kr::vector<krUtil::Transform2d>;
  const TextureTransforms& textureTransforms() const { return readPatches().textureTransforms; }
  void setTextureTransforms(const TextureTransforms& all) { set(&Patches::textureTransforms, all); }
  bool hasTextureTransforms() const { return !textureTransforms().isEmpty(); }
  bool areTextureTransformsNormalized() const { return readPatches().transformsNormalized; }
  void setTextureTransformsNormalized(bool on) { set(&Patches::transformsNormalized, on); }

  // What is shown follows deleted and reversed patches only after triggerRecompile().
  const krUtil::BitFieldAuto& getPatchesDeleted() const { return readPatches().deleted; }
  void setPatchesDeleted(const krUtil::BitFieldAuto& patches);
  void setPatchesOneDeleted(int patch, bool on);
  const krUtil::BitFieldAuto& getPatchesReversed() const { return readPatches().reversed; }
  void setPatchesReversed(const krUtil::BitFieldAuto& patches) { set(&Patches::reversed, patches); }
  void setPatchesOneReversed(int patch, bool on) { patches().reversed.setBit(patch, on); }
  const krUtil::BitFieldAuto& getPatchesTagged() const { return readPatches().tagged; }
  void setPatchesTagged(const krUtil::BitFieldAuto& patches) { set(&Patches::tagged, patches); }
  void setPatchesOneTagged(int patch, bool on) { patches().tagged.setBit(patch, on); }

  int getPatchCountPerLevel() const;  // the meshes of the first level, else the override, else 0
  void setPatchCountOverride_for_testing_only(int count) { set(&Patches::countOverride, count); }
  int getPatchCountOverride_for_testing_only() const { return readPatches().countOverride; }
  int convertOptimizedPatchIndex(int patch, int element) const override;  // -1 with no mesh shown

  kr::Reference<krSupport::SurfaceData> getSurfaceData() const;  // never null
  bool setSurfaceData(kr::Reference<krSupport::SurfaceData> data);

  const krString::IString& getSourceFilename() const { return m_settings.sourceFilename.get(); }
  void setSourceFilename(const krString::IString& name) { m_settings.sourceFilename = name; }
  int getSourceId() const { return m_settings.sourceId; }
  void setSourceId(int id) { m_settings.sourceId = id; }

  int insertChildAtIndex(kr::Reference<Node> child, int index) override;
  int removeChild(kr::Reference<Node> child) override;
  int removeAllChildren() override;
  void accept(NodeVisitor& visitor) override;
  bool isLeafNode() const override { return true; }
  void setAllDirty(bool on) override;
  const krString::IString& getGuardType() const override;

 protected:
  Node& operator=(const Node& other) override;  // of another LodGroup also patches and priority
  void onOwnedObjectDirty(krSupport::OwnedObject* object) override;
  void onPropertyChange(int property, bool value) override;
  // That of the finest compiled level that has one, whichever is shown.
  krSupport::BoundingBox calculateBoundingBox(bool useBridge) const override;

  void setDetailInfo(int level, const kr::Reference<DetailInfo>& info);
  // The paging thread calls the group as long as that owns data, so a derived class begins its
  // destructor with this.
  void leaveSurfaceData();

 private:
  struct Patches {
    TextureTransforms textureTransforms;
    bool transformsNormalized = true;
    krUtil::BitFieldAuto deleted, reversed, tagged;
    int countOverride = -1;
  };
  struct Settings {
    int pendingLevel = -1;
    int sourceId = -1;
    krSupport::OptionalText sourceFilename;
    Priority priority = kPriority0;
    bool doNotDisplay = false;
    bool preloadRequested = false;
  };

  void takeFields(const LodGroup& other);
  void takePatches(const LodGroup& other);
  bool isCompiled(int level) const;
  Statistics& statistics() const;
  Patches& patches();
  const Patches& readPatches() const;
  template <class T>
  void set(T Patches::*field, const T& value) {
    if (!(readPatches().*field == value)) patches().*field = value;
  }

  // All made on first use.
  mutable std::unique_ptr<Statistics> m_statistics;
  mutable kr::Reference<krSupport::SurfaceData> m_surfaceData;
  std::unique_ptr<Patches> m_patches;
  Settings m_settings;
  int m_currentLevel = -1;
};

}  // namespace krScene
