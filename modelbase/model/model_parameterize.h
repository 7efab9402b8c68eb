#pragma once

#include "modelbase/model/model_aspect.h"

namespace krModelDefn {

// Gives each mesh texture coordinates by unfolding it into the plane, its longer side from 0 to 1.
class model_parameterize : public model_aspect {
 public:
  // Does so for the finest level of detail of all that the scene graph shows.
  void do_it();

  void dump(dump_file& out, int level) const;
};

}  // namespace krModelDefn
