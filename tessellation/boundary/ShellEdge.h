#pragma once

#include <array>
#include <memory>

#include "kr/unordered_map.h"
#include "tessellation/boundary/EdgeFaceSide.h"
#include "tessellation/boundary/ParameterMatching.h"
#include "tessellation/curve/splineWrapper.h"

// The geometry of a shell's edges as the sampler sees it. Points come from the faces' surfaces;
// the curve in space only gives degree and knots. An edge serves one thread, and its faces must
// live as long as it is evaluated.
namespace krTess {

class ShellEdgePoleEdge;
class ShellEdgeExternalEdge;
class ShellEdgeInternalEdge;

// The samples of one edge, in lists that run in parallel. Side 0 is the edge's own face, side 1 its
// twin's.
struct EdgeSamples {
  kr::vector<krLinear::Point> points;
  kr::vector<double> parameters;
  kr::vector<krLinear::Point2> uvs[2];
  kr::vector<krLinear::Vector> normals[2];
  kr::vector<double> knots;  // these two are the adaptive sampler's
  kr::vector<int> multiplicities;

  void clear();
  void addFaceData(int side, const FacePoint& p);
};

class ShellEdgeVisitor {
 public:
  virtual ~ShellEdgeVisitor() = default;
  virtual void visitPoleEdge(const ShellEdgePoleEdge& edge) = 0;
  virtual void visitExternalEdge(const ShellEdgeExternalEdge& edge) = 0;
  virtual void visitInternalEdge(const ShellEdgeInternalEdge& edge) = 0;
};

class ShellEdge : public kr::ReferenceCount {
 public:
  virtual void getDomain(double& t0, double& t1) const = 0;
  virtual krLinear::Range2d getUVBoundingBox() const = 0;
  virtual void evaluate(double t, krLinear::Point& point) const = 0;
  virtual void accept(ShellEdgeVisitor& visitor) const = 0;
};

// An edge that is one point in space.
class ShellEdgePoleEdge : public ShellEdge {
 public:
  ShellEdgePoleEdge(const nq_curve* uvCurve, const FaceSurface& face);

  void getDomain(double& t0, double& t1) const override { t0 = m_domain[0], t1 = m_domain[1]; }
  krLinear::Range2d getUVBoundingBox() const override { return m_box; }
  void evaluate(double, krLinear::Point& point) const override { point = m_start.point; }
  void accept(ShellEdgeVisitor& visitor) const override { visitor.visitPoleEdge(*this); }

  const FacePoint& getStart() const { return m_start; }
  const krLinear::Point2& getEndUV() const { return m_endUV; }

 private:
  FacePoint m_start;
  krLinear::Point2 m_endUV;
  double m_domain[2] = {};
  krLinear::Range2d m_box;
};

// An edge with a length. It remembers where each parameter that was evaluated lies on its faces.
class ShellEdgeNonPoleEdge : public ShellEdge {
 public:
  void getDomain(double& t0, double& t1) const override { getCurve().getDomain(t0, t1); }
  int degree() const { return getCurve().deg; }
  bool isRational() const { return getCurve().rational; }
  void getKnotsAndMultiplicities(kr::vector<double>& knots, kr::vector<int>& multiplicities) const;

  virtual void evaluateDerivative(double t, krLinear::Point& point,
                                  krLinear::Vector& derivative) const = 0;

  // These three are for parameters that have been evaluated.
  // Appends (u, v) and normal for each of the record's parameters.
  virtual void collectFaceData(EdgeSamples& samples) const = 0;
  // Does a face leave the chord, where its (u, v) run straight from end to end?
  virtual bool exceedsSurfaceDeviation(double tolerance, double t0, double t1) const = 0;
  virtual bool isSameUV(double t0, double t1) const = 0;  // on any face

 private:
  virtual const krNQ::nqCompactSpline& getCurve() const = 0;
};

// An edge of one face only.
class ShellEdgeExternalEdge : public ShellEdgeNonPoleEdge {
 public:
  ShellEdgeExternalEdge(std::unique_ptr<krNQ::nqCompactSpline> curve, EdgeFaceSide side)
      : m_curve(std::move(curve)), m_side(std::move(side)) {}

  krLinear::Range2d getUVBoundingBox() const override { return m_side.getUVBoundingBox(); }
  void evaluate(double t, krLinear::Point& point) const override;
  void accept(ShellEdgeVisitor& visitor) const override { visitor.visitExternalEdge(*this); }
  void evaluateDerivative(double t, krLinear::Point& point,
                          krLinear::Vector& derivative) const override;
  void collectFaceData(EdgeSamples& samples) const override;
  bool exceedsSurfaceDeviation(double tolerance, double t0, double t1) const override;
  bool isSameUV(double t0, double t1) const override;

  FacePoint evaluateOnFace(double t) const { return m_side.evaluate(t); }  // not remembered

 private:
  const krNQ::nqCompactSpline& getCurve() const override { return *m_curve; }

  std::unique_ptr<krNQ::nqCompactSpline> m_curve;
  EdgeFaceSide m_side;
  mutable kr::unordered_map<double, FacePoint> m_records;
};

// What the two views of an edge between two faces share. The parameter is that of side 0.
struct ShellEdgeInternalEdgeImpl : kr::ReferenceCount {
  using Record = std::array<FacePoint, 2>;

  ShellEdgeInternalEdgeImpl(std::unique_ptr<krNQ::nqCompactSpline> edgeCurve, EdgeFaceSide a,
                            EdgeFaceSide b)
      : curve(std::move(edgeCurve)),
        sides{std::move(a), std::move(b)},
        matching(*curve, sides[0], sides[1]) {}

  std::unique_ptr<krNQ::nqCompactSpline> curve;
  EdgeFaceSide sides[2];
  ParameterMatching matching;
  kr::unordered_map<double, Record> records;
};

// One face's view of an edge between two faces. Its points lie midway between theirs.
class ShellEdgeInternalEdge : public ShellEdgeNonPoleEdge {
 public:
  ShellEdgeInternalEdge(kr::Reference<ShellEdgeInternalEdgeImpl> impl, int side)
      : m_impl(std::move(impl)), m_side(side) {}

  krLinear::Range2d getUVBoundingBox() const override;
  void evaluate(double t, krLinear::Point& point) const override;
  void accept(ShellEdgeVisitor& visitor) const override { visitor.visitInternalEdge(*this); }
  void evaluateDerivative(double t, krLinear::Point& point,
                          krLinear::Vector& derivative) const override;
  void collectFaceData(EdgeSamples& samples) const override;
  bool exceedsSurfaceDeviation(double tolerance, double t0, double t1) const override;
  bool isSameUV(double t0, double t1) const override;

  // On its own face and on the twin's; not remembered.
  std::array<FacePoint, 2> evaluateOnFace(double t) const;

 private:
  const krNQ::nqCompactSpline& getCurve() const override { return *m_impl->curve; }
  krLinear::Point record(double t, krLinear::Vector* derivativeA,
                         krLinear::Vector* derivativeB) const;

  kr::Reference<ShellEdgeInternalEdgeImpl> m_impl;
  int m_side;
};

// Lets the curve samplers work on an edge, which it borrows.
class ShellEdgeSplineWrapper : public splineWrapper {
 public:
  explicit ShellEdgeSplineWrapper(const ShellEdgeNonPoleEdge& edge)
      : splineWrapper(true), m_edge(edge) {}

  int degree() const override { return m_edge.degree(); }
  bool isRational() const override { return m_edge.isRational(); }
  void getDomain(double& t0, double& t1) const override { m_edge.getDomain(t0, t1); }
  void eval(double t, krLinear::Point& point) const override { m_edge.evaluate(t, point); }
  void evalDerivative(double t, bool, krLinear::Point& point,
                      krLinear::Vector& derivative) const override {
    m_edge.evaluateDerivative(t, point, derivative);
  }
  void getBreaks(kr::vector<double>& knots, kr::vector<int>& multiplicities) const override {
    m_edge.getKnotsAndMultiplicities(knots, multiplicities);
  }
  bool needsExtraSplit(const TessellationProperties& properties, double t0, double,
                       double t1) const override {
    const double tolerance = properties.getChordalDeviation();
    return tolerance > 0 && m_edge.exceedsSurfaceDeviation(tolerance, t0, t1);
  }
  bool isDuplicateSample(double previous, double t) const override {
    return m_edge.isSameUV(previous, t);
  }

 private:
  const ShellEdgeNonPoleEdge& m_edge;
};

}  // namespace krTess
