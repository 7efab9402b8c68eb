#pragma once

#include "kr/theOnly.h"

namespace kr {

struct Shared {
  int value = 7;
};

}  // namespace kr
