#pragma once

#include "modeldefn/curves/curve.h"
#include "modeldefn/topology/vertex.h"

namespace krModelDefn {

class edge : public topological_representation_item {
 public:
  edge(const kr::Reference<vertex>& start, const kr::Reference<vertex>& end);

  virtual vertex* getEdgeStart() const { return m_start.get(); }
  virtual vertex* getEdgeEnd() const { return m_end.get(); }

  bool dump(dump_file& file, int level, const char* name) const override;

 protected:
  edge() = default;

  virtual void edgeModified(value_modification& change) { resendMessage(change); }  // a vertex has

 private:
  part<vertex, forwarding::none> m_start, m_end;
};

// The stretch of a curve between the feet of two vertices; all of it if they are the same. On a
// closed curve the sense says which way round it goes; on an open one the vertices decide. Who
// knows the parameters hands that stretch over as a trimmed_curve, as feet are searched for.
class edge_curve : public with_geometry<edge> {
 public:
  edge_curve(const kr::Reference<vertex>& start, const kr::Reference<vertex>& end,
             const kr::Reference<curve>& geometry, bool sameSense);

  curve* getEdgeGeometry() const { return m_curve.get(); }
  void replaceEdgeGeometry(const kr::Reference<curve>& geometry, bool sameSense);

  bool getSameSense() const { return update(), m_sense; }  // the one in use
  // The parameters of the curve at the start and at the end.
  double evalParam1() const { return update(), m_first; }
  double evalParam2() const { return update(), m_second; }
  virtual void getDomain(parametric_domain& domain) const;  // from 0, and never closed

  // False for a vertex whose point is defined on another curve.
  bool consistent_edge_vertex_geometry(const kr::Reference<vertex>& end) const;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  void edgeModified(value_modification& change) override;
  void isModified(value_modification& change);
  void update() const;
  void update_useWholeCurve(const parametric_domain& domain) const;
  double evalParam(const vertex* end, const parametric_domain& domain) const;
  void chooseEndsOfRing(const parametric_domain& domain) const;

  part<curve, forwarding::none> m_curve;
  bool m_givenSense;
  mutable double m_first = 0, m_second = 0;
  mutable bool m_sense = true, m_upToDate = false;
};

// An edge as a loop passes it: from start to end if the orientation is true.
class oriented_edge : public edge {
 public:
  oriented_edge(const kr::Reference<edge>& element, bool orientation)
      : m_element(*this, element), m_orientation(orientation) {}

  edge* getEdgeElement() const { return m_element.get(); }
  bool getOrientation() const { return m_orientation; }
  void replaceEdgeElement(const kr::Reference<edge>& element, bool orientation);
  static bool valid_edge_element(const kr::Reference<edge>& element);  // not itself oriented

  vertex* getEdgeStart() const override;
  vertex* getEdgeEnd() const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  part<edge, forwarding::values> m_element;
  bool m_orientation;
};

}  // namespace krModelDefn
