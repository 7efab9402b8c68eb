#pragma once

#include "kr/list.h"
#include "kr/pair.h"
#include "kr/vector.h"
#include "krNQ/NQShared.h"

namespace krModeling {

// Values at a parameter.
class ValuePair {
 public:
  ValuePair(double param, double value) : m_param(param), m_values{value} {}
  ValuePair(double param, int count) : m_param(param), m_values(count) {}  // so many zeros
  ValuePair(double param, const kr::vector<double>& values) : m_param(param), m_values(values) {}
  ValuePair(double param, int count, const double* values) : ValuePair(param, count) {
    std::copy_n(values, count, m_values.begin());
  }
  void swap(ValuePair& other) { std::swap(*this, other); }

  double param() const { return m_param; }
  void param(double param) { m_param = param; }
  kr::vector<double>& values() { return m_values; }
  const kr::vector<double>& values() const { return m_values; }
  double operator[](int i) const { return m_values[i]; }

  // Both keep the parameter; a single number replaces the first value.
  ValuePair& operator=(const kr::vector<double>& values) { return m_values = values, *this; }
  ValuePair& operator=(double value) { return m_values[0] = value, *this; }

  bool operator<(const ValuePair& other) const { return m_param < other.m_param; }
  bool operator==(const ValuePair&) const = default;

 private:
  double m_param;
  kr::vector<double> m_values;
};

// A smooth law through value pairs, such as a radius along a curve. It is level where the values
// turn or stay, and holds the outer values up to the ends of its range. A closed law has the same
// value and slope at both ends. For one thread at a time.
class ValueSpline {
 public:
  explicit ValueSpline(int numValues = 1, bool closed = false)  // over [0, 1]
      : m_numValues(numValues), m_closed(closed) {}
  // Over the curve's domain, and closed when that is periodic. The curve may be null.
  ValueSpline(nq_spline* curve, int numValues);
  virtual ~ValueSpline() = default;

  void ParameterRange(double a, double b);  // in any order

  // Values that a pair lacks count as 0. Of pairs with one parameter the last counts.
  void AddValuePair(const ValuePair& pair);
  void AddValuePairs(const kr::list<ValuePair>& pairs);
  void AddValuePair(double param, const double* values) {
    AddValuePair(ValuePair(param, m_numValues, values));
  }
  void AddValuePair(double param, double value) { AddValuePair(ValuePair(param, value)); }
  void AddValuePair(const kr::pair<double, double>& pair) { AddValuePair(pair.first, pair.second); }
  void RemoveValuePair(double param);
  void clear();

  // The pairs, as they were added until Spline() sorts them. 0 where there is none.
  int getNumValues() const { return m_pairs.size(); }
  double getPosition(int i) const;
  double getValue(int i) const;  // the first

  // A mark for the caller, set whenever the pairs change.
  bool isModified() const { return m_modified; }
  void setModified(bool modified) { m_modified = modified; }

  // A new quintic with one coordinate for each value; without pairs, that of the last call. Empty
  // when the range has no length, a pair lies outside it or a value is not finite.
  krNQ::NQSharedHandle<nq_spline> Spline();

 private:
  struct Row;

  Row dataRow() const;
  bool FitSpline(nq_spline* workSpline, const Row& row, int component) const;

  bool m_modified = true;
  krNQ::NQSharedHandle<nq_spline> m_valueSpline;
  int m_numValues;
  double m_rangeStart = 0, m_rangeEnd = 1;
  bool m_closed;
  kr::vector<ValuePair> m_pairs;
};

}  // namespace krModeling
