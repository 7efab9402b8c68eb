#pragma once

#include <pthread.h>

#include "krRTB/Signal.h"
#include "krUtil/Error.h"

namespace krThread {

// A thread that runs a function, or the slots of its own signal (newest connection first). It is
// controlled by one thread. Destroying it lets the running thread go on by itself.
class Thread {
 public:
  Thread();  // runs what is connected to getSignal()
  Thread(void (*function)(void*), void* argument);
  Thread(const Thread& other);  // controls the same thread; must not outlive `other`
  Thread& operator=(const Thread&) = delete;
  virtual ~Thread();

  void setArg(void* argument);  // for the next start

  // Of a signal thread that was not started yet. Its one run uses the signal up.
  krRTB::SignalVoid& getSignal();

  // Code 1: the system refuses, the thread runs already, or a signal thread had its run.
  krUtil::Error start();
  // Waits for the end. Code 2: not running, or waited for already.
  krUtil::Error wait();

 private:
  struct Record;
  Record* m_record;
  bool m_ownsRecord;
};

// A key of all bits set means that there are no more. Values are null until a thread sets its own.
unsigned int createThreadKey();
void freeThreadKey(unsigned int key);
void* getThreadSpecificValue(unsigned int key);
void setThreadSpecificValue(unsigned int key, void* value);

}  // namespace krThread

// Starts the function on a thread that nobody waits for; 1 when it started, else 0.
extern "C" int krThread_CreateThread(void (*function)(void*), void* argument);
