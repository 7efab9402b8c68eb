#include "occlusion/Options.h"

#include <algorithm>
#include <climits>

namespace krOcclusion {

void validateOptions(Options& options) {
  options.numSamples = (std::min(options.numSamples, INT_MAX - 3) + 3) / 4 * 4;
}

const krString::CString& valueAttrName() {
  static const krString::CString kName = "occlusionValue";
  return kName;
}

krOS::DebugChannel& debugChannel() {
  static krOS::DebugChannel channel;
  return channel;
}

}  // namespace krOcclusion
