#pragma once

namespace krViewing {

// The bridge, the scene it mirrors and the graphics system are the process's, and for one thread at
// a time. A viewer holds this lock for each step of its loop, and so its dispatcher does; a host
// may take it to touch the scene from another thread. A thread may take it again while it has it.
// Threads get it in the order in which they asked, so a viewer that never sleeps starves no other.
class GraphicsLock {
 public:
  GraphicsLock();
  ~GraphicsLock();
  GraphicsLock(const GraphicsLock&) = delete;
  GraphicsLock& operator=(const GraphicsLock&) = delete;

  // Gives the lock up while its thread waits for something, however often that holds it, if at all.
  class Pause {
   public:
    Pause();
    ~Pause();
    Pause(const Pause&) = delete;
    Pause& operator=(const Pause&) = delete;

   private:
    const int m_depth;
  };
};

}  // namespace krViewing
