#pragma once

#include "modelbase/entity/transformation_matrix.h"

namespace krModelDefn {

class representation_item;

// How an instance is placed: scaled in its own frame, then moved as two items say.
class scaled_placement {
 public:
  scaled_placement();

  // A factor that is nearer to 0 than 1e-6 becomes that, with its sign.
  void setScale(double x, double y, double z);
  void getScale(double& x, double& y, double& z) const { x = m_x, y = m_y, z = m_z; }
  bool isUniformScale() const;

  // Without a hook the last placement stays; at first that is the identity.
  void evaluate(const representation_item* item1, const representation_item* item2);
  transformation_matrix getTransform() const;  // with the scale

  void dump(dump_file& file, int level) const;

 private:
  bool isScaled() const { return m_x != 1 || m_y != 1 || m_z != 1; }

  double m_x = 1, m_y = 1, m_z = 1;
  transformation_matrix m_placement;
};

}  // namespace krModelDefn
