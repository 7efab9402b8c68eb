#pragma once

#include "modelbase/entity/transformation_matrix.h"
#include "modelbase/product/representation_item.h"

namespace krModelDefn {

// An item that stands for a transform. All kinds write the same data: the matrix.
class transformation_operator : public geometric_representation_item {
 public:
  virtual krLinear::Point evalOrigin() const;
  virtual void eval(transformation_matrix& result) const { result = evalMatrix(); }
  const transformation_matrix& evalMatrix() const {
    updateMatrix();
    return m_matrix;
  }

  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  transformation_operator() = default;

  virtual void updateMatrix() const = 0;  // unless it is up to date

  mutable transformation_matrix m_matrix;
  mutable bool m_upToDate = false;
};

}  // namespace krModelDefn
