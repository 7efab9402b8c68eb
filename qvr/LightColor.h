#pragma once

#include "qvr/Parameters.h"

namespace krQVR {

// What a lamp gives, drawn or traced; white unless its attributes have a "lightColor".
vec3<float> lightColor(const GroupRef& attributes);

}  // namespace krQVR
