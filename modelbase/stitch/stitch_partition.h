#pragma once

#include "kr/vector.h"
#include "modelbase/stitch/stitch_entity.h"
#include "modelbase/stitch/stitch_shell.h"

namespace krModelDefn {

class layered_shader;
class length_unit;
class model;
class scene_node_part;
class tessellation_settings;

// Surfaces and shells of a model that may be joined, and the shells that stitching makes of them.
// It is filled with members, stitched once and then tessellated. It passes its members' changes on.
class stitch_partition : public unsaved<entity> {
 public:
  // These tell partitions apart. Style and part are borrowed, and may be null; the part is read by
  // the unit conversion only, and dies when the scene graph is rebuilt.
  stitch_partition(int groupId, int layerIndex, const layered_shader* style,
                   const scene_node_part* part, bool visible);

  int getGroupId() const { return m_groupId; }  // of the switch choice; 0 outside any
  int getLayerIndex() const { return m_layerIndex; }
  const layered_shader* getStyle() const { return m_style; }
  const scene_node_part* getPart() const { return m_part; }
  bool getVisible() const { return m_visible; }

  // In the unit of the part; negative until it is set. Without a unit nothing is converted.
  double getTolerance() const { return m_tolerance; }
  void setTolerance(double value, const length_unit* unit);  // a negative one is ignored
  double toLocalUnits(double value, double magnitude) const;
  bool getPreserveSurfaceNormals() const { return m_preserveSurfaceNormals; }
  void setPreserveSurfaceNormals(bool preserve) { m_preserveSurfaceNormals = preserve; }

  int getNumEntities() const { return m_entities.size(); }
  stitch_entity* getEntity(int i) { return m_entities[i].get(); }
  const stitch_entity* getEntity(int i) const { return m_entities[i].get(); }
  int getNumShells() const { return m_shells.size(); }
  stitch_shell* getStitchShell(int i) const { return m_shells[i].get(); }
  int getShellIndexForEntity(int i) const { return m_sets[i]; }  // after stitching
  int getNumTwinEdges() const { return m_numTwinEdges; }         // -1 before
  int getNumFaces() const;
  bool verifyFaceCount() const;  // has each shell just the faces of its members?

  // -1 for none.
  int findEntity(const stitch_entity* member) const;
  int findEntity(const persistent_entity* handle) const;
  int findShell(const stitch_shell* shell) const;

  // Both return the member's index. The second is for one that has its shell already.
  int addEntity(const kr::Reference<stitch_entity>& member);
  int addEntity(const kr::Reference<stitch_entity>& member,
                const kr::Reference<stitch_shell>& shell);
  void clear();

  // Stitches, in the three steps below. Index and count are for the messages.
  void createTopology(model* owner, int index, int count);
  // A new shell with copies of the members' faces where they are shown; null without any. Members
  // that are closed, or whose geometry is lost, leave the partition.
  nq_shell* createInitialShell();
  int stitchShell(nq_shell* shell, double tolerance, bool preserveNormals, int index);  // its sets
  // Moves the faces into one stitched shell for each set. A member's faces stay together.
  void postProcessShell(model* owner, nq_shell* shell, int numSets, int index);

  // Does a member lack the level?
  bool shouldTessellate(stitch_shell* shell, tessellation_settings* settings) const;
  // Gives the members their details, each in its own space. False when a shell fails.
  bool createLevel(model* owner, tessellation_settings* settings, int& meshCount,
                   int& triangleCount);

  void fastDestruction();
  bool dump(dump_file& out, int level, const char* name) const override;

 private:
  kr::vector<int> shellsOfMembers(int numSets) const;

  int m_groupId, m_layerIndex;
  const layered_shader* m_style;
  const scene_node_part* m_part;
  bool m_visible;
  bool m_preserveSurfaceNormals = false;
  double m_tolerance = -1;
  int m_numTwinEdges = -1;
  kr::vector<kr::Reference<stitch_entity>> m_entities;
  kr::vector<kr::Reference<stitch_shell>> m_shells;
  kr::vector<int> m_sets;  // the shell of each member; between the steps the set of each face
};

}  // namespace krModelDefn
