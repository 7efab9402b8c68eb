#pragma once

#include "kr/ReferenceCount.h"
#include "krRTB/Signal.h"
#include "krString/IString.h"

namespace krUtil {

// How far a piece of work has come, from 0 to 1, and whether it shall stop. Work in phases lets
// each phase fill a share of it; only the outermost progress has listeners. All threads may set,
// read and cancel. Listeners run on the thread that does so, one at a time: what another thread
// sets meanwhile reaches them right afterwards.
class Progress {
 public:
  Progress();
  Progress(const Progress&) = delete;
  Progress& operator=(const Progress&) = delete;
  virtual ~Progress();  // phases that outlive it report to nobody

  void set(double fraction);
  double get() const;

  // Ends what the child was before, then lets it fill the next `share` of this progress.
  void subPhase(double share, Progress& child);

  void cancel();
  bool cancelled();  // this one or one that it is a phase of; listeners may cancel first

  void setCaption(const char* caption);  // of the outermost progress
  krString::IString getCaption() const;

  krRTB::SignalArg<Progress&>& updateSignal();
  krRTB::SignalArg<Progress&>& captionSignal();
  krRTB::SignalArg<Progress&>& checkCancelSignal();
  krRTB::SignalArg<Progress&>& destroySignal();

 private:
  struct Record;

  kr::Reference<Record> m_record;
};

}  // namespace krUtil
