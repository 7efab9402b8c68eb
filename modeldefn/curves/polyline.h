/*
 * Keeps a list of points and offers the straight lines between them as a bounded curve. The
 * constructors that take two to four points gather them in a vector and hand over to the one that
 * makes a cartesian_point of each. Appending is insertion at the end, so both treat null alike.
 * The domain, evaluation, projection and fitting all take their upper limit from lastIndex().
 */
#pragma once

#include "modeldefn/curves/curve.h"
#include "modeldefn/items/point.h"

namespace krModelDefn {

// Straight segments; point i lies at parameter i. Null points are left out. With fewer than two
// points it stands still and can't be fitted.
class polyline : public bounded_curve {
 public:
  // A skipped null takes up no parameter: from a, null, b the point b lies at 1.
  explicit polyline(const kr::vector<kr::Reference<cartesian_point>>& points);
  // Any dim other than 3 drops z.
  polyline(const kr::vector<krLinear::Point>& points, int dim);
  polyline(const krLinear::Point& a, const krLinear::Point& b, int dim)
      : polyline(kr::vector<krLinear::Point>{a, b}, dim) {}
  polyline(const krLinear::Point& a, const krLinear::Point& b, const krLinear::Point& c, int dim)
      : polyline(kr::vector<krLinear::Point>{a, b, c}, dim) {}
  polyline(const krLinear::Point& a, const krLinear::Point& b, const krLinear::Point& c,
           const krLinear::Point& d, int dim)
      : polyline(kr::vector<krLinear::Point>{a, b, c, d}, dim) {}

  int getNumPoints() const { return m_points.size(); }
  cartesian_point* getPoint(int i) const { return m_points[i].get(); }
  krLinear::Point evalCV(int i) const { return m_points[i]->evalPoint(); }
  void appendPoint(const kr::Reference<cartesian_point>& vertex) {
    insertPoint(getNumPoints(), vertex);
  }
  // i may run from 0 to getNumPoints(); the points from i on move up by one parameter.
  void insertPoint(int i, const kr::Reference<cartesian_point>& vertex);
  void replacePoint(int i, const kr::Reference<cartesian_point>& vertex);
  void erasePoint(int i);

  // The first point decides for the whole list.
  int dim() const override { return m_points.isEmpty() ? 0 : m_points[0]->dim(); }
  // Stays false even if the first and last points coincide.
  bool isDomainClosed() const override { return false; }
  void getDomain(parametric_domain& domain) const override { domain.set(0, lastIndex(), false); }
  // At a vertex the derivative is that of the segment that starts there.
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1,
            krLinear::Vector& d2) const override;
  void eval(double t, krLinear::Point& p, krLinear::Vector& d1) const override;
  void eval(double t, krLinear::Point& p) const override;
  double project(const krLinear::Point& p) const override;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  bool fitCurve(curve_fitter& fitter) const override;
  // The lower limit of 0 gives an empty polyline the domain [0, 0] instead of one that ends at -1.
  int lastIndex() const { return std::max(getNumPoints() - 1, 0); }

  part_list<cartesian_point, forwarding::values> m_points;
};

}  // namespace krModelDefn
