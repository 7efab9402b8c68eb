#include "support/parameters/MaterialConverter.h"

namespace krSupport {

MaterialConverterHandler* MaterialConverter::sHandler = nullptr;

}  // namespace krSupport
