#pragma once

#include "modelbase/stitch/stitch_partition.h"

namespace krModelDefn {

// Tessellates what stitching has joined in the partitions, and gives their members details with
// these settings, each in its own space. False when a shell fails.
bool createStitchedLevel(const kr::vector<stitch_partition*>& partitions, model& owner,
                         tessellation_settings& settings, int& meshCount, int& triangleCount);

}  // namespace krModelDefn
