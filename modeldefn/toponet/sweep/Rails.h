#pragma once

#include "modeldefn/curvenet/editing/Tolerances.h"
#include "modeldefn/toponet/core/Topology.h"

// Paths along edges. A fraction runs from 0 at the start to 1 at the end, by the curve's parameter.
// A rail keeps the curve that its edge had when it was made.
namespace krModeling::CNetTopo {

class Monorail;
class Birail;

class Rail : public kr::ReferenceCount {
 public:
  enum PointLocation { AtStart, Inside, AtEnd };

  virtual PointLocation classifyPoint(const Tolerances& tolerances, double t) = 0;
  // Splits the edges, unless the fraction is at an end. The result is the part up to there; this
  // rail doesn't change.
  virtual kr::Reference<Rail> split(Topology& topology, const Tolerances& tolerances, double t) = 0;

  kr::Reference<Monorail> asMonorail();  // null for the other kind
  kr::Reference<Birail> asBirail();
};

// One edge, walked from one of its ends. Without a curve all its points are the origin, and it is
// never split.
class Monorail : public Rail {
 public:
  Monorail(Edge rail, Vertex start);

  Edge rail() const { return m_rail; }
  Edge splitEdge() const { return m_splitPiece; }  // null unless it came from split()
  bool reversed() const { return m_reversed; }     // it starts at the edge's v2
  Vertex start() const { return m_rail ? m_rail.oppositeEnd(end()) : Vertex(); }
  Vertex end() const;
  SplineRef curve() const { return m_curve; }  // from start to end
  krLinear::Point evaluate(double t) const;
  double getParam(double t) const;  // on that curve

  PointLocation classifyPoint(const Tolerances& tolerances, double t) override;
  kr::Reference<Rail> split(Topology& topology, const Tolerances& tolerances, double t) override;

 private:
  void computeCurve();
  void performSplit(Topology& topology, double t);

  Edge m_rail;
  bool m_reversed;
  SplineRef m_curve;
  Edge m_splitPiece;
};

// Two monorails that are walked together. The first alone classifies a fraction.
class Birail : public Rail {
 public:
  Birail(Edge first, Vertex firstStart, Edge second, Vertex secondStart)
      : Birail(new Monorail(first, firstStart), new Monorail(second, secondStart)) {}

  void start(Vertex (&out)[2]) const { ask(out, &Monorail::start); }
  void end(Vertex (&out)[2]) const { ask(out, &Monorail::end); }
  void rail(Edge (&out)[2]) const { ask(out, &Monorail::rail); }
  void splitEdge(Edge (&out)[2]) const { ask(out, &Monorail::splitEdge); }
  void curve(SplineRef (&out)[2]) const { ask(out, &Monorail::curve); }
  void evaluate(double t, krLinear::Point (&out)[2]) const {
    ask(out, [t](const Monorail& rail) { return rail.evaluate(t); });
  }
  bool contains(kr::Reference<Monorail> rail) const;  // one with the same start and end

  PointLocation classifyPoint(const Tolerances& tolerances, double t) override;
  kr::Reference<Rail> split(Topology& topology, const Tolerances& tolerances, double t) override;

 private:
  Birail(kr::Reference<Monorail> first, kr::Reference<Monorail> second) : m_rails{first, second} {}

  template <class T>
  void ask(T (&out)[2], auto question) const {
    for (int i : {0, 1}) out[i] = std::invoke(question, *m_rails[i]);
  }

  kr::Reference<Monorail> m_rails[2];
};

}  // namespace krModeling::CNetTopo
