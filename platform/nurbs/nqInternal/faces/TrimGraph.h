#pragma once

#include <vector>

#include "krNQ/Owned.h"
#include "nq/nq_curve.h"
#include "nqInternal/faces/TrimLoops.h"

namespace nqi {

using krNQ::Owned;

// The edges of a face's boundaries and curves that cut the face, divided where they meet: the arcs
// of a graph in the parameter plane. Distances are measured in a plane that is scaled to lengths in
// space. Every edge must have a (u, v) curve.
class TrimGraph {
 public:
  // A boundary edge's curve or a piece of a cutting curve.
  struct Strand {
    nq_tedge* edge;           // null for cutting curves
    const nq_spline* spline;  // null for edges; within the surface's seams
    Owned<nq_curve> flat;     // scaled
    double d[2];
    struct Mark {
      double t;
      int node;
    };
    std::vector<Mark> marks;  // where it meets others, its ends included

    void eval(double t, double* P) const { nq_eval1_0(t, flat.get(), P); }
  };
  // A part of a strand between two nodes.
  struct Arc {
    int strand;
    double t[2];
    int node[2];
  };

  TrimGraph(const nq_face* face, const nq_curve* cutting, double tol);

  const std::vector<Strand>& strands() const { return m_strands; }
  int numEdges() const { return m_numEdges; }  // the strands before this one are edges
  int numNodes() const { return int(m_nodes.size()); }
  void nodeUV(int node, double* uv) const;

  std::vector<Arc> edgeArcs() const;
  // The parts of the cutting curves in the face, also those along its edges when asked for.
  std::vector<Arc> innerArcs(bool alongEdges) const;

  // The direction from one end of an arc to where it is `reach` away.
  double angle(const Arc& arc, int end, double reach) const;
  // How far an arc gets away from one of its ends at least.
  double reach(const Arc& arc, int end) const;

 private:
  struct Node {
    double P[2];  // scaled
  };

  void measure();
  Strand strand(nq_tedge* edge, const nq_spline* spline, nq_curve* uv) const;
  void addEdges();
  void addWithinSeams(const nq_spline* s);
  void addCutting(const nq_spline* s);
  void meet(int i, int j);
  void mark(int strand, double t, int node) { m_strands[strand].marks.push_back({t, node}); }
  int nodeAt(const Strand& s, double t);
  double distance(const double* A, const double* B) const;
  void tidyMarks(Strand& s) const;
  bool staysNear(const Strand& s, const Strand::Mark& a, const Strand::Mark& b) const;
  void addArcs(int strand, std::vector<Arc>& arcs) const;
  bool near(int strand, const double* P) const;
  bool isOnEdge(int node) const;
  bool liesInside(const Arc& arc, bool alongEdges) const;
  bool repeats(const Arc& arc, const std::vector<Arc>& arcs) const;

  const nq_face* m_face;
  const double m_tol;
  const Periods m_periods;
  double m_scale[2];
  double m_around[2] = {};  // scaled periods, where loops run around the surface
  Owned<nq_curve> m_cutting;
  int m_numEdges = 0;
  std::vector<Strand> m_strands;
  std::vector<Node> m_nodes;
};

}  // namespace nqi
