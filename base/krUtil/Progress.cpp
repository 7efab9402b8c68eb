/*
 * Keeps the state of each progress in a counted record that refers to its parent's, so a phase
 * stays usable after the outer progress is gone. A change climbs from record to record, scaled by
 * each share, up to the root, the first record without a living parent, and the listeners there
 * are called. Captions live at the root too.
 */
#include "krUtil/Progress.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <mutex>

namespace krUtil {

struct Progress::Record : kr::ReferenceCount {
  using Signal = krRTB::SignalArg<Progress&>;

  Record(Progress* handle, kr::Reference<Record> parent, double share)
      : handle(handle), parent(std::move(parent)), share(share) {}

  Record& root() {
    Record* record = this;
    while (record->parent && !record->parent->ended) record = record->parent.get();
    return *record;
  }
  // Goes on past ended parents, unlike root(), so a cancel further up still stops phases below an
  // ended one.
  bool isMarked() const {
    for (const Record* r = this; r; r = r->parent.get())
      if (r->cancelled) return true;
    return false;
  }

  // Returns by how much the value really changed.
  double add(double change) {
    // Only what fits is passed on: 0.9 + 0.3 stops at 1 and returns 0.1. A failed exchange loads
    // the current value into old, and the sum is formed again.
    double old = value, sum;
    do sum = std::clamp(old + change, 0.0, 1.0);
    while (!value.compare_exchange_weak(old, sum));
    return sum - old;
  }

  // Whoever finds another thread with the listeners leaves the call to that thread, because the
  // listener may be waiting for this one.
  void send(Signal& signal, std::atomic<bool>& due) {
    // Set before the lock is tried: a thread that holds it looks at the flag again after
    // unlocking, so no call is lost. The flag is cleared before sending, so that a change during
    // the call brings another round.
    due = true;
    while (due && listeners.try_lock()) {
      const std::lock_guard lock(listeners, std::adopt_lock);
      due = false;
      if (handle) signal.send(*handle);
    }
  }

  void end() {
    ended = true;
    // Waits for listeners running on another thread, which still use the handle.
    const std::lock_guard lock(listeners);
    if (&root() == this) destroyed.send(*handle);
    handle = nullptr;
  }

  std::recursive_mutex listeners;  // held while they run and while the handle changes
  Progress* handle;
  const kr::Reference<Record> parent;
  const double share;
  std::atomic<double> value = 0;
  std::atomic<bool> cancelled = false, ended = false;
  std::atomic<bool> updateDue = false, captionDue = false, checkDue = false;
  Signal updated, captionChanged, cancelChecked, destroyed;

  std::mutex text;  // guards the caption
  krString::IString caption;
};

Progress::Progress() : m_record(new Record(this, nullptr, 1)) {}
Progress::~Progress() { m_record->end(); }

void Progress::set(double fraction) {
  if (std::isnan(fraction)) return;
  fraction = std::clamp(fraction, 0.0, 1.0);
  // The exchange gives each thread its own difference: from 0.2 to 0.6 with a share of 0.5 adds
  // 0.2 to the parent.
  double change = fraction - m_record->value.exchange(fraction);
  Record* record = m_record.get();
  for (; record->parent && !record->parent->ended; record = record->parent.get())
    change = record->parent->add(change * record->share);
  record->send(record->updated, record->updateDue);
}

double Progress::get() const { return m_record->value; }

void Progress::subPhase(double share, Progress& child) {
  // The new record starts at 0, while the parents keep what the old one added. Phases of the child
  // still hang on the old, ended record and no longer report upwards.
  kr::Reference<Record> record(new Record(&child, m_record, share));
  child.m_record->end();
  child.m_record = std::move(record);
}

void Progress::cancel() { m_record->cancelled = true; }

bool Progress::cancelled() {
  if (m_record->isMarked()) return true;
  Record& root = m_record->root();
  root.send(root.cancelChecked, root.checkDue);
  return m_record->isMarked();
}

void Progress::setCaption(const char* caption) {
  Record& root = m_record->root();
  {
    // Released before the signal is sent, because a listener that calls getCaption locks the same
    // mutex.
    const std::lock_guard lock(root.text);
    root.caption.assign(caption, krString::kUTF8);
  }
  root.send(root.captionChanged, root.captionDue);
}

krString::IString Progress::getCaption() const {
  Record& root = m_record->root();
  const std::lock_guard lock(root.text);
  return root.caption;
}

krRTB::SignalArg<Progress&>& Progress::updateSignal() { return m_record->root().updated; }
krRTB::SignalArg<Progress&>& Progress::captionSignal() { return m_record->root().captionChanged; }
krRTB::SignalArg<Progress&>& Progress::checkCancelSignal() {
  return m_record->root().cancelChecked;
}
krRTB::SignalArg<Progress&>& Progress::destroySignal() { return m_record->root().destroyed; }

}  // namespace krUtil
