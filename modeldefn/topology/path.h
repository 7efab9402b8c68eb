#pragma once

#include "modeldefn/topology/edge.h"
#include "modeldefn/topology/member_list.h"

namespace krModelDefn {

// Oriented edges in a row. It takes them whether they meet or not.
class path : public topological_representation_item {
 public:
  explicit path(const reference_list<oriented_edge>& edges) { m_edges.assign(*this, edges); }

  const reference_list<oriented_edge>& getEdgeList() const {
    return updatePathEdges(), m_edges.items();
  }
  int getNumEdges() const { return getEdgeList().size(); }
  oriented_edge* getEdge(int i) const { return getEdgeList()[i].get(); }
  vertex* getEdgeStart(int i) const { return getEdge(i)->getEdgeStart(); }
  vertex* getEdgeEnd(int i) const { return getEdge(i)->getEdgeEnd(); }

  void replaceEdgeList(const reference_list<oriented_edge>& edges);
  void replaceEdge(int i, const kr::Reference<oriented_edge>& replacement);

  // Whether each edge starts at the very vertex at which the one before it ends.
  bool verifyEdgeList() const;

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  path() = default;

  virtual void updatePathEdges() const {}  // before every read

 private:
  member_list<oriented_edge> m_edges;
};

// A path, backwards if the orientation is false. Its edges are derived when they are first read,
// which is told as a change.
class oriented_path : public path {
 public:
  oriented_path(const kr::Reference<path>& element, bool orientation)
      : m_element(*this, element, &oriented_path::isModified), m_derived(orientation) {}

  path* getPathElement() const { return m_element.get(); }
  bool getOrientation() const { return m_derived.getOrientation(); }
  void setOrientation(bool orientation);

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  void updatePathEdges() const override;
  void isModified(value_modification& change);

  part<path, forwarding::none> m_element;
  DerivedList m_derived;
};

}  // namespace krModelDefn
