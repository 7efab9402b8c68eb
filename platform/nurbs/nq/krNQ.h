#pragma once

// The kernel's C++ side, namespace krNQ.

#include "krNQ/NQShared.h"
#include "krNQ/functions.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"
#include "krNQ/nqCompactSurfacePointProjector.h"
#include "krNQ/packets.h"
#include "krNQ/shells.h"
