/*
 * Shares a count through a singleton and an exported function that reads it.
 */
#pragma once

#include "support/objects/Singleton.h"

struct Limits : krSupport::Singleton<Limits> {
  int parts = 0;
};

[[gnu::visibility("default")]] int partsAllowed();
