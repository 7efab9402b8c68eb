#pragma once

#include <memory>

#include "krUtil/Progress.h"
#include "nq/nq_records.h"

namespace krTess {

struct AutoStitchImpl;

// Joins the faces of a shell that meet but have no twinned edges: finds open edges that run along
// each other, divides them where only a part is shared, twins the pieces, turns faces over until
// neighbours agree, and numbers the connected sets of faces.
//
// Where faces are shifted against each other, pieces of edges about as short as the gap may stay
// open at their corners.
//
// The shell is borrowed and changed in place; no other thread may use it meanwhile. Construct, set
// up, perform once, ask. All counts are 0 before `perform`.
class AutoStitch {
 public:
  // Edges farther apart than the tolerance stay open. A negative one stands for 0.5 % of the
  // shell's size. The shell may be null.
  AutoStitch(nq_shell* shell, double tolerance);
  virtual ~AutoStitch();

  void setProgress(krUtil::Progress& progress);  // borrowed
  // Then no face is turned over: edges between faces that disagree stay open.
  void setPreserveSurfaceNormal(bool preserve);
  bool isPreserveSurfaceNormal() const;

  void perform();

  int getNumOpenEdges() const;       // before stitching; a single one counts as none
  int getNumTwinnedEdges() const;    // those of them that share a stretch with another
  int getNumUntwinnedEdges() const;  // joints given up because their faces disagree
  int getNumFaces() const;
  int getNumConnectedSets() const;
  int getSetNum(int face) const;  // faces count in the order of the shell

 private:
  std::unique_ptr<AutoStitchImpl> m_impl;
};

}  // namespace krTess
