#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "kr/map.h"
#include "kr/vector.h"
#include "krLinear/Point.h"
#include "nq/nq_records.h"

// The info layer of surfacing: vertices, curve segments and face loops as they are found in the
// input, with any number of sides. A CNetInterface holds them and makes the network of them.
// Vertices, splines and surfaces are borrowed throughout.

struct cn_face;  // the host's own record of a face

namespace krModeling {

class CNetInterface;

// Which stretch of which of the user's curves a segment is.
class CNetUserCurveSegment {
 public:
  CNetUserCurveSegment() = default;
  CNetUserCurveSegment(const void* curve, int ordinal) : m_curve(curve), m_ordinal(ordinal) {}

  const void* Curve() const { return m_curve; }
  void Curve(const void* curve) { m_curve = curve; }
  int Ordinal() const { return m_ordinal; }
  void Ordinal(int ordinal) { m_ordinal = ordinal; }

  auto operator<=>(const CNetUserCurveSegment&) const = default;

 private:
  const void* m_curve = nullptr;
  int m_ordinal = -1;
};

class CNetVertexInfo {
 public:
  explicit CNetVertexInfo(const krLinear::Vector& position) : m_position(position) {}
  explicit CNetVertexInfo(const double* position) : m_position(position) {}
  CNetVertexInfo(double x, double y, double z) : m_position(x, y, z) {}

  const krLinear::Vector& Position() const { return m_position; }

  // The curves that end here.
  const kr::vector<nq_spline*>& SplineList() const { return m_splines; }
  int Splines() const { return m_splines.size(); }
  nq_spline* Spline(int i) const { return m_splines[i]; }
  void Spline(int i, nq_spline* spline) { m_splines[i] = spline; }
  void AddSpline(nq_spline* spline);  // unless it is listed
  void ReplaceSpline(nq_spline* old, nq_spline* replacement);

  // The unit normal of the curves' tangents, if they span exactly one plane.
  std::optional<krLinear::Vector> CalculateNormal() const;

 private:
  kr::vector<nq_spline*> m_splines;
  krLinear::Vector m_position;
};

// One curve of a face's loop, which runs from V1 to V2.
class CNetSegmentInfo {
 public:
  CNetSegmentInfo(CNetVertexInfo* v1, CNetVertexInfo* v2) : m_v1(v1), m_v2(v2) {}

  CNetVertexInfo* V1() const { return m_v1; }
  void V1(CNetVertexInfo* vertex) { m_v1 = vertex; }
  CNetVertexInfo* V2() const { return m_v2; }
  void V2(CNetVertexInfo* vertex) { m_v2 = vertex; }
  void SwapVertices() { std::swap(m_v1, m_v2); }  // RevSpline stays

  nq_spline* Spline() const { return m_spline; }
  void Spline(nq_spline* spline) { m_spline = spline; }
  bool RevSpline() const { return m_revSpline; }  // the spline runs from V2 to V1
  void RevSpline(bool reversed) { m_revSpline = reversed; }
  // Sets the spline and its sense. One that both vertices list stays; else it becomes the first
  // such one, if any.
  void FindConnectingSpline();

  bool Used() const { return m_used; }  // chained by OrderSegments
  void Used(bool used) { m_used = used; }
  int Continuity() const { return m_continuity; }  // across the curve: 0 position, 1 tangent
  void Continuity(int continuity) { m_continuity = continuity; }
  // What the face is to meet here in place of a neighbour, or null.
  nq_surface* ContactSurface() const { return m_contactSurface; }
  void ContactSurface(nq_surface* surface) { m_contactSurface = surface; }
  const CNetUserCurveSegment& UserCurveSegment() const { return m_source; }
  void UserCurveSegment(const CNetUserCurveSegment& source) { m_source = source; }
  void UserCurveSegment(const void* curve, int ordinal) { m_source = {curve, ordinal}; }

 private:
  CNetVertexInfo *m_v1, *m_v2;
  nq_spline* m_spline = nullptr;
  nq_surface* m_contactSurface = nullptr;
  CNetUserCurveSegment m_source;
  int m_continuity = 0;
  bool m_revSpline = false, m_used = false;
};

using CNetSegmentInfoList = kr::vector<CNetSegmentInfo*>;

// A closed loop of segments and its sides: the runs of segments from one corner to the next.
class CNetFaceInfo {
 public:
  // A point on a side.
  struct SidePoint {
    CNetSegmentInfo* segment;
    double param;  // of its spline
    krLinear::Vector point;
    CNetVertexInfo* vertex;  // null unless the point is an end of the segment
  };
  // A curve between a and b that has been cut at mid.
  struct Cut {
    nq_spline* whole;
    CNetVertexInfo *a, *mid, *b;
    nq_spline *splineA, *splineB;  // the pieces at a and at b
  };

  explicit CNetFaceInfo(cn_face* face = nullptr) : m_cnFace(face) {}
  // A face of copies of the segments, with its sides made.
  CNetFaceInfo(const CNetSegmentInfoList& segments, double distTol, double angTol);

  const CNetSegmentInfoList& SegmentList() const { return m_segments; }
  int Segments() const { return m_segments.size(); }
  CNetSegmentInfo* Segment(int i) const { return m_segments[i]; }
  void AddSegment(CNetSegmentInfo* segment) { m_segments.append(segment); }  // stays the caller's
  CNetSegmentInfo* AddSegment(const CNetSegmentInfo& segment);  // a copy, which the face keeps

  int Edges() const { return int(m_sides.size()); }
  const CNetSegmentInfoList& Edge(int i) const { return m_sides[i]; }

  cn_face* CNFace() const { return m_cnFace; }
  void CNFace(cn_face* face) { m_cnFace = face; }
  bool Quadrified() const { return m_quadrified; }  // a part of a face that was split
  void Quadrified(bool quadrified) { m_quadrified = quadrified; }
  kr::multiset<CNetUserCurveSegment>& UserCurveSegmentSet() { return m_sources; }
  const kr::multiset<CNetUserCurveSegment>& UserCurveSegmentSet() const { return m_sources; }

  // The three steps below. A joint is a corner when the gap is above `dist` or the sine of the
  // angle above `ang`. Corners below surfacing::kSideCorner lie within a side; but in a part of a
  // split face the four sharpest always count.
  void MakeG1Edges(double dist, double ang);
  void OrderSegments();                       // head to tail; the order stays if that fails
  int FindG1Breaks(double dist, double ang);  // the number of corners
  void CreateEdges();

  // The point at a fraction of a side's length; within 5 % of a joint that joint.
  static std::optional<SidePoint> FindSegmentAtDistance(const CNetSegmentInfoList& side,
                                                        double fraction);
  // The side as one spline on [0, 1], the caller's.
  static nq_spline* MakeEdgeSpline(const CNetSegmentInfoList& side);
  void ReplaceSegment(const Cut& cut);  // by its halves, if the face has it

  // Adds three four-sided faces for a three-sided one to the interface that holds it, two for a
  // five-sided one. This face stays. Six-sided faces and others are not split, nor is a piece of a
  // cone: its tip becomes its last side, an empty list.
  void Quadrify(CNetInterface* iface);
  void Quadrify3(CNetInterface* iface);
  void Quadrify5(CNetInterface* iface);

  void PrintEdgeLists() const;  // to standard output

 private:
  CNetSegmentInfo* keep(const CNetSegmentInfo& segment);

  CNetSegmentInfoList m_segments;
  std::vector<int> m_breaks;  // where the sides begin in m_segments
  std::vector<CNetSegmentInfoList> m_sides;
  std::vector<std::shared_ptr<CNetSegmentInfo>> m_kept;
  kr::multiset<CNetUserCurveSegment> m_sources;
  cn_face* m_cnFace = nullptr;
  bool m_quadrified = false;
};

}  // namespace krModeling
