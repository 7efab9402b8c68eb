#include "support/paging/GeometryDataManager.h"

#include <algorithm>

#include "krThread/Thread.h"

namespace krSupport {
namespace {

thread_local bool sOnWorker = false;
thread_local int sDepth = 0;  // of the requests that this thread runs, one inside the other

bool fill(GeometryDataLoader& loader, const kr::Reference<GeometryData>& data) {
  return loader.loadGeometry(data);
}

bool fill(GeometryDataLoader& loader, const kr::Reference<SurfaceData>& data) {
  return loader.loadSpline(data);
}

template <class Data>
void announce(const kr::Reference<Data>& data, void (*callback)(kr::Reference<Data>, bool),
              bool result) {
  if (callback) callback(data, result);
  if constexpr (std::is_same_v<Data, GeometryData>) data->dirtyOwners();
}

template <class LoadState>
void markRequested(std::atomic<LoadState>& state) {
  LoadState unloaded = LoadState::kUnloaded;
  state.compare_exchange_strong(unloaded, LoadState::kLoadRequested);
}

}  // namespace

std::atomic<std::uint64_t> GeometryDataLoader::sLastSerial = 0;

GeometryDataManager::GeometryDataManager() : m_loaders(std::make_shared<Loaders>()) {}

GeometryDataManager::~GeometryDataManager() {
  stop();
  reset();
  changeLoaders([](Loaders& loaders) { loaders.clear(); });
}

GeometryDataManager::SharedLoaders GeometryDataManager::currentLoaders() const {
  const std::lock_guard lock(m_loadersMutex);
  return m_loaders;
}

GeometryDataManager::Loaders GeometryDataManager::getLoaders() const { return *currentLoaders(); }

void GeometryDataManager::changeLoaders(const std::function<void(Loaders&)>& change) {
  SharedLoaders before;  // may hold the last reference to a loader, so it outlasts the lock
  const std::lock_guard lock(m_loadersMutex);
  const auto changed = std::make_shared<Loaders>(*m_loaders);
  change(*changed);
  before = std::exchange(m_loaders, changed);
}

void GeometryDataManager::addGeometryDataLoader(kr::Reference<GeometryDataLoader> loader) {
  if (!loader) return;
  changeLoaders([&](Loaders& loaders) {
    if (loaders.find(loader) == loaders.end()) loaders.append(loader);
  });
}

void GeometryDataManager::removeGeometryDataLoader(kr::Reference<GeometryDataLoader> loader) {
  changeLoaders([&](Loaders& loaders) { loaders.eraseMatching(loader); });
}

void GeometryDataManager::removeGeometryDataLoader(const krString::IString& geometryId) {
  const SharedLoaders loaders = currentLoaders();
  for (const auto& loader : *loaders)
    if (loader->getGeometryId() == geometryId) removeGeometryDataLoader(loader);
}

bool GeometryDataManager::canReload(const PagedData& data) const {
  const SharedLoaders loaders = currentLoaders();
  return std::any_of(loaders->begin(), loaders->end(),
                     [&](const auto& loader) { return loader->m_serial == data.m_loaderSerial; });
}

template <class Data>
bool GeometryDataManager::load(const kr::Reference<Data>& data, const Loaders& loaders) {
  markRequested(data->m_loadState);  // an unload may have run since the request was made
  if (data->getLoadState() != Data::kLoadRequested) return false;
  for (const auto& loader : loaders) {
    if (!fill(*loader, data)) continue;
    data->m_loaderSerial = loader->m_serial;
    data->setLoadState(Data::kLoaded);
    return true;
  }
  data->setLoadState(Data::kUnloaded);
  return false;
}

template <class Data>
void GeometryDataManager::makeLoadRequest(kr::Reference<Data> data,
                                          void (*callback)(kr::Reference<Data>, bool),
                                          bool immediate) {
  if (!data) return;
  markRequested(data->m_loadState);
  const SharedLoaders loaders = currentLoaders();
  submit([=] { announce(data, callback, load(data, *loaders)); }, immediate);
}

template <class Data>
void GeometryDataManager::makeUnloadRequest(kr::Reference<Data> data,
                                            void (*callback)(kr::Reference<Data>, bool),
                                            bool immediate) {
  if (!data) return;
  submit([=, this] { announce(data, callback, canReload(*data) && data->unloadUnlessGuarded()); },
         immediate);
}

void GeometryDataManager::requestLoad(kr::Reference<GeometryData> data, GeometryCallback callback,
                                      bool immediate) {
  makeLoadRequest(std::move(data), callback, immediate);
}

void GeometryDataManager::requestLoad(kr::Reference<SurfaceData> data, SurfaceCallback callback,
                                      bool immediate) {
  makeLoadRequest(std::move(data), callback, immediate);
}

void GeometryDataManager::requestUnload(kr::Reference<GeometryData> data, GeometryCallback callback,
                                        bool immediate) {
  makeUnloadRequest(std::move(data), callback, immediate);
}

void GeometryDataManager::requestUnload(kr::Reference<SurfaceData> data, SurfaceCallback callback,
                                        bool immediate) {
  makeUnloadRequest(std::move(data), callback, immediate);
}

void GeometryDataManager::submit(Request request, bool immediate) {
  if (immediate) return executeAtOnce(request);
  const std::lock_guard lock(m_queueMutex);
  if (m_stopping && sOnWorker) return;  // dropped, like all that waited behind the running one
  m_queue.push_back(std::move(request));
  m_queueChanged.notify_all();
  startWorker();
}

void GeometryDataManager::executeRequest(const Request& request) {
  const std::lock_guard lock(m_executeMutex);
  if (sOnWorker) beginWorkersRequest();
  const struct Depth {
    Depth() { ++sDepth; }
    ~Depth() { --sDepth; }
  } depth;
  request();
}

// What a running request asks for doesn't wait for the worker, which itself waits for that request.
void GeometryDataManager::executeAtOnce(const Request& request) {
  const struct Turn {
    explicit Turn(GeometryDataManager& manager) : manager(manager) {
      std::unique_lock lock(manager.m_queueMutex);
      manager.m_turns.callerComes();
      if (sDepth == 0)
        manager.m_queueChanged.wait(lock, [&] { return manager.m_turns.mayCallerRun(); });
    }
    ~Turn() {
      const std::lock_guard lock(manager.m_queueMutex);
      manager.m_turns.callerIsDone();
      manager.m_queueChanged.notify_all();
    }
    GeometryDataManager& manager;
  } turn(*this);
  executeRequest(request);
}

void GeometryDataManager::start() {
  const std::lock_guard lock(m_queueMutex);
  startWorker();
}

// With m_queueMutex held. If the system refuses a thread, the next request tries again.
void GeometryDataManager::startWorker() {
  if (m_worker) return;
  m_worker = std::make_unique<krThread::Thread>(&threadMain, this);
  if (m_worker->start().num() != 0) m_worker.reset();
}

void GeometryDataManager::stop() {
  KR_CHECK(!sOnWorker);
  Requests dropped;  // may hold the last reference to their data, so they outlast the locks
  const std::lock_guard oneAtATime(m_stopMutex);
  std::unique_lock lock(m_queueMutex);
  if (!m_worker) return;
  dropped.swap(m_queue);
  m_stopping = true;
  m_queueChanged.notify_all();

  lock.unlock();
  m_worker->wait();
  lock.lock();

  m_worker.reset();
  m_stopping = false;
  if (!m_queue.empty()) startWorker();  // for what other threads have asked meanwhile
}

void GeometryDataManager::reset() {
  Requests dropped;
  const std::lock_guard lock(m_queueMutex);
  dropped.swap(m_queue);
}

bool GeometryDataManager::onWorkerThread() { return sOnWorker; }

void GeometryDataManager::threadMain(void* manager) {
  sOnWorker = true;
  static_cast<GeometryDataManager*>(manager)->threadFunc();
}

void GeometryDataManager::threadFunc() {
  while (const Request request = nextRequest()) executeRequest(request);
}

// Empty when the worker is to end.
GeometryDataManager::Request GeometryDataManager::nextRequest() {
  std::unique_lock lock(m_queueMutex);
  m_queueChanged.wait(
      lock, [this] { return m_stopping || (!m_queue.empty() && m_turns.mayWorkerRun()); });
  if (m_stopping) return nullptr;
  m_turns.workerComes();
  Request request = std::move(m_queue.front());
  m_queue.pop_front();
  return request;
}

void GeometryDataManager::beginWorkersRequest() {
  const std::lock_guard lock(m_queueMutex);
  m_turns.workerRuns();
  m_queueChanged.notify_all();
}

}  // namespace krSupport
