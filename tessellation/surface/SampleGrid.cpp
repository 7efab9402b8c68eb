/*
 * Lays a rectangular grid of parameters over a surface, evaluates a sample at each crossing and
 * turns the result into triangles or a quad tree. The parameters come from dividing the stretches
 * between breaks or from adaptively sampled lines. Both ways pass through placeAndSample, which
 * refuses unusable domains, lets the caller place the parameters and only then evaluates them. The
 * outer rows and columns are marked last. Triangles and quads find their corners by index, so
 * parameters and samples must not change in between.
 */
#include "tessellation/surface/SampleGrid.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "tessellation/PhaseTimer.h"
#include "tessellation/curve/SplineSampling.h"
#include "tessellation/plane/Predicates.h"
#include "tessellation/surface/QuadTreeMesher.h"
#include "tessellation/surface/TessQuadTreeSampleCollector.h"

namespace krTess {

using krLinear::Range2d;
using krNQ::nqCompactSurface;
using Parameters = kr::vector<double>;
using SampleType = TessellationProperties::sampleType;

namespace {

bool isClosed(const nqCompactSurface& surface, int axis) {
  return (axis ? surface.formV : surface.formU) > 0;
}

Parameters distinctKnots(const nqCompactSurface& surface, int axis) {
  Parameters knots;
  kr::vector<int> multiplicities;
  getSurfaceBreaks(surface, axis, knots, multiplicities);
  return knots;
}

// The values between which samples are spread evenly.
Parameters breaksOf(const nqCompactSurface& surface, int axis, SampleType type) {
  const Range2d domain = domainOf(surface);
  switch (type) {
    case TessellationProperties::kSampleG1Segments:
      // The curve is taken at the low end of the other direction, but the predicate judges each
      // value on three lines across the surface.
      return tangentBreaks(srfIsoSplineWrapper(surface, axis, domain.min[1 - axis]),
                           [&](double t) { return isIsoLineTangentContinuous(surface, axis, t); });
    case TessellationProperties::kSamplePerSpan:
    case TessellationProperties::kSampleKnotValues:
      return distinctKnots(surface, axis);
    default:
      return {domain.min[axis], domain.max[axis]};
  }
}

// Lowers both counts until the grid is small enough, or has no more than its breaks.
void limitCounts(const Parameters breaks[2], std::array<int, 2>& counts) {
  // Neighbouring stretches share a break: 5 breaks with 4 samples per stretch give 4 * 3 + 1 = 13
  // lines. The 1.0 makes this a double, so the product of both directions cannot overflow an int.
  const auto lines = [&](int axis) { return (breaks[axis].size() - 1.0) * (counts[axis] - 1) + 1; };
  // The square root shares the reduction between both directions. Rounding down and the floor of 2
  // make one round inexact, hence the loop. It ends at counts of 2 even if the breaks alone exceed
  // the limit.
  while (lines(0) * lines(1) > kMaxFixedSamples && std::max(counts[0], counts[1]) > 2) {
    const double factor = std::sqrt(kMaxFixedSamples / (lines(0) * lines(1)));
    for (int& count : counts) count = std::max(2, int(count * factor));
  }
}

// Raises the counts to what degree and closedness demand before limiting them, so the size limit
// has the last word over the minimum. Close parameters go after that, and the grid may end up with
// fewer lines than the counts promise.
void placeBetweenBreaks(const nqCompactSurface& surface, SampleType type, std::array<int, 2> counts,
                        double tolerance, SampleGrid& grid) {
  const Parameters breaks[] = {breaksOf(surface, 0, type), breaksOf(surface, 1, type)};
  for (int axis : {0, 1})
    counts[axis] = minimumSampleCount(axis ? surface.degV : surface.degU, isClosed(surface, axis),
                                      breaks[axis], counts[axis]);
  limitCounts(breaks, counts);
  for (int axis : {0, 1}) {
    Parameters& parameters = axis ? grid.vParams : grid.uParams;
    parameters = fixedParameters(breaks[axis], counts[axis]);
    removeCloseParameters(parameters, tolerance);
  }
}

Parameters adaptiveParameters(const splineWrapper& curve,
                              const TessellationProperties& properties) {
  kr::vector<krLinear::Point> points;
  Parameters parameters, knots;
  kr::vector<int> multiplicities;
  // Only the parameters are kept, since sampleSurfaceGrid evaluates the surface itself.
  tesselate_spline_adaptive(curve, properties, points, parameters, knots, multiplicities);
  return parameters;
}

// Of the line along the axis that needs the most, among the middle one and those at knots.
Parameters densestIsoLine(const nqCompactSurface& surface, int axis,
                          const TessellationProperties& properties) {
  const auto along = [&](double fixed) {
    return adaptiveParameters(srfIsoSplineWrapper(surface, axis, fixed), properties);
  };
  Parameters densest = along(domainOf(surface).mid()[1 - axis]);
  Parameters knots = distinctKnots(surface, 1 - axis);
  // On a closed surface the last knot's line coincides with the first one, so it need not be
  // sampled again.
  if (isClosed(surface, 1 - axis)) knots.eraseBack();
  for (double knot : knots)
    if (Parameters line = along(knot); line.size() > densest.size()) densest.swap(line);
  return densest;
}

// Thins the list in place but keeps both ends: indices 0 to 5 become 0, 2, 4, 5, and 0 to 4 become
// 0, 2, 4. Reading runs ahead of writing, so no value is lost. A list of two stays as it is.
void dropEveryOther(Parameters& parameters) {
  const int n = parameters.size();
  for (int i = 1; i <= n / 2; ++i) parameters[i] = parameters[std::min(2 * i, n - 1)];
  parameters.setSize(n / 2 + 1);
}

void placeAdaptively(const nqCompactSurface& surface, const TessellationProperties& properties,
                     SampleGrid& grid) {
  Parameters &us = grid.uParams, &vs = grid.vParams;
  us = densestIsoLine(surface, 0, properties);
  vs = densestIsoLine(surface, 1, properties);
  // A bilinear patch with a raised corner has straight lines in u and v but a curved diagonal.
  // Each parameter on the diagonal therefore adds one u and one v.
  if (us.size() == 2 && vs.size() == 2) {  // straight both ways, but perhaps twisted
    const srfDiagonalSplineWrapper diagonal(surface);
    us.clear(), vs.clear();
    for (double t : adaptiveParameters(diagonal, properties)) {
      us.append(diagonal.uvAt(t).x);
      vs.append(diagonal.uvAt(t).y);
    }
  }
  // The longer list is thinned first, which keeps the two directions balanced. The product is
  // formed in double, as it may not fit an int.
  while (double(us.size()) * vs.size() > kMaxFixedSamples)
    dropEveryOther(us.size() > vs.size() ? us : vs);
}

template <class Place>
bool placeAndSample(const nqCompactSurface& surface, bool flipNormals, SampleGrid& grid,
                    Place place) {
  const krLinear::Point2 size = domainOf(surface).size();
  // The condition is negated so that a size that is not a number is refused too. An infinite size
  // shows up in the sum. The grid is untouched on refusal.
  if (!(size.x > NQ_tol_knot && size.y > NQ_tol_knot && std::isfinite(size.x + size.y)))
    return false;
  PhaseTimer timer(3);
  place();
  sampleSurfaceGrid(surface, flipNormals, grid);
  timer.report("    Surface tessellation elapsed time: %s\n");
  return true;
}

// A sample with the flags of the side of the domain at the axis's minimum or maximum.
SurfaceSample sideFlags(const nqCompactSurface& surface, int axis, bool atMaximum) {
  const Range2d domain = domainOf(surface);
  // Probes the side at its middle, because a corner may also lie on a pole of the other direction.
  const auto isPoleAt = [&](bool maximum) {
    krLinear::Point2 uv = domain.mid();
    uv[axis] = (maximum ? domain.max : domain.min)[axis];
    return surface.atPole(uv.x, uv.y);
  };
  SurfaceSample side;
  axis ? side.setVBoundary() : side.setUBoundary();
  if (isPoleAt(atMaximum)) axis ? side.setVPole() : side.setUPole();
  // A pole at either end rules out the seam flag for both sides of this axis.
  if (isClosed(surface, axis) && !isPoleAt(false) && !isPoleAt(true))
    axis ? side.setVSeam() : side.setUSeam();
  return side;
}

void markSide(const nqCompactSurface& surface, int axis, bool atMaximum, SampleGrid& grid) {
  const Parameters& along = axis ? grid.vParams : grid.uParams;
  const int line = atMaximum ? along.size() - 1 : 0;
  const Range2d domain = domainOf(surface);
  // The outermost line counts as a side only if it really reaches the end of the domain.
  if (std::abs(along[line] - (atMaximum ? domain.max : domain.min)[axis]) > krLinear::epsilonTol)
    return;
  const SurfaceSample side = sideFlags(surface, axis, atMaximum);
  for (int k = 0; k < (axis ? grid.uParams : grid.vParams).size(); ++k)
    (axis ? grid.at(k, line) : grid.at(line, k)).inheritSide(side, axis);
}

struct IndexRange {
  int first, last;

  bool isOneCell() const { return last - first <= 1; }
  // Both halves include the middle index, as adjacent quads share samples: {0, 5} gives {0, 2} and
  // {2, 5}. A single cell {3, 4} has itself as lower half and the empty {4, 4} as upper half.
  IndexRange half(bool upper) const {
    const int middle = isOneCell() ? last : first + (last - first) / 2;
    return upper ? IndexRange{middle, last} : IndexRange{first, middle};
  }
};

// Halves the index ranges until one cell is left. An empty range gives null, which is how a quad
// that is split in one direction gets only two sub-quads. With 4 by 2 parameters the root covers
// {0, 3} by {0, 1}, splits in u alone and has sub-quads 0 and 1.
SurfaceQuad* buildGridQuad(SampleGrid& grid, IndexRange u, IndexRange v, SurfaceQuad* parent,
                           SurfaceQuadAllocator& allocator) {
  if (u.first == u.last || v.first == v.last) return nullptr;
  SurfaceQuad* quad = allocator.newQuad(parent);
  quad->setSamples(&grid.at(u.first, v.first), &grid.at(u.last, v.first), &grid.at(u.first, v.last),
                   &grid.at(u.last, v.last));
  if (u.isOneCell() && v.isOneCell()) return quad;
  if (!u.isOneCell()) quad->setSplitU();
  if (!v.isOneCell()) quad->setSplitV();
  SurfaceQuad* sub[4];
  // Bit 0 of the index picks the upper half in u and bit 1 that in v, which matches the numbering
  // of the corners.
  for (int i = 0; i < 4; ++i)
    sub[i] = buildGridQuad(grid, u.half(i & 1), v.half(i & 2), quad, allocator);
  quad->setSubQuads(sub[0], sub[1], sub[2], sub[3]);
  return quad;
}

}  // namespace

bool sampleSurfaceFixed(const nqCompactSurface& surface, bool flipNormals,
                        const TessellationProperties& properties, double tolerance,
                        SampleGrid& grid) {
  const SampleType type = properties.getSampleType();
  // Two samples per stretch are just its ends, so the knots are the only lines asked for.
  const int n = type == properties.kSampleKnotValues ? 2 : properties.getNumSamples();
  return placeAndSample(surface, flipNormals, grid, [&] {
    if (type == properties.kSampleAdaptiveMidPoints)
      placeAdaptively(surface, properties, grid);
    else
      placeBetweenBreaks(surface, type, {n, n}, tolerance, grid);
  });
}

bool sample_surface_fixed_domain(const nqCompactSurface& surface, bool flipNormals, int nU, int nV,
                                 kr::vector<SurfaceSample>& samples, Parameters& uParams,
                                 Parameters& vParams, double tolerance) {
  SampleGrid grid;
  const bool sampled = placeAndSample(surface, flipNormals, grid, [&] {
    placeBetweenBreaks(surface, TessellationProperties::kSampleEntireDomain, {nU, nV}, tolerance,
                       grid);
  });
  // On refusal the local grid is still empty, so the swaps leave the caller's three lists empty.
  // Otherwise the sizes of the parameter lists tell the real counts, which may differ from nU and
  // nV.
  samples.swap(grid.samples);
  uParams.swap(grid.uParams);
  vParams.swap(grid.vParams);
  return sampled;
}

void sampleSurfaceGrid(const nqCompactSurface& surface, bool flipNormals, SampleGrid& grid) {
  grid.samples.clear();
  grid.samples.reserve(grid.uParams.size() * grid.vParams.size());
  const SurfaceContext context = borrowContext(surface);
  for (double v : grid.vParams) {
    for (double u : grid.uParams) {
      SurfaceSample* sample = grid.samples.appendAndReturnPtr();
      sample->uv.set(u, v);
      sample->set(surface, context.get(), flipNormals, false, false);
    }
  }
  // markSide reads the first and last parameter, so both lists must have entries.
  if (grid.samples.isEmpty()) return;
  for (int axis : {0, 1})
    for (bool atMaximum : {false, true}) markSide(surface, axis, atMaximum, grid);
}

bool isIsoLineTangentContinuous(const nqCompactSurface& surface, int axis, double value) {
  const Range2d domain = domainOf(surface);
  // A kink on one of the three lines is enough to answer no.
  return std::ranges::all_of(std::array{0.2, 0.4, 0.6}, [&](double share) {
    const double across = std::lerp(domain.min[1 - axis], domain.max[1 - axis], share);
    return isTangentContinuous(srfIsoSplineWrapper(surface, axis, across), value);
  });
}

bool meshSampleGrid(SampleGrid& grid, bool strips, krGeom::CompactMesh* mesh) {
  const int nU = grid.uParams.size(), nV = grid.vParams.size();
  if (!mesh || mesh->getNumVertices() > 0 || grid.samples.size() != nU * nV) return false;
  compactMeshWorkSpace workSpace;
  // Samples get their vertex index before triangles are made from them.
  for (SurfaceSample& sample : grid.samples) sample.index = workSpace.load(sample);
  for (int j = 0; j + 1 < nV; ++j) {
    for (int i = 0; i + 1 < nU; ++i) {
      // Both triangles share the diagonal from (i, j) to (i + 1, j + 1) and run counterclockwise
      // in the parameter plane.
      workSpace.addTriangle(grid.at(i, j), grid.at(i + 1, j), grid.at(i + 1, j + 1));
      workSpace.addTriangle(grid.at(i + 1, j + 1), grid.at(i, j + 1), grid.at(i, j));
    }
  }
  if (workSpace.triangles.isEmpty()) return false;
  workSpace.toCompactMesh(*mesh);
  if (strips) buildTriangleStrips(mesh);
  return true;
}

SurfaceQuad* buildGridQuadTree(SampleGrid& grid, SurfaceQuadAllocator& allocator) {
  if (grid.samples.isEmpty()) return nullptr;
  // The ranges hold sample indices, so a grid with a single row or column has an empty range and
  // yields null.
  return buildGridQuad(grid, {0, grid.uParams.size() - 1}, {0, grid.vParams.size() - 1}, nullptr,
                       allocator);
}

}  // namespace krTess
