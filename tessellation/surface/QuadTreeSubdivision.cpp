// Recursive bisection of the parameter rectangle, at knots first and then inside spans. Each patch
// is split once to measure it on 3 x 3 samples, and u and v are judged apart, so that a cylinder is
// divided in one direction only. A split that finds nothing is undone. Every sample is evaluated
// once: the time is linear in the spans and the leaves.
#include "tessellation/surface/QuadTreeSubdivision.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "krOS/AppOutput.h"
#include "tessellation/EvalContext.h"
#include "tessellation/curve/SplineSampling.h"

namespace krTess {

using krLinear::Normal;
using krLinear::Point2;
using enum SplitVerdict;

namespace {

constexpr int kU = 0, kV = 1;

struct AdaptivePatch {
  struct Direction {
    int firstKnot = 0, lastKnot = 0;
    int spanLevel = 0;  // how often its single span has been halved
    SplitVerdict verdict = Refine;
  };

  SurfaceQuad* quad = nullptr;  // null for a child that the split does not use
  std::array<Direction, 2> along;
  int depth = 0;
  double deviationScale = 1;
  bool isPartOfSpan = false;  // one that has an area

  bool isOpen(int axis) const { return along[axis].verdict != Accept; }
  bool isOpen() const { return isOpen(kU) || isOpen(kV); }
  bool isWithinSpan() const {
    return std::ranges::all_of(along,
                               [](const Direction& d) { return d.lastKnot - d.firstKnot == 1; });
  }
  void accept() { along[kU].verdict = along[kV].verdict = Accept; }
};

using Children = std::array<AdaptivePatch, 4>;

struct Cut {
  double value = 0;
  bool mayBeCrease = false;
};

// Corners and middles of a split patch; middles of a direction that is not split are null.
struct PatchGrid {
  SurfaceSample* samples[3][3] = {};  // by u, then by v

  SurfaceSample*& at(int axis, int along, int across) {
    return axis == kU ? samples[along][across] : samples[across][along];
  }
};

// The worst that the tests of one direction have seen.
struct Measures {
  double deviation = -1;
  double cosine = 1;
};

double ratio(double a, double b) {
  const double smaller = std::min(a, b);
  return std::abs(smaller) < krLinear::epsilonTol ? 1 : std::max(a, b) / smaller;
}

// The axis that is clearly worse, or -1.
int compareDeviations(const Measures& u, const Measures& v) {
  constexpr double kSimilar = 1.5;
  const double angleU = std::acos(std::min(u.cosine, 1.0));
  const double angleV = std::acos(std::min(v.cosine, 1.0));
  const double deviations = ratio(u.deviation, v.deviation), angles = ratio(angleU, angleV);
  if (deviations < kSimilar && angles < kSimilar) return -1;
  return (deviations > angles ? u.deviation > v.deviation : angleU > angleV) ? kU : kV;
}

class Subdivider {
 public:
  Subdivider(const krNQ::nqCompactSurface& surface, const TessellationProperties& properties,
             bool flipNormals, const std::array<SurfaceBreaks, 2>& breaks,
             SurfaceQuadAllocator& allocator, int maxQuads)
      : m_surface(surface),
        m_properties(properties),
        m_breaks(breaks),
        m_allocator(allocator),
        m_context(borrowContext(surface)),
        m_degrees{surface.degU, surface.degV},
        m_flipNormals(flipNormals),
        m_maxQuads(maxQuads) {}

  // Null when the tree would have too many quads.
  SurfaceQuad* run() {
    AdaptivePatch root;
    root.quad = createRootQuad();
    for (int axis : {kU, kV}) root.along[axis].lastKnot = m_breaks[axis].knots.size() - 1;
    subdividePatch(root);
    if (m_tooLarge) return nullptr;
    if (m_cutShort) root.quad->setCutShort();
    return root.quad;
  }

 private:
  // An edge on the axis of a turned part sweeps a wall that is only a line. Its normals are
  // rounding, and no division would make them agree. Each span is looked at, until one has an area.
  bool hasArea(const AdaptivePatch& patch) const {
    constexpr double kLeastWidth = 1e-8;  // of the length: well above rounding
    const auto& [u, v] = patch.along;
    const kr::vector<double>&us = m_breaks[kU].knots, &vs = m_breaks[kV].knots;
    for (int i = u.firstKnot + 1; i <= u.lastKnot; ++i)
      for (int j = v.firstKnot + 1; j <= v.lastKnot; ++j)
        for (const double share : {0.43, 0.81}) {
          krLinear::Point point;
          krLinear::Vector su, sv;
          m_surface.eval(m_context.get(), std::lerp(us[i - 1], us[i], share),
                         std::lerp(vs[j - 1], vs[j], share), &point.x, &su.x, &sv.x);
          su *= us[i] - us[i - 1], sv *= vs[j] - vs[j - 1];
          if (cross(su, sv).length() > kLeastWidth * (su.length2() + sv.length2())) return true;
        }
    return false;
  }

  SurfaceSample* evaluated(const Point2& uv, bool bothU, bool bothV) {
    SurfaceSample* sample = m_allocator.sampleAt(uv);
    if (sample->isInitialized()) return sample;
    sample->set(m_surface, m_context.get(), m_flipNormals, bothU, bothV);
    m_evaluated.push_back(sample);
    return sample;
  }

  SurfaceQuad* createRootQuad() {
    SurfaceQuad* root = m_allocator.newQuad(nullptr);
    const kr::vector<double>&us = m_breaks[kU].knots, &vs = m_breaks[kV].knots;
    for (int i = 0; i < 4; ++i) {
      SurfaceSample* corner =
          evaluated({i & 1 ? us.back() : us.front(), i & 2 ? vs.back() : vs.front()}, false, false);
      corner->setUBoundary();
      corner->setVBoundary();
      corner->setPoles(m_surface);
      root->setSample(i, corner);
    }
    const auto& corners = root->getSamples();
    if (m_surface.formU > 0 && std::ranges::none_of(corners, &SurfaceSample::isUPole))
      std::ranges::for_each(corners, &SurfaceSample::setUSeam);
    if (m_surface.formV > 0 && std::ranges::none_of(corners, &SurfaceSample::isVPole))
      std::ranges::for_each(corners, &SurfaceSample::setVSeam);
    return root;
  }

  void subdividePatch(AdaptivePatch& patch) {
    m_tooLarge = m_tooLarge || m_allocator.getNumQuads() > m_maxQuads;
    if (!patch.quad || m_tooLarge || !(patch.isPartOfSpan || hasArea(patch))) return patch.accept();
    AdaptivePatch child{nullptr, patch.along, patch.depth + 1,
                        patch.deviationScale * m_properties.getChordalDeviationMultiplier(),
                        patch.isWithinSpan()};
    Children children{child, child, child, child};
    const std::size_t numEvaluated = m_evaluated.size();
    if (splitStep(patch, children)) {
      for (AdaptivePatch& c : children) {
        for (int axis : {kU, kV}) c.along[axis].verdict = patch.along[axis].verdict;
        subdividePatch(c);
      }
    }
    mergePatch(patch, children);
    if (!patch.isOpen()) releaseSamplesInside(patch.quad->getUVBBox(), numEvaluated);
  }

  // Most samples of a surface with many spans only serve to measure; kept, they would crowd the
  // memory. Those on the border of a patch stay, for its neighbours.
  void releaseSamplesInside(const krLinear::Range2d& box, std::size_t first) {
    const auto release = [&](SurfaceSample* sample) {
      const auto [u, v] = sample->uv;
      const bool inside = box.min.x < u && u < box.max.x && box.min.y < v && v < box.max.y;
      if (inside) m_allocator.releaseSample(sample);
      return inside;
    };
    m_evaluated.erase(std::remove_if(m_evaluated.begin() + first, m_evaluated.end(), release),
                      m_evaluated.end());
  }

  // Splits and judges the patch. True when its children have to be looked at.
  bool splitStep(AdaptivePatch& patch, Children& children) {
    Cut cuts[2];
    for (int axis : {kU, kV})
      if (patch.isOpen(axis) && !choosePatchSplit(patch, axis, children, cuts[axis]))
        patch.along[axis].verdict = Accept;
    if (!patch.isOpen()) return false;

    PatchGrid grid = splitPatch(patch, cuts);
    createChildQuads(patch, grid, children);
    Measures measures[2];
    for (int axis : {kU, kV})
      if (patch.isOpen(axis))
        patch.along[axis].verdict =
            testDirection(patch, grid, axis, children[0].along[axis].spanLevel, measures[axis]);
    if (grid.samples[1][1])
      judgeDiagonals(patch, grid, children[0], measures);
    else if (const int closed = grid.samples[1][0] ? kV : kU;
             isTwisted(patch) || turnsAlong(grid, closed))
      patch.along[closed].verdict = Refine;
    return patch.isOpen();
  }

  // False when this direction may not be split any further.
  bool choosePatchSplit(const AdaptivePatch& patch, int axis, Children& children, Cut& cut) {
    const AdaptivePatch::Direction& range = patch.along[axis];
    if (range.lastKnot - range.firstKnot > 1) {
      const int middle = range.firstKnot + (range.lastKnot - range.firstKnot) / 2;
      cut = {m_breaks[axis].knots[middle],
             m_breaks[axis].multiplicities[middle] >= m_degrees[axis]};
      for (int i = 0; i < 4; ++i) {
        AdaptivePatch::Direction& half = children[i].along[axis];
        (i >> axis & 1 ? half.firstKnot : half.lastKnot) = middle;
      }
      return true;
    }
    const krLinear::Range2d box = patch.quad->getUVBBox();
    cut.value = box.mid()[axis];
    const double least = 10 * NQ_tol_knot;  // neighbouring numbers may be farther apart
    if (!(std::min(cut.value - box.min[axis], box.max[axis] - cut.value) >= least)) return false;
    if (range.spanLevel >= kMaxSpanHalvings) {
      m_cutShort = true;
      return false;
    }
    for (AdaptivePatch& child : children) ++child.along[axis].spanLevel;
    if (!m_properties.testMaxSpanSubdivision(range.spanLevel + 1)) return true;
    m_output(1,
             axis == kU ? "  reached max sub-span U recursion level: %d.\n"
                        : "  reached max sub-span V recursion level: %d.\n",
             m_properties.getMaxSpanSubdivisions());
    m_cutShort = true;
    return false;
  }

  PatchGrid splitPatch(const AdaptivePatch& patch, const Cut cuts[2]) {
    PatchGrid grid;
    auto& s = grid.samples;
    for (int i = 0; i < 4; ++i) s[i & 1 ? 2 : 0][i & 2] = patch.quad->getSample(i);
    const Cut &u = cuts[kU], &v = cuts[kV];
    for (int side : {0, 2}) {
      if (patch.isOpen(kU)) {
        const SurfaceSample& start = *s[0][side];
        s[1][side] = evaluated({u.value, start.uv.y}, u.mayBeCrease, start.isBothVNormals());
        s[1][side]->inheritSide(start, kV);
      }
      if (patch.isOpen(kV)) {
        const SurfaceSample& start = *s[side][0];
        s[side][1] = evaluated({start.uv.x, v.value}, start.isBothUNormals(), v.mayBeCrease);
        s[side][1]->inheritSide(start, kU);
      }
    }
    if (patch.isOpen(kU) && patch.isOpen(kV))
      s[1][1] = evaluated({u.value, v.value}, u.mayBeCrease, v.mayBeCrease);
    return grid;
  }

  void createChildQuads(const AdaptivePatch& patch, const PatchGrid& grid, Children& children) {
    const auto& s = grid.samples;
    const int width = patch.isOpen(kU) ? 1 : 2, height = patch.isOpen(kV) ? 1 : 2;
    for (int j = 0; j < 2; j += height) {
      for (int i = 0; i < 2; i += width) {
        SurfaceQuad* quad = children[i + 2 * j].quad = m_allocator.newQuad(patch.quad);
        quad->setSamples(s[i][j], s[i + width][j], s[i][j + height], s[i + width][j + height]);
      }
    }
    patch.quad->setSubQuads(children[0].quad, children[1].quad, children[2].quad, children[3].quad);
  }

  // Judges the two or three lines of the grid that run along the axis.
  SplitVerdict testDirection(const AdaptivePatch& patch, PatchGrid& grid, int axis, int spanLevel,
                             Measures& measures) const {
    using Sample = const SurfaceSample&;
    const TessellationProperties& p = m_properties;
    const auto anyLine = [&](auto test) {
      for (int line = 0; line < 3; ++line)
        if (grid.at(axis, 1, line) &&
            test(*grid.at(axis, 0, line), *grid.at(axis, 1, line), *grid.at(axis, 2, line)))
          return true;
      return false;
    };
    const auto tooLong = [&](Sample a, Sample, Sample b) {
      return p.testMaxChord(a.point, b.point);
    };
    const auto sags = [&](Sample a, Sample mid, Sample b) {
      return p.testChordDev(a.point, mid.point, b.point, patch.deviationScale, measures.deviation);
    };
    // The last line may be a crease, and beyond it lies another patch.
    const auto turns = [&](Sample a, Sample mid, Sample b) {
      const bool isLast = &b == grid.at(axis, 2, 2);
      return p.testNormalDev(a.normalOn(axis, false, isLast), mid.normalOn(axis, true, isLast),
                             measures.cosine) ||
             p.testNormalDev(mid.normalOn(axis, false, isLast), b.normalOn(axis, true, isLast),
                             measures.cosine);
    };
    const auto canSplit = [&](Sample a, Sample mid, Sample b) {
      const bool onPole = axis == kU ? mid.isVPole() : mid.isUPole();
      return onPole || p.testMinChord(a.point, mid.point) || p.testMinChord(mid.point, b.point);
    };

    if (anyLine(tooLong) || anyLine(sags) || anyLine(turns)) return Refine;
    if (patch.depth > 0 && !anyLine(canSplit)) return Accept;
    if (patch.depth < p.getMinSubdivisions()) return Refine;
    const bool hasManySpans = spanLevel == 0;
    return hasManySpans || mayHideBend(patch, grid, axis) ? Probe : Accept;
  }

  // Two ends with their normals and the middle fix a curve of degree 4, and so tell how high over
  // the chord its quarters must lie. An S may cross the chord halfway.
  bool mayHideBend(const AdaptivePatch& patch, PatchGrid& grid, int axis) const {
    const double sag = patch.deviationScale * m_properties.getChordalDeviation();
    if (sag < 0) return false;
    for (int line = 0; line < 3; ++line) {
      if (!grid.at(axis, 1, line)) continue;
      const SurfaceSample &start = *grid.at(axis, 0, line), &middle = *grid.at(axis, 1, line),
                          &end = *grid.at(axis, 2, line);
      const bool isLast = line == 2;  // there the patch lies on the side of smaller parameters
      const krLinear::Vector chord = end.point - start.point;
      const double length2 = chord.length2();
      if (!(length2 > krLinear::epsilon2Tol)) continue;
      const krLinear::Vector offset = middle.point - start.point;
      const double height =
          (offset - chord * (offset * chord / length2)) * middle.normalOn(axis, false, isLast);
      const double atStart = rise(-(chord * start.normalOn(axis, false, isLast)), length2);
      const double atEnd = rise(chord * end.normalOn(axis, true, isLast), length2);
      const double mean = 9 / 16.0 * height + 3 / 128.0 * (atStart + atEnd);
      if (std::abs(mean) + 3 / 64.0 * std::abs(atStart - atEnd) > sag) return true;
    }
    return false;
  }

  // What a curve would rise over its chord's length if it went on as it begins. `fall` is the share
  // of the chord along the normal.
  static double rise(double fall, double length2) {
    constexpr double kSteepest = 1e-6;
    return fall / std::sqrt(std::max(1 - fall * fall / length2, kSteepest));
  }

  // A patch may be straight along both axes and yet twisted or domed.
  void judgeDiagonals(AdaptivePatch& patch, const PatchGrid& grid, const AdaptivePatch& child,
                      const Measures measures[2]) const {
    SplitVerdict &u = patch.along[kU].verdict, &v = patch.along[kV].verdict;
    bool twisted = false;
    if ((u == Refine && v == Refine) || testDiagonal(patch, grid, child, twisted)) return;
    if (twisted) {
      u = v = Refine;
    } else if (u != Refine && v != Refine) {
      const int worse = compareDeviations(measures[kU], measures[kV]);
      if (worse != kV) u = Refine;
      if (worse != kU) v = Refine;
    }
  }

  // For a patch without a centre, since one direction has been accepted: a twist may have been
  // hidden by the bend of the other one. Two triangles miss a twisted quad by half the gap between
  // its diagonals.
  bool isTwisted(const AdaptivePatch& patch) const {
    const double deviation = m_properties.getChordalDeviation();
    if (!m_properties.getTestSurfaceDiagonalCriteria() || deviation < 0) return false;
    const auto [s0, s1, s2, s3] = patch.quad->getSamples();
    const Normal across(cross(s3->point - s0->point, s2->point - s1->point));
    return std::abs((s1->point - s0->point) * across) / 2 > patch.deviationScale * deviation;
  }

  // The same for the normals: an accepted direction may turn between the lines that it was judged
  // on, as a duct does from oval to round. Its middles are missing, so half of the turn counts.
  bool turnsAlong(PatchGrid& grid, int axis) const {
    double cosine = 1;
    for (int line = 0; line < 3; ++line) {
      const bool isLast = line == 2;
      const Normal &start = grid.at(axis, 0, line)->normalOn(axis, false, isLast),
                   &end = grid.at(axis, 2, line)->normalOn(axis, true, isLast);
      const Normal middle(start * end < 0 ? start - end : start + end);
      if (m_properties.testNormalDev(start, middle, cosine)) return true;
    }
    return false;
  }

  // True when the patch passes.
  bool testDiagonal(const AdaptivePatch& patch, const PatchGrid& grid, const AdaptivePatch& child,
                    bool& twisted) const {
    const TessellationProperties& p = m_properties;
    if (!p.getTestSurfaceDiagonalCriteria()) return true;
    if (p.testMaxSpanSubdivision(std::max(child.along[kU].spanLevel, child.along[kV].spanLevel))) {
      m_output(1, "  meets Criteria Diagonal reached max set recursion limit: %d.\n",
               p.getMaxSpanSubdivisions());
      return true;
    }
    const auto& s = grid.samples;
    const SurfaceSample &s00 = *s[0][0], &s10 = *s[2][0], &s01 = *s[0][2], &s11 = *s[2][2];
    const SurfaceSample& centre = *s[1][1];
    double rising = 0, falling = 0, cosine = 1;
    const bool risingFails = p.testChordDev(s00.point, s10.point, s11.point, s01.point,
                                            centre.point, patch.deviationScale, rising);
    const bool fallingFails = p.testChordDev(s10.point, s11.point, s01.point, s00.point,
                                             centre.point, patch.deviationScale, falling);
    twisted = risingFails && fallingFails && (rising > 0) != (falling > 0);
    if (risingFails || fallingFails) return false;
    return !(p.testNormalDev(s00.normal, centre.normalBelowLeft, cosine) ||
             p.testNormalDev(centre.normal, s11.normalBelowLeft, cosine) ||
             p.testNormalDev(s10.normalLeft, centre.normalBelow, cosine) ||
             p.testNormalDev(centre.normalLeft, s01.normalBelow, cosine));
  }

  void mergePatch(AdaptivePatch& patch, const Children& children) {
    for (int axis : {kU, kV}) {
      SplitVerdict& verdict = patch.along[axis].verdict;
      const auto isOpen = [axis](const AdaptivePatch& child) { return child.isOpen(axis); };
      if (verdict == Probe) verdict = std::ranges::any_of(children, isOpen) ? Refine : Accept;
      if (verdict == Refine) patch.quad->setSplit(axis);
    }
    if (patch.isOpen()) return;
    for (const AdaptivePatch& child : children)
      if (child.quad) m_allocator.releaseQuad(child.quad);
    patch.quad->setSubQuads(nullptr, nullptr, nullptr, nullptr);
  }

  const krNQ::nqCompactSurface& m_surface;
  const TessellationProperties& m_properties;
  const std::array<SurfaceBreaks, 2>& m_breaks;
  SurfaceQuadAllocator& m_allocator;
  const krOS::AppOutput& m_output = krOS::AppOutput::getInstance();
  const SurfaceContext m_context;
  const int m_degrees[2];
  const bool m_flipNormals;
  const int m_maxQuads;
  bool m_cutShort = false, m_tooLarge = false;
  std::vector<SurfaceSample*> m_evaluated;  // those in use, the oldest first
};

// Whether the settings ask for lengths that the mesh's floats can't tell on a surface of that size.
bool areFinerThanFloats(const krNQ::nqCompactSurface& surface,
                        const TessellationProperties& properties) {
  krLinear::Range3d box;
  surface.getBoundingBox(&box.min.x, &box.max.x);
  const double least = std::numeric_limits<float>::epsilon() / 8 * box.size().asVector().length();
  return std::ranges::any_of(
      std::array{properties.getChordalDeviation(), properties.getMaxChordLength()},
      [least](double length) { return length > 0 && length < least; });
}

// So that about half as many quads are needed.
void makeCoarser(TessellationProperties& properties) {
  properties.scaleTolerances(0.5);
  const double degrees = std::numbers::sqrt2 * properties.getNormalTolerance();
  properties.setNormalTolerance(degrees < 90 ? degrees : -1);
  properties.setMinSubdivisions(properties.getMinSubdivisions() - 1);
}

}  // namespace

SurfaceQuad* subdivideSurface(const krNQ::nqCompactSurface& surface,
                              const TessellationProperties& properties, bool flipNormals,
                              const std::array<SurfaceBreaks, 2>& breaks,
                              SurfaceQuadAllocator& allocator, int maxQuads) {
  const auto build = [&](const TessellationProperties& p) {
    return Subdivider(surface, p, flipNormals, breaks, allocator, maxQuads).run();
  };
  if (SurfaceQuad* root = build(properties)) return root;
  // A tree that ended where the memory does would be fine on one side and folded on the other.
  krOS::AppOutput::getInstance().error(
      "Error: Adaptive surface tessellation: maximum number of quads exceeded.\n");
  TessellationProperties coarser = properties;
  SurfaceQuad* root = nullptr;
  while (!root) {
    allocator.clear();
    do makeCoarser(coarser);  // a surface of 1e30 would take a hundred trees
    while (areFinerThanFloats(surface, coarser));
    root = build(coarser);
  }
  root->setCutShort();
  return root;
}

bool promisesDeviation(const TessellationProperties& properties, const SurfaceQuad& root) {
  return properties.isAdaptive() && properties.getChordalDeviation() > 0 &&
         properties.getChordalDeviationMultiplier() <= 1 &&
         properties.getTestSurfaceDiagonalCriteria() && !root.isCutShort();
}

}  // namespace krTess
