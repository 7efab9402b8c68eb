#pragma once

#include "kr/vector.h"

namespace krUtil {

// The indices from start to end on a cycle of `modulus` indices, past the last one to 0 when
// start > end. The range of all is (0, modulus - 1); an invalid one holds nothing.
class CircularRange {
 public:
  CircularRange() = default;
  // Both ends are taken modulo the modulus. (-1, -1) is invalid, and end + 1 = start gives all:
  // so an empty rest of a range can't be built this way.
  CircularRange(int start, int end, int modulus);

  bool isValid() const { return m_start >= 0; }
  int start() const { return m_start; }
  int end() const { return m_end; }
  int modulus() const { return m_modulus; }
  int size() const;
  bool full() const { return isValid() && m_start == 0 && m_end + 1 == m_modulus; }

  bool contains(int index) const;
  bool contains(const CircularRange& other) const;

  // Grows to the union when both overlap or touch, else stays and returns false.
  bool merge(const CircularRange& other);
  // Shrinks to the overlap, to the larger one when there are two; invalid and false without any.
  bool intersect(const CircularRange& other);

  CircularRange firstHalf() const;  // invalid for a single index
  CircularRange secondHalf() const;

  bool operator==(const CircularRange&) const = default;

 private:
  int offset(int index) const {
    return index < m_start ? index - m_start + m_modulus : index - m_start;
  }
  CircularRange part(int offset, int size) const;

  friend void subtract(kr::vector<CircularRange>& ranges, const CircularRange& range);

  int m_start = -1;
  int m_end = -1;
  int m_modulus = 0;
};

// For vectors of ranges that neither overlap nor touch: both keep them so.
void merge(kr::vector<CircularRange>& ranges, const CircularRange& range);
void subtract(kr::vector<CircularRange>& ranges, const CircularRange& range);

}  // namespace krUtil
