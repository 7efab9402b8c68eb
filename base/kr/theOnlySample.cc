// A plug-in for the tests, with hidden symbols.
#include "kr/theOnlySample.h"

extern "C" [[gnu::visibility("default")]] int* valueInPlugin() {
  return &kr::theOnly<kr::Shared>().value;
}
