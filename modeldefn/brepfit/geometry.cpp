#include "modeldefn/brepfit/geometry.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/curves/splines.h"

namespace krModelDefn::impl {

using krLinear::Point;
using krNQ::nqCompactSpline;

Point pointAtShare(const b_spline_curve& asked, double share) {
  const nqCompactSpline& spline = asked.getSpline();
  Point p;
  spline.eval(std::lerp(spline.knots[0], spline.knots[spline.n], share), &p.x);
  return p;
}

kr::Reference<b_spline_curve> curveOf(const nqCompactSpline& spline) {
  return create_b_spline_curve(spline, UnspecifiedSplineForm, false);
}

kr::Reference<b_spline_curve> reversedCopy(const b_spline_curve& original) {
  nqCompactSpline spline = original.getSpline();
  krNQ::reverse(spline);
  return curveOf(spline);
}

kr::Reference<b_spline_curve> withEnds(const b_spline_curve& original, const Point& start,
                                       const Point& end) {
  nqCompactSpline spline = original.getSpline();
  clamp_end_knots(spline);
  std::copy_n(&start.x, spline.dim, spline.cvs);
  std::copy_n(&end.x, spline.dim, spline.cvs + (spline.getNumCVs() - 1) * spline.cvSize);
  spline.form = start == end ? 1 : 0;
  spline.modified();
  return curveOf(spline);
}

Point startOf(const b_spline_curve& asked) { return pointAtShare(asked, 0); }
Point middleOf(const b_spline_curve& asked) { return pointAtShare(asked, 0.5); }
Point endOf(const b_spline_curve& asked) { return pointAtShare(asked, 1); }

krLinear::Range3d boxOf(const nqCompactSpline& spline) {
  krLinear::Range3d box{Point()};
  spline.getBoundingBox(&box.min.x, &box.max.x);
  return box;
}

double diagonalOf(const nqCompactSpline& spline) {
  const krLinear::Range3d box = boxOf(spline);
  return distance(box.min, box.max);
}

loop_size sizeOfLoop(const std::vector<Point>& polygon) {
  loop_size size;
  for (std::size_t i = 0; i < polygon.size(); ++i) {
    const Point &from = polygon[i], &to = polygon[(i + 1) % polygon.size()];
    size.twiceArea += cross(from - polygon[0], to - polygon[0]);
    size.length += distance(from, to);
  }
  return size;
}

bool hasNoRim(const surface& asked) {
  const parametric_domain domains[] = {asked.uDomain(), asked.vDomain()};
  if (domains[0].isUnbounded() || domains[1].isUnbounded()) return false;
  return std::ranges::all_of(std::array{0, 1}, [&](int coordinate) {
    const auto isPole = [&](double value) {
      Point uv(domains[0].mid(), domains[1].mid(), 0), start(domains[0].min(), domains[1].min(), 0);
      uv[coordinate] = start[coordinate] = value;
      return asked.isSingular(uv.x, uv.y, kOnSide) != 0 ||  // a turned profile tells of none
             distance(asked.evalPoint(uv.x, uv.y), asked.evalPoint(start.x, start.y)) < NQ_tol_dist;
    };
    const parametric_domain& domain = domains[coordinate];
    return domain.isClosed() || (isPole(domain.min()) && isPole(domain.max()));
  });
}

namespace {

// The width of a closed patch, measured along lines of one constant coordinate.
class patch_width {
 public:
  patch_width(const b_spline_surface& patch, int coordinate)
      : m_patch(patch),
        m_coordinate(coordinate),
        m_along(domainOf(patch, coordinate)),
        m_around(domainOf(patch, 1 - coordinate)) {}

  // The lines that are points. Where the patch passes through itself, the way across turns back.
  // It may do so twice within a step, or only touch.
  std::vector<double> findNecks() const {
    constexpr int kSteps = 24;
    std::vector<double> steps, necks;
    std::vector<krLinear::Vector> ways;
    for (int i = 0; i <= kSteps; ++i) {
      steps.push_back(std::lerp(m_along.min(), m_along.max(), double(i) / kSteps));
      ways.push_back(wayAt(steps[i]));
      if (i > 0 && ways[i - 1] * ways[i] < 0) necks.push_back(turnBetween(steps[i - 1], steps[i]));
      if (i < 2 || ways[i - 2] * ways[i - 1] < 0 || ways[i - 1] * ways[i] < 0) continue;
      const double before = ways[i - 2].length(), here = ways[i - 1].length(),
                   behind = ways[i].length();
      if (here > std::min(before, behind) || 2 * here > std::max(before, behind)) continue;
      const double least = leastBetween(steps[i - 2], steps[i]);
      if (wayAt(least) * ways[i] < 0) {
        necks.push_back(turnBetween(steps[i - 2], least));
        necks.push_back(turnBetween(least, steps[i]));
      } else {
        necks.push_back(least);
      }
    }
    std::erase_if(necks, [this](double t) { return !isPoint(t); });
    return necks;
  }
  Point pointAt(double t, double share = 0) const {
    Point uv;
    uv[m_coordinate] = t;
    uv[1 - m_coordinate] = std::lerp(m_around.min(), m_around.max(), share);
    return m_patch.evalPoint(uv.x, uv.y);
  }

 private:
  krLinear::Vector wayAt(double t) const { return pointAt(t, 0.5) - pointAt(t); }
  bool isPoint(double t) const {
    return wayAt(t).length() < NQ_tol_dist && distance(pointAt(t), pointAt(t, 0.25)) < NQ_tol_dist;
  }
  double turnBetween(double low, double high) const {
    const krLinear::Vector way = wayAt(low);
    for (int halvings = 0; halvings < 50; ++halvings) {
      const double middle = std::midpoint(low, high);
      (way * wayAt(middle) < 0 ? high : low) = middle;
    }
    return low;
  }
  double leastBetween(double low, double high) const {
    const auto widthAt = [this, way = wayAt(low)](double t) { return way * wayAt(t); };
    for (int narrowings = 0; narrowings < 60; ++narrowings) {
      const double third = (high - low) / 3;
      widthAt(low + third) < widthAt(high - third) ? high -= third : low += third;
    }
    return low;
  }

  const b_spline_surface& m_patch;
  const int m_coordinate;
  const parametric_domain m_along, m_around;
};

}  // namespace

std::vector<pole> polesOf(const b_spline_surface& patch) {
  std::vector<pole> poles;
  const parametric_domain domains[] = {patch.uDomain(), patch.vDomain()};
  for (int coordinate : {1, 0})
    for (double value : {domains[coordinate].min(), domains[coordinate].max()}) {
      Point uv(domains[0].mid(), domains[1].mid(), 0);
      uv[coordinate] = value;
      if (polesAt(patch, uv)) poles.push_back({patch.evalPoint(uv.x, uv.y), coordinate, value});
    }
  for (int coordinate : {1, 0}) {
    if (!domains[1 - coordinate].isClosed()) continue;
    const patch_width width(patch, coordinate);
    for (double t : width.findNecks()) {
      const auto isBeside = [&](const pole& side) {  // which is then the pole
        return side.isSide && side.coordinate == coordinate &&
               std::abs(side.value - t) < 1e-6 * domains[coordinate].size();
      };
      if (std::ranges::none_of(poles, isBeside))
        poles.push_back({width.pointAt(t), coordinate, t, false});
    }
  }
  return poles;
}

const pole* nearestPole(const std::vector<pole>& poles, const Point& p, double tolerance) {
  const auto away = [&](const pole& candidate) { return distance(candidate.position, p); };
  const auto nearest = std::ranges::min_element(poles, {}, away);
  return nearest != poles.end() && away(*nearest) <= tolerance ? &*nearest : nullptr;
}

}  // namespace krModelDefn::impl
