#include "modeldefn/toponet/build/PushedFace.h"

#include <Eigen/Dense>
#include <numeric>

#include "krLinear/operations.h"
#include "krNQ/nqCompactSurfacePointProjector.h"
#include "modeldefn/toponet/convert/ToKernel.h"
#include "modeldefn/toponet/curves/KernelCurves.h"
#include "nq/Ring.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

namespace krModeling::CNetTopo {

using krLinear::Normal, krLinear::Point, krLinear::Point2, krLinear::Vector;

namespace {

constexpr double kFits = 5;  // of the edge, the surface and the parameter curve, with some margin

// The place at a share of the edge's way.
Point2 uvOn(const nq_tedge* edge, double share) {
  krLinear::Range1d range;
  Point2 uv;
  krNQ::domain(edge->pcrv, range);
  nq_eval1_0(std::lerp(range.min, range.max, share), edge->pcrv, &uv.x);
  return uv;
}

krLinear::Range2d domainOf(const nq_surface* surface) {
  krLinear::Range1d u, v;
  krNQ::domain(surface, u, v);
  return {{u.min, v.min}, {u.max, v.max}};
}

Point pointOn(const nq_surface* surface, const Point2& uv) {
  Point point;
  krNQ::evaluate(surface, uv.x, uv.y, point);
  return point;
}

// Inside the spans, which are short where the shape changes much.
std::vector<double> samplesOf(const double* knots, int spans) {
  constexpr int kLeast = 12;
  const int perSpan = (kLeast - 1) / spans + 1;
  std::vector<double> samples;
  for (int i = 0; i < spans; ++i)
    for (int k = 0; k < perSpan && knots[i] < knots[i + 1]; ++k)
      samples.push_back(std::lerp(knots[i], knots[i + 1], (k + 0.5) / perSpan));
  return samples;
}

// The way to a point whose distance from each of the planes through the origin is the given one.
// Where they are nearly one plane, it is the nearest such point.
Vector wayOffPlanes(const std::vector<Normal>& normals, double distance) {
  constexpr double kOnePlane = 1e-6;  // of the sum of squares
  Vector sum;
  for (const Normal& normal : normals) sum += normal;
  const Vector start = Normal(sum) * distance;
  Eigen::Matrix3d squares = kOnePlane * normals.size() * Eigen::Matrix3d::Identity();
  Eigen::Vector3d rest = Eigen::Vector3d::Zero();
  for (const Normal& normal : normals) {
    const Eigen::Vector3d n(normal.x, normal.y, normal.z);
    squares += n * n.transpose();
    rest += n * (distance - start * normal);
  }
  const Eigen::Vector3d change = squares.ldlt().solve(rest);
  return start + Vector(change.x(), change.y(), change.z());
}

}  // namespace

// One side of a surface's domain.
struct PushedFace::Rim {
  int dir;  // that leads to it
  bool atMax;
  krLinear::Range2d domain;

  double end() const { return (atMax ? domain.max : domain.min)[dir]; }
  double start() const { return (atMax ? domain.min : domain.max)[dir]; }
  Point2 at(double t, double share) const {
    Point2 uv;
    uv[dir] = t;
    uv[!dir] = std::lerp(domain.min[!dir], domain.max[!dir], share);
    return uv;
  }
};

PushedFace::PushedFace(Face face, double distance, const Tolerances& tolerances)
    : m_face(convertToNQFace(face, m_sides)),
      m_distance(face && face.reversed() ? -distance : distance) {
  if (!m_face || !std::isfinite(distance)) return;
  const double tolerance = tolerances.g0Tol();
  nq_face_sub_trim(m_face.get());
  m_pushed.reset(nq_srf_offset(m_face->srf, m_distance, tolerance, 0, nullptr));
  if (!m_pushed) return;
  closeTips(tolerance);
  if (!holdsTogether(tolerance) || !isEven(tolerance)) m_pushed.reset();
}

SurfaceRef PushedFace::surface() const { return compactSurface(m_pushed); }

SplineRef PushedFace::paramCurveOf(Coedge coedge) const {
  const auto side = m_sides.find(coedge);
  SplineRef uv = side != m_sides.end() ? compactSpline(side.value()->pcrv) : nullptr;
  if (!uv) return {};
  if (m_face->rev) uv = reversedCopy(uv);  // the kernel runs through it the other way
  if (!coedge.periodic()) return uv;
  const krNQ::nqCompactSurface surface(m_face->srf);
  const Point start = pointAt(surface, uvAt(*uv, domainOf(*uv).min)),
              wanted = coedge.v1().position();
  return distance(start, wanted) > NQ_tol_dist ? startedAt(uv, paramAtPoint(*uv, surface, wanted))
                                               : uv;
}

void PushedFace::closeTips(double tolerance) {
  const krLinear::Range2d domain = domainOf(m_face->srf);
  for (const nq_boundary* boundary : nqi::Ring(m_face->bnd))
    for (const nq_tedge* edge : nqi::Ring(boundary->te)) {
      if (!edge->sing) continue;
      const Point2 from = uvOn(edge, 0), to = uvOn(edge, 1), size = domain.size();
      const int dir = std::abs(to.x - from.x) / size.x > std::abs(to.y - from.y) / size.y;
      closeTip({dir, from[dir] > domain.mid()[dir], domain}, tolerance);
    }
}

// How far off the rim's point the surface has to narrow.
double PushedFace::startOfTip(const Rim& rim, double reach) const {
  constexpr int kSteps = 64;
  const Point tip = pointOn(m_face->srf, rim.at(rim.end(), 0));
  for (int i = 1; i < kSteps; ++i) {
    const double t = std::lerp(rim.end(), rim.start(), double(i) / kSteps);
    bool isFar = true;
    for (double share : {0.0, 0.5, 1.0})
      isFar = isFar && distance(tip, pointOn(m_face->srf, rim.at(t, share))) >= reach;
    if (isFar) return t;
  }
  return rim.start();
}

// Empty unless there is one everywhere.
std::vector<Normal> PushedFace::normalsAt(const Rim& rim) const {
  constexpr int kSamples = 16;
  std::vector<Normal> normals;
  for (int i = 0; i <= kSamples; ++i) {
    const Point2 uv = rim.at(rim.end(), double(i) / kSamples);
    Point point;
    Normal normal;
    krNQ::evaluate(m_face->srf, uv.x, uv.y, point, normal);
    if (!normal.isValid()) return {};
    normals.push_back(normal);
  }
  return normals;
}

// Pushed along its normals the tip of a cone becomes a ring. This draws the ring to the tip of the
// pushed cone, along which all its points move; they do so more the nearer they are.
void PushedFace::closeTip(const Rim& rim, double tolerance) {
  constexpr double kReach = 4;    // of the ring's way; from 1 on the sides keep their order
  constexpr double kFlat = 1e-3;  // of the distance, which may be less than the tolerance
  const std::vector<Normal> normals = normalsAt(rim);
  if (normals.empty()) return;
  const Vector way = wayOffPlanes(normals, m_distance);
  double longest = 0;
  for (const Normal& normal : normals)
    longest = std::max(longest, (way - normal * m_distance).length());
  if (longest <= std::min(tolerance, kFlat * std::abs(m_distance))) return;

  const double start = startOfTip(rim, kReach * longest);
  const auto addKnot = rim.dir ? nq_srf_add_knv : nq_srf_add_knu;
  for (double share : {0.0, 0.25, 0.5, 0.75})
    if (const double t = std::lerp(start, rim.end(), share); t != rim.start())
      addKnot(t, 1, m_pushed, NQ_tol_knot);
  drawRimTo(pointOn(m_face->srf, rim.at(rim.end(), 0)) + way, rim, start);
}

// The rim comes to the point, and the rows of control points from the start on follow by their
// share of the way there.
void PushedFace::drawRimTo(const Point& point, const Rim& rim, double start) {
  const SurfaceRef s = surface();
  const bool alongV = rim.dir == 1;
  const double* knots = alongV ? s->knotsV : s->knotsU;
  const int degree = alongV ? s->degV : s->degU;
  const int rows = alongV ? s->getNumVCVs() : s->getNumUCVs();
  const int columns = alongV ? s->getNumUCVs() : s->getNumVCVs();
  const int toRow = alongV ? s->strideV : s->strideU, toColumn = alongV ? s->strideU : s->strideV;
  std::vector<double> shares;
  for (int i = 0; i < rows; ++i) {
    const double at = std::accumulate(knots + i - degree + 1, knots + i + 1, 0.0) / degree;
    shares.push_back(std::clamp((at - start) / (rim.end() - start), 0.0, 1.0));
  }
  for (int j = 0; j < columns; ++j) {
    double* const column = s->cvs + j * toColumn;
    const Vector move = point - Point(column + (rim.atMax ? rows - 1 : 0) * toRow);
    for (int i = 0; i < rows; ++i)
      for (int k = 0; k < 3; ++k) column[i * toRow + k] += shares[i] * move[k];
  }
  s->modified();
  m_pushed = kernelSurface(s);
}

// What is one point of the face, or one seam, has to stay one.
bool PushedFace::holdsTogether(double tolerance) const {
  const double most = kFits * std::max(tolerance, NQ_tol_dist);
  const auto gap = [&](const Point2& a, const Point2& b) {
    return distance(pointOn(m_pushed, a), pointOn(m_pushed, b));
  };
  for (const nq_boundary* boundary : nqi::Ring(m_face->bnd))
    for (const nq_tedge* edge : nqi::Ring(boundary->te)) {
      const bool isSeam = edge->twin && nq_face_of_te(edge->twin) == m_face.get();
      for (double share : {0.0, 0.25, 0.5, 1.0}) {
        if (edge->sing && gap(uvOn(edge, 0), uvOn(edge, share)) > most) return false;
        if (isSeam && gap(uvOn(edge, share), uvOn(edge->twin, 1 - share)) > most) return false;
      }
    }
  return true;
}

// Outside of the face the pushed surface may be anywhere, and inside it may be off along itself
// and, at a tip, away from the face. Where it runs backwards it lies beyond the radius of a hollow.
// That does no harm in a sharp corner, but not all over the face, nor where it comes nearer to
// another place.
bool PushedFace::isEven(double tolerance) const {
  constexpr double kShare = 0.03;  // of the distance, as where a crease is hardly one
  constexpr double kLine = 1e-9;   // rounding, where a tube is pushed to its axis and ends there
  const double most = std::max(kFits * tolerance, kShare * std::abs(m_distance));
  const auto runsAgainst = [](const Vector& a, const Vector& b) {
    return a * b < -kLine * (a * a);
  };
  const krNQ::nqCompactSurface surface(m_face->srf), pushed(m_pushed);
  krNQ::nqCompactSurfacePointProjector feet(surface);
  const std::vector<double> us = samplesOf(pushed.knotsU, pushed.nU);
  const std::vector<double> vs = samplesOf(pushed.knotsV, pushed.nV);
  size_t backwards = 0;
  for (double u : us)
    for (double v : vs) {
      Point from, to;
      Normal normal;
      Vector before[2], after[2];
      nq_eval2_1normal(u, v, m_face->srf, 1, &from.x, &before[0].x, &before[1].x, &normal.x);
      nq_eval2_1(u, v, m_pushed, &to.x, &after[0].x, &after[1].x);
      const bool keepsDistance = std::abs((to - from) * normal - m_distance) <= most;
      const bool runsOn = !runsAgainst(before[0], after[0]) && !runsAgainst(before[1], after[1]) &&
                          !runsAgainst(cross(before[0], before[1]), cross(after[0], after[1]));
      Point2 uv(u, v);
      if ((keepsDistance && runsOn) ||
          nq_act_pt_face(m_face.get(), &uv.x, 0, nullptr, nullptr) != 3)
        continue;
      if ((to - from) * normal * m_distance < 0 || !feet.project(to, uv.x, uv.y) ||
          distance(to, pointOn(m_face->srf, uv)) < std::abs(m_distance) - most)
        return false;
      backwards += !runsOn;
    }
  return 2 * backwards < us.size() * vs.size();
}

}  // namespace krModeling::CNetTopo
