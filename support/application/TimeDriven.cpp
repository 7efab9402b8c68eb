/*
 * Keeps a set of the living TimeDriven objects and hands each accepted time to them. Constructors
 * enter an object and leaveDistributor takes it out. One mutex covers this and the whole advance,
 * and it must let its holder lock again, since objects may come and go inside advanceToTime.
 */
#include "support/application/TimeDriven.h"

#include "kr/unordered_map.h"
#include "kr/vector.h"
#include "support/objects/Synchronizable.h"

namespace krSupport {

class TimeDistributor : public krThread::Synchronizable {
 public:
  // Never destroyed: static objects may leave it at any time.
  static TimeDistributor& instance() {
    static TimeDistributor* const distributor = new TimeDistributor;
    return *distributor;
  }

  void add(TimeDriven* object) {
    const krThread::Lock lock(getMutex());
    m_objects.insert(object);
  }

  void remove(TimeDriven* object) {
    const krThread::Lock lock(getMutex());
    m_objects.eraseMatching(object);
  }

  void advanceAllToTime(double time, bool force) {
    const krThread::Lock lock(getMutex());
    // In this form a NaN is turned away as well.
    if (!force && !(time > m_lastTime)) return;
    m_lastTime = time;
    // A copy, because insertions and removals during the loop would upset the set's iterators.
    kr::vector<TimeDriven*> objects;
    objects.insert(objects.end(), m_objects.begin(), m_objects.end());
    // A copied pointer may be dead by now, so it is looked up before use.
    for (TimeDriven* object : objects)
      if (m_objects.contains(object)) object->advanceToTime(time);
  }

 private:
  kr::unordered_set<TimeDriven*> m_objects;
  double m_lastTime = 0;
};

TimeDriven::TimeDriven() { TimeDistributor::instance().add(this); }

TimeDriven::TimeDriven(const TimeDriven& other) : m_time(other.m_time) {
  TimeDistributor::instance().add(this);
}

TimeDriven::~TimeDriven() { leaveDistributor(); }

void TimeDriven::leaveDistributor() { TimeDistributor::instance().remove(this); }

void TimeDriven::advanceAllToTime(double time, bool force) {
  TimeDistributor::instance().advanceAllToTime(time, force);
}

}  // namespace krSupport
