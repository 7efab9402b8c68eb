#pragma once

#include "drawbridge/effects/GraphBuilder.h"

// The graphs of the system's own materials, from the record of an EFWorkerLumiVist.
namespace krDrawBridge {

// What a channel gives before light falls on it: its colour or texture. None without a source.
Source channelSource(GraphBuilder& graph, int channel);

Source legacyMainPass(GraphBuilder& graph, AVirtualDevice& device, AFragment*& bump);
// The factor for what lies behind the surface.
Source legacyTransparencyPass(GraphBuilder& graph);

}  // namespace krDrawBridge
