#pragma once

#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

// Gives meshes texture coordinates by unfolding them into the plane.
class model_parameterize : public model_aspect {
 public:
  // Does so for the finest level of detail of all that the scene graph shows.
  void do_it();

  void dump(dump_file& out, int level) const;
};

}  // namespace krModelDefn
