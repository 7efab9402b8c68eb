#pragma once

// All fourteen kinds of scene node.
#include "modelbase/scene/scene_branches.h"
#include "modelbase/scene/scene_leaves.h"
