#pragma once

#include "modelbase/entity/logical.h"
#include "modeldefn/curves/composite_curve_segment.h"

namespace krModelDefn {

class surface;

// Segments end to end; the parameter runs from 0 over the sum of their lengths. It is closed unless
// the last transition is Discontinuous. Null segments are left out.
class composite_curve : public bounded_curve {
 public:
  composite_curve(const kr::vector<kr::Reference<composite_curve_segment>>& segments,
                  logical selfIntersect);

  int getNumSegments() const { return m_segments.size(); }
  composite_curve_segment* getSegment(int i) const { return m_segments[i].get(); }
  void appendSegment(const kr::Reference<composite_curve_segment>& segment) {
    insertSegment(getNumSegments(), segment);
  }
  void insertSegment(int i, const kr::Reference<composite_curve_segment>& segment);
  void replaceSegment(int i, const kr::Reference<composite_curve_segment>& segment);
  void eraseSegment(int i);
  logical isSelfIntersect() const { return m_selfIntersect; }
  bool isClosed() const { return isDomainClosed(); }

  // The first segment that reaches t, else the last, and t from its start; -1 without segments.
  int findSegment(double t, double& local) const;

  // Repairs for imported curves.
  // Marks the curve as open and gives 1 if any joint, the closing one too, has a gap.
  int fixTransitionCode(double tolerance);
  // Turns the segments that run against their neighbours, and gives their number.
  int fixOrientationProblems();

  int dim() const override { return m_segments.isEmpty() ? 0 : m_segments[0]->dim(); }
  bool isDomainClosed() const override;
  void getDomain(parametric_domain& domain) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  double project(const krLinear::Point& p) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  // A piece for each segment. Gaps beyond the tolerance are closed, with a warning.
  bool fitCurve(curve_fitter& fitter) const override;
  const composite_curve_segment* segmentAt(double t, double& local) const;
  void flipSegment(int i);

  part_list<composite_curve_segment, forwarding::values> m_segments;
  logical m_selfIntersect;
};

class composite_curve_on_surface : public composite_curve {
 public:
  using composite_curve::composite_curve;

  // The surface of the first segment, if it is a bounded_pcurve or such a composite; else null.
  surface* getSurface() const;
};

// A closed boundary of a face.
class boundary_curve : public composite_curve_on_surface {
 public:
  using composite_curve_on_surface::composite_curve_on_surface;
};

class outer_boundary_curve : public boundary_curve {
 public:
  using boundary_curve::boundary_curve;
};

}  // namespace krModelDefn
