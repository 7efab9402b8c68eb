#include "modeldefn/model/check/kernel_check.h"

#include <cstdio>

#include "krNQ/Owned.h"
#include "krNQ/shells.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/model/model.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_graph_traversal.h"
#include "modelbase/scene/scene_leaves.h"
#include "modeldefn/curves/line.h"
#include "modeldefn/model/check/debug_traversal.h"
#include "nq/Ring.h"

namespace krModelDefn {

namespace {

enum Level { kLight, kNormal, kFull };

// The findings of one check. No object at all is a finding too.
struct Verdict {
  explicit Verdict(const nq_ob* object, bool anyBoundaryDirection = false) {
    nq_box(object);
    const int before =
        std::exchange(nq_o_check_allow_bad_boundary_orientation, anyBoundaryDirection);
    passed = krNQ::nq_check(object, &info) == 0 && object;
    nq_o_check_allow_bad_boundary_orientation = before;
  }

  bool report(const char* kind) const {
    if (!passed) std::printf("NQ check %s found %d Errors.\n", kind, info.findings.size());
    for (const auto& [code, message] : info.findings)
      std::printf("  NQ CHECK Info: code=%d, msg=%s\n", code, message);
    return passed;
  }

  krNQ::nqCheckInfo info;
  bool passed;
};

template <class Compact>
Verdict checkCompact(const Compact& geometry) {
  return Verdict(krNQ::Owned(geometry.toNQ()));
}

void say(const char* line) { std::printf("nq_check_scene_graph: %s\n", line); }

// False, with a line that says what is empty.
bool lacks(const char* kind, const char* what) {
  std::printf("nq_check_scene_graph: %s%s is empty\n", kind, what);
  return false;
}

class nq_check_scene_graph : public scene_graph_traversal {
 public:
  nq_check_scene_graph(const scene_graph* graph, Level level)
      : scene_graph_traversal(graph), m_level(level) {}

  void visitCurve(scene_curve* node) override {
    if (!checkCurve(node->getEntity())) fail("spline check failed.");
  }
  void visitSurface(scene_surface* node) override {
    if (!checkSurface(node->getEntity())) fail("surface check failed.");
  }
  void visitShell(scene_shell* node) override {
    m_numFaces = m_numBadFaces = 0;
    if (checkShell(node->getEntity())) return;
    if (m_numFaces < 2) return fail("Shell check failed.");
    std::printf("nq_check_scene_graph: Shell check failed with %d/%d bad faces.\n", m_numBadFaces,
                m_numFaces);
    ++errorCount;
  }

  int errorCount = 0;

 private:
  void fail(const char* line) { say(line), ++errorCount; }

  static entity_spline_fit* fitOf(const persistent_entity* handle, const char* kind) {
    entity_spline_fit* const fit = handle ? handle->getEntitySplineFit() : nullptr;
    if (!fit) lacks(kind, handle ? "entity_spline_fit" : "persistent_entity");
    return fit;
  }

  static bool checkCurve(const persistent_entity* handle) {
    if (handle && !handle->getEntitySplineFit() && dynamic_cast<const line*>(handle->getEntity()))
      return true;
    entity_spline_fit* const fit = fitOf(handle, "curve ");
    if (!fit) return false;
    const temporary_load load(*fit);
    if (!fit->getSpline()) return lacks("", "nqCompactSpline");
    return checkCompact(*fit->getSpline()).report("NQ_SPLINE");
  }

  bool checkSurface(const persistent_entity* handle) {
    entity_spline_fit* const fit = fitOf(handle, "surface ");
    if (!fit) return false;
    if (fit->isShell() && !fit->isSurface()) return checkShell(handle);  // a single face
    const temporary_load load(*fit);
    if (!fit->getSurface()) return lacks("", "nqCompactSurface");
    return checkCompact(*fit->getSurface()).report("NQ_SURFACE");
  }

  bool checkShell(const persistent_entity* handle) {
    entity_spline_fit* const fit = fitOf(handle, "");
    if (!fit || m_level == kLight) return fit;
    const temporary_load load(*fit);
    const auto shell = fit->getShell();
    if (!shell) return lacks("", "nq_shell or nq_face");
    if (!shell->face) return lacks("", "nq_face");
    m_numFaces = m_numBadFaces = 0;
    for (const nq_face* member : nqi::Ring(shell->face))
      if (!checkFace(member) && m_level == kNormal) return false;
    if (m_level == kNormal) return true;

    if (m_numBadFaces == 0) say("faces are all clean.");
    if (!Verdict(shell.get()).report("NQ_SHELL")) return false;
    say("shell is clean.");
    return true;
  }

  bool checkFace(const nq_face* checked) {
    ++m_numFaces;
    const Verdict verdict(checked, m_level == kNormal);
    if (verdict.passed) return true;
    ++m_numBadFaces;
    if (m_level == kNormal)
      say("Face check failed.");
    else
      std::printf("nq_check_scene_graph: Face [%d] check failed.\n", m_numFaces);
    return verdict.report("NQ_FACE");
  }

  const Level m_level;
  int m_numFaces = 0, m_numBadFaces = 0;  // of the shell at hand, as far as it was checked
};

class nq_check_model : public debug_traversal {
 public:
  using debug_traversal::debug_traversal;

  void handleSpline(krNQ::nqCompactSpline& spline) override {
    if (!checkCompact(spline).passed) fail("Spline failed in nq_check_model.");
  }
  void handleSurface(krNQ::nqCompactSurface& patch) override {
    if (!checkCompact(patch).passed) fail("Surface failed in nq_check_model.");
  }
  void handleShell(ShellHandle& shell) override {
    if (!shell) return fail("Shell failed in nq_check_model: its empty!");
    const entity_spline_fit* const fit = getFitOfVisited();
    bool sound = fit && fit->getShellFitValid();
    for (const nq_face* member : nqi::Ring(shell->face))
      sound = sound && Verdict(member, true).passed;
    if (!sound) fail("Shell failed in nq_check_model.");
  }

  int errorCount = 0;

 private:
  void fail(const char* line) { std::puts(line), ++errorCount; }
};

}  // namespace

int debug_check_scene_graph(const kr::Reference<model>& checked, int option) {
  if (!checked) return 0;
  const Level level = option >= kLight && option <= kFull ? Level(option) : kNormal;
  constexpr const char* kNames[] = {"LIGHT", "NORMAL", "FULL"};
  std::printf("nq_check_scene_graph option: SCENE_GRAPH_NQ_CHECK_OPT_%s\n", kNames[level]);

  scene_graph* const graph = checked->sceneGraph.createGraph();
  checked->splineFit.required();
  if (graph) graph->refresh();
  nq_check_scene_graph check(graph, level);
  check.traverse();
  return check.errorCount;
}

int debug_check_model(const kr::Reference<model_definition>& definition,
                      const obj_type_select& selection) {
  nq_check_model check(selection);
  check.start(definition);
  return check.errorCount;
}

}  // namespace krModelDefn
