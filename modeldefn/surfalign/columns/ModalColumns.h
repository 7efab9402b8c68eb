#pragma once

#include "krNQ/SplineBasis.h"
#include "modeldefn/surfalign/rows/EndFactors.h"

namespace surfalign {

// The curves across edge 0 of a surface where each column of control points counts most, and the
// relaxation that steers them by those columns. It borrows the surface, whose knots must stay.
class ModalColumns {
 public:
  explicit ModalColumns(nq_surface* surface);

  int size() const { return m_table.size(); }
  const std::vector<double>& modes() const { return m_modes; }  // parameters of the curves
  const ControlNet& net() const { return m_net; }
  Vec point(int k, int depth) const;  // a control point of curve k
  Column column(int k) const;
  EndFactors factors(int k) const;

  // One round: each control point of the row moves by half of what would make up for the miss of
  // its curve if it moved alone.
  void pull(int depth, std::span<const Vec> misses);

 private:
  double weight(int k, int depth) const;

  nq_surface* m_surface;
  ControlNet m_net;
  std::vector<double> m_modes;
  krNQ::BasisTable m_table;
};

}  // namespace surfalign
