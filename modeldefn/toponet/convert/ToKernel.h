#pragma once

#include "modeldefn/toponet/core/Topology.h"

// Faces as the kernel's trimmed faces, made of copies: the results don't depend on the topology.
// Where a loop skips a pole of its surface it gets a singular edge, as does an edge without a
// curve. Two loops around a closed surface are joined along its seam, and so is a lone one with
// the end of the surface that is on the face's side.
namespace krModeling::CNetTopo {

// All faces as one shell, whose edges are twins where they come from one edge.
class CNetToNQConverter {
 public:
  CNetToNQConverter(const Topology& topology, bool flipNormals)  // which must outlive it
      : m_topology(topology), m_flipNormals(flipNormals) {}
  virtual ~CNetToNQConverter() = default;

  // Never null. Faces without a surface are left out, and are null in the map. Only
  // that tells which face is which: the shell doesn't begin with the topology's first.
  krNQ::NQSharedHandle<nq_shell> convert(kr::map<Face, nq_face*>& faces) const;

 private:
  const Topology& m_topology;
  bool m_flipNormals;
};

// Null without a surface, the whole surface without a boundary. The map is emptied first.
krNQ::NQSharedHandle<nq_face> convertToNQFace(Face face, kr::map<Coedge, nq_tedge*>& tedges);
krNQ::NQSharedHandle<nq_face> convertToNQFace(Face face);

// The plane face inside the first loop, whatever the face's surface; null when there is none. A
// face without loops gives its whole surface.
krNQ::NQSharedHandle<nq_face> computeNQFace(Face face);

}  // namespace krModeling::CNetTopo
