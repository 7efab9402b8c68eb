#pragma once

#include <array>

#include "kr/ReferenceCount.h"
#include "modeldefn/curvenet/surfacing/CNetEdge.h"
#include "modeldefn/nqvalues/Geometry.h"

namespace krModeling {

class CNetFaceInfo;

// A four-sided face of a network; FaceSides.h numbers its sides and corners. It first gets a
// quintic patch that agrees with its sides at the corners only, then a final surface that follows
// them. It owns both. All but the accessors need the four edges.
class CNetFace {
 public:
  using Vector = krLinear::Vector;
  using SurfacePoint = nqv::SurfacePoint;

  // A unit normal and its partial derivatives.
  struct NormalPartials {
    Vector normal, u, v;
    bool atPole = false;
  };

  // The tolerances of all faces in the process: the distance to the curves, the distance and the
  // sine of the angle to the neighbours. smTolG2 is only stored. They must not change while a
  // network is surfaced.
  static double smTolEd, smTolG0, smTolG1, smTolG2;
  static void SetTolerances(double dist, double ang);
  static void GetTolerances(double* ed, double* g0, double* g1, double* g2);

  // The face holds `infoStore`, which keeps the info alive.
  explicit CNetFace(CNetFaceInfo* info = nullptr, const kr::ReferenceCount* infoStore = nullptr)
      : m_info(info), m_infoStore(infoStore) {}

  const kr::vector<CNetEdge*>& EdgeList() const { return m_edges; }
  CNetEdge* Edge(int side) const { return m_edges[side]; }
  CNetEdge* const* Begin() const { return m_edges.begin(); }
  CNetEdge* const* End() const { return m_edges.end(); }
  int SideOf(const CNetEdge* edge) const;  // 0 for an edge of another face
  void AddEdge(CNetEdge* edge);
  void SwapEdges(int i, int j) { std::swap(m_edges[i], m_edges[j]); }

  int Order() const { return m_order; }  // the place in the network, once that has numbered them
  void Order(int order) { m_order = order; }
  CNetFaceInfo* FaceInfo() const { return m_info; }
  void FaceInfo(CNetFaceInfo* info) { m_info = info; }
  bool Quadrified() const { return m_quadrified; }  // a part of a face that was split
  void Quadrified(bool quadrified) { m_quadrified = quadrified; }
  // Above 0: the final surface gets this many equal spans, whatever its error.
  int NUfixed() const { return m_fixedSpans[0]; }
  void NUfixed(int spans) { m_fixedSpans[0] = spans; }
  int NVfixed() const { return m_fixedSpans[1]; }
  void NVfixed(int spans) { m_fixedSpans[1] = spans; }

  // The face's surfaces, over the unit square. The setters take the surface over and delete the old
  // one.
  nq_surface* QuinticBezier() const { return m_quintic; }
  void QuinticBezier(nq_surface* patch) { m_quintic.reset(patch); }
  nq_surface* FinalSurface() const { return m_final; }
  void FinalSurface(nq_surface* surface) { m_final.reset(surface); }
  void DeleteFinalSurface() { m_final.reset(); }

  // ---- Orientation (FaceFlow.cpp)

  int ForceConsistentEdgeFlow();  // -1 when edges had to be moved or turned, else 0
  void ReverseUV();               // turns the normal round
  bool AdjacentToFace(const CNetFace* face) const;
  // 1 oriented like the face across that segment, -1 not, 0 when there is none that is visited.
  // `visited` goes by Order.
  int CheckFaceOrientation(int side, int segment, const std::vector<bool>& visited) const;

  // ---- The plain surface through the sides (FourSidedSurface.cpp); results are the caller's

  nq_surface* Build4SidedSurface() const;
  double AssignComplexityNum() const;  // a mean of its curvatures
  // Ruled between its first two rows of control points along a side, which is v = 0. With `tilt` it
  // is bent to have that normal next to that point.
  nq_surface* EdgeToRibbonSrf(int side, bool tilt, const Vector& point, const Vector& normal) const;

  // ---- The quintic patch (QuinticPatch.cpp)

  void ComputeQuinticBezier();
  nq_surface* QuinticToCubicBezier() const;  // the caller's; the same corners, partials and twists
  // Flattens the second derivative along a side at one of its corners.
  void Adjust_QuinticBezier_crn_P2(int side, int corner, CNetNetworkSegment::Flattening mode,
                                   const Vector& normal);

  // ---- The final surface (FinalSurface.cpp, FitStatus.cpp)

  // Follows the final surfaces that neighbours have already. 1 when all sides are within the
  // tolerances, else 0; the surface is stored either way. One that is folded, as in an outline that
  // a drag has turned over, counts as out of tolerance on all sides. Needs the quintic patch.
  int ComputeFinalSurface();
  // 1 within the tolerances, else -1. g0 and g1 tell the same of position and tangency; g1 is 0
  // where none was asked for. An edge is judged by its fit values, a segment by both its faces
  // and its curve as it was drawn.
  static int EdgeFitStatus(const CNetEdge* edge, int* g0, int* g1);
  int EdgeFitStatus(int side, int* g0, int* g1) const { return EdgeFitStatus(Edge(side), g0, g1); }
  int SegmentFitStatus(const CNetNetworkSegment* segment, int* g0, int* g1) const;
  int SegmentFitStatus(int side, int segment, int* g0, int* g1) const;
  // The graver of the alerts on both sides.
  static int SegmentContinuityAlert(const CNetNetworkSegment* segment);
  int SegmentContinuityAlert(int side, int segment) const;

  // ---- Corners and neighbours (CNetFace.cpp)

  int WhichCorner(const Vector& point) const;  // the quintic patch's nearest
  Vector EvalCornerPoint(int corner) const;
  // The two sides that leave a corner, as if they were run through at unit speed.
  std::array<CNetCurvePoint, 2> EvalCornerEdges(int corner) const;
  // Whether that one of them is to be tangent to a neighbour with a patch.
  bool CornerAdjacencyAllowed(int corner, int which) const;
  std::optional<NormalPartials> SrfCornerNorm(int corner) const;  // of the quintic patch
  // The normal with its partials; at a pole the limit from the side of the rising parameter, with
  // partials zero.
  static std::optional<NormalPartials> calcSrfN_Nu_Nv(const SurfacePoint& at);

  // All are false or null for a null segment.
  static bool TwinQuinticBezierExists(const CNetEdgeSegment* segment);
  static bool TwinFinalSurfaceExists(const CNetEdgeSegment* segment);
  static bool TwinContactSurfaceExists(const CNetEdgeSegment* segment);
  static nq_surface* GetTwinContactSurface(const CNetEdgeSegment* segment);
  // Whether the side asks for tangency and the edge across that segment does not.
  bool Detect_segG1_twinSegG0(int side, int segment) const;
  // Whether the side ends in the middle of a side of a neighbour that has its final surface.
  bool EdgeEnd_is_TVertex(int side, CNetEnd end) const;
  // Whether at an end of a tangent side the normal is over 1 degree off the neighbour's.
  bool Detect_vertex_N_error(int side, int segment) const;

 private:
  kr::vector<CNetEdge*> m_edges;
  krNQ::OwnedSurface m_quintic, m_final;
  CNetFaceInfo* m_info;
  kr::Reference<const kr::ReferenceCount> m_infoStore;
  int m_order = -1;
  int m_fixedSpans[2] = {};
  bool m_quadrified = false;
};

}  // namespace krModeling
