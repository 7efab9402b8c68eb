/*
 * Swaps the kernel's two memory hooks for counting ones and fails the running test if the bytes
 * taken meanwhile weren't all given back.
 */
#pragma once

#include <gtest/gtest.h>

#include <utility>

#include "nq/nq_records.h"

namespace msf::test {

// Counts the kernel's memory while it lives.
class LeakWatch {
 public:
  LeakWatch() {
    sTaken = 0;
    sTake = std::exchange(nq_al_mem, [](size_t bytes) { return sTaken += bytes, sTake(bytes); });
    sGive = std::exchange(nq_dal_mem, [](void* address, size_t bytes) {
      sTaken -= bytes;
      sGive(address, bytes);
    });
  }
  ~LeakWatch() {
    nq_al_mem = sTake;
    nq_dal_mem = sGive;
    EXPECT_EQ(sTaken, 0) << "bytes are left";
  }

 private:
  // Static because the hooks are plain functions, so two watches can't overlap.
  static inline long sTaken;
  static inline void* (*sTake)(size_t);
  static inline void (*sGive)(void*, size_t);
};

}  // namespace msf::test
