#pragma once

#include "modeldefn/brepfit/tedges.h"

namespace krModelDefn::impl {

// Collects the boundaries of one face of the shell, and makes the face: it finds the outer boundary
// and turns those that run the wrong way.
class face_piece {
 public:
  face_piece(brep_fitter_impl& fitter, const face_ground& ground)
      : m_fitter(fitter), m_ground(ground) {}

  void setOuterBoundary(owned_boundary boundary);
  void addInnerBoundary(owned_boundary boundary);
  bool contains(const nq_boundary* inner) const;  // it lies inside the outer boundary

  // Appends the face to the shell, which owns it and the patch. Once.
  nq_face* finishFace(nq_shell* shell, nq_surface* patch);

 private:
  struct entry {
    owned_boundary boundary;
    bool outerType;  // it runs counter-clockwise
  };

  bool containsAllOthers(int outer) const;
  int chooseOuterBoundary();
  int chooseLoneBoundary();
  void attachBoundaries(int outer, nq_face* built);
  void unpairOpposedEdges(nq_face* built) const;

  brep_fitter_impl& m_fitter;
  const face_ground& m_ground;
  std::vector<entry> m_entries;
  int m_outer = -1;
};

}  // namespace krModelDefn::impl
