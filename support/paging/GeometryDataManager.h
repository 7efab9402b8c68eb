#pragma once

#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>

#include "kr/list.h"
#include "support/objects/Singleton.h"
#include "support/paging/GeometryDataLoader.h"
#include "support/paging/RequestTurns.h"

namespace krThread {
class Thread;
}

namespace krSupport {

// Pages GeometryData and SurfaceData in and out of memory. Any thread may call it; but as a request
// tells the data's owners, an immediate one for what a scene shows is only for threads that may
// touch the scene.
//
// A request runs at once on the caller's thread, or waits its turn for the one worker thread; only
// one runs at a time. Those that are to run at once go first, but after two of them the worker has
// its turn. A request ends by calling its callback, if there is one, with whether it did anything,
// and then, for geometry, the data's owners. Both run on the thread of the request, while no other
// request can. They may make requests, but must not wait for a thread that does.
class GeometryDataManager : public Singleton<GeometryDataManager> {
 public:
  using Loaders = kr::list<kr::Reference<GeometryDataLoader>>;
  using GeometryCallback = void (*)(kr::Reference<GeometryData>, bool);
  using SurfaceCallback = void (*)(kr::Reference<SurfaceData>, bool);

  void addGeometryDataLoader(kr::Reference<GeometryDataLoader> loader);  // each only once
  void removeGeometryDataLoader(kr::Reference<GeometryDataLoader> loader);
  void removeGeometryDataLoader(const krString::IString& geometryId);  // all with that id
  Loaders getLoaders() const;

  // Unless the data is loaded, asks the loaders that are registered now, the oldest first, until
  // one fills it.
  void requestLoad(kr::Reference<GeometryData> data, GeometryCallback callback, bool immediate);
  void requestLoad(kr::Reference<SurfaceData> data, SurfaceCallback callback, bool immediate);
  // Empties the data, unless it is guarded or no registered loader could bring it back.
  void requestUnload(kr::Reference<GeometryData> data, GeometryCallback callback, bool immediate);
  void requestUnload(kr::Reference<SurfaceData> data, SurfaceCallback callback, bool immediate);

  void start();  // the first queued request does this by itself
  // Drops the waiting requests, without their callbacks, and waits for the worker's end. Data whose
  // load is dropped stays kLoadRequested until the next one. Not for loaders and callbacks.
  void stop();
  void reset();  // drops the waiting requests; loaders stay until their owners remove them

  // Whether the caller is the worker, on which owners must not touch the scene.
  static bool onWorkerThread();

 private:
  friend Singleton;

  using Request = std::function<void()>;
  using Requests = std::deque<Request>;
  // Never changed once it is shared, so that a request takes the list of its time for nothing.
  using SharedLoaders = std::shared_ptr<const Loaders>;

  GeometryDataManager();
  ~GeometryDataManager();

  SharedLoaders currentLoaders() const;
  void changeLoaders(const std::function<void(Loaders&)>& change);
  bool canReload(const PagedData& data) const;

  template <class Data>
  void makeLoadRequest(kr::Reference<Data> data, void (*callback)(kr::Reference<Data>, bool),
                       bool immediate);
  template <class Data>
  void makeUnloadRequest(kr::Reference<Data> data, void (*callback)(kr::Reference<Data>, bool),
                         bool immediate);
  template <class Data>
  static bool load(const kr::Reference<Data>& data, const Loaders& loaders);

  void submit(Request request, bool immediate);
  void executeRequest(const Request& request);
  void executeAtOnce(const Request& request);
  void startWorker();
  static void threadMain(void* manager);
  void threadFunc();
  Request nextRequest();
  void beginWorkersRequest();

  // No other lock is taken, and nobody is called, under the first two.
  mutable std::mutex m_loadersMutex;
  SharedLoaders m_loaders;

  std::mutex m_queueMutex;
  std::condition_variable m_queueChanged;
  Requests m_queue;
  std::unique_ptr<krThread::Thread> m_worker;
  bool m_stopping = false;
  RequestTurns m_turns;

  std::mutex m_stopMutex;
  std::recursive_mutex m_executeMutex;
};

}  // namespace krSupport
