#include <boost/signals2/signal.hpp>

#include "krRTB/Signal.h"
#include "tools/Compare.h"

namespace {

struct Receiver {
  void receive(int value) { sum += value; }
  long sum = 0;
};

}  // namespace

int main() {
  Receiver receivers[10];
  krRTB::SignalArg<int> ours;
  boost::signals2::signal<void(int)> theirs;
  for (Receiver& receiver : receivers) {
    ours.addCallback(new krRTB::FunctionArgMember<int, Receiver>(&receiver, &Receiver::receive));
    theirs.connect([&receiver](int value) { receiver.receive(value); });
  }
  auto sendOften = [&](auto send) {
    for (int i = 0; i < 200000; ++i) send(i);
    bench::keep(receivers);
  };
  bench::compare(
      "signal with 10 slots", 0.3, [&] { sendOften([&](int i) { ours.send(i); }); },
      [&] { sendOften([&](int i) { theirs(i); }); }, 15);
}
