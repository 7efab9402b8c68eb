#include "modeldefn/model/algorithms/fitter_for_faces.h"

#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/topology/shell.h"

namespace krModelDefn {

kr::Reference<brep_fitter> create_fitter_for_faces(const entity* faces,
                                                   const tolerance_table& table, bool outer) {
  const kr::Reference fitter = new brep_fitter(curve_fitter(&table), surface_fitter(&table), {});
  if (const auto* single = dynamic_cast<const face*>(faces))
    fitter->add(single);
  else if (const auto* open = dynamic_cast<const open_shell*>(faces))
    fitter->add(open);
  else if (const auto* closed = dynamic_cast<const closed_shell*>(faces))
    fitter->add(closed, outer);
  else if (const auto* bounded = dynamic_cast<const curve_bounded_surface*>(faces))
    fitter->add(bounded);
  else
    return nullptr;
  return fitter;
}

}  // namespace krModelDefn
