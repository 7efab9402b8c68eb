// The stages of a fit, each in a file of its own:
//   records         the topology is mirrored, and each edge's curve is fitted once
//   pcurve_edges    edges that are known only in (u, v) get a curve in space
//   turned_profiles a face gets the part of its surface on which it lies, if tips divide that
//   tiny_edges      edges that are points for the tolerance leave their bounds
//   face_surfaces   each face gets a patch around its bounds
//   edge_splitting  edges are cut at kinks, and where they pass a seam or a pole of a patch
//   bounds          the bounds go into (u, v), and fall apart where they pass a seam
//   shell_builder   the parts are joined along the sides of the domain, and the edges twinned
// The time is linear in the number of faces.
#include "modeldefn/brepfit/brep_fitter.h"

#include "modeldefn/brepfit/stages.h"
#include "modeldefn/surfaces/curve_bounded_surface.h"
#include "modeldefn/topology/bounded_surface_to_face.h"
#include "modeldefn/topology/shell.h"

namespace krModelDefn {
namespace {

using impl::report;

const char* plural(int count) { return krOS::AppOutputStream::plural(count); }

void reportValidity(const impl::brep_fitter_impl& fit) {
  if (fit.badFaces == 0 && fit.badSurfaces == 0) {
    if (fit.openFaceBoundaries)
      report(1,
             "Warning: A resulting shell had %d face%s with a boundary which was not\n"
             "    closed to within tolerance.  However the resulting shell does pass the\n"
             "    internal tolerance tests.\n",
             fit.openFaceBoundaries, plural(fit.openFaceBoundaries));
    return;
  }
  report(
      "Error: There was bad input, and as a result the shell produced does not pass\n"
      "    the internal tolerance tests.\n    Total number of faces: %d\n    Bad faces: %d\n"
      "    Bad surfaces: %d\n    Open face boundaries: %d\n\n",
      fit.faces.size(), fit.badFaces, fit.badSurfaces, fit.openFaceBoundaries);
  if (fit.openFaceBoundaries)
    report(
        "(an open face boundary is a boundary which is not end-to-end connected to\n"
        "within the tolerance specified.)\n");
}

void reportProblems(const impl::fit_results& fit) {
  if (const int count = fit.orientationProblemFaces)
    report(
        "Warning: Some of the input boundaries had incorrect orientation among their\n"
        "    edges.\n    Faces with orientation problems: %d\n",
        count);
  if (const int count = fit.unpairedEdges)
    report(
        "Warning: The input topology was not able to be accurately represented using\n"
        "    the internal data structures.  The orientation of two surfaces along an\n"
        "    edge must agree - both must have inward or outward normals.  Edges which\n"
        "    violate this condition are not paired (twinned.)\n"
        "    Faces with edges that have been unpaired: %d\n",
        count);
  if (const int count = fit.pointSizedEdges)
    report(
        "Warning: The input contained edges which were smaller than the tolerance\n"
        "    given.  These edges are treated as points, and may lead to errors.\n"
        "    Number of point sized edges: %d\n",
        count);
  if (const int count = fit.poleEdges)
    report(
        "Warning: The input contained edges which were completely within tolerance\n"
        "    of a pole, and were snapped there.  These edges are treated as points,\n"
        "    and may lead to errors.\n    Number of pole edges: %d\n",
        count);
  if (const int count = fit.projectionFailedFaces)
    report(
        "Error: The resulting shell has %d face%s which %s missing, due to there\n"
        "    being an error in the projection from the edge onto the surface.\n",
        count, plural(count), count == 1 ? "is" : "are");
  if (const int count = fit.badOuterBoundaryFaces)
    report(
        "Error: The resulting shell has %d face%s which have bad outer boundaries,\n"
        "    due to there being an error in the input.\n",
        count, plural(count));
  if (const int count = fit.unassignedBoundaries)
    report(
        "Error: The resulting shell missed %d boundar%s which could not be assigned\n"
        "    to a face, due to there being an error in the input.\n",
        count, count == 1 ? "y" : "ies");
}

}  // namespace

brep_fitter::brep_fitter(const curve_fitter& curves, const surface_fitter& surfaces,
                         const krString::IString&)
    : m_impl(std::make_unique<impl::brep_fitter_impl>(curves, surfaces)) {}

brep_fitter::~brep_fitter() = default;

void brep_fitter::add(const open_shell* shell) {
  if (!shell) return;
  m_impl->shellGiven = m_impl->shellOpen = true;
  for (const auto& member : shell->getFaces()) add(member.get());
}

void brep_fitter::add(const closed_shell* shell, bool outer) {
  if (!shell) return;
  m_impl->shellGiven = true;
  m_impl->closedShellOuter = outer;
  for (const auto& member : shell->getFaces()) add(member.get());
}

void brep_fitter::add(const face* added) {
  if (added) m_impl->faces.append(added);
}

void brep_fitter::add(const curve_bounded_surface* bounded) {
  if (!bounded) return;
  add(curveBoundedSurfaceToFace(bounded, m_impl->getFitTolerance()).get());
  m_impl->boundedSurface = true;
}

bool brep_fitter::fitEdges() {
  static_cast<impl::fit_results&>(*m_impl) = {};
  m_impl->status = fit_ok;
  buildFaceRecords(*m_impl);
  createEdgeCurvesFromPCurves(*m_impl);
  dropFacesOfUnfittedEdges(*m_impl);
  for (impl::face_info& info : m_impl->faceInfos) chooseTurnedPart(*m_impl, info);
  dropPointSizedEdges(*m_impl);
  checkClosedShellTwins(*m_impl);
  for (const impl::edge_info& info : m_impl->edgeInfos) m_impl->edgeCurves.append(info.curve);
  return m_impl->status == fit_ok;
}

bool brep_fitter::fitSurfaces() {
  const bool allEdgesFitted = fitEdges();
  for (impl::face_info& info : m_impl->faceInfos) fitFaceSurface(*m_impl, info);
  return allEdgesFitted;
}

// A face's edges may still be cut for any neighbour, so each stage is done for all before the next.
bool brep_fitter::fitShell() {
  const bool allEdgesFitted = fitSurfaces();
  for (const auto stage :
       {impl::splitFaceAtG1Discontinuities, impl::splitFaceAtSeamsAndPoles, impl::projectBounds})
    for (impl::face_info& info : m_impl->faceInfos)
      if (info.isUsable()) stage(*m_impl, info);
  buildShell(*m_impl);
  reportValidity(*m_impl);
  reportProblems(*m_impl);
  return allEdgesFitted;
}

brep_fitter::result brep_fitter::getStatus() const { return m_impl->status; }
int brep_fitter::getNumEdges() const { return m_impl->edgeCurves.size(); }
int brep_fitter::getNumSurfaces() const { return int(m_impl->faceInfos.size()); }

void brep_fitter::getEdges(kr::vector<kr::Reference<b_spline_curve>>& edges) const {
  edges = m_impl->edgeCurves;
}

void brep_fitter::getSurfaces(kr::vector<kr::Reference<b_spline_surface>>& surfaces) const {
  surfaces.clear();
  for (const impl::face_info& info : m_impl->faceInfos) surfaces.append(info.surface);
}

krNQ::NQSharedHandle<nq_shell> brep_fitter::getShell() const {
  return m_impl->shell && m_impl->shell->face ? m_impl->shell : nullptr;
}

bool brep_fitter::getShellFitValid() const {
  return m_impl->badFaces == 0 && m_impl->badSurfaces == 0;
}

void brep_fitter::getFaceMapping(kr::vector<int>& mapping) const { mapping = m_impl->faceOfNQFace; }

}  // namespace krModelDefn
