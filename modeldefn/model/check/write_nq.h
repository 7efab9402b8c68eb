#pragma once

#include <cstdio>
#include <memory>

#include "modeldefn/model/check/debug_traversal.h"

// Debug files in the kernel's own form, one object after another. A file that can't be opened is
// passed by without a word.

namespace krModelDefn {

class nq_traversal : public debug_traversal {
 public:
  nq_traversal(const char* path, const obj_type_select& selection);  // the path may be null

  void handleSpline(krNQ::nqCompactSpline& spline) override;
  void handleSurface(krNQ::nqCompactSurface& patch) override;
  void handleShell(ShellHandle& shell) override { write(shell.get()); }

 private:
  void write(const nq_ob* object);

  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> m_file;
};

void write_nq(const kr::Reference<model_definition>& definition, const char* path,
              const obj_type_select& selection);
void write_nq(const char* path, const nq_ob* object, bool append);

// The curves of its edges, along the boundary. Those in (u, v) go to "<path>_pcurves.nq".
void write_nq_boundary(const char* path, const nq_boundary* boundary, bool withPcurves);
// Each of the ring, to "<prefix>1.nq", "<prefix>2.nq" and so on.
void write_nq_boundaries(const char* prefix, const nq_boundary* first, bool withPcurves);

}  // namespace krModelDefn
