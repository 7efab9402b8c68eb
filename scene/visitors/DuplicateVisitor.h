#pragma once

#include "scene/node/Node.h"
#include "scene/node/NodeVisitor.h"

namespace krScene {

// Copies the subgraph that accepts it; ask it afterwards for the duplicate of any original. A node
// with several parents gets one duplicate. Lines, images, texts, circles, points and locators
// other than lights become plain nodes. Use one for each run: it holds originals and duplicates.
//
// With their appearance duplicates take the lights that shine on their originals or clip them, or
// the duplicates of these lights, if they have any with an id. A duplicate light shines on nothing
// else, but clips all that its original clips.
class DuplicateVisitor : public NodeVisitor {
 public:
  enum Options {
    kDuplicateMatrix = 0x1,
    kDuplicateVisibility = 0x2,
    kDuplicateDeleted = 0x4,
    kDuplicatePreload = 0x8,
    kDuplicateShareGeometry = 0x10,  // without it duplicate meshes are empty
    kDuplicateHierarchy = 0x20,      // without it duplicate groups stay empty
    kDuplicateRename = 0x40,         // a new id, and the original's label
    kDuplicatePendingLevel = 0x80,
    kDuplicateObjectProperties = 0x100,  // with kDuplicateAppearance also the associations
    kDuplicateAppearance = 0x200,        // shares materials and lights, but no shadows
    kDuplicateOriginalMatrices = 0x400,
    kDuplicateShadowReceiver = 0x1000,  // takes the shadow settings out of the object properties
    // Exactly this value uses the copy constructors, whose copies share the appearance.
    kDuplicateCopyConstruct = 0x79F,
  };

  explicit DuplicateVisitor(int options) : m_options(options) {}

  int getOptions() const { return m_options; }
  void setTraverseChildren(bool on) { m_traverseChildren = on; }
  void setIsMirroring(bool on) { m_mirroring = on; }  // new labels end in "-MIRRORED"
  bool getIsMirroring() const { return m_mirroring; }

  kr::Reference<Node> getDuplicate(const kr::Reference<Node>& original) const;  // or null
  int getDuplicatedNodeCount() const { return m_duplicates.size(); }

  using NodeVisitor::apply;
  void apply(Node& node) override;
  void apply(Group& group) override;
  void apply(Import& import) override;
  void apply(LodGroup& group) override;
  void apply(LodCollapse& node) override;
  void apply(MeshGeometry& mesh) override;
  void apply(RpcGeometry& rpc) override;
  void apply(Light& light) override;

  virtual krSupport::Id generateNodeId(const Node& original);  // the next free copy number
  virtual void assignNodeId(Node& duplicate, krSupport::Id& id) { duplicate.setId(id); }
  virtual bool skip(const Node&) { return false; }  // with all below it
  virtual void onDuplicated(Node& /*original*/, Node& /*duplicate*/) {}

 private:
  struct Duplicate {
    kr::Reference<Node> node;
    bool filled = false;
  };

  bool has(int option) const { return m_options & option; }
  bool copyConstructs() const { return m_options == kDuplicateCopyConstruct; }
  bool isNew(Node& original) const { return !m_duplicates.contains(&original); }
  template <class T>
  T& record(Node& original, T* duplicate);

  void rename(const Node& original, Node& duplicate);
  void copyState(const Node& original, Node& duplicate) const;
  void copyAppearance(Node& original, Node& duplicate) const;
  void copyObjectProperties(const Appearance& original, Appearance& duplicate) const;
  void finishLight(const Light& original, Light& duplicate);
  void passLinks(const Appearance& appearance, Node& original) const;
  void passLink(const Appearance::Values& light, Node& linked) const;
  void copyLevelOfDetail(const LodGroup& original, LodGroup& duplicate) const;
  void duplicateChildren(Node& original, Node& duplicate);

  kr::unordered_map<kr::Reference<Node>, Duplicate> m_duplicates;
  kr::unordered_map<Appearance::Values, Light*> m_lights;  // duplicates, by the originals' values
  int m_options;
  kr::vector<kr::Reference<Node>>* m_childCollector = nullptr;  // duplicates for the open group
  bool m_traverseChildren = true;
  bool m_mirroring = false;
};

// Gives all duplicates one copy number. If that is no number, they take their originals' ids.
class DuplicateModelVisitor : public DuplicateVisitor {
 public:
  DuplicateModelVisitor(const krString::IString& copyId, int options)
      : DuplicateVisitor(options), m_copyId(copyId) {}

  const krString::IString& getCopyId() const { return m_copyId; }
  krSupport::Id generateNodeId(const Node& original) override;

 private:
  krString::IString m_copyId;
};

// Gives the nodes of each model the copy number that is registered for it, or none. Nodes of no
// model get the next free one.
class DuplicateSubgraphVisitor : public DuplicateModelVisitor {
 public:
  using DuplicateModelVisitor::DuplicateModelVisitor;

  void registerModelImportId(const krString::IString& modelId, const krString::IString& copyId) {
    m_copyIds[modelId] = copyId;
  }
  krSupport::Id generateNodeId(const Node& original) override;

 private:
  kr::unordered_map<krString::IString, krString::IString> m_copyIds;
};

}  // namespace krScene
