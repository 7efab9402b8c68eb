/*
 * Turns pen positions into further points, evenly spaced, smoothed or both. Each class is fed with
 * add_point and then asked by interpolate until it returns false. FltInterpolate2D walks along the
 * current segment, and Smooth2D computes a fixed number of points per input ahead of time.
 * SmoothInterpolate2D puts the two in a row, passing smoothed points on only when the inner
 * interpolator has run dry.
 */
#include "geometry/curves/PointFilters.h"

#include <algorithm>

namespace krGeom {

using krLinear::Point2Flt;
using krLinear::Vector2Flt;

void FltInterpolate2D::add_point(const Point2Flt& p) {
  if (m_count++ == 0) {
    m_end = m_position = p;
    return;
  }
  // The unused rest of the old segment is saved before m_remaining is replaced, and the position
  // is set back by it. After (9, 0) with steps of 3 and a corner at (10, 0), a new point (10, 6)
  // gives the position (10, -1) with 7 to go, so the next step lands on (10, 2).
  if (m_carryOver) {
    m_carry = m_remaining;
    m_position = m_end;
  }
  m_end = p;
  const Vector2Flt segment = p - m_position;
  m_length = segment.length();
  // Two equal points give a zero direction instead of a division by zero.
  m_direction = m_length > 0 ? segment * (1 / m_length) : Vector2Flt();
  m_remaining = m_length;
  if (m_carryOver) {
    m_position -= m_direction * m_carry;
    m_remaining += m_carry;
  }
}

void FltInterpolate2D::give(Point2Flt& out, float* fraction) const {
  out = m_position;
  // Measured from the start of the segment; the carried length isn't part of m_length.
  if (fraction) *fraction = m_length > 0 ? 1 - m_remaining / m_length : 0;
}

bool FltInterpolate2D::interpolate(float step, Point2Flt& out, float* fraction) {
  if (m_count < 2) return false;
  // The very first call gives the start of the stroke without moving.
  if (!m_first) {
    // Steps of nothing, or too short for the digits to tell, would never end.
    if (!(m_remaining >= step && m_remaining - step < m_remaining)) return false;
    // At least the carried length is walked, as the position would otherwise still lie before the
    // segment's start. With 1 carried and a step of 0.5, the point is the corner itself.
    const float distance = std::max(step, m_carry);
    m_carry = 0;
    m_position += m_direction * distance;
    m_remaining -= distance;
  }
  m_first = false;
  return give(out, fraction), true;
}

bool FltInterpolate2D::interpolate(Point2Flt& out, float* fraction) {
  if (m_count < 2) return false;
  if (m_first) {
    m_first = false;
    out = m_position;
    if (fraction) *fraction = 0;
    return true;
  }
  if (!(m_remaining > 0)) return false;
  // Set to the exact end, free of the rounding that the steps have added up.
  out = m_position = m_end;
  m_remaining = 0;
  if (fraction) *fraction = 1;
  return true;
}

bool FltInterpolate2D::dir(Vector2Flt& direction) {
  if (m_count < 2 || m_length == 0) return false;
  direction = m_direction;
  return true;
}

Smooth2D::Smooth2D(float a, float b, int steps)
    : m_inverseResponse(a != 0 ? 1 / a : 0), m_damping(b) {
  for (kr::vector<float>& results : m_results) results.setSize(std::max(steps, 0));
}

// The speed changes evenly, so that it is the wanted one after n steps. Until then the way back to
// the pen can't be corrected. With more than 3 b (2 - b) / (3 - b) of it in n steps, b being the
// damping, each would overshoot more than the last one (Jury's criterion).
void Smooth2D::SmoothFilter::step(float x, float inverseResponse, float damping, int n,
                                  float* out) {
  const float mostFollowed = 2.5f * damping * (2 - damping) / (3 - damping) / float(n);
  // The limit uses 2.5 in place of 3 and so stays below the bound given above.
  const float followed = std::min((1 - damping) * inverseResponse, mostFollowed);
  const float wanted = (x - position) * followed + (1 - damping) * velocity;
  // Solves velocity + n * acceleration + jerk * n (n + 1) / 2 = wanted. From rest with n = 2 and
  // wanted = 3, jerk is 1 and the velocities are 1 and 3. n must not be 0, which add_point sees
  // to.
  const float jerk = (wanted - velocity - float(n) * acceleration) / (float(n) * float(n + 1) / 2);
  for (int k = 0; k < n; ++k) {
    acceleration += jerk;
    velocity += acceleration;
    out[k] = position += velocity;
  }
}

void Smooth2D::add_point(const Point2Flt& p) {
  // Results of the previous point that nobody fetched are dropped.
  m_given = 0;
  if (m_started) m_available = m_results[0].size();
  for (int axis = 0; axis < 2; ++axis) {
    if (m_available > 0) {
      m_filters[axis].step(p[axis], m_inverseResponse, m_damping, m_available,
                           m_results[axis].data());
    } else {
      // The first point places the filter without any motion, so the smoothing starts at the pen
      // and not at the origin.
      m_filters[axis].position = p[axis];
    }
  }
  m_started = true;
}

bool Smooth2D::interpolate(Point2Flt& out) {
  if (m_given >= m_available) return false;
  out = {m_results[0][m_given], m_results[1][m_given]};
  ++m_given;
  return true;
}

void SmoothInterpolate2D::add_point(const Point2Flt& p) {
  if (m_first) m_current = p;
  m_first = false;
  m_smooth.add_point(p);
}

// `ask` tries the inner interpolator and writes to the same `out` and `fraction` that are passed
// here, so both are filled once the loop ends. Smoothed points are handed over one at a time, each
// only after the segment before it is used up.
template <class Ask>
bool SmoothInterpolate2D::feed(const Ask& ask, const Point2Flt& out, float* fraction) {
  Point2Flt smoothed;
  while (!ask()) {
    if (!m_smooth.interpolate(smoothed)) return false;
    m_inner->add_point(smoothed);
  }
  // Converts the fraction of the inner segment to one of the whole input step. With 6 steps, 3
  // points given and an inner fraction of 0.5, it is 2.5 / 6, about 0.42. Before a point has been
  // given the sum can be negative, hence the limit.
  if (fraction) {
    *fraction = std::max(0.f, (float(m_smooth.numGiven() - 1) + *fraction) / float(m_steps));
  }
  m_current = out;
  return true;
}

bool SmoothInterpolate2D::interpolate(Point2Flt& out, float* fraction) {
  return feed([&] { return m_inner->interpolate(out, fraction); }, out, fraction);
}

bool SmoothInterpolate2D::interpolate(float step, Point2Flt& out, float* fraction) {
  return feed([&] { return m_inner->interpolate(step, out, fraction); }, out, fraction);
}

}  // namespace krGeom
