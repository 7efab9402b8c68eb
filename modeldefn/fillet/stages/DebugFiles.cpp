/*
 * Writes the curves of the centre rail's pieces, or of the sections, one after another into a
 * binary file.
 */
#include "modeldefn/fillet/stages/DebugFiles.h"

#include <cstdio>

#include "krNQ/Owned.h"
#include "modeldefn/fillet/sections/BezierTools.h"
#include "nq/nq_curve.h"

void zs_msf_write_cenRail_to_file(const char* path, const zs_msf_header* header) {
  if (!header || !header->cenRail) {
    std::printf("NO CENRAIL FILE WRITTEN\n");
    return;
  }
  // Opened only if there is a piece to write, as opening empties an existing file.
  FILE* file = path && header->cenRail->count > 0 ? std::fopen(path, "wb") : nullptr;
  if (!file) return;
  for (const zs_msf_cenRail_piece* piece : *header->cenRail) nq_write(piece->crv, file);
  std::fclose(file);
}

void zs_msf_write_xses_to_file(const char* path, const zs_msf_header* header) {
  const bool any = header && header->xsections && header->xsections->count > 0;
  FILE* file = path && any ? std::fopen(path, "wb") : nullptr;
  if (!file) return;
  // A section that yields no curve is left out.
  for (const zs_msf_xsection* x : *header->xsections)
    if (const krNQ::OwnedSpline curve{zs_msf_bs_from_xse(header, x)}) nq_write(curve, file);
  std::fclose(file);
}
