#include "modelbase/lod/create_level.h"

#include <cmath>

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

bool createLevel(model& owner, tessellation_settings& settings, VisitedModels& visited);

// An entity that is shown several times gets its meshes for the scale of its first instance.
class create_level_of_detail : public scene_graph_traversal {
 public:
  // With `only`, these entities alone, also where a switch hides them, and no external models.
  create_level_of_detail(model& owner, tessellation_settings& settings, VisitedModels& visited,
                         const HandleSet* only = nullptr)
      : scene_graph_traversal(owner.sceneGraph.getGraph()),
        m_model(owner),
        m_settings(settings),
        m_visited(visited),
        m_only(only) {
    enableTransform(true);
    enableVisitOnce(true);
    enableAllChoices(only);
  }

  int meshCount = 0, triangleCount = 0;
  bool success = true;

 private:
  using Self = create_level_of_detail;

  void visitCurve(scene_curve* node) override { visit(*node, "curve", &Self::tessellateCurve); }
  void visitSurface(scene_surface* node) override {
    visit(*node, "surface", &Self::tessellateSurface);
  }
  void visitShell(scene_shell* node) override { visit(*node, "shell", &Self::tessellateShell); }

  bool preExternalModel(scene_external_model* node) override {
    external_shape* const shape = node->getExternalShape();
    model* const external = shape && !m_only ? shape->getModel() : nullptr;
    if (!external || m_visited.contains(external)) return false;
    tessellation_settings& theirs =
        *external->tessellationSettings.createTessellationSettings(m_settings.getName());
    if (!m_settings.equivalent(theirs, true)) theirs.assign(m_settings);
    createLevel(*external, theirs, m_visited);
    return false;
  }

  void visit(scene_node& node, const char* kind, void (Self::*tessellate)(entity_spline_fit&)) {
    persistent_entity* const handle = node.getEntity();
    if (!handle || (m_only && !m_only->contains(handle))) return;
    if (m_model.lod.createEntityLOD(handle)->createMeshLevels()->findDetail(&m_settings) >= 0)
      return;
    entity_spline_fit* const fit = handle->getEntitySplineFit();
    if (!fit) return output()(1, "LOD: Spline fit geometry is missing for %s 0x%p\n", kind, fit);
    if (fit->getNumFaces() < 1) return;
    const temporary_load geometry(*fit);
    if (geometry.failed())
      return output()("LOD: Unloaded spline fit geometry for %s could not be loaded.\n", kind);
    reportNode(node);
    (this->*tessellate)(*fit);
  }

  void reportNode(const scene_node& node) const {
    const scene_graph_traversal_path* const parent = getPath()->getPrev();
    if (node.getName())
      output()(2, "Tessellating node: %S\n", node.getName()->asIString());
    else if (parent && parent->getNode()->getName())
      output()(2, "Tessellating child of node: %S\n", parent->getNode()->getName()->asIString());
  }

  kr::Reference<krTess::TessellationProperties> propertiesFor(const krLinear::Range3d& box) const {
    const auto properties =
        prepareProperties(m_model, m_settings, box, std::abs(getTransform().getAverageScale()));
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
    nq_shell* const shell = fit.getShell().get();
    if (!shell) return;
    krNQ::nqShellFlipNorm flip(shell);
    if (!fit.getOrientation()) flip.doIt();
    krTess::TesselateShell tessellator(shell, *propertiesFor(boxOfShell(shell)));
    if (!compute(tessellator, fit, "LOD: Shell tessellation failed on entity 0x%p\n")) return;
    // A face that failed gets an empty mesh, so that each mesh keeps the number of its face.
    Meshes meshes;
    for (int i = 0; i < tessellator.getNumFaces(); ++i) meshes.append(tessellator.getMesh(i, true));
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

  using Meshes = kr::vector<kr::Reference<krGeom::CompactMesh>>;

  void store(entity_spline_fit& fit, const Meshes& meshes, const char* report) {
    const kr::Reference<mesh_data> data = new mesh_data;
    for (const auto& mesh : meshes) data->appendMesh(new tovra_mesh(mesh.get()));
    const mesh_detail& detail = storeDetail(m_model, *fit.getEntity(), data, &m_settings);
    meshCount += meshes.size();
    triangleCount += detail.getNumTriangles();
    output()(1, report, detail.getNumVertices(), output().elapsed(m_seconds));
  }

  model& m_model;
  tessellation_settings& m_settings;
  VisitedModels& m_visited;
  const HandleSet* const m_only;
  double m_seconds = 0;  // of the last computation
};

bool createLevel(model& owner, tessellation_settings& settings, VisitedModels& visited) {
  visited.insert(&owner);
  scene_graph* const graph = owner.sceneGraph.getGraph();
  if (!graph) return false;
  owner.splineFit.required();
  graph->refresh();
  if (!graph->getRootNode()) return false;
  if (settings.isModified()) owner.lod.deleteLevel(&settings, true);

  create_level_of_detail visitor(owner, settings, visited);
  owner.stitch.createLevel(&settings, visitor.meshCount, visitor.triangleCount);
  visitor.traverse();
  graph->refresh();
  settings.clearModified();
  if (visitor.triangleCount > 0) {
    output()("Level with %d meshes and %d triangles created.\n", visitor.meshCount,
             visitor.triangleCount);
  }
  return visitor.success;
}

}  // namespace

bool createLevelOfDetail(model& owner, tessellation_settings& settings) {
  VisitedModels visited;
  return createLevel(owner, settings, visited);
}

void createDetails(model& owner, tessellation_settings& settings, const HandleSet& entities) {
  VisitedModels visited;
  create_level_of_detail visitor(owner, settings, visited, &entities);
  owner.stitch.createLevel(&settings, visitor.meshCount, visitor.triangleCount);
  visitor.traverse();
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

const mesh_detail& storeDetail(model& owner, persistent_entity& handle,
                               const kr::Reference<mesh_data>& meshes,
                               tessellation_settings* settings) {
  mesh_levels& levels = *owner.lod.createEntityLOD(&handle)->createMeshLevels();
  if (const int old = levels.findDetail(settings); old >= 0) levels.removeDetail(old);
  const kr::Reference<mesh_detail> detail = new mesh_detail(meshes, settings);
  detail->setEndsWithFit();
  levels.addDetail(detail);
  if (owner.unload.opened()) owner.unload.unload(detail.get());
  return *detail;
}

}  // namespace krModelDefn
