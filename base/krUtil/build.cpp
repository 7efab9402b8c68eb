/*
 * Defines two strings from build macros; without the extern declarations included here, the
 * constants would have internal linkage.
 */
#include "krUtil/build.h"

const char* const gCutIdentifier = KR_CUT;
const char* const gBuildChangeSet = KR_CHANGE_SET;
