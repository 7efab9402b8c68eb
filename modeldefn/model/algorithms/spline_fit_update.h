#pragma once

#include "modeldefn/presentation/traversal.h"

namespace krModelDefn {

class brep_fitter;
class curve;
class entity_spline_fit;
class kanvas_surface;
class model;
class surface;

// Gives every curve, surface and shell of a model's products its NURBS form, in the model's
// spline-fit records, unless the record is current. What can't be fitted keeps the record it had.
// An object serves one run; the model is borrowed and may be null.
class spline_fit_update : public traversal {
 public:
  explicit spline_fit_update(model* owner);

  void perform(bool allowRational, bool allowPeriodic, bool shrinkTrimSurfaces, bool useOwnFitter);

 private:
  struct Tally {
    int count = 0;
    double seconds = 0;
  };

  void visitEvery(entity* visited);
  void visitExternalShape(entity* visited);
  void visitCurve(entity* visited, curve& shown);
  void visitSurface(entity* visited, surface& shown, bool reversed);
  void visitBrep(entity* visited, const representation_item* faces, bool reversed = false);

  void fitCurve(entity_spline_fit& record, curve& fitted);
  void fitSurface(entity_spline_fit& record, surface& fitted, bool reversed);
  void fitTrimSurfaces(entity_spline_fit& record, const kanvas_surface& trimmed, bool reversed);
  void fitBrep(entity_spline_fit& record, brep_fitter& fitter, double tolerance, bool orientation);

  // The representation's table with this run's options and the item's own fit tolerance.
  kr::Reference<tolerance_table> createToleranceTable(const representation_item* item) const;
  double getFitTolerance(const representation_item* item) const;
  // Null if it is missing or stale. The item's tolerance is that of the fit.
  const entity_spline_fit* currentRecord(const entity* fitted,
                                         const representation_item* item) const;
  void maybeUnloadData(entity_spline_fit& record);
  void warnIfUnfitted(const entity_spline_fit& record) const;
  void printSummary() const;

  model* const m_model;
  bool m_allowRational = true, m_allowPeriodic = true, m_shrink = true, m_useOwnFitter = true;
  Tally m_curves, m_surfaces, m_shells;
  kr::unordered_set<const entity*> m_visited;
};

}  // namespace krModelDefn
