#pragma once

#include "support/parameters/ValueParameterGroup.h"

namespace krSupport {

// The host's way of turning a material into one that the system can show.
class MaterialConverterHandler {
 public:
  virtual ~MaterialConverterHandler() = default;
  virtual bool convert(kr::Reference<ValueParameterGroup> group) = 0;
};

// Passes materials to the one handler of the process. The host owns that and installs it before
// other threads convert.
class MaterialConverter {
 public:
  static void setHandler(MaterialConverterHandler* handler) { sHandler = handler; }
  static MaterialConverterHandler* getHandler() { return sHandler; }

  bool convert(kr::Reference<ValueParameterGroup> group) {  // false without a handler
    return sHandler && sHandler->convert(std::move(group));
  }

 private:
  static MaterialConverterHandler* sHandler;
};

}  // namespace krSupport
