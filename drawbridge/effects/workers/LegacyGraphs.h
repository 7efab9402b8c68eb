#pragma once

#include "drawbridge/effects/GraphBuilder.h"

// The graphs of the system's own materials, from the record of an EFWorkerLumiVist.
namespace krDrawBridge {

// How much of a layer shows at a pixel, from 0 to 1. None without a decal.
Source decalCoverage(GraphBuilder& graph);

Source legacyMainPass(GraphBuilder& graph, AVirtualDevice& device, AFragment*& bump);
// The factor for what lies behind the surface.
Source legacyTransparencyPass(GraphBuilder& graph);

}  // namespace krDrawBridge
