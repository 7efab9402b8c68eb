#include "modelbase/lod/create_level.h"

#include <algorithm>
#include <cmath>
#include <vector>

#include "geometry/mesh/editing/MeshWinding.h"
#include "krNQ/shells.h"
#include "krOS/AppOutput.h"
#include "krOS/StopWatch.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/model/model.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "tessellation/TesselateCurve.h"
#include "tessellation/TesselateShell.h"
#include "tessellation/TesselateSurface.h"

namespace krModelDefn {

namespace {

using VisitedModels = kr::unordered_set<const model*>;

krOS::AppOutput& output() { return krOS::AppOutput::getInstance(); }

// What the walk through a scene graph finds. Meshes are made after it, since whoever hears of them
// may have the graph built anew.
enum shape_kind { kCurve, kSurface, kShell };
struct shown_shape {
  kr::Reference<persistent_entity> entity;
  shape_kind kind;
  double scale;
  kr::Reference<const label> name;
  bool isNameOfParent;
};

class shape_finder : public scene_graph_traversal {
 public:
  // With `only`, these entities alone, also where a switch hides them.
  shape_finder(const model& owner, const tessellation_settings& settings, const HandleSet* only)
      : scene_graph_traversal(owner.sceneGraph.getGraph()), m_settings(settings), m_only(only) {
    enableTransform(true);
    enableVisitOnce(true);
    enableAllChoices(only);
    traverse();
  }

  std::vector<shown_shape> shapes;
  std::vector<kr::Reference<model>> externalModels;

 private:
  void visitCurve(scene_curve* node) override { add(*node, kCurve); }
  void visitSurface(scene_surface* node) override { add(*node, kSurface); }
  void visitShell(scene_shell* node) override { add(*node, kShell); }
  bool preExternalModel(scene_external_model* node) override {
    external_shape* const shape = node->getExternalShape();
    if (shape && shape->getModel()) externalModels.push_back(shape->getModel());
    return false;
  }

  void add(scene_node& node, shape_kind kind) {
    persistent_entity* const handle = node.getEntity();
    if (!handle || (m_only && !m_only->contains(handle)) || hasDetail(*handle, &m_settings)) return;
    const scene_graph_traversal_path* const parent = getPath()->getPrev();
    const bool isNameOfParent = !node.getName() && parent;
    const scene_node& named = isNameOfParent ? *parent->getNode() : node;
    shapes.push_back({handle, kind, std::abs(getTransform().getAverageScale()), named.getName(),
                      isNameOfParent});
  }

  const tessellation_settings& m_settings;
  const HandleSet* const m_only;
};

// An entity that is shown several times gets its meshes for the scale of its first instance.
class create_level_of_detail {
 public:
  create_level_of_detail(model& owner, tessellation_settings& settings)
      : m_model(owner), m_settings(settings) {
    owner.stitch.createLevel(&settings, meshCount, triangleCount);
  }

  int meshCount = 0, triangleCount = 0;
  bool success = true;

  void tessellate(const shown_shape& shape) {
    static constexpr const char* kKinds[] = {"curve", "surface", "shell"};
    const char* const kind = kKinds[shape.kind];
    m_model.lod.createEntityLOD(shape.entity.get())->createMeshLevels();
    if (hasDetail(*shape.entity, &m_settings)) return;
    const kr::Reference<entity_spline_fit> fit = shape.entity->getEntitySplineFit();
    if (!fit)
      return output()(1, "LOD: Spline fit geometry is missing for %s 0x%p\n", kind, fit.get());
    if (fit->getNumFaces() < 1) return;
    const temporary_load geometry(*fit);
    if (geometry.failed())
      return output()("LOD: Unloaded spline fit geometry for %s could not be loaded.\n", kind);
    if (shape.name)
      output()(
          2, shape.isNameOfParent ? "Tessellating child of node: %S\n" : "Tessellating node: %S\n",
          shape.name->asIString());
    m_scale = shape.scale;
    if (shape.kind == kCurve) return tessellateCurve(*fit);
    if (shape.kind == kSurface) return tessellateSurface(*fit);
    tessellateShell(*fit);
  }

 private:
  using Meshes = kr::vector<kr::Reference<krGeom::CompactMesh>>;

  kr::Reference<krTess::TessellationProperties> propertiesFor(const krLinear::Range3d& box) const {
    const auto properties = prepareProperties(m_model, m_settings, box, m_scale);
    if (output().getLevel() > 0) krTess::reportProperties(*properties, output());
    return properties;
  }

  template <class Compact>
  kr::Reference<krTess::TessellationProperties> propertiesFor(const Compact* geometry) const {
    krLinear::Range3d box;
    geometry->getBoundingBox(&box.min.x, &box.max.x);
    return propertiesFor(box);
  }

  void tessellateCurve(entity_spline_fit& fit) {
    if (!fit.getSpline()) return;
    krTess::TesselateCurve tessellator(*fit.getSpline(), *propertiesFor(fit.getSpline()));
    if (!compute(tessellator, fit, "LOD: Spline tessellation failed on entity 0x%p\n")) return;
    store(fit, {tessellator.getMesh()}, "LOD: Curve tessellation with %d vertices took %s\n");
  }

  void tessellateSurface(entity_spline_fit& fit) {
    const krNQ::nqCompactSurface* const surface = fit.getSurface();
    if (!surface) return tessellateShell(fit);  // the fit of a single face is a shell
    krTess::TesselateSurface tessellator(*surface, *propertiesFor(surface), false);
    if (!compute(tessellator, fit, "LOD: Surface tessellation failed on entity 0x%p\n")) return;
    if (!fit.getOrientation()) krGeom::meshReverseWinding(*tessellator.getMesh(), true);
    store(fit, {tessellator.getMesh()}, "LOD: Face tessellation with %d vertices took %s\n");
  }

  void tessellateShell(entity_spline_fit& fit) {
    const entity_spline_fit::ShellHandle shell = fit.getShell();
    if (!shell) return;
    Meshes meshes;
    {
      krNQ::nqShellFlipNorm flip(shell.get());
      if (!fit.getOrientation()) flip.doIt();
      krTess::TesselateShell tessellator(shell.get(), *propertiesFor(boxOfShell(shell.get())));
      if (!compute(tessellator, fit, "LOD: Shell tessellation failed on entity 0x%p\n")) return;
      // A face that failed gets an empty mesh, so that each mesh keeps the number of its face.
      for (int i = 0; i < tessellator.getNumFaces(); ++i)
        meshes.append(tessellator.getMesh(i, true));
    }
    store(fit, meshes, "LOD: Shell tessellation with %d vertices took %s\n");
  }

  bool compute(krTess::Tesselator& tessellator, const entity_spline_fit& fit, const char* failure) {
    krOS::StopWatch watch;
    watch.start();
    const bool done = tessellator.compute();
    m_seconds = watch.stop();
    if (!done) output().error(failure, fit.getEntity());
    success &= done;
    return done;
  }

  void store(entity_spline_fit& fit, const Meshes& meshes, const char* report) {
    const kr::Reference<mesh_data> data = new mesh_data;
    for (const auto& mesh : meshes) data->appendMesh(new tovra_mesh(mesh.get()));
    const auto detail = storeDetail(m_model, *fit.getEntity(), data, &m_settings);
    meshCount += meshes.size();
    triangleCount += detail->getNumTriangles();
    output()(1, report, detail->getNumVertices(), output().elapsed(m_seconds));
  }

  model& m_model;
  tessellation_settings& m_settings;
  double m_scale = 1;
  double m_seconds = 0;  // of the last computation
};

kr::Reference<length_unit> unitOfMagnitude(double metres) {
  return new length_conversion_unit(
      new label(name_of_length_unit(metres, false)),
      new length_measure_with_unit(new length_measure(metres), new length_si_unit(si_no_prefix)));
}

// Lengths without a unit are in that of the assembly, which a part in another one has to be told.
tessellation_settings& settingsForPart(const tessellation_settings& ours, double unit,
                                       model& part) {
  tessellation_settings& theirs = *part.tessellationSettings.createForAssembly(ours.getName());
  const double unitOfPart =
      part.sceneGraph.required(false) ? part.sceneGraph.getGraph()->getUnitMagnitude() : -1;
  const bool hasLengths = std::max({ours.getChordalDeviation(), ours.getMaxChordLength(),
                                    ours.getMinChordLength()}) > 0;
  const bool needsUnit = hasLengths && !ours.getLinearUnit() && unit > 0 && unitOfPart > 0;
  const auto isUnit = [&](double magnitude) {
    return std::abs(magnitude - unit) < krLinear::epsilonTol;
  };
  const length_unit* const given = theirs.getLinearUnit();
  const bool hasUnit = !needsUnit || isUnit(given ? given->evalMagnitude() : unitOfPart);
  if (hasUnit && ours.equivalent(theirs, true)) return theirs;
  theirs.assign(ours);
  if (needsUnit && !isUnit(unitOfPart)) theirs.setLinearUnit(unitOfMagnitude(unit));
  return theirs;
}

bool createLevel(model& owner, tessellation_settings& settings, VisitedModels& visited) {
  visited.insert(&owner);
  scene_graph* const graph = owner.sceneGraph.getGraph();
  if (!graph) return false;
  owner.splineFit.required(false);
  graph->refresh();
  if (!graph->getRootNode()) return false;
  const double unit = graph->getUnitMagnitude();
  if (settings.isModified()) owner.lod.deleteLevel(&settings, true);

  create_level_of_detail level(owner, settings);
  const shape_finder found(owner, settings, nullptr);
  for (const shown_shape& shape : found.shapes) level.tessellate(shape);
  for (const kr::Reference<model>& part : found.externalModels) {
    if (visited.contains(part.get())) continue;
    tessellation_settings& theirs = settingsForPart(settings, unit, *part);
    createLevel(*part, theirs, visited);
    theirs.clearModified();  // also if the part shows nothing
  }
  graph->refresh();
  settings.clearModified();
  if (level.triangleCount > 0) {
    output()("Level with %d meshes and %d triangles created.\n", level.meshCount,
             level.triangleCount);
  }
  return level.success;
}

}  // namespace

bool createLevelOfDetail(model& owner, tessellation_settings& settings) {
  VisitedModels visited;
  return createLevel(owner, settings, visited);
}

void createDetails(model& owner, tessellation_settings& settings, const HandleSet& entities) {
  create_level_of_detail level(owner, settings);
  const shape_finder found(owner, settings, &entities);
  for (const shown_shape& shape : found.shapes) level.tessellate(shape);
}

kr::Reference<krTess::TessellationProperties> prepareProperties(
    const model& owner, const tessellation_settings& settings, const krLinear::Range3d& box,
    double scale) {
  const scene_graph* const graph = owner.sceneGraph.getGraph();
  const auto properties =
      createTessellationProperties(&settings, graph ? graph->getUnitMagnitude() : -1);
  if (std::abs(scale - 1) >= krLinear::epsilonTol) properties->scaleTolerances(scale);
  krTess::adjustProperties(*properties, box);
  return properties;
}

bool hasDetail(const persistent_entity& handle, const tessellation_settings* settings) {
  const entity_lod* const record = handle.getEntityLOD();
  const mesh_levels* const levels = record ? record->getMeshLevels() : nullptr;
  return levels && levels->findDetail(settings) >= 0;
}

kr::Reference<const mesh_detail> storeDetail(model& owner, persistent_entity& handle,
                                             const kr::Reference<mesh_data>& meshes,
                                             tessellation_settings* settings) {
  // Both are held, since whoever hears of the meshes may delete them at once.
  const kr::Reference record = owner.lod.createEntityLOD(&handle);
  const kr::Reference levels = record->createMeshLevels();
  if (const int old = levels->findDetail(settings); old >= 0) levels->removeDetail(old);
  const kr::Reference<mesh_detail> detail = new mesh_detail(meshes, settings);
  detail->setEndsWithFit();
  owner.lod.noteRenewed(settings, &handle);
  levels->addDetail(detail);
  if (owner.unload.opened()) owner.unload.unload(detail.get());
  return detail;
}

}  // namespace krModelDefn
