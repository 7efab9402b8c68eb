#pragma once

#include "krLinear/Point.h"
#include "modelbase/product/representation_item.h"

namespace krModelDefn {

// An item that evaluates to one position; z is 0 in two dimensions.
class point : public geometric_representation_item {
 public:
  virtual void eval(krLinear::Point& position) const = 0;
  krLinear::Point evalPoint() const {
    krLinear::Point position;
    eval(position);
    return position;
  }
};

class cartesian_point : public point {
 public:
  cartesian_point(double x, double y) : m_coordinates(x, y, 0), m_dim(2) {}
  cartesian_point(double x, double y, double z) : m_coordinates(x, y, z) {}
  explicit cartesian_point(const krLinear::Point& position) : m_coordinates(position) {}

  void set(double x, double y, double z = 0);  // the dimension stays

  int dim() const override { return m_dim; }
  void eval(krLinear::Point& position) const override { position = m_coordinates; }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  krLinear::Point m_coordinates;
  int m_dim = 3;
};

}  // namespace krModelDefn
