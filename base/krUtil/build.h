#pragma once

// Which build this is: never empty and without line ends.
extern const char* const gCutIdentifier;
extern const char* const gBuildChangeSet;
