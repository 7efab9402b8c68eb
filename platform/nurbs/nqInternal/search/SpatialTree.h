#pragma once

#include "nqInternal/search/PatchTree.h"

// What callers keep between searches on one surface.
struct nq_spa_tr : nq_ob {
  nqi::PatchTree* patches;
};
