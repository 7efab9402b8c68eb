/*
 * Collects the boundary curves of a side: a face gives those of its trimming loops, a bare surface
 * its natural edges.
 */
#include "modeldefn/fillet/records/SideBoundary.h"

#include "modeldefn/fillet/records/SideSurface.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"

msf::SideBoundary::SideBoundary(const zs_msf_multiSrf_srf* entry) {
  nq_face* face;
  nq_surface* srf;
  if (!zs_msf_get_fsrf(entry, &face, &srf)) return;
  if (face) {
    for (const nq_boundary* loop : nqi::Ring(face->bnd))
      for (nq_tedge* edge : nqi::Ring(loop->te))
        if (nq_curve* curve = nq_edge_of_te(edge)) m_edges.push_back({curve, edge, -1});
    return;
  }
  for (int index = 0; index < 4; ++index) {
    // m_natural owns the extracted curve and m_edges merely points to it, so the pointers last as
    // long as this object.
    if (!nq_q_srf_sing(srf, index)) m_natural[index].reset(nq_crv_srf_e(srf, index));
    if (m_natural[index]) m_edges.push_back({m_natural[index], nullptr, index});
  }
}
