#pragma once

#include <unistd.h>

#include <cerrno>

#include "krOS/descriptor.h"

namespace krOS {

// Until the disk has all that was written to the file. Some shares know no such wait; that is no
// failure.
inline bool waitForDisk(const Descriptor& file) {
  return TEMP_FAILURE_RETRY(fsync(file.get())) == 0 || errno == EINVAL || errno == ENOTSUP;
}

}  // namespace krOS
