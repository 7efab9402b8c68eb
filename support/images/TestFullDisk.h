#pragma once

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <csignal>

#include "krOS/TestFolder.h"

namespace krSupport {

// For tests: `write(path)` must answer false, and leave the old file, on a disk that fills up
// before the new one's last byte.
void expectFailureOnAFullDisk(const auto& write) {
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"file");
  ASSERT_TRUE(write(path));
  const std::size_t size = krOS::readFile(path).size();
  rlimit before;
  getrlimit(RLIMIT_FSIZE, &before);
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  for (const std::size_t room : {std::size_t(0), size / 2, size - 1, size}) {
    krOS::writeFile(path, "old");
    const rlimit limit{room, before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
    const bool written = write(path);
    setrlimit(RLIMIT_FSIZE, &before);
    EXPECT_EQ(written, room == size) << room << " of " << size;
    EXPECT_EQ(krOS::readFile(path) == "old", !written);
  }
  std::signal(SIGXFSZ, handler);
}

}  // namespace krSupport
