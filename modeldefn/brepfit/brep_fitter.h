#pragma once

#include <memory>

#include "krNQ/NQShared.h"
#include "krString/IString.h"
#include "modeldefn/curves/curve_fitter.h"
#include "modeldefn/fit/surface_fitter.h"

namespace krModelDefn {

class closed_shell;
class curve_bounded_surface;
class face;
class open_shell;

namespace impl {
class brep_fitter_impl;
}

// Turns faces into one shell of trimmed B-spline faces, whose edges know their twins.
//
//   brep_fitter fitter(curveFitter, surfaceFitter, {});
//   fitter.add(skin, true);
//   fitter.fitShell();
//   shell = fitter.getShell();
//
// It keeps what was added alive and never changes it. Faults of the input are reported on the
// application output; a face that can't be built is left out or gets its whole surface, and
// getShellFitValid tells. For one thread at a time.
class brep_fitter : public kr::ReferenceCount {
 public:
  enum result : int { fit_ok, fit_not_run, fit_edge_failed };

  // The fitters are copied; the fit tolerance is that of the first. The name has no meaning.
  brep_fitter(const curve_fitter& curves, const surface_fitter& surfaces,
              const krString::IString& name);
  ~brep_fitter() override;

  // Null is ignored. Faces are numbered in the order in which they come.
  void add(const open_shell* shell);
  void add(const closed_shell* shell, bool outer);  // not outer: the skin of a void
  void add(const face* added);
  void add(const curve_bounded_surface* bounded);

  // Each starts afresh and includes those before it. False if the curve of an edge can't be fitted;
  // then only the faces at that edge are missing.
  bool fitEdges();
  bool fitSurfaces();
  bool fitShell();
  result getStatus() const;

  // What was fitted, in the order of first use; null for what could not be fitted. Empty before a
  // fit.
  int getNumEdges() const;
  int getNumSurfaces() const;
  void getEdges(kr::vector<kr::Reference<b_spline_curve>>& edges) const;
  void getSurfaces(kr::vector<kr::Reference<b_spline_surface>>& surfaces) const;

  krNQ::NQSharedHandle<nq_shell> getShell() const;  // null unless it has a face
  bool getShellFitValid() const;
  // For each face of the shell the number of the face that it came from, which a seam may have cut
  // into several.
  void getFaceMapping(kr::vector<int>& mapping) const;

 private:
  const std::unique_ptr<impl::brep_fitter_impl> m_impl;
};

}  // namespace krModelDefn
