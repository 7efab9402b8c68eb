#pragma once

#include "kr/ReferenceCount.h"
#include "kr/vector.h"
#include "krLinear/Point.h"

// Filters for points that come one at a time, such as a drawn stroke: add a point, then ask for
// results until there are none, then add the next. A new stroke takes a new object.
namespace krGeom {

// Resamples a stroke. `fraction`, which may be null, tells how far along the last segment the
// result lies.
class Interpolate2D : public kr::ReferenceCount {
 public:
  virtual void add_point(const krLinear::Point2Flt& p) = 0;
  virtual bool interpolate(krLinear::Point2Flt& out, float* fraction) = 0;  // up to the last point
  virtual bool interpolate(float step, krLinear::Point2Flt& out, float* fraction) = 0;
  virtual bool dir(krLinear::Vector2Flt& direction) = 0;  // false for a segment without length
  virtual void current(krLinear::Point2Flt& out) = 0;     // the last result
};

class FltInterpolate2D : public Interpolate2D {
 public:
  // With carryOver a segment begins where the one before ended, and the first step on it is shorter
  // by what was left there. Without, it begins at the last result and cuts the corner.
  explicit FltInterpolate2D(bool carryOver = true) : m_carryOver(carryOver) {}

  void add_point(const krLinear::Point2Flt& p) override;
  bool interpolate(krLinear::Point2Flt& out, float* fraction) override;
  bool interpolate(float step, krLinear::Point2Flt& out, float* fraction) override;
  bool dir(krLinear::Vector2Flt& direction) override;
  void current(krLinear::Point2Flt& out) override { out = m_position; }

 private:
  void give(krLinear::Point2Flt& out, float* fraction) const;

  int m_count = 0;
  krLinear::Point2Flt m_end, m_position;
  float m_length = 0;
  float m_remaining = 0;  // from the position to the end
  krLinear::Vector2Flt m_direction;
  float m_carry = 0;
  bool m_first = true;
  bool m_carryOver;
};

// Gives `steps` smoothed points for each point after the first. a: how quickly they follow; b: how
// much of their speed they lose.
class Smooth2D : public kr::ReferenceCount {
 public:
  explicit Smooth2D(float a = 0.9f, float b = 0.921f, int steps = 6);

  void add_point(const krLinear::Point2Flt& p);
  bool interpolate(krLinear::Point2Flt& out);
  int numGiven() const { return m_given; }  // since the last point was added

 private:
  struct SmoothFilter {  // of one axis
    float position = 0, velocity = 0, acceleration = 0;
    void step(float x, float inverseResponse, float damping, int n, float* out);
  };

  SmoothFilter m_filters[2];
  float m_inverseResponse, m_damping;
  bool m_started = false;
  kr::vector<float> m_results[2];
  int m_available = 0;
  int m_given = 0;
};

// Smooths first, then resamples what comes out.
class SmoothInterpolate2D : public Interpolate2D {
 public:
  explicit SmoothInterpolate2D(int steps = 6, float a = 0.9f, float b = 0.921f)
      : SmoothInterpolate2D(steps, a, b, new FltInterpolate2D(true)) {}
  SmoothInterpolate2D(int steps, float a, float b, kr::Reference<Interpolate2D> inner)
      : m_smooth(a, b, steps), m_steps(steps), m_inner(inner) {}

  void add_point(const krLinear::Point2Flt& p) override;
  bool interpolate(krLinear::Point2Flt& out, float* fraction) override;
  bool interpolate(float step, krLinear::Point2Flt& out, float* fraction) override;
  bool dir(krLinear::Vector2Flt& direction) override { return m_inner->dir(direction); }
  void current(krLinear::Point2Flt& out) override { out = m_current; }

 private:
  template <class Ask>
  bool feed(const Ask& ask, const krLinear::Point2Flt& out, float* fraction);

  Smooth2D m_smooth;
  int m_steps;
  kr::Reference<Interpolate2D> m_inner;
  krLinear::Point2Flt m_current;
  bool m_first = true;
};

}  // namespace krGeom
