#pragma once

#include "kr/vector.h"
#include "krLinear/Point.h"

namespace krModeling {

class CNetCornerData;
class CNetFace;

// A vertex of a network. It borrows the faces that touch it, with a corner or in mid-side.
class CNetVertex {
 public:
  CNetVertex() = default;
  explicit CNetVertex(const krLinear::Vector& position) : m_position(position) {}
  explicit CNetVertex(const double* position) : m_position(position) {}

  const krLinear::Vector& Position() const { return m_position; }
  void Position(const krLinear::Vector& position) { m_position = position; }
  void AddFace(CNetFace* face);  // unless it is listed
  int Faces() const { return m_faces.size(); }
  bool Loop() const { return m_loop; }  // the host's mark of an inner vertex
  void Loop(bool loop) { m_loop = loop; }
  bool IsDegenerate() const { return m_isDegenerate; }  // the collapsed side of a face
  void IsDegenerate(bool degenerate) { m_isDegenerate = degenerate; }

  // Gives the quintic patches that are to be tangent here twists with which they can be. -1 when
  // that fails for some of them, else 0.
  int AssignTwist();
  // Set Twist in a chain of corners, each across edge 1 of the one before; -1 on failure. Where
  // four faces close a loop and no smooth curve runs through, their edges are flattened
  // (CNetEdge::Alert).
  int CalculateTwists(kr::vector<CNetCornerData*>& chain);
  int CalculateLoopTwists(kr::vector<CNetCornerData*>& chain);

 private:
  krLinear::Vector m_position;
  kr::vector<CNetFace*> m_faces;
  bool m_loop = false, m_isDegenerate = false;
};

}  // namespace krModeling
