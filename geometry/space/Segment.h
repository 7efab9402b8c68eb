#pragma once

namespace krGeom {

// A segment to be merged with others. The caller numbers its ends.
struct Segment {
  float start[3], end[3];
  int startId, endId;

  Segment() = default;
  Segment(const float* from, const float* to) { set(from, to); }
  Segment(const double* from, const double* to) { set(from, to); }

 private:
  template <class T>
  void set(const T* from, const T* to) {
    for (int i = 0; i < 3; ++i) start[i] = float(from[i]), end[i] = float(to[i]);
  }
};

}  // namespace krGeom
