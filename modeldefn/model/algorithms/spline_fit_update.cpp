#include "modeldefn/model/algorithms/spline_fit_update.h"

#include "krOS/AppOutput.h"
#include "krOS/StopWatch.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/model/model.h"
#include "modelbase/product/product_shape.h"
#include "modelbase/product/top_shape.h"
#include "modelbase/scene/scene_graph.h"
#include "modeldefn/curves/curve_replica.h"
#include "modeldefn/hierarchy/hierarchical_geometry.h"
#include "modeldefn/hierarchy/kanvas_surface.h"
#include "modeldefn/model/algorithms/fitter_for_faces.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/surfaces/patches.h"
#include "modeldefn/surfaces/surface_replica.h"
#include "modeldefn/topology/topological_representation_item.h"
#include "nq/Ring.h"

namespace krModelDefn {

namespace {

krOS::AppOutputStream& output(int channel) {
  return krOS::AppOutput::getInstance().channel(channel);
}

// Told by the record's kind, not by its geometry, which may be unloaded.
bool isFilled(const entity_spline_fit& record) {
  return record.isSpline() || record.isSurface() || (record.isShell() && record.getNumFaces() > 0);
}

void warnUnbounded(const char* kind, const entity& ignored) {
  output(0)(
      "Warning: An unbounded %s was encountered.  It is being ignored.\n"
      "    The %s is of type: %s\n",
      kind, kind, ignored.getTypeName().asChar());
}

}  // namespace

spline_fit_update::spline_fit_update(model* owner) : m_model(owner) {
  container.enable();
  container.handleReplicaAsInstance(true);
  assembly.enable();
  connect(callback.every(), &spline_fit_update::visitEvery);
  connect(callback.type(typeid(external_shape)), &spline_fit_update::visitExternalShape);
}

void spline_fit_update::perform(bool allowRational, bool allowPeriodic, bool shrinkTrimSurfaces,
                                bool useOwnFitter) {
  m_allowRational = allowRational;
  m_allowPeriodic = allowPeriodic;
  m_shrink = shrinkTrimSurfaces;
  m_useOwnFitter = useOwnFitter;
  if (!m_model) return;

  kr::vector<kr::Reference<shape_definition_representation>> tops;
  find_top_shape_definition_representations(m_model, tops);
  for (const auto& top : tops) traverse(top.get());
  m_visited.clear();
  m_model->persistent.dropRecordsOfDead();
  if (scene_graph* const graph = m_model->sceneGraph.getGraph()) graph->refresh();
  printSummary();
}

void spline_fit_update::printSummary() const {
  const krOS::AppOutputStream& out = output(1);
  out("---\n");
  out("Created spline fit.\n");
  for (const auto& [kind, tally] :
       {std::pair{"curve", m_curves}, {"surface", m_surfaces}, {"shell", m_shells}})
    out("   Created %d %s%s in %s\n", tally.count, kind, out.plural(tally.count),
        out.elapsed(tally.seconds));
  out("   Total %s elapsed.\n",
      out.elapsed(m_curves.seconds + m_surfaces.seconds + m_shells.seconds));
}

// An entity has one record however often it is instanced, so it is entered once.
void spline_fit_update::visitEvery(entity* visited) {
  if (!m_visited.insert(visited).second) return prune();
  if (auto* const leaf = dynamic_cast<hierarchical_geometry*>(visited)) {
    if (auto* const holder = dynamic_cast<hierarchical_curve*>(leaf))
      visitCurve(visited, *holder->getCurve());
    else if (auto* const sheet = dynamic_cast<hierarchical_surface*>(leaf))
      visitSurface(visited, *sheet->getSurface(), !sheet->getOrientation());
    else if (auto* const faces = dynamic_cast<hierarchical_brep*>(leaf))
      visitBrep(visited, faces->getContent());
    else if (dynamic_cast<hierarchical_shell*>(leaf))
      visitBrep(visited, leaf);
  } else if (auto* const item = dynamic_cast<representation_item*>(visited)) {
    if (auto* const bare = dynamic_cast<curve*>(item))
      visitCurve(visited, *bare);
    else if (auto* const sheet = dynamic_cast<surface*>(item))
      visitSurface(visited, *sheet, false);
    else if (dynamic_cast<topological_representation_item*>(item))
      visitBrep(visited, item);
  }
}

void spline_fit_update::visitExternalShape(entity* visited) {
  if (model* const external = static_cast<external_shape*>(visited)->getModel())
    external->splineFit.create(m_allowRational, m_allowPeriodic, m_shrink, m_useOwnFitter,
                               m_model->splineFit.isForHost());
}

const entity_spline_fit* spline_fit_update::currentRecord(const entity* fitted,
                                                          const representation_item* item) const {
  const persistent_entity* const handle = m_model->persistent.getPersistent(fitted);
  const entity_spline_fit* const record = handle ? handle->getEntitySplineFit() : nullptr;
  if (!record || !isFilled(*record) || record->isModified()) return nullptr;
  // A finished shell is taken as it is, whatever the tolerance.
  const bool isCurrent = dynamic_cast<const hierarchical_shell*>(item) ||
                         record->getFitTolerance() == getFitTolerance(item);
  return isCurrent ? record : nullptr;
}

void spline_fit_update::visitCurve(entity* visited, curve& shown) {
  if (dynamic_cast<curve_replica*>(&shown)) return;
  if (!shown.isBounded()) return warnUnbounded("curve", *visited);
  if (!currentRecord(visited, &shown))
    fitCurve(*m_model->splineFit.createEntitySplineFit(visited), shown);
}

void spline_fit_update::visitSurface(entity* visited, surface& shown, bool reversed) {
  if (dynamic_cast<curve_bounded_surface*>(&shown)) return visitBrep(visited, &shown, reversed);
  if (dynamic_cast<surface_replica*>(&shown)) return;
  if (!shown.isBounded()) return warnUnbounded("surface", *visited);
  if (currentRecord(visited, &shown)) return;
  entity_spline_fit& record = *m_model->splineFit.createEntitySplineFit(visited);
  const auto* const trimmed = dynamic_cast<kanvas_surface*>(&shown);
  if (trimmed && trimmed->getNumNQFaces() > 0 && dynamic_cast<hierarchical_surface*>(visited))
    fitTrimSurfaces(record, *trimmed, reversed);
  else
    fitSurface(record, shown, reversed);
}

void spline_fit_update::visitBrep(entity* visited, const representation_item* faces,
                                  bool reversed) {
  if (currentRecord(visited, faces)) return;
  const double tolerance = getFitTolerance(faces);
  if (const auto* const finished = dynamic_cast<const hierarchical_shell*>(faces)) {
    entity_spline_fit& record = *m_model->splineFit.createEntitySplineFit(visited);
    record.update(tolerance, finished->getShell(), {}, true, finished->getOrientation());
    return maybeUnloadData(record);
  }
  const auto* const leaf = dynamic_cast<hierarchical_brep*>(visited);
  const bool outer = leaf ? leaf->getClosedOuter() : brep.isClosedShellOuter();
  const auto* const bounded = dynamic_cast<const curve_bounded_surface*>(faces);
  const bool orientation = (!bounded || bounded->getOrientation()) != reversed;
  if (const auto fitter = create_fitter_for_faces(faces, *createToleranceTable(faces), outer))
    fitBrep(*m_model->splineFit.createEntitySplineFit(visited), *fitter, tolerance, orientation);
}

double spline_fit_update::getFitTolerance(const representation_item* item) const {
  if (const auto* geometric = dynamic_cast<const geometric_representation_item*>(item);
      geometric && geometric->isLocalFitToleranceSet())
    return geometric->getLocalFitTolerance();
  if (const auto* topological = dynamic_cast<const topological_representation_item*>(item);
      topological && topological->isLocalFitToleranceSet())
    return topological->getLocalFitTolerance();
  return getToleranceTable(true)->getFitTolerance();
}

kr::Reference<tolerance_table> spline_fit_update::createToleranceTable(
    const representation_item* item) const {
  const kr::Reference table = new tolerance_table(*getToleranceTable(true));
  table->setAllowRationalCurves(m_allowRational);
  table->setAllowRationalSurfaces(m_allowRational);
  table->setAllowPeriodicCurves(m_allowPeriodic);
  table->setAllowPeriodicSurfaces(m_allowPeriodic);
  table->setShrinkTrimSurfaces(m_shrink);
  table->setUseTovraFitter(m_useOwnFitter);
  table->setFitTolerance(getFitTolerance(item));
  return table;
}

void spline_fit_update::maybeUnloadData(entity_spline_fit& record) {
  if (m_model->unload.opened()) m_model->unload.unload(&record);
}

void spline_fit_update::warnIfUnfitted(const entity_spline_fit& record) const {
  if (isFilled(record) && !record.isModified()) return;
  output(0)(
      isFilled(record)
          ? "Warning: A changed shape can't be fitted.  Its earlier form stays in the model.\n"
            "    The shape is of type: %s\n"
          : "Warning: A shape can't be fitted.  It is missing in the model.\n"
            "    The shape is of type: %s\n",
      record.getEntity()->getEntity()->getTypeName().asChar());
}

void spline_fit_update::fitCurve(entity_spline_fit& record, curve& fitted) {
  krOS::StopWatch watch;
  watch.start();
  kr::Reference result = dynamic_cast<b_spline_curve*>(&fitted);
  if (!result) {
    curve_fitter fitter(createToleranceTable(&fitted).get());
    if (fitter.fitCurve(&fitted)) result = fitter.getSingleCurve();
  }
  if (result && result->getSpans() > 0) {
    record.update(getFitTolerance(&fitted), new krNQ::nqCompactSpline(result->getSpline()));
    maybeUnloadData(record);
  }
  const double seconds = watch.stop();
  ++m_curves.count;
  m_curves.seconds += seconds;
  warnIfUnfitted(record);
  output(0)(3, "Fit curve %s elapsed.\n", output(0).elapsed(seconds));
}

void spline_fit_update::fitSurface(entity_spline_fit& record, surface& fitted, bool reversed) {
  krOS::StopWatch watch;
  watch.start();
  kr::Reference result = dynamic_cast<b_spline_surface*>(&fitted);
  if (!result) {
    surface_fitter fitter(createToleranceTable(&fitted).get());
    if (fitter.fitSurface(&fitted) && fitter.getNumSurfaces() > 0) result = fitter.getSurface(0);
  }
  if (result && result->getUSpans() > 0) {
    // A sense or a basis may turn the normal too, not only the surface's own flag.
    const bool turned =
        result == &fitted ? !fitted.getOrientation() : runsAgainst(result->getSurface(), fitted);
    record.update(getFitTolerance(&fitted), new krNQ::nqCompactSurface(result->getSurface()),
                  turned == reversed);
    maybeUnloadData(record);
  }
  const double seconds = watch.stop();
  ++m_surfaces.count;
  m_surfaces.seconds += seconds;
  warnIfUnfitted(record);
  output(0)(3, "Fit surface %s elapsed.\n", output(0).elapsed(seconds));
}

void spline_fit_update::fitTrimSurfaces(entity_spline_fit& record, const kanvas_surface& trimmed,
                                        bool reversed) {
  nq_face* faces = nullptr;
  for (int i = 0; i < trimmed.getNumNQFaces(); ++i)
    nqi::append(faces, nq_copy(trimmed.getNQFace(i)));
  record.update(getFitTolerance(&trimmed), new krNQ::nqCompactSurface(trimmed.getSurface()), faces,
                trimmed.getOrientation() != reversed);
  maybeUnloadData(record);
  ++m_surfaces.count;
  output(0)(3, "Fit Vindo surface.\n");
}

void spline_fit_update::fitBrep(entity_spline_fit& record, brep_fitter& fitter, double tolerance,
                                bool orientation) {
  krOS::StopWatch watch;
  watch.start();
  if (!fitter.fitShell() && !fitter.getShell()) return warnIfUnfitted(record);
  const double seconds = watch.stop();
  ++m_shells.count;
  m_shells.seconds += seconds;
  output(0)(1, "Fit shell %s elapsed.\n", output(0).elapsed(seconds));

  kr::vector<int> faceMapping;
  fitter.getFaceMapping(faceMapping);
  record.update(tolerance, fitter.getShell(), faceMapping, fitter.getShellFitValid(), orientation);
  warnIfUnfitted(record);
  maybeUnloadData(record);
}

}  // namespace krModelDefn
