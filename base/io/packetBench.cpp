/*
 * Measures packet files against cereal's binary archives, first with a million small records, then
 * with 100 large arrays. roundTrip() and roundTripPeer() each write all elements to a file and
 * read them back into storage that main() has sized beforehand, and bench::compare() gets one
 * lambda for either side. Both sides share a test folder but use different files.
 */
#include <cereal/archives/binary.hpp>
#include <cereal/types/string.hpp>
#include <cereal/types/vector.hpp>
#include <fstream>
#include <memory>
#include <string>
#include <vector>

#include "io/ReadContext.h"
#include "io/WriteContext.h"
#include "krOS/TestFolder.h"
#include "tools/Compare.h"

namespace {

struct Item {
  int id = 0;
  bool visible = true;
  double position[3] = {};
  std::string name;

  template <class Archive>
  void serialize(Archive& archive) {
    archive(id, visible, position[0], position[1], position[2], name);
  }
};

// Writes and reads packets of one type, each by a function.
template <class Write, class Read>
void roundTrip(const krString::IString& path, int count, const Write& write, const Read& read) {
  struct Type : ioPacketType {
    explicit Type(const Read& read) : ioPacketType("item"), body(read) {}
    void read(ioClientReadContext& client) override { body(client.getReadContext(), i++); }
    // Only a reference, which is good here because the registry is local to this call and `read`
    // outlives it.
    const Read& body;
    // The packets carry no index, so this count replaces it: the nth packet read goes to element
    // n, which holds as long as they come back in the order of writing.
    int i = 0;
  };
  ioPacketRegistry registry(false);
  registry.supportedType(new Type(read));
  {
    // The scope destroys the context and then the stream before the same path is opened for
    // reading.
    ioBufferedStreamOutput output;
    output.openFile(path);
    const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(output, 1, &registry));
    context->startFile();
    for (int i = 0; i < count; ++i) {
      context->startPacket("item", nullptr);
      write(*context, i);
      context->endPacket();
    }
    context->endFile();
  }
  ioBufferedStreamInput input;
  input.openFile(path);
  const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(input, &registry));
  ioClientReadContext client(*context);
  context->readFile(client);
  // A read that stops early would look fast, so it ends the program instead of giving a time.
  if (!context->good()) std::abort();
}

template <class T>
void roundTripPeer(const std::string& path, const std::vector<T>& from, std::vector<T>& to) {
  {
    std::ofstream file(path, std::ios::binary);
    cereal::BinaryOutputArchive archive(file);
    // No count of items goes into the file, so `to` must already have as many elements as `from`.
    for (const T& item : from) archive(item);
  }
  std::ifstream file(path, std::ios::binary);
  cereal::BinaryInputArchive archive(file);
  for (T& item : to) archive(item);
}

}  // namespace

int main() {
  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"ours");
  const std::string peerPath = folder.path(u"peer").asUTF8();

  std::vector<Item> items(1000000), copies(items.size());
  for (int i = 0; i < 1000000; ++i)
    items[i] = {i, i % 2 == 0, {i * 0.5, 1, 2}, "item " + std::to_string(i)};
  bench::compare(
      "a million small packets, written and read", 1.3,
      [&] {
        roundTrip(
            path, static_cast<int>(items.size()),
            [&](ioWriteContext& to, int i) {
              to.writeInt(items[i].id);
              to.writeBool(items[i].visible);
              to.writeDoubles(items[i].position, 3);
              to.writeString(items[i].name.c_str());
            },
            [&](ioReadContext& from, int i) {
              from.readInt(copies[i].id);
              from.readBool(copies[i].visible);
              from.readDoubles(copies[i].position, 3);
              copies[i].name = from.readString();
            });
      },
      [&] { roundTripPeer(peerPath, items, copies); }, 5);

  // 2^19 floats of 4 bytes are 2 MiB, so 100 arrays make 200 MiB. `read` starts as a copy, which
  // gives each target its full length before readFloats() writes into it.
  constexpr int kFloats = 1 << 19;
  std::vector<std::vector<float>> arrays(100, std::vector<float>(kFloats, 1.5f)), read = arrays;
  bench::compare(
      "200 MB in 100 arrays, written and read", 1.1,
      [&] {
        roundTrip(
            path, static_cast<int>(arrays.size()),
            [&](ioWriteContext& to, int i) {
              to.writeInt(kFloats);
              to.writeFloats(arrays[i].data(), kFloats);
            },
            [&](ioReadContext& from, int i) {
              if (from.readInt() != kFloats) std::abort();
              from.readFloats(read[i].data(), kFloats);
            });
      },
      [&] { roundTripPeer(peerPath, arrays, read); }, 5);
}
