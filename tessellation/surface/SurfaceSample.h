#pragma once

#include <cstdint>

#include "krLinear/Point.h"
#include "krNQ/nqCompactSurface.h"

namespace krTess {

// One evaluated point of a surface. The caller writes `uv` and then calls `set`.
class SurfaceSample {
 public:
  // Where it lies in a trimmed face.
  enum State : int { kInside, kOnBoundary, kOutside, kUnclassified };

  krLinear::Point2 uv;
  krLinear::Point point;
  krLinear::Normal normal;  // at a crease, that of the side of larger u and v
  State state = kUnclassified;
  int index = -1;  // its vertex in a mesh
  bool visited = false, rightEdgeVisited = false, aboveEdgeVisited = false;
  // Neighbours in its row and its column, see setQuadSampleNeighbours.
  SurfaceSample *right = nullptr, *left = nullptr, *above = nullptr, *below = nullptr;
  // The normals on the sides of smaller v, smaller u, and both.
  krLinear::Normal normalBelow, normalLeft, normalBelowLeft;

  // As constructed, but for uv, point and normals.
  void reset();
  // Takes point, normal, flags, state and index, and has no neighbours afterwards.
  void copyFrom(const SurfaceSample& other);
  // Evaluates. The side normals differ from `normal` only when a crease is expected in u or v.
  void set(const krNQ::nqCompactSurface& surface, krNQ::nqCompactSurfaceEval* context,
           bool flipNormal, bool bothU, bool bothV);
  // On the side of smaller parameters along the axis, across it, or both.
  const krLinear::Normal& normalOn(int axis, bool before, bool beside) const {
    const bool left = axis ? beside : before, below = axis ? before : beside;
    return below ? (left ? normalBelowLeft : normalBelow) : left ? normalLeft : normal;
  }
  void setPoles(const krNQ::nqCompactSurface& surface);
  void setVisited(bool value) { visited = rightEdgeVisited = aboveEdgeVisited = value; }

  // Links a sample of the same row (column) and larger u (v) into its sorted place.
  void setSampleRight(SurfaceSample* sample);
  void setSampleAbove(SurfaceSample* sample);

  bool isInside() const { return state == kInside; }
  bool isOutside() const { return state == kOutside; }
  bool isOnBoundary() const { return state == kOnBoundary || isUBoundary() || isVBoundary(); }
  bool isSeam() const { return isUSeam() || isVSeam(); }
  bool isPole() const { return isUPole() || isVPole(); }

  bool isInitialized() const { return m_flags & kInitialized; }
  bool isUPole() const { return m_flags & kUPole; }  // the line u = const is a point
  bool isVPole() const { return m_flags & kVPole; }
  bool isUSeam() const { return m_flags & kUSeam; }
  bool isVSeam() const { return m_flags & kVSeam; }
  bool isUBoundary() const { return m_flags & kUBoundary; }  // at the first or last u
  bool isVBoundary() const { return m_flags & kVBoundary; }
  bool isBothUNormals() const { return m_flags & kBothUNormals; }  // on a possible crease
  bool isBothVNormals() const { return m_flags & kBothVNormals; }
  bool isImprintedRight() const { return m_flags & kImprintedRight; }  // the edge to `right` is
  bool isImprintedTop() const { return m_flags & kImprintedTop; }

  void setInitialized() { m_flags |= kInitialized; }
  void setUPole() { m_flags |= kUPole; }
  void setVPole() { m_flags |= kVPole; }
  void setUSeam() { m_flags |= kUSeam; }
  void setVSeam() { m_flags |= kVSeam; }
  void setUBoundary() { m_flags |= kUBoundary; }
  void setVBoundary() { m_flags |= kVBoundary; }
  void setBothUNormals() { m_flags |= kBothUNormals; }
  void setBothVNormals() { m_flags |= kBothVNormals; }
  void setImprintedRight() { m_flags |= kImprintedRight; }
  void setImprintedTop() { m_flags |= kImprintedTop; }

  // For a sample with the same u (axis 0) or v (axis 1) as `other`: takes over that it lies on that
  // boundary, pole or seam.
  void inheritSide(const SurfaceSample& other, int axis) {
    m_flags |= other.m_flags & (kUBoundary | kUPole | kUSeam) << axis;
  }

 private:
  enum Flag : std::uint32_t {  // each one for v is twice that for u
    kInitialized = 1,
    kUPole = 2,
    kVPole = 4,
    kUSeam = 8,
    kVSeam = 16,
    kUBoundary = 32,
    kVBoundary = 64,
    kBothUNormals = 128,
    kBothVNormals = 256,
    kImprintedRight = 512,
    kImprintedTop = 1024,
  };

  std::uint32_t m_flags = 0;
};

// The rows (axis 0) or the columns (axis 1) in which samples are linked.
struct SampleChain {
  int axis;
  SurfaceSample* SurfaceSample::*next;
  SurfaceSample* SurfaceSample::*previous;

  void insertBefore(SurfaceSample* sample, SurfaceSample* successor) const;
  void remove(SurfaceSample* sample) const;  // one that has both neighbours
};
inline constexpr SampleChain kSampleRows{0, &SurfaceSample::right, &SurfaceSample::left};
inline constexpr SampleChain kSampleColumns{1, &SurfaceSample::above, &SurfaceSample::below};

}  // namespace krTess
