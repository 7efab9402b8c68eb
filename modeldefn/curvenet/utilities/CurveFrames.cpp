#include "modeldefn/curvenet/utilities/CurveFrames.h"

#include "krLinear/operations.h"
#include "krNQ/functions.h"
#include "modeldefn/curvenet/utilities/ControlPoints.h"

// Frames are carried from sample to sample by double reflection (Wang, Jüttler, Zheng and Liu),
// whose error falls with the fourth power of the step.

namespace krModeling {
namespace {

using krLinear::Normal;
using krLinear::Point;
using krLinear::Vector;

struct Sample {
  Point point;
  Normal tangent, reference;
};

// Where the curve stands still, its second derivative tells the line on which it moves.
Sample sampleAt(const krNQ::nqCompactSpline& curve, double t, const Normal& tangentBefore) {
  Sample sample;
  Vector first, second;
  krNQ::evaluate(curve, t, sample.point, first, second);
  sample.tangent = first;
  if (!sample.tangent.isValid()) sample.tangent = second * tangentBefore < 0 ? -second : second;
  if (!sample.tangent.isValid()) sample.tangent = tangentBefore;
  return sample;
}

// The direction in which the curve leaves its start; z for one that never does.
Normal startDirection(const krNQ::nqCompactSpline& curve) {
  for (int i = 1; i < curve.getNumCVs(); ++i)
    if (const Normal away(controlPoint(curve, i) - controlPoint(curve, 0)); away.isValid())
      return away;
  return Normal::zAxis;
}

// The unit vector across the tangent that is nearest to v; any when v lies along it.
Normal acrossTangent(const Vector& v, const Normal& tangent) {
  const Normal side(cross(tangent, Normal(v)));
  return Normal(side.isValid() ? cross(side, tangent) : tangent.orthogonalVector());
}

Vector reflect(const Vector& v, const Vector& normal) { return v - 2 * project(v, Normal(normal)); }

Normal doubleReflection(const Sample& from, const Sample& to) {
  if (!Normal(to.point - from.point).isValid()) return acrossTangent(from.reference, to.tangent);
  const Vector step = to.point - from.point;
  const Vector carried =
      reflect(reflect(from.reference, step), to.tangent - reflect(from.tangent, step));
  return acrossTangent(carried, to.tangent);
}

}  // namespace

void generateRotationMinimizingFrames(double tolerance, const krNQ::nqCompactSpline& curve,
                                      const Vector& up, const kr::vector<double>& params,
                                      kr::vector<krLinear::AffineMatrix>& frames) {
  double start, end;
  curve.getDomain(start, end);
  Sample at = sampleAt(curve, start, startDirection(curve));
  at.reference = acrossTangent(up, at.tangent);
  frames.setSize(params.size());
  for (int i = 0; i < params.size(); ++i) {
    if (std::abs(params[i] - start) >= tolerance) {
      Sample next = sampleAt(curve, params[i], at.tangent);
      next.reference = doubleReflection(at, next);
      at = next;
    }
    frames[i].setFrame(at.point, at.reference, cross(at.tangent, at.reference), at.tangent);
  }
}

int zsCurveScaleRotate(krNQ::nqCompactSpline& curve, const Point& p0, const Point& p1,
                       double tolerance, bool alongChord) {
  Point start, end;
  krNQ::evaluateEndPoints(curve, start, end);
  const Normal from(end - start), to(p1 - p0);
  if (curve.form > 0 || equivalent(p0, p1, tolerance) || equivalent(start, end, tolerance) ||
      !from.isValid() || !to.isValid())
    return 1;
  const double scale = distance(p0, p1) / distance(start, end);
  krLinear::AffineMatrix turn;
  turn.rotate(from, to);
  for (int i = 0; i < curve.getNumCVs(); ++i) {
    const Vector arm = (controlPoint(curve, i) - start) * turn;
    setControlPoint(curve, i, p0 + arm + (scale - 1) * (alongChord ? project(arm, to) : arm));
  }
  curve.modified();
  return 0;
}

}  // namespace krModeling
