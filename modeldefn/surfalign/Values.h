#pragma once

#include "modeldefn/nqvalues/Geometry.h"

// All of this topic is written in the kernel's values.
namespace surfalign {
using namespace nqv;
}
