#pragma once

#include <vector>

#include "modeldefn/toponet/cut/BoundaryCrossings.h"

// Sections of a surface end where the plane touches it, as at the height of a saddle. There they
// meet and form a network, whose ways divide a face as single sections do.
namespace krModeling::CNetTopo {

// Whether `next` begins where the curve ends, on the same side of a seam.
bool goesOn(const CurveOnSurface& curve, const CurveOnSurface& next,
            const krNQ::nqCompactSurface& surface);
CurveOnSurface joined(const std::vector<CurveOnSurface>& pieces);

// Each way leads from an end that no other section shares, or from a place on an earlier way, to
// another. Sections that share no end are ways of their own, and keep their order.
std::vector<CurveOnSurface> waysThrough(const std::vector<CurveOnSurface>& sections,
                                        const krNQ::nqCompactSurface& surface);

}  // namespace krModeling::CNetTopo
