#pragma once

#include "krLinear/Point.h"
#include "modelbase/measure/measure_value.h"
#include "modelbase/product/representation_item.h"

namespace krModelDefn {

// Two or three ratios, kept as they are given: whoever needs a unit vector makes one.
class direction : public geometric_representation_item {
 public:
  direction(double x, double y) : m_ratios(x, y, 0), m_dim(2) {}
  direction(double x, double y, double z) : m_ratios(x, y, z) {}
  explicit direction(const krLinear::Vector& ratios) : m_ratios(ratios) {}

  void set(double x, double y, double z = 0);  // the dimension stays

  int dim() const override { return m_dim; }
  virtual void eval(krLinear::Vector& ratios) const { ratios = m_ratios; }
  const krLinear::Vector& evalDirection() const { return m_ratios; }

  bool dump(dump_file& file, int level, const char* name) const override;

 private:
  krLinear::Vector m_ratios;
  int m_dim = 3;
};

// A direction's ratios, not normalised, times a magnitude; a negative one counts as 0. Of the
// changes of its parts it passes on the first after each evaluation.
class vector : public geometric_representation_item {
 public:
  explicit vector(const krLinear::Vector& value);
  vector(const kr::Reference<direction>& orientation, double magnitude);
  vector(const kr::Reference<direction>& orientation,
         const kr::Reference<length_measure>& magnitude);

  direction* getOrientation() const { return m_orientation.get(); }
  length_measure* getMagnitude() const { return m_magnitude.get(); }
  void replaceOrientation(const kr::Reference<direction>& orientation);
  void replaceMagnitude(const kr::Reference<length_measure>& magnitude);

  int dim() const override { return m_orientation->dim(); }
  virtual void eval(krLinear::Vector& value) const { value = evalVector(); }
  const krLinear::Vector& evalVector() const;

  bool dump(dump_file& file, int level, const char* name) const override;
  void traverse_internal(traversal_base& traversal) override;

 private:
  void isModified(value_modification& change);

  part<direction, forwarding::none> m_orientation;
  part<length_measure, forwarding::none> m_magnitude;
  mutable krLinear::Vector m_value;
  mutable bool m_upToDate = false;
};

}  // namespace krModelDefn
