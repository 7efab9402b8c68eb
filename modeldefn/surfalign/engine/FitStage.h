#pragma once

#include <functional>

#include "modeldefn/surfalign/engine/StationMap.h"

namespace surfalign {

// A surface whose first rows run through the columns of the stations, which rise in u. It has the
// slave's degree along the edge, and with a careful level above 1 the knots that the tolerances
// need. The stations may be sent to other places of the master's edge on the way, for which
// `realign` completes them anew, or says that it can't. Null when the fit fails.
OwnedSurface zs_align_fit_stage(const AlignJob& job, const nq_surface* slave,
                                const zs_stationMap& map, std::vector<Station>& stations,
                                const std::function<bool()>& realign);

// Scales the arms of the inner stations so that each row lies in a plane through its ends. Where
// the edge waves so much that an arm would turn round for it, nearly vanish or reach far out, all
// stay as they are.
void zs_align_xsections_flatten_rows(std::span<Station> stations, int continuity);

}  // namespace surfalign
