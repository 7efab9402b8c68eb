// The bounds of a face in (u, v). One that passes a seam doesn't close there, and is taken apart
// into stretches that each run from a side of the domain to a side.
#include <numeric>

#include "krLinear/operations.h"
#include "modeldefn/brepfit/brep_project_edge_loop.h"
#include "modeldefn/brepfit/geometry.h"
#include "modeldefn/brepfit/stages.h"

namespace krModelDefn::impl {
namespace {

// The bound's curves in walking order and direction; none unless every edge has one.
spline_list collectBoundCurves(const face_bound_info& bound) {
  spline_list curves;
  for (const oriented_edge_info& use : bound.orientedEdges) {
    const kr::Reference<b_spline_curve>& own = use.edgeInfo->curve;
    if (!own) return {};
    curves.push_back(sameOrientation(bound, use) ? own : reversedCopy(*own));
  }
  return curves;
}

// The neighbours share an edge's curve, so it takes over no more than a small bend.
void shareSmallBends(const face_bound_info& bound, const spline_list& bent,
                     const spline_list& originals, double tolerance) {
  for (std::size_t i = 0; i < bent.size(); ++i) {
    if (!bent[i] || bent[i] == originals[i]) continue;
    if (distance(startOf(*bent[i]), startOf(*originals[i])) > tolerance ||
        distance(endOf(*bent[i]), endOf(*originals[i])) > tolerance)
      continue;
    const oriented_edge_info& use = bound.orientedEdges[i];
    use.edgeInfo->curve = sameOrientation(bound, use) ? bent[i] : reversedCopy(*bent[i]);
  }
}

void dropPoleEdges(brep_fitter_impl& fitter, face_bound_info& bound, spline_list& curves,
                   spline_list& originals) {
  for (int i = int(curves.size()) - 1; i >= 0; --i) {
    if (curves[i]) continue;
    curves.erase(curves.begin() + i);
    originals.erase(originals.begin() + i);
    bound.orientedEdges.erase(bound.orientedEdges.begin() + i);
    ++fitter.poleEdges;
    bound.vertexLoop = curves.empty();
  }
}

// An edge that the loop goes out along and straight back, on the same side of any seam, bounds
// nothing. That is what becomes of a seam edge to a pole where the patch has its seam elsewhere.
void dropSlits(face_bound_info& bound) {
  const auto isSlit = [&](std::size_t out, std::size_t back) {
    const oriented_edge_info &a = bound.orientedEdges[bound.uvEdgeIndex[out]],
                             &b = bound.orientedEdges[bound.uvEdgeIndex[back]];
    if (a.edgeInfo != b.edgeInfo || a.orientation == b.orientation) return false;
    const b_spline_curve &there = *bound.uvCurves[out], &home = *bound.uvCurves[back];
    return distance(middleOf(there), middleOf(home)) < diagonalOf(there.getSpline()) / 100;
  };
  for (std::size_t i = 0; bound.uvCurves.size() >= 2 && i < bound.uvCurves.size();) {
    const std::size_t next = (i + 1) % bound.uvCurves.size();
    if (!isSlit(i, next)) {
      ++i;
      continue;
    }
    for (std::size_t gone : {std::max(i, next), std::min(i, next)}) {
      bound.uvCurves.erase(bound.uvCurves.begin() + gone);
      bound.uvEdgeIndex.erase(bound.uvEdgeIndex.begin() + gone);
    }
    i = 0;
  }
  bound.vertexLoop = bound.uvCurves.empty();
}

void reportGap(brep_fitter_impl& fitter, face_info& info, const face_bound_info& bound,
               const brep_project_edge_loop& projection) {
  info.openLoop = true;
  ++fitter.openFaceBoundaries;
  const double gap = projection.getBiggestGap();
  const bool isBeyondFit = fitter.getFitTolerance() < gap;
  const int level = isBeyondFit ? 1 : 2;
  report(level,
         "Warning: One of the input faces has a 3D loop which is not end-to-end\n"
         "    connected to within the tolerance.  This may result in a poor fit.\n"
         "    The largest gap found was: %.6f The tolerance is: %.6f\n",
         gap, isBeyondFit ? fitter.getFitTolerance() : projection.getFitTolerance());
  if (info.face->getStepID())
    report(level, "    Face ID: #%d (face index %d) Boundary ID: #%d\n", info.face->getStepID(),
           info.faceIndex, bound.bound->getStepID());
}

bool projectBound(brep_fitter_impl& fitter, face_info& info, face_bound_info& bound) {
  brep_project_edge_loop projection(*info.projector, info.poles, fitter.faceTolerance(info, 1e-6),
                                    info.size);
  spline_list originals = collectBoundCurves(bound), curves = originals;
  projection.cleanup3DLoop(curves);
  shareSmallBends(bound, curves, originals, fitter.getFitTolerance());
  dropPoleEdges(fitter, bound, curves, originals);
  if (bound.vertexLoop) return true;

  // A lone outer bound that runs the wrong way can still be turned, if it is left to close.
  const bool isLoneOuter = info.bounds.size() == 1 && info.outerBound && !info.isOriented;
  const bool runsRight = !fitter.boundedSurface || info.isOriented;
  if (!projection.project(curves, originals, runsRight && !isLoneOuter, bound.uvCurves))
    return false;
  info.strayed |= projection.hasStrayed();
  bound.uvEdgeIndex.resize(curves.size());
  std::iota(bound.uvEdgeIndex.begin(), bound.uvEdgeIndex.end(), 0);
  dropSlits(bound);
  projection.cleanup2DLoop(bound.uvCurves);
  bound.uvClosed = !bound.vertexLoop &&
                   projection.createClosedUVLoop(bound.uvCurves, bound.uvEdgeIndex, runsRight);
  if (!projection.is3DLoopClosed()) reportGap(fitter, info, bound, projection);
  return true;
}

// The stretches between the gaps of an open bound; none if a gap lies inside the domain.
std::vector<face_bound_info> splitOpenBound(const b_spline_surface& patch,
                                            const face_bound_info& bound) {
  const std::size_t count = bound.uvCurves.size();
  std::vector<std::size_t> starts;
  for (std::size_t i = 0; i < count; ++i) {
    const krLinear::Point end = endOf(*bound.uvCurves[(i + count - 1) % count]),
                          start = startOf(*bound.uvCurves[i]);
    if (distance(end, start) <= NQ_tol_dist) continue;
    if (!sidesAt(patch, end) || !sidesAt(patch, start)) return {};
    starts.push_back(i);
  }
  std::vector<face_bound_info> stretches(starts.size());
  for (std::size_t k = 0; k < starts.size(); ++k) {
    face_bound_info& stretch = stretches[k];
    stretch.bound = bound.bound;
    stretch.orientation = bound.orientation;
    const std::size_t stop = k + 1 < starts.size() ? starts[k + 1] : starts[0] + count;
    for (std::size_t i = starts[k]; i < stop; ++i) {
      const int index = bound.uvEdgeIndex[i % count];
      stretch.uvCurves.push_back(bound.uvCurves[i % count]);
      stretch.uvEdgeIndex.push_back(index < 0 ? -1 : int(stretch.orientedEdges.size()));
      if (index >= 0) stretch.orientedEdges.push_back(bound.orientedEdges[index]);
    }
  }
  return stretches;
}

bool splitOpenBounds(face_info& info) {
  for (std::size_t i = 0, count = info.bounds.size(); i < count; ++i) {
    if (!info.bounds[i].isOpen()) continue;
    std::vector<face_bound_info> stretches = splitOpenBound(*info.surface, info.bounds[i]);
    if (stretches.empty()) return false;
    info.bounds[i] = std::move(stretches[0]);
    std::move(stretches.begin() + 1, stretches.end(), std::back_inserter(info.bounds));
  }
  return true;
}

}  // namespace

void projectBounds(brep_fitter_impl& fitter, face_info& info) {
  for (face_bound_info& bound : info.bounds) {
    if (bound.vertexLoop || projectBound(fitter, info, bound)) continue;
    info.projectionFailed = true;
    if (info.face->getStepID())
      report("    Bad face ID: #%d (face index %d) Boundary ID: #%d\n", info.face->getStepID(),
             info.faceIndex, bound.bound->getStepID());
  }
  info.projectionFailed = info.projectionFailed || !splitOpenBounds(info);
  fitter.projectionFailedFaces += info.projectionFailed;
  info.surface->releaseSearchTree();
}

}  // namespace krModelDefn::impl
