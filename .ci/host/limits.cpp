/*
 * Reads the count from the instance that this source file sees.
 */
#include "limits.h"

int partsAllowed() { return Limits::instance().parts; }
