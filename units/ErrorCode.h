#pragma once

namespace Mensura {

// Stored by callers: the values stay.
enum class ErrorCode {
  Success = 0,
  InvalidArgument = 1,    // also a buffer that is too small
  ParseFailed = 2,        // text that is no quantity of the dimensions asked for
  NotFound = 3,           // no formatting or parsing string is set
  IncompatibleUnits = 4,  // or a unit that does not exist
};

}  // namespace Mensura
