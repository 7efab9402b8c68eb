#pragma once

#include <limits>
#include <optional>

#include "kr/vector.h"
#include "krLinear/Point.h"
#include "krNQ/Owned.h"
#include "modeldefn/curvenet/surfacing/FaceSides.h"

// The sides of a network's faces and the curve segments they are made of. All links between them
// borrow; see CNetNetwork for who deletes what.

namespace krModeling {

class CNetEdge;
class CNetFace;

// A point of a curve with its first and second derivative.
struct CNetCurvePoint {
  krLinear::Vector point, first, second;
};

// A piece of a curve as seen from one side.
class CNetEdgeSegment {
 public:
  virtual ~CNetEdgeSegment() = default;

  virtual CNetEdge* Owner() const = 0;
  virtual nq_spline* Spline() const = 0;
  virtual nq_surface* Surface() const = 0;

  // This piece of the edge as the neighbouring face has it; null on a free boundary.
  CNetEdgeSegment* Twin() const { return m_twin; }
  void Twin(CNetEdgeSegment* twin) { m_twin = twin; }
  // Where the twin belongs; null without a neighbouring face.
  CNetEdge* TwinEdge() const { return m_twin ? m_twin->Owner() : nullptr; }
  CNetFace* TwinFace() const;

 private:
  CNetEdgeSegment* m_twin = nullptr;
};

// The twin of a segment along which a face meets a given surface, which is borrowed.
class CNetContactSegment : public CNetEdgeSegment {
 public:
  explicit CNetContactSegment(nq_surface* surface = nullptr) : m_surface(surface) {}

  CNetEdge* Owner() const override { return nullptr; }
  nq_spline* Spline() const override { return nullptr; }
  nq_surface* Surface() const override { return m_surface; }
  void Surface(nq_surface* surface) { m_surface = surface; }

 private:
  nq_surface* m_surface;
};

// A segment of a face's side. It owns its spline, whose parameter is that of the side.
class CNetNetworkSegment : public CNetEdgeSegment {
 public:
  // Which ends of two segments meet, this one's named first.
  enum Meeting : int { kApart, kStartStart, kStartEnd, kEndStart, kEndEnd };
  // What is taken from a second derivative.
  enum Flattening : int { kWholly = 1, kAlongDirection = 2 };

  explicit CNetNetworkSegment(nq_spline* spline = nullptr) : m_spline(spline) {}

  CNetEdge* Owner() const override { return m_owner; }
  void Owner(CNetEdge* edge) { m_owner = edge; }
  nq_spline* Spline() const override { return m_spline; }
  void Spline(nq_spline* spline) { m_spline.reset(spline); }
  nq_surface* Surface() const override { return nullptr; }

  double Parameter(CNetEnd end) const;
  CNetCurvePoint Eval(double t) const;
  CNetCurvePoint Eval(CNetEnd end) const;  // the first derivative points into the segment
  void ReverseFlow();
  // The first pair of ends, in the order of Meeting, that lies within CNetFace::smTolEd.
  Meeting CompareEndpoints(const CNetNetworkSegment* other) const;

  // Bends the curve so that its second derivative at one end is zero, or has no part along a unit
  // direction. End points and tangents stay. The bend keeps nearer to the end if it would otherwise
  // be large beside `size`.
  void AdjustSegmentEnd(CNetEnd end, Flattening mode, double size,
                        const krLinear::Vector& direction);
  void CancelAdjustedEnd();  // undoes all of them

 private:
  CNetEdge* m_owner = nullptr;
  krNQ::OwnedSpline m_spline, m_savedSpline;
};

// One side of a face: a chain of segments with a parameter from 0 to 1.
class CNetEdge {
 public:
  enum Alert : int {
    kNoAlert = 0,
    kNoNeighbour = 1,       // tangency was asked for, but nothing lies on the other side
    kTwinNotTangent = 2,    // the other side does not ask for it
    kNormalsDisagree = 3,   // the curves at a vertex share no tangent plane
    kNormalsCorrected = 4,  // near a vertex the surface leaves its neighbour's tangent planes
    kVertexFlattened = 5    // the surface follows a curve that was bent to make tangency possible
  };

  CNetFace* Owner() const { return m_owner; }
  void Owner(CNetFace* face) { m_owner = face; }

  const kr::vector<CNetNetworkSegment*>& SegmentList() const { return m_segments; }
  int Segments() const { return m_segments.size(); }
  CNetNetworkSegment* Segment(int i) const { return m_segments[i]; }
  CNetNetworkSegment* const* Begin() const { return m_segments.begin(); }
  CNetNetworkSegment* const* End() const { return m_segments.end(); }
  void AddSegment(CNetNetworkSegment* segment);
  void SwapSegs(int i, int j) { std::swap(m_segments[i], m_segments[j]); }

  // 0 position, 1 tangent. Set it on both faces' edges before the stages of the network.
  int FinalContinuity() const { return m_finalContinuity; }
  void FinalContinuity(int continuity) { m_finalContinuity = continuity; }
  int ContinuityAlert() const { return m_continuityAlert; }
  void ContinuityAlert(int alert) { m_continuityAlert = alert; }
  bool IsDegenerate() const { return m_isDegenerate; }  // a smooth pole; only side 3 may be one
  void IsDegenerate(bool degenerate) { m_isDegenerate = degenerate; }

  // How far the final surface is from the curves and from its neighbours, and the sine of the angle
  // to their normals. Infinite until there is a surface; FitEd also where that is folded.
  double FitEd() const { return m_fitEd; }
  void FitEd(double distance) { m_fitEd = distance; }
  double FitG0() const { return m_fitG0; }
  void FitG0(double distance) { m_fitG0 = distance; }
  double FitG1() const { return m_fitG1; }
  void FitG1(double sine) { m_fitG1 = sine; }

  int GetMaxSplineDegree() const;
  int numSpans() const;

  void Reparameterise01();  // each segment gets its share of the length
  // Null without segments. t is brought into the segment; a joint belongs to the earlier one.
  CNetNetworkSegment* FindSegment(double& t) const;
  CNetNetworkSegment* FindSegment(CNetEnd end) const;
  // Zero without segments.
  CNetCurvePoint Eval(double t) const;
  CNetCurvePoint Eval(CNetEnd end) const;  // the first derivative points into the edge
  // The knot or joint nearest to the middle of [a, b], if there is one in its middle half.
  std::optional<double> FindMidKnot(double a, double b) const;
  // How many derivatives are continuous at a knot or joint.
  int SmoothnessAt(double knot) const;

  // Puts the segments head to tail: 0 they were, -1 done, -2 impossible and nothing changed.
  int ForceConsistentFlow();
  void ReverseFlow();

 private:
  static constexpr double kNotFitted = std::numeric_limits<double>::infinity();

  CNetFace* m_owner = nullptr;
  kr::vector<CNetNetworkSegment*> m_segments;
  int m_finalContinuity = 0, m_continuityAlert = kNoAlert;
  double m_fitEd = kNotFitted, m_fitG0 = kNotFitted, m_fitG1 = kNotFitted;
  bool m_isDegenerate = false;
};

}  // namespace krModeling
