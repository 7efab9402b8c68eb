#pragma once

#include "krOS/AppOutput.h"

namespace krModelDefn {

class model;

// Prints how many entities of each class the model's definition has. Nothing for null.
void summarize_model(krOS::AppOutputStream& out, model* summarized);

}  // namespace krModelDefn
