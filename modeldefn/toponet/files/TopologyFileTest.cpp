/*
 * Tests saving and loading against the textual description of a topology. Document plays the host:
 * it writes a packet of its own after the topology's, and gets its handles back on loading. The
 * tests cover random histories, the single-file functions, the registered names and their order,
 * damaged input and a write that runs out of space. Their common yardsticks are describe() for
 * equality and findBrokenInvariant() for soundness.
 */
#include <sys/resource.h>

#include <csignal>

#include "io/BufferedStream.h"
#include "io/ReadContext.h"
#include "io/WriteContext.h"
#include "krOS/TestFolder.h"
#include "modeldefn/toponet/TestRandomEdits.h"
#include "modeldefn/toponet/files/TopologyFile.h"

namespace krModeling::CNetTopo::test {
namespace {

using krString::IString;
using States = std::vector<kr::Reference<State>>;

// What a host saves: a topology, and a packet of its own with states and an entity.
struct Document {
  kr::Reference<Topology> topology;
  States states;
  Entity chosen;

  // Holds the chosen entity, then state handles up to the end of the packet. No count is stored,
  // so anything added after the states would be read as another handle.
  struct Packet : ioPacketType {
    explicit Packet(Document& document) : ioPacketType("host"), document(document) {}
    void read(ioClientReadContext& client) override {
      auto& in = static_cast<ReadInterface&>(client);
      in.readEntity(document.chosen);
      while (in.getReadContext().hasPacketData()) document.states.push_back(in.readStateHandle());
    }
    Document& document;
  };

  void save(const IString& path) {
    krOS::fileDelete(path);
    ioBufferedStreamOutput stream;
    stream.openFile(path);
    ioPacketRegistry registry(false);
    krNQ::registerPackets(nullptr, registry), registerTypes(registry, nullptr);
    registry.supportedType(new Packet(*this));
    const std::unique_ptr<ioWriteContext> context(
        ioWriteContextAlloc(stream, ioWriteBinary, &registry));
    krNQ::WriteInterface nqWriter(*context);
    WriteInterface out(*context, nqWriter);
    context->startFile();
    topology->writePF(out);
    context->startPacket("host", nullptr);
    out.writeEntity(chosen);
    for (const auto& state : states) out.writeStateHandle(state);
    context->endPacket();
    context->endFile();
    stream.close();
  }

  // Begins with an empty document, so no handle of an earlier load is left. The topology is put in
  // a reference before `in` ends, because the states that only `in` still holds are let go then.
  bool load(const IString& path) {
    *this = {};
    ioBufferedStreamInput stream;
    stream.openFile(path);
    ioPacketRegistry registry(true);
    const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(stream, &registry));
    if (!context) return false;
    krNQ::ReadInterface nqReader(*context);
    ReadInterface in(*context, nqReader);
    krNQ::registerPackets(&nqReader, registry), registerTypes(registry, &in);
    registry.supportedType(new Packet(*this));
    context->readFile(in);
    if (!in.getStateMap().isEmpty()) topology = in.getStateMap().begin().key();
    return context->good() && topology;
  }
};

struct TopologyFile : testing::Test {
  krOS::TestFolder folder;
  IString path = folder.path(u"net");
};

TEST_F(TopologyFile, RandomEditsJumpsAndSavesKeepEveryStateAsItWas) {
  for (unsigned seed = 0; seed < 6; ++seed) {
    RandomEdits random(seed);
    Document d{new Topology, {}, {}};
    std::vector<std::string> expected;
    for (int step = 0; step < 3000; ++step) {
      SCOPED_TRACE(testing::Message() << "seed " << seed << ", step " << step);
      // Of 100 draws, 0 to 13 keep a state, 14 to 21 jump to a kept one, 22 to 33 drop a handle,
      // 34 saves and loads, and the others edit. A jump or drop that lacks its states becomes an
      // edit. With one to four states only 33 still drops, so a few branches usually stay alive,
      // yet the list can run empty.
      const int action = random.below(100),
                i = d.states.empty() ? -1 : random.below(d.states.size());
      if (action < 14) {
        d.states.push_back(d.topology->createState());
        expected.push_back(describe(*d.topology));
      } else if (action < 22 && i >= 0) {
        d.topology->setState(d.states[i]);
        ASSERT_EQ(describe(*d.topology), expected[i]);
      } else if (action < 34 && (d.states.size() > 4 || (action == 33 && i >= 0))) {
        // Both vectors lose the same index, since expected[i] describes states[i].
        d.states.erase(d.states.begin() + i), expected.erase(expected.begin() + i);
      } else if (action == 34) {
        const std::string now = describe(*d.topology);
        const krString::CString tree = d.topology->getStateDebugString();
        d.chosen = d.topology->firstEdge();
        // load() fills the states in the order in which save() wrote them, so `expected` still
        // fits by index, and later jumps compare loaded states with descriptions made before the
        // save.
        d.save(path);
        ASSERT_TRUE(d.load(path));
        ASSERT_EQ(describe(*d.topology), now);
        ASSERT_STREQ(d.topology->getStateDebugString().asChar(), tree.asChar());
        ASSERT_EQ(d.chosen.asEdge(), d.topology->firstEdge());
      } else {
        random.edit(*d.topology);
      }
      ASSERT_STREQ(findBrokenInvariant(*d.topology), nullptr);
    }
  }
}

// With a dead branch, deleted records and an open transaction.
Document smallDocument() {
  Document d{new Topology, {}, {}};
  Topology& t = *d.topology;
  const Edge edge = addCircle(t, {}, 1);
  const Face face = t.allocLoop(t.allocFace(nullptr), edge, false).face();
  d.states.push_back(t.createState());
  t.setAttribute(t.allocVertex(), "a", krOS::Uuid(1, 0, 0, 0));
  d.states.push_back(t.createState());
  // Back at the first state, the next createState() starts a second branch: states[1] and
  // states[2] are both children of states[0], and only the latter leads to the present.
  t.setState(d.states[0]);
  t.deleteFace(face);
  d.states.push_back(t.createState());
  // No createState() follows, so this edit stays in the open transaction.
  t.setPosition(edge.v1(), {1, 2, 3});
  return d;
}

TEST_F(TopologyFile, AFileOfItsOwnGivesThePresentAlone) {
  const Document d = smallDocument();
  ASSERT_TRUE(write(*d.topology, path));
  Topology* result = nullptr;
  ASSERT_TRUE(read(result, path));
  const kr::Reference<Topology> copy = result;
  EXPECT_EQ(describe(*copy), describe(*d.topology));
  EXPECT_STREQ(copy->getStateDebugString().asChar(), "2()2");
  EXPECT_FALSE(read(result, folder.path(u"missing")));

  const std::string whole = krOS::readFile(path);
  // Cuts the file at lengths that lie closer together towards its end. For 10000 bytes the first
  // two are 0 and 51, as 1 + 10000 / 200 is 51; with fewer than 200 bytes to go, each length is
  // tried.
  for (size_t size = 0; size < whole.size(); size += 1 + (whole.size() - size) / 200) {
    krOS::writeFile(path, whole.substr(0, size));
    ASSERT_FALSE(read(result, path)) << size;
  }
  EXPECT_EQ(result, copy.get());
}

// Even an empty topology's file names each type, so this pins the words and the order of
// registerRecordTypes. The loop gathers the letters after each prefix and goes on searching behind
// them.
TEST_F(TopologyFile, TheTypesKeepTheirNamesAndOrder) {
  ASSERT_TRUE(write(Topology(), path));
  const std::string file = krOS::readFile(path), prefix = "kr.modeling.cnet.";
  std::string names;
  for (size_t at = file.find(prefix); at != file.npos; at = file.find(prefix, at)) {
    for (at += prefix.size(); std::isalpha(file[at]); ++at) names += file[at];
    names += ' ';
  }
  EXPECT_EQ(names,
            "topology vertex edge coedge loop face stateManager state transaction vertexCreate "
            "edgeCreate coedgeCreate loopCreate faceCreate vertexDelete edgeDelete coedgeDelete "
            "loopDelete faceDelete vertexEdit edgeEdit coedgeEdit loopEdit faceEdit boolEdit "
            "intEdit doubleEdit pointEdit splineEdit surfaceEdit attributeEdit ");
}

TEST_F(TopologyFile, AMutatedFileIsRefusedOrSoundInEveryState) {
  smallDocument().save(path);
  const std::string whole = krOS::readFile(path);
  RandomEdits random(1);
  int accepted = 0;
  for (size_t at = whole.find("host"); at < whole.size(); ++at) {
    std::string mutated = whole;
    // Either flips the lowest bit, which gives a close neighbour such as 4 for 5, or puts in any
    // value from 0 to 127.
    mutated[at] = char(random.below(2) ? whole[at] ^ 1 : random.below(128));
    krOS::writeFile(path, mutated);
    Document d;
    if (!d.load(path)) continue;
    ++accepted;
    // Goes from the last state to the first, and gives up each handle after editing from its
    // state, so letting go of states is tried on the loaded history too.
    for (; !d.states.empty(); d.states.pop_back()) {
      d.topology->setState(d.states.back());
      random.edit(*d.topology);
      ASSERT_STREQ(findBrokenInvariant(*d.topology), nullptr) << at;
    }
  }
  // Without an accepted file the loop above would have checked nothing.
  EXPECT_GT(accepted, 0);
}

TEST_F(TopologyFile, AFailedWriteLeavesTheOldFile) {
  krOS::writeFile(path, "old");
  const Document d = smallDocument();
  rlimit usual;
  getrlimit(RLIMIT_FSIZE, &usual);
  const rlimit small{1000, usual.rlim_max};
  // Passing the size limit raises SIGXFSZ, which by default ends the process; ignored, it lets the
  // write fail with an error instead. Only the soft limit is lowered, as it can be raised again up
  // to the hard one. Both are restored before the expectations, so that nothing later runs under
  // them.
  const auto handler = std::signal(SIGXFSZ, SIG_IGN);
  setrlimit(RLIMIT_FSIZE, &small);
  const bool written = write(*d.topology, path);
  setrlimit(RLIMIT_FSIZE, &usual);
  std::signal(SIGXFSZ, handler);
  EXPECT_FALSE(written);
  EXPECT_EQ(krOS::readFile(path), "old");
}

}  // namespace
}  // namespace krModeling::CNetTopo::test
