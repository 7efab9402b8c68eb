#pragma once

#include <optional>
#include <span>
#include <vector>

#include "scene/geometry/MeshGeometry.h"
#include "scene/light/Light.h"
#include "scene/node/Group.h"
#include "support/objects/Singleton.h"
#include "support/paging/GeometryDataRequester.h"

namespace krScene {

// Draws the lines where clip planes and clip boxes cut the nodes that are linked to them. Each
// light has one node of lines in world space, which is a child of the root while it has any. The
// host adds the lights and shows the root. It belongs to the thread of the graph.
//
// The lines are drawn in the viewport of their light, so two versions of a product side by side
// want a light each.
class OutlineGeometryGenerator : public krSupport::Singleton<OutlineGeometryGenerator>,
                                 public krSupport::GeometryDataRequester {
 public:
  static void clear();  // `cleanup`, if there is a generator
  void cleanup();       // forgets all lights and lets go of all geometry

  kr::Reference<Node> getOutlineGeometryRoot() const { return m_outlineRoot; }
  bool addClipLight(const krString::IString& id);  // false if it is there, or is no light
  bool removeClipLight(const krString::IString& id);

  // Once a frame, before the renderer clears the dirty flags, which tell what to cut again. With
  // roots, only what stands below them is cut. An id that no longer names a light shows nothing.
  // Always true.
  bool update(std::span<const kr::Reference<Node>> roots = {});

 protected:
  static constexpr int DURATION_BEFORE_UNLOAD = 15;  // seconds since geometry was last cut

 private:
  friend Singleton;

  struct NodeOutline {
    std::uint64_t cutData;                     // its serial
    kr::Reference<krGeom::CompactMesh> lines;  // one of the meshes of the outline's data
  };
  struct ClipLightOutline {
    kr::Reference<MeshGeometry> outlineMesh;
    kr::unordered_map<const Node*, NodeOutline> nodeOutlines;  // the nodes are not held
    std::optional<bool> isWanted;                              // at the last update
  };

  OutlineGeometryGenerator();
  ~OutlineGeometryGenerator() override;

  bool isAtRest(std::span<const kr::Reference<Node>> roots);
  void updateLines(const Light& light, std::span<const kr::Reference<Node>> roots,
                   ClipLightOutline& outline);
  void calculateOutlineForNode(const Light& light, const Appearance& look, const Node& node,
                               krGeom::CompactMesh& lines);
  void show(MeshGeometry& outlineMesh, const Light& light, bool changed);
  void hide(MeshGeometry& outlineMesh);
  bool requestGeometryData(const kr::Reference<krSupport::GeometryData>& data);
  void unloadGeometry(bool all);

  kr::Reference<Group> m_outlineRoot = new Group;
  kr::map<krString::IString, ClipLightOutline> m_clipLights;
  kr::unordered_map<kr::Reference<krSupport::GeometryData>, double> m_lastUse;
  std::vector<const Node*> m_lastRoots;  // not held, only compared
  bool m_wasClean = false;
};

}  // namespace krScene
