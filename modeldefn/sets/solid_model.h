/*
 * Declares solids bounded by shells, sheets made of shells, and replicas that stand for a
 * transformed parent of either kind. A solid keeps one outer shell for life and a list of voids
 * that may change, while a sheet has only a list. Replicas take their parent and transformation
 * from the replica template and give its methods names that suit the kind of parent. Since a
 * replica is itself a solid or a sheet, it can be the parent of another one, which is why the two
 * acyclic functions exist.
 */
#pragma once

#include "modeldefn/items/replica.h"
#include "modeldefn/topology/shell.h"

// Solids and sheets. They pass on all changes of their shells, of which each is held once and none
// is null. Searches give -1 for none.

namespace krModelDefn {

class solid_model : public geometric_representation_item {
 public:
  int dim() const override { return 3; }
};

class manifold_solid_brep : public solid_model {
 public:
  // The part is tied to this solid as its owner and is const, so another outer shell takes another
  // solid.
  explicit manifold_solid_brep(const kr::Reference<closed_shell>& outer) : m_outer(*this, outer) {}

  closed_shell* getOuter() const { return m_outer.get(); }
  int getNumVoids() const { return m_voids.size(); }
  oriented_closed_shell* getVoid(int i) const { return m_voids[i].get(); }
  int findVoid(const oriented_closed_shell* shell) const { return m_voids.find(shell); }
  void addVoid(const kr::Reference<oriented_closed_shell>& shell);
  void removeVoid(int i);

  bool dump(dump_file& file, int level, const char* name) const override;
  // The traversal's `brep` says whether the shell at hand is a void.
  void traverse_container(traversal_base& traversal) override;

 private:
  const part<closed_shell> m_outer;
  part_list<oriented_closed_shell> m_voids;
};

// A solid whose faces are flat.
class faceted_brep : public manifold_solid_brep {
 public:
  using manifold_solid_brep::manifold_solid_brep;
};

// A sheet: shells that need not enclose anything.
class shell_based_surface_model : public geometric_representation_item {
 public:
  int getNumShells() const { return m_shells.size(); }
  connected_face_set* getShell(int i) const { return m_shells[i].get(); }
  int findShell(const connected_face_set* shell) const { return m_shells.find(shell); }
  // The two overloads let in open and closed shells only, although the list would hold any
  // connected_face_set.
  void addShell(const kr::Reference<open_shell>& shell);
  void addShell(const kr::Reference<closed_shell>& shell);
  void removeShell(int i);

  // The same answer as for a solid, so dim() can't tell the two apart.
  int dim() const override { return 3; }
  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_container(traversal_base& traversal) override;

 private:
  // Held by their common base class, so that open and closed shells can be mixed in one list.
  part_list<connected_face_set> m_shells;
};

class solid_replica : public replica<solid_model> {
 public:
  solid_replica(const kr::Reference<solid_model>& parent,
                const kr::Reference<transformation_operator>& transformation)
      : replica(parent, transformation) {}

  solid_model* getParentSolid() const { return getParent(); }
  // The result of replaceParent is handed on; a caller has to look at it to know whether the
  // parent was replaced.
  bool replaceParentSolid(const kr::Reference<solid_model>& parent) {
    return replaceParent(parent);
  }

  bool dump(dump_file& file, int level, const char* name) const override;
};

class shell_based_surface_model_replica : public replica<shell_based_surface_model> {
 public:
  shell_based_surface_model_replica(const kr::Reference<shell_based_surface_model>& parent,
                                    const kr::Reference<transformation_operator>& transformation)
      : replica(parent, transformation) {}

  shell_based_surface_model* getParentSheet() const { return getParent(); }
  bool replaceParentSheet(const kr::Reference<shell_based_surface_model>& parent) {
    return replaceParent(parent);
  }

  bool dump(dump_file& file, int level, const char* name) const override;
};

// The child decides by mayHaveParent. Replicas whose parents lead back to themselves would never
// arrive at a shape that can be transformed.
inline bool acyclic_solid_replica(const solid_replica* child, const solid_model* parent) {
  return child->mayHaveParent(parent);
}

inline bool acyclic_shell_based_surface_model_replica(
    const shell_based_surface_model_replica* child, const shell_based_surface_model* parent) {
  return child->mayHaveParent(parent);
}

}  // namespace krModelDefn
