#pragma once

#include <vector>

#include "modeldefn/brepfit/geometry.h"

namespace krModelDefn {

// A point of a loop's curve in (u, v). The arrays hold u, then v.
struct seamPoint {
  enum place { interior, unsure, seam };  // unsure: near the seam
  // Along: on a line on which this coordinate is constant.
  enum heading { unknown, along, decreasing, increasing };

  krLinear::Point2 uv;
  krLinear::Vector2 tangent;  // of unit length, after scaling (u, v) to lengths in space
  place position[2] = {interior, interior};
  heading direction[2] = {unknown, unknown};
  bool singular[2] = {};  // it lies on a pole side of this coordinate, so the other one is free
  bool resolved[2] = {};
  bool junctionDone[2] = {};
  double reach = 0;            // this near to the seam it lies on it
  bool onSpeck[2] = {};        // an end of a curve so short that all of it lies on the seam
  bool badProjection = false;  // it has no foot, or no direction there

  bool isDone() const { return resolved[0] && resolved[1]; }
  bool isOpen(int c) const { return !badProjection && !resolved[c]; }
  bool isNearSeam(int c) const { return position[c] != interior; }
  bool isAlong(int c) const { return direction[c] == along; }
};

// A point on the seam of a closed patch has two places in (u, v). This chooses one for both ends of
// every curve of a loop, so that the curves stay inside the domain, meet where they can, and run
// counter-clockwise where they follow the seam. It borrows all that it is given.
class brep_resolve_seam {
 public:
  using curve_list = std::vector<kr::Reference<b_spline_curve>>;

  struct settings {
    double tolerance;    // points this near to the seam lie on it
    double maxDistance;  // points farther from the patch have no foot; negative: no limit
    // The face is known to lie to the left of the loop, even if the loop would close without that.
    bool trustDirection;
  };

  // `originals` are the curves before their ends were moved, and give the directions.
  brep_resolve_seam(const b_spline_surface& patch, const std::vector<impl::pole>& poles,
                    const curve_list& curves, const curve_list& originals, const settings& wanted);

  bool resolve();  // false if a point has no foot or can't be settled
  int getFailedProjectionCount() const { return m_failedProjections; }
  // Null where the projection of the curve has to find its end by itself.
  const double* getStartUV(int i) const { return uvOf(m_curves[i].start); }
  const double* getEndUV(int i) const { return uvOf(m_curves[i].end); }

 private:
  struct curve_points {
    seamPoint start, middle, end;
    bool shortIsoCurve = false;
  };
  // One coordinate of one end of a curve, with the points that the rules look at.
  struct open_end {
    int curve, c;
    bool isStart;
    seamPoint& point;
    const seamPoint &middle, &other, &neighbour;
  };
  using rule = bool (brep_resolve_seam::*)(const open_end&);  // true if it settles the coordinate

  static const double* uvOf(const seamPoint& end) { return end.isDone() ? &end.uv.x : nullptr; }
  seamPoint& endBefore(int i) { return (i ? m_curves[i - 1] : m_curves.back()).end; }
  seamPoint& startBehind(int i) { return m_curves[(i + 1) % m_curves.size()].start; }
  double nearerDomainEnd(int c, double x) const;
  double fartherDomainEnd(int c, double x) const;

  // Projection and classification.
  bool findFoot(const krLinear::Point& p, krLinear::Point2& uv);
  seamPoint projectSeamPoint(int i, double share);
  seamPoint projectEnd(int i, bool isStart);
  bool wrapsAt(int c, const krLinear::Point2& uv) const;
  void classifySeamPosition(seamPoint& point, const krLinear::Point& p) const;
  void classifyTangent(seamPoint& point, int i, double share, const krLinear::Point2& toward) const;
  void markSpecks(int i);
  void initMiddle(int i, const double* patchLengths);

  // The rules, in the order in which they are tried.
  bool tangentRule(const open_end& at);
  bool neighbourRule(const open_end& at);
  bool alongSeamCopyRule(const open_end& at);
  bool alongSeamNearestRule(const open_end& at);
  bool unsureMiddleRule(const open_end& at);
  bool poleMiddleRule(const open_end& at);
  bool marchRule(const open_end& at);
  bool alongSeamTravelRule(const open_end& at);
  bool poleNeighbourRule(const open_end& at);
  bool farthestUnsureRule();

  bool hasOpenEnd() const;
  void settleOpenEnds();
  bool apply(rule tried);
  bool iterate();
  bool changeSideIf(const open_end& at, bool change) const;
  double seamSideFromTangent(const open_end& at) const;
  double marchTowardEnd(const open_end& at);
  bool runsAlongSeam(int i, int c) const;
  void applyTravelSide(int i, int c);
  bool applyNeighbourSide(int i, int c);
  void reconcileJunction(int c, seamPoint& end, seamPoint& start) const;
  void reconcileJunctions(int i);
  void finishAlongSeamCurve(int i, int c);
  void attachSpecks(int c);

  const b_spline_surface& m_patch;
  const curve_list &m_inSpace, &m_originals;
  const settings m_settings;
  const parametric_domain m_domains[2];
  const std::vector<impl::pole>& m_poles;
  double m_scales[2] = {1, 1};
  std::vector<curve_points> m_curves;
  int m_failedProjections = 0;
  // Consecutive curves share a point, whose foot is searched once.
  std::optional<std::pair<krLinear::Point, krLinear::Point2>> m_lastFoot;
};

}  // namespace krModelDefn
