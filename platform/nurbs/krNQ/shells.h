#pragma once

#include "kr/vector.h"
#include "nq/nq_records.h"

// Shells: repair, orientation and checks.

// Not 0: nq_check takes boundaries in any direction.
extern constinit thread_local int nq_o_check_allow_bad_boundary_orientation;

namespace krNQ {

using ::nq_o_check_allow_bad_boundary_orientation;

// Makes the links of a shell sound whose records were read from a file and filled in one by one:
// whole rings, links back to the owners, mutual twins, no record in two places. What can't belong
// where it stands is left out, but not freed, since others may know it.
void nqPtrLoopFix(nq_shell* shell);

// Does what nqPtrLoopFix does, then drops edges without (u, v) curve and boundaries without edges,
// gives faces without boundary their natural one and fits the intervals of (u, v) curves to those
// of their edges. Faces keep their order; a sound shell stays as it is.
void nqCleanupShell(nq_shell* shell);

// Turns the shell's normals over until it goes.
class nqShellFlipNorm {
 public:
  explicit nqShellFlipNorm(nq_shell* shell) : m_shell(shell) {}
  ~nqShellFlipNorm();
  nqShellFlipNorm(const nqShellFlipNorm&) = delete;
  nqShellFlipNorm& operator=(const nqShellFlipNorm&) = delete;

  void doIt();
  void noUndo() { m_done = false; }  // they stay turned over

 private:
  nq_shell* m_shell;
  bool m_done = false;
};

struct nqCheckFinding {
  int code;
  const char* msg;
};
struct nqCheckInfo {
  kr::vector<nqCheckFinding> findings;
};
// Looks for faults in a spline, curve, surface, edge, boundary, face or shell and all its parts.
// The number of findings, 0 for a sound object; `info` may be null.
int nq_check(const nq_ob* ob, nqCheckInfo* info);

}  // namespace krNQ
