#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <random>
#include <semaphore>
#include <thread>

#include "support/paging/GeometryDataRequester.h"

namespace krSupport {
namespace {

using krString::IString;
using Data = kr::Reference<GeometryData>;

constexpr double kPoint[] = {1, 2, 3};

struct Loader : GeometryDataLoader {
  explicit Loader(bool succeeds, const IString& id = {}) : succeeds(succeeds), id(id) {}

  bool loadGeometry(Data data) override {
    ++calls;
    if (succeeds) data->addVertex(kPoint);
    return succeeds;
  }
  bool loadSpline(kr::Reference<SurfaceData> data) override {
    if (succeeds) data->append(new SurfaceDatum(new krNQ::nqCompactSurface));
    return succeeds;
  }
  IString getGeometryId() override { return id; }

  const bool succeeds;
  const IString id;
  int calls = 0;
};

struct Node : Owner {
  const IString& getOwnerType() const override { return type; }
  void onOwnedObjectDirty(OwnedObject*) override { react(); }

  IString type;
  std::function<void()> react;
};

// A letter for each callback: d for done, n for not, in capitals on the worker.
std::string sResults;

template <class T>
void record(kr::Reference<T>, bool done) {
  sResults += (GeometryDataManager::onWorkerThread() ? "ND" : "nd")[done];
}

class Paging : public testing::Test {
 protected:
  Paging() { sResults.clear(); }
  ~Paging() override { GeometryDataManager::destruct(); }

  kr::Reference<Loader> addLoader(bool succeeds, const IString& id = {}) {
    const kr::Reference<Loader> loader = new Loader(succeeds, id);
    manager.addGeometryDataLoader(loader);
    return loader;
  }
  // Returns when the worker runs it; the worker goes on after `then` has returned.
  void queueAction(std::function<void()> then) {
    static std::binary_semaphore sRunning(0);
    static std::function<void()> sThen;
    sThen = std::move(then);
    const auto callback = [](kr::Reference<SurfaceData>, bool) {
      const auto action = sThen;
      sRunning.release();
      action();
    };
    manager.requestUnload(kr::Reference(new SurfaceData), callback, false);
    sRunning.acquire();
  }
  void waitForWorker() {
    queueAction([] {});
  }

  GeometryDataManager& manager = GeometryDataManager::instance();
  const Data data = new GeometryData;
};

TEST_F(Paging, AsksTheLoadersInOrderUntilOneSucceeds) {
  int told = 0;
  Node node;
  node.react = [&] { ++told; };
  data->addOwner(&node);
  const auto first = addLoader(false);
  manager.addGeometryDataLoader(first);
  manager.requestLoad(data, record, true);
  EXPECT_EQ(data->getLoadState(), GeometryData::kUnloaded);

  const auto second = addLoader(true), third = addLoader(true);
  manager.requestLoad(data, record, false);
  manager.requestLoad(data, record, false);
  waitForWorker();
  EXPECT_EQ(sResults, "nDN");
  EXPECT_EQ(std::tuple(first->calls, second->calls, third->calls, told), std::tuple(2, 1, 0, 3));
  EXPECT_EQ(data->getVertexCount(), 1);
}

TEST_F(Paging, DataStaysUntilItsLastRequesterLetsGo) {
  addLoader(true);
  const kr::Reference<SurfaceData> surfaces = new SurfaceData;
  {
    GeometryDataRequester one, other;
    one.requestLoad(surfaces, record, true);  // not paged
    EXPECT_FALSE(one.isDataReady());
    surfaces->setLoadState(SurfaceData::kUnloaded);
    one.requestLoad(surfaces, record, true);
    one.requestLoad(data, record, true);
    other.requestLoad(data, record, true);
    other.requestUnload(data, record, true);
    other.requestUnload(data, record, true);  // no longer its own
    manager.requestUnload(surfaces, record, true);
    EXPECT_EQ(sResults, "nddnnn");
    EXPECT_TRUE(one.isDataReady());
    EXPECT_EQ(surfaces->size(), 1);
  }
  EXPECT_TRUE(data->compactMeshes().isEmpty() && surfaces->isEmpty());
  EXPECT_EQ(data->getMeshCount(), 1);
  EXPECT_EQ(surfaces->getLoadState(), SurfaceData::kUnloaded);
}

TEST_F(Paging, OwnersOfSharedDataAreToldOnceHoweverManyOfThemAskARequester) {
  addLoader(true);
  int told = 0;
  Node nodes[5];
  GeometryDataRequester requester;
  for (Node& node : nodes) {
    node.react = [&] { ++told; };
    data->addOwner(&node);
  }
  for (int i = 0; i < 5; ++i) requester.requestLoad(data, nullptr, true);
  EXPECT_EQ(told, 5);
  requester.requestLoad(data, record, true);
  EXPECT_EQ(sResults, "n");
}

TEST_F(Paging, WhatNoLoaderCanBringBackIsNeverUnloaded) {
  addLoader(true, u"car");
  addLoader(true, u"car");
  const Data handMade = new GeometryData, edited = new GeometryData;
  handMade->addVertex(kPoint);
  handMade->setLoadState(GeometryData::kLoaded);
  manager.requestLoad(edited, nullptr, true);
  edited->addVertex(kPoint);
  manager.requestUnload(handMade, record, true);
  manager.requestUnload(edited, record, true);

  manager.requestLoad(data, nullptr, true);
  addLoader(false, u"boat");
  manager.removeGeometryDataLoader(u"car");
  EXPECT_EQ(manager.getLoaders().size(), 1);
  manager.requestUnload(data, record, true);
  EXPECT_EQ(sResults, "nnn");
  for (const Data& kept : {handMade, edited, data}) EXPECT_EQ(kept->compactMeshes().size(), 1);
}

TEST_F(Paging, ALoadQueuedBehindAnUnloadLoads) {
  addLoader(true);
  manager.requestLoad(data, nullptr, true);
  std::latch bothQueued(1);
  queueAction([&] { bothQueued.wait(); });
  manager.requestUnload(data, record, false);
  manager.requestLoad(data, record, false);
  bothQueued.count_down();
  waitForWorker();
  EXPECT_EQ(sResults, "DD");
  EXPECT_EQ(data->getLoadState(), GeometryData::kLoaded);
}

TEST_F(Paging, WhatMustRunAtOnceGoesBeforeWhatIsQueued) {
  addLoader(true);
  int roundsWon = 0;
  for (int round = 0; round < 20; ++round) {
    std::latch allWait(1);
    queueAction([&] { allWait.wait(); });
    for (int i = 0; i < 3; ++i) manager.requestLoad(Data(new GeometryData), record, false);
    std::jthread hurried([&] { manager.requestLoad(Data(new GeometryData), record, true); });
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // on a busy machine too short
    allWait.count_down();
    hurried.join();
    waitForWorker();
    roundsWon += sResults == "dDDD";
    sResults.clear();
  }
  EXPECT_GE(roundsWon, 18);
}

TEST_F(Paging, WhatIsQueuedHasItsTurnAlsoWhenOthersNeverRest) {
  static std::atomic<bool> sDone;
  sDone = false;
  struct SlowLoader : Loader {
    SlowLoader() : Loader(true) {}
    bool loadGeometry(Data data) override {
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
      return Loader::loadGeometry(data);
    }
  };
  manager.addGeometryDataLoader(new SlowLoader);
  int numLoaded[2] = {};
  const auto loadWithoutRest = [&](int thread) {
    for (int& i = numLoaded[thread]; i < 500 && !sDone; ++i)
      manager.requestLoad(Data(new GeometryData), nullptr, true);
  };
  std::jthread first(loadWithoutRest, 0), second(loadWithoutRest, 1);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  manager.requestLoad(
      data, [](Data, bool) { sDone = true; }, false);
  first.join();
  second.join();
  EXPECT_TRUE(sDone);
  EXPECT_LT(numLoaded[0] + numLoaded[1], 500);
}

TEST_F(Paging, StopDropsWhatWaitsWhileTheRunningRequestMayMakeMore) {
  addLoader(true);
  const Data marker = new GeometryData, late = new GeometryData;
  std::latch queued(1);
  queueAction([&] {
    queued.wait();
    // A request is dropped, and lets go of its data at once, as soon as the stop has begun.
    for (int before = -1; marker->refs() != before; std::this_thread::yield()) {
      before = marker->refs();
      manager.requestUnload(marker, nullptr, false);
    }
    manager.requestLoad(late, record, true);
  });
  manager.requestLoad(data, record, false);
  queued.count_down();
  manager.stop();
  EXPECT_EQ(sResults, "D");
  EXPECT_EQ(data->getLoadState(), GeometryData::kLoadRequested);

  manager.requestLoad(data, record, false);
  waitForWorker();
  EXPECT_EQ(sResults, "DD");
}

TEST_F(Paging, GuardedDataStaysWholeWhateverOtherThreadsDo) {
  addLoader(true);
  const Data shared[] = {data, new GeometryData, new GeometryData};
  std::mutex nodeMutex;
  Node node;
  node.react = [&] { const std::lock_guard lock(nodeMutex); };
  for (const Data& each : shared) each->addOwner(&node);

  const auto work = [&](int seed) {
    std::mt19937 random(seed);
    for (int i = 0; i < 2000; ++i) {
      const Data& some = shared[random() % 3];
      GeometryDataRequester requester;
      switch (random() % 6) {
        case 0:
          requester.requestLoad(some, nullptr, true);
          std::this_thread::yield();
          ASSERT_EQ(some->compactMeshes().size(), 1);
          ASSERT_EQ(some->getCompactMesh(0)->getNumVertices(), 1);
          break;
        case 1:
          manager.requestLoad(some, nullptr, false);
          break;
        case 2:
          manager.requestUnload(some, nullptr, random() % 2);
          break;
        case 3: {  // the worker destroys it
          const Data own = new GeometryData;
          requester.requestLoad(own, nullptr, true);
          manager.requestUnload(own, nullptr, false);
          own->addVertex(kPoint);
          break;
        }
        case 4: {
          const std::lock_guard lock(nodeMutex);
          ASSERT_LE(some->getVertexCount(), 1);
          some->hasGuard(&requester);
          break;
        }
        case 5:
          manager.removeGeometryDataLoader(addLoader(false));
          if (i % 20 == 0) manager.stop();
      }
    }
  };
  {
    std::vector<std::jthread> threads;
    for (int seed = 0; seed < 4; ++seed) threads.emplace_back(work, seed);
  }
  manager.stop();
}

}  // namespace
}  // namespace krSupport
