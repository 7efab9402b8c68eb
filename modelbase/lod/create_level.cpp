/*
 * Makes the meshes of one level of detail, for a whole model with its external parts or for chosen
 * entities. A shape_finder first walks the scene graph and lists what is shown without a mesh.
 * create_level_of_detail then turns each shape into a fit_tessellation, which mesh_jobs computes
 * and hands to store(). That checks that the entity still has the same geometry, and storeDetail
 * puts the meshes among its levels. Settings serve as the key of a level throughout, so hasDetail
 * tells what is left to do.
 */
#include "modelbase/lod/create_level.h"

#include <algorithm>
#include <cmath>
#include <memory>
#include <vector>

#include "geometry/mesh/editing/MeshWinding.h"
#include "krNQ/shells.h"
#include "krOS/AppOutput.h"
#include "krOS/StopWatch.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/lod/mesh_jobs.h"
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
// Holds entity and name by reference, so that they outlast a graph that is built anew before the
// shape's turn comes.
struct shown_shape {
  kr::Reference<persistent_entity> entity;
  shape_kind kind;
  double scale;
  kr::Reference<const label> name;
  bool isNameOfParent;
};

// The walk takes place in the constructor, so the lists are complete once the object exists.
// Members that the visits use must be set before traverse(), and overrides in a class derived from
// this one wouldn't be reached.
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
    // Only noted here; createLevel handles the part with settings of its own. A model may be
    // listed twice, which the set of visited models makes good.
    if (shape && shape->getModel()) externalModels.push_back(shape->getModel());
    return false;
  }

  void add(scene_node& node, shape_kind kind) {
    persistent_entity* const handle = node.getEntity();
    // Entities that have a mesh for these settings are passed over, so a second run fills only the
    // gaps.
    if (!handle || (m_only && !m_only->contains(handle)) || hasDetail(*handle, &m_settings)) return;
    const scene_graph_traversal_path* const parent = getPath()->getPrev();
    // A node without a name goes by that of its parent. A root has none, so the name may stay
    // null.
    const bool isNameOfParent = !node.getName() && parent;
    const scene_node& named = isNameOfParent ? *parent->getNode() : node;
    // Only the size of the scale counts: -2 becomes 2.
    shapes.push_back({handle, kind, std::abs(getTransform().getAverageScale()), named.getName(),
                      isNameOfParent});
  }

  const tessellation_settings& m_settings;
  const HandleSet* const m_only;
};

using Meshes = kr::vector<kr::Reference<krGeom::CompactMesh>>;

// One fit on its way to meshes. Its geometry stays in memory meanwhile, even if a host changes it.
struct fit_tessellation {
  fit_tessellation(const shown_shape& shown, const kr::Reference<entity_spline_fit>& record)
      : shape(shown),
        fit(record),
        geometry(*record),
        spline(record->getSpline()),
        surface(record->getSurface()),
        shell(record->getShell()),
        orientation(record->getOrientation()) {}

  // Runs on any thread.
  void compute() {
    krOS::StopWatch watch;
    // The time is kept in the job, since the report is made later, in store().
    watch.start();
    if (kind == kCurve)
      computeCurve();
    else if (kind == kSurface)
      computeSurface();
    else
      computeShell();
    seconds = watch.stop();
  }

  // Whether the entity still wants these meshes.
  bool isCurrent(const tessellation_settings& settings) const {
    // Compares the objects themselves, not their contents: a fit replaced by an equal one counts
    // as changed. Meshes that somebody else has stored meanwhile also make these unwanted.
    return shape.entity->getEntitySplineFit() == fit.get() && fit->getSpline() == spline.get() &&
           fit->getSurface() == surface.get() && fit->getShell() == shell &&
           fit->getOrientation() == orientation && !hasDetail(*shape.entity, &settings);
  }

  // Refers to an element of the list given to tessellate(), which must outlive the job.
  const shown_shape& shape;
  const kr::Reference<entity_spline_fit> fit;
  // Declared before spline, surface and shell, and so set up before them: the geometry has to be
  // loaded before it is fetched from the fit.
  const temporary_load geometry;
  const kr::Reference<krNQ::nqCompactSpline> spline;
  const kr::Reference<krNQ::nqCompactSurface> surface;
  const entity_spline_fit::ShellHandle shell;
  const bool orientation;
  // What is really tessellated, which may differ from shape.kind: chooseGeometry makes a shell of
  // a surface entity whose fit has no surface.
  shape_kind kind = kShell;
  kr::Reference<krTess::TessellationProperties> properties;

  bool done = false;
  Meshes meshes;
  double seconds = 0;

 private:
  void computeCurve() {
    krTess::TesselateCurve tessellator(*spline, *properties);
    done = tessellator.compute();
    meshes = {tessellator.getMesh()};
  }

  void computeSurface() {
    krTess::TesselateSurface tessellator(*surface, *properties, false);
    done = tessellator.compute();
    meshes = {tessellator.getMesh()};
    // After a failure there may be no mesh to turn, so `done` is asked first.
    if (done && !orientation) krGeom::meshReverseWinding(*meshes[0], true);
  }

  void computeShell() {
    krNQ::nqShellFlipNorm flip(shell.get());
    // A shell is flipped before it is tessellated, while a surface has its finished mesh turned.
    if (!orientation) flip.doIt();
    krTess::TesselateShell tessellator(shell.get(), *properties);
    done = tessellator.compute();
    // A face that failed gets an empty mesh, so that each mesh keeps the number of its face.
    for (int i = 0; i < tessellator.getNumFaces(); ++i) meshes.append(tessellator.getMesh(i, true));
  }
};

// An entity that is shown several times gets its meshes for the scale of its first instance.
class create_level_of_detail {
 public:
  create_level_of_detail(model& owner, tessellation_settings& settings)
      : m_model(owner), m_settings(settings) {
    owner.stitch.createLevel(&settings, meshCount, triangleCount);
  }

  int meshCount = 0, triangleCount = 0;
  // Cleared only by a tessellation that fails. An entity without a fit, or with geometry that
  // can't be loaded, leaves it true.
  bool success = true;

  void tessellate(const std::vector<shown_shape>& shapes) {
    for (const shown_shape& shape : shapes) {
      // Catches further instances while the first one waits; once that is stored, hasDetail in
      // prepare() catches them.
      const auto isSame = [&](const auto& other) { return other.shape.entity == shape.entity; };
      if (m_jobs.anyWaits(isSame)) continue;
      if (std::unique_ptr<fit_tessellation> job = prepare(shape)) m_jobs.add(std::move(job));
    }
    // Jobs refer to elements of `shapes`, so none may be left when this returns.
    m_jobs.finish();
  }

 private:
  // Null if there is nothing to do.
  std::unique_ptr<fit_tessellation> prepare(const shown_shape& shape) {
    static constexpr const char* kKinds[] = {"curve", "surface", "shell"};
    const char* const kind = kKinds[shape.kind];
    m_model.lod.createEntityLOD(shape.entity.get())->createMeshLevels();
    // Asked again, since the entity may have got its mesh after the walk, from another instance or
    // from a listener.
    if (hasDetail(*shape.entity, &m_settings)) return nullptr;
    const kr::Reference<entity_spline_fit> fit = shape.entity->getEntitySplineFit();
    if (!fit) {
      output()(1, "LOD: Spline fit geometry is missing for %s 0x%p\n", kind, fit.get());
      return nullptr;
    }
    if (fit->getNumFaces() < 1) return nullptr;
    auto job = std::make_unique<fit_tessellation>(shape, fit);
    if (job->geometry.failed()) {
      output()("LOD: Unloaded spline fit geometry for %s could not be loaded.\n", kind);
      return nullptr;
    }
    if (shape.name)
      output()(
          2, shape.isNameOfParent ? "Tessellating child of node: %S\n" : "Tessellating node: %S\n",
          shape.name->asIString());
    return chooseGeometry(*job) ? std::move(job) : nullptr;
  }

  // False if there is none.
  bool chooseGeometry(fit_tessellation& job) {
    krLinear::Range3d box;
    job.kind = job.shape.kind;
    if (job.kind == kCurve) {
      if (!job.spline) return false;
      // Gets pointers to the first coordinates and fills all three of each corner, so x, y and z
      // must lie side by side.
      job.spline->getBoundingBox(&box.min.x, &box.max.x);
    } else if (job.kind == kSurface && job.surface) {
      job.surface->getBoundingBox(&box.min.x, &box.max.x);
    } else {
      job.kind = kShell;  // also the fit of a single face
      if (!job.shell) return false;
      // Entities may share a shell, which only one thread may use.
      if (m_jobs.anyWaits([&](const auto& other) { return other.shell == job.shell; }))
        m_jobs.finish();
      // This uses the shell as well, so it has to come after the wait for other jobs on it.
      box = boxOfShell(job.shell.get());
    }
    job.properties = prepareProperties(m_model, m_settings, box, job.shape.scale);
    if (output().getLevel() > 0) krTess::reportProperties(*job.properties, output());
    return true;
  }

  void store(const fit_tessellation& job) {
    static constexpr const char* kFailures[] = {"LOD: Spline tessellation failed on entity 0x%p\n",
                                                "LOD: Surface tessellation failed on entity 0x%p\n",
                                                "LOD: Shell tessellation failed on entity 0x%p\n"};
    static constexpr const char* kReports[] = {
        "LOD: Curve tessellation with %d vertices took %s\n",
        "LOD: Face tessellation with %d vertices took %s\n",
        "LOD: Shell tessellation with %d vertices took %s\n"};
    // Whoever heard of other meshes may have changed this entity, too.
    if (!job.isCurrent(m_settings)) {
      // Starts over with the present geometry, computed right here instead of being queued. Null
      // means that nothing is left to do, for instance because the mesh exists by now.
      const std::unique_ptr<fit_tessellation> again = prepare(job.shape);
      if (!again) return;
      again->compute();
      return store(*again);
    }
    success &= job.done;
    // Nothing is stored on failure, so hasDetail stays false and a later run tries again.
    if (!job.done) return output().error(kFailures[job.kind], job.fit->getEntity());
    const kr::Reference<mesh_data> data = new mesh_data;
    for (const auto& mesh : job.meshes) data->appendMesh(new tovra_mesh(mesh.get()));
    const auto detail = storeDetail(m_model, *job.fit->getEntity(), data, &m_settings);
    // Counts one mesh per face, the empty ones too: a shell of six faces adds 6.
    meshCount += job.meshes.size();
    triangleCount += detail->getNumTriangles();
    output()(1, kReports[job.kind], detail->getNumVertices(), output().elapsed(job.seconds));
  }

  model& m_model;
  tessellation_settings& m_settings;
  // Declared last and so destroyed first, while the members that store() uses still exist. The
  // callback holds `this`, so the object mustn't be copied or moved.
  mesh_jobs<fit_tessellation> m_jobs{[this](const auto& job) { store(job); }};
};

// Describes the unit as a multiple of the plain metre: 0.0254 makes a unit of 0.0254 m.
kr::Reference<length_unit> unitOfMagnitude(double metres) {
  return new length_conversion_unit(
      new label(name_of_length_unit(metres, false)),
      new length_measure_with_unit(new length_measure(metres), new length_si_unit(si_no_prefix)));
}

// Lengths without a unit are in that of the assembly, which a part in another one has to be told.
tessellation_settings& settingsForPart(const tessellation_settings& ours, double unit,
                                       model& part) {
  tessellation_settings& theirs = *part.tessellationSettings.createForAssembly(ours.getName());
  // -1 if the part has no graph; needsUnit is then false.
  const double unitOfPart =
      part.sceneGraph.required(false) ? part.sceneGraph.getGraph()->getUnitMagnitude() : -1;
  const bool hasLengths = std::max({ours.getChordalDeviation(), ours.getMaxChordLength(),
                                    ours.getMinChordLength()}) > 0;
  // Say the assembly is in metres (1), the part in millimetres (0.001), and the deviation is 0.01
  // without a unit. Taken over as it is, it would mean 0.01 mm in the part, so the settings there
  // must name the metre.
  const bool needsUnit = hasLengths && !ours.getLinearUnit() && unit > 0 && unitOfPart > 0;
  const auto isUnit = [&](double magnitude) {
    return std::abs(magnitude - unit) < krLinear::epsilonTol;
  };
  const length_unit* const given = theirs.getLinearUnit();
  // A unit named in the part's settings goes before that of its graph.
  const bool hasUnit = !needsUnit || isUnit(given ? given->evalMagnitude() : unitOfPart);
  // Settings that already agree are left untouched, since createLevel deletes the level of
  // modified ones.
  if (hasUnit && ours.equivalent(theirs, true)) return theirs;
  theirs.assign(ours);
  // `ours` names no unit in this case, so assign() can't have brought one along.
  if (needsUnit && !isUnit(unitOfPart)) theirs.setLinearUnit(unitOfMagnitude(unit));
  return theirs;
}

bool createLevel(model& owner, tessellation_settings& settings, VisitedModels& visited) {
  // Noted before any part is entered, so that models which contain each other don't recurse
  // without end.
  visited.insert(&owner);
  scene_graph* const graph = owner.sceneGraph.getGraph();
  if (!graph) return false;
  owner.splineFit.required(false);
  graph->refresh();
  if (!graph->getRootNode()) return false;
  const double unit = graph->getUnitMagnitude();
  // Must precede the walk: shape_finder would pass over entities that still have meshes made with
  // the old values.
  if (settings.isModified()) owner.lod.deleteLevel(&settings, true);

  create_level_of_detail level(owner, settings);
  const shape_finder found(owner, settings, nullptr);
  level.tessellate(found.shapes);
  for (const kr::Reference<model>& part : found.externalModels) {
    if (visited.contains(part.get())) continue;
    tessellation_settings& theirs = settingsForPart(settings, unit, *part);
    // The result for a part isn't passed on; the return value speaks of this model's own shapes.
    createLevel(*part, theirs, visited);
    theirs.clearModified();  // also if the part shows nothing
  }
  graph->refresh();
  // From here on the meshes match the settings, so the next call keeps them and adds only what is
  // missing.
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

// Unlike createLevel, this neither refreshes the graph nor deletes old meshes, leaves the modified
// mark as it is and doesn't enter external models. Entities that already have a mesh for these
// settings are passed over.
void createDetails(model& owner, tessellation_settings& settings, const HandleSet& entities) {
  create_level_of_detail level(owner, settings);
  const shape_finder found(owner, settings, &entities);
  level.tessellate(found.shapes);
}

kr::Reference<krTess::TessellationProperties> prepareProperties(
    const model& owner, const tessellation_settings& settings, const krLinear::Range3d& box,
    double scale) {
  const scene_graph* const graph = owner.sceneGraph.getGraph();
  // -1 stands for an unknown unit when there is no graph.
  const auto properties =
      createTessellationProperties(&settings, graph ? graph->getUnitMagnitude() : -1);
  // The box is that of the unscaled geometry; the scale of the instance enters through the
  // tolerances instead.
  if (std::abs(scale - 1) >= krLinear::epsilonTol) properties->scaleTolerances(scale);
  krTess::adjustProperties(*properties, box);
  return properties;
}

// False also when the entity has no record or no levels yet; neither is created by asking.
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
  // Removing the old detail first keeps one per settings, so findDetail has a single answer.
  if (const int old = levels->findDetail(settings); old >= 0) levels->removeDetail(old);
  const kr::Reference<mesh_detail> detail = new mesh_detail(meshes, settings);
  detail->setEndsWithFit();
  owner.lod.noteRenewed(settings, &handle);
  levels->addDetail(detail);
  if (owner.unload.opened()) owner.unload.unload(detail.get());
  // May already be gone from `levels`; the reference keeps it alive so that store() can still read
  // its counts.
  return detail;
}

}  // namespace krModelDefn
