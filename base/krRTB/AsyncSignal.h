#pragma once

namespace krRTB {

// An emission that another thread is asked to make. Copies have nothing in common.
class AsyncSignal {
 public:
  AsyncSignal() = default;
  AsyncSignal(const AsyncSignal&) {}
  AsyncSignal& operator=(const AsyncSignal&) { return *this; }
  virtual ~AsyncSignal() = default;
  virtual void emit() = 0;
};

}  // namespace krRTB
