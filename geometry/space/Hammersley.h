#pragma once

#include "kr/vector.h"
#include "krGeom/Array.h"
#include "krLinear/Point.h"

// Evenly spread samples, and their way to directions. Tables wrap around at their ends.
namespace krGeom {

// The numbers below 2^k, each with its k bits reversed.
class HammersleyPermutation2 {
 public:
  void calculate(int k);

  int size() const { return m_entries.size(); }
  const int* data() const { return m_entries.data(); }
  int operator[](int i) const { return m_entries[i & (size() - 1)]; }

  int map2d(int x, int y) const { return (x & (size() - 1)) * size() + (*this)[y]; }
  // Place i of rows of a length, by its place in the row and the row.
  int mapPeriodic(int i, int period) const { return map2d(i % period, i / period); }

 private:
  Array<int> m_entries;
};

// Radical inverses, from 0 to 1, with scrambled digits. The base is 3, 5 or 7; others give zeros.
class ScrambledHammersleySequence {
 public:
  void calculate(int base, int count);

  int size() const { return m_values.size(); }
  const float* data() const { return m_values.data(); }
  float operator[](int i) const {
    i %= size();
    return m_values[i < 0 ? i + size() : i];
  }

 private:
  Array<float> m_values;
};

// From the unit square onto the sphere, evenly, and back.
void mapSphericalToUniformCartesian(float u, float v, krLinear::VectorFlt& out);
void mapUniformCartesianToSpherical(const krLinear::VectorFlt& d, float& u, float& v);
// Onto the part of the sphere that reaches from the z axis down by h, up to 2.
void mapSphericalCapToUniformCartesian(float u, float v, float h, krLinear::VectorFlt& out);

// From drand48, so for one thread at a time.
void randomUnitVector(krLinear::Vector& out);
void randomUnitVector(krLinear::Normal&) = delete;
// Fills `out`, as long as it is, with directions on the normal's side.
void computeHemisphereVectors(const krLinear::Vector& normal, kr::vector<krLinear::Vector>& out);

}  // namespace krGeom
