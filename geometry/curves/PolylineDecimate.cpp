#include "geometry/curves/PolylineDecimate.h"

#include <cfloat>
#include <set>
#include <utility>

#include "krLinear/operations.h"

namespace krGeom {
namespace {

// The largest distance of the vertices from `first` to before `to` from the segment between two
// others.
double findError(const Polyline& polyline, int from, int first, int to) {
  const krLinear::ParamLine segment(polyline.getVertex(from).point, polyline.getVertex(to).point);
  double error2 = 0;
  for (int i = first; i < to; ++i) {
    const krLinear::Point& p = polyline.getVertex(i).point;
    error2 = std::max(error2, distance2(p, segment.projectBounded(p, 0, 1)));
  }
  return std::sqrt(error2);
}

}  // namespace

void decimate(Polyline& polyline, double tol) {
  const int n = polyline.getNumVertices();
  if (n < 3) return;
  Array<int> previous(n), next(n);
  Array<double> errors(n);
  std::set<std::pair<double, int>> queue;  // inner vertices by the error that their loss leaves
  const auto enter = [&](int i) {
    if (i == 0 || i == n - 1) return;
    errors[i] = findError(polyline, previous[i], previous[i] + 1, next[i]);
    queue.emplace(errors[i], i);
  };
  // What lies on a straight line goes at once. Taken from the queue, always the first one, each
  // would have all before it looked at again.
  for (int i = 1, last = 0; i < n; ++i) {
    if (i < n - 1 && tol > 0 && findError(polyline, last, i, i + 1) == 0) continue;
    next[last] = i, previous[i] = last;
    last = i;
  }
  next[n - 1] = n;
  for (int i = next[0]; i < n; i = next[i]) enter(i);
  while (!queue.empty() && queue.begin()->first < tol) {
    const int i = queue.begin()->second;
    queue.erase(queue.begin());
    next[previous[i]] = next[i];
    previous[next[i]] = previous[i];
    for (const int neighbour : {previous[i], next[i]}) {
      queue.erase({errors[neighbour], neighbour});
      enter(neighbour);
    }
  }
  Array<Polyline::vertex> kept;
  for (int i = 0; i < n; i = next[i]) kept.append(polyline.getVertex(i));
  polyline.initialize(kept.size(), kept.data());
}

void polylineTransform(Polyline& polyline, const krLinear::AffineMatrix& matrix) {
  for (int i = 0; i < polyline.getNumVertices(); ++i) {
    polyline.getVertex(i).point = polyline.getVertex(i).point * matrix;
  }
  polyline.modified();
}

}  // namespace krGeom
