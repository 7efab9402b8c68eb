#pragma once

namespace krSupport {

// Base of objects that move with time, such as navigators. All that are alive are advanced
// together, under one lock, on the thread that draws. Any thread may make and destroy them.
class TimeDriven {
 public:
  TimeDriven();
  TimeDriven(const TimeDriven& other);
  TimeDriven& operator=(const TimeDriven&) = default;
  virtual ~TimeDriven();

  // Does nothing unless the time is later than at the last advance, or `force` is set. Objects may
  // make and destroy others meanwhile; new ones wait for the next time.
  static void advanceAllToTime(double time, bool force);

 protected:
  // Not pure, as it may be called while the derived part is not there.
  virtual void advanceToTime(double /*time*/) {}

  // Waits for an advance that is under way; there are no more afterwards. A class that overrides
  // advanceToTime calls this first thing in its destructor.
  void leaveDistributor();

  double m_time = 0;  // for derived classes: the time they were last advanced to, at first 0

 private:
  friend class TimeDistributor;
};

}  // namespace krSupport
