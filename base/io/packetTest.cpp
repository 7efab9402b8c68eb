/*
 * Tests that packet files bring back what was written in each of the four methods, and that cut or
 * damaged files end with a status instead of wrong values. Most tests go through PacketTest:
 * write() puts a packet file and the plain word "next" into a file, and read() hands its packets
 * to callbacks and then looks for that word. Values supplies a fixed series of data whose bytes
 * are compared as text. The last two tests need no file and use a hash context.
 */
#include <gtest/gtest.h>

#include <functional>
#include <limits>
#include <memory>
#include <string>

#include "io/ReadContext.h"
#include "io/WriteContext.h"
#include "krOS/TestFolder.h"

namespace {

using krString::IString;
using Method = int;

// Values of every kind, as text that shows every bit.
class Values {
 public:
  // The order of the calls is the format: read() has to ask for the same kinds in the same order,
  // and expected() has to list the same bytes.
  static void write(ioWriteContext& to) {
    to.writeBool(true);
    for (const int i : kInts) to.writeInt(i);
    to.writeUInt(4000000000u);
    to.writeInt64(std::numeric_limits<std::int64_t>::min());
    for (const double d : kDoubles) {
      to.writeFloat(static_cast<float>(d));
      to.writeDouble(d);
    }
    to.writeString("a b\n\xC3\xA4");
    to.writeString("");
    to.writeChars("\x01\xFF", 2);
    to.writeUChars(reinterpret_cast<const unsigned char*>("\x01\xC8"), 2);
    const short shorts[] = {-1, 300};
    to.writeShorts(shorts, 2);
    to.writeInts(kInts, 3);
    const unsigned uints[] = {0, ~0u};
    to.writeUInts(uints, 2);
    const float floats[] = {1.5f, -0.0f};
    to.writeFloats(floats, 2);
    to.writeDoubles(kDoubles, 5);
    // A null pointer is allowed when the count is 0. read() has no call that matches this one.
    to.writeDoubles(nullptr, 0);
  }

  // Collects the bytes of the values instead of comparing them one by one, since == would call a
  // NaN different from itself and -0.0f equal to 0.0f.
  static std::string read(ioReadContext& from) {
    std::string text;
    const auto add = [&text](const auto& value) {
      text.append(reinterpret_cast<const char*>(&value), sizeof value);
    };
    // Only the type of `element` matters; it sets the size of the buffer's elements to what the
    // member function `read` fills in.
    const auto array = [&](auto read, auto element, int n) {
      kr::vector<decltype(element)> values(n);
      (from.*read)(values.data(), n);
      for (const auto& value : values) add(value);
    };
    add(from.readBool());
    for (int i = 0; i < 3; ++i) add(from.readInt());
    add(from.readUInt());
    add(from.readInt64());
    for (int i = 0; i < 5; ++i) {
      add(from.readFloat());
      add(from.readDouble());
    }
    for (int i = 0; i < 2; ++i) (text += from.readString()) += '|';
    array(&ioReadContext::readChars, char(), 2);
    array(&ioReadContext::readUChars, static_cast<unsigned char>(0), 2);
    array(&ioReadContext::readShorts, short(), 2);
    array(&ioReadContext::readInts, 0, 3);
    array(&ioReadContext::readUInts, 0u, 2);
    array(&ioReadContext::readFloats, 0.0f, 2);
    array(&ioReadContext::readDoubles, 0.0, 5);
    return text;
  }

  // Builds the text without any context. Here add() also takes whole arrays, whose sizeof covers
  // all elements: add(kInts) appends 3 * 4 = 12 bytes, as much as three calls of readInt() give in
  // read().
  static std::string expected() {
    std::string text;
    const auto add = [&text](const auto& value) {
      text.append(reinterpret_cast<const char*>(&value), sizeof value);
    };
    add(true);
    add(kInts);
    add(4000000000u);
    add(std::numeric_limits<std::int64_t>::min());
    for (const double d : kDoubles) {
      add(static_cast<float>(d));
      add(d);
    }
    // Both strings with their bars, then the two chars and the two unsigned chars, which need no
    // conversion as they are single bytes.
    text += "a b\n\xC3\xA4||\x01\xFF\x01\xC8";
    const short shorts[] = {-1, 300};
    add(shorts);
    add(kInts);
    const unsigned uints[] = {0, ~0u};
    add(uints);
    const float floats[] = {1.5f, -0.0f};
    add(floats);
    add(kDoubles);
    return text;
  }

 private:
  static constexpr int kInts[] = {0, -1, 2000000000};
  // Values that are easily changed on the way: 0.1 has no exact binary form, and 5e-324 is the
  // smallest double above zero, so a detour through decimal digits needs enough of them to bring
  // back the same bits.
  static constexpr double kDoubles[] = {0.1, -1e300, 5e-324,
                                        std::numeric_limits<double>::infinity(),
                                        std::numeric_limits<double>::quiet_NaN()};
};

// Hands each packet to a function.
class Type : public ioPacketType {
 public:
  using Read = std::function<void(ioReadContext&)>;
  Type(const char* name, Read read) : ioPacketType(name), m_read(std::move(read)) {}
  void read(ioClientReadContext& client) override { m_read(client.getReadContext()); }
  void hasUnresolvedPointer() override { ++unresolved; }
  // Static, so that it can still be read when read() has destroyed its registry and types. It adds
  // up over reads, so a test that looks at it sets it to 0 first.
  static inline int unresolved = 0;

 private:
  const Read m_read;
};

class PacketTest : public testing::Test {
 protected:
  // Expects success at each stage, so a test that wants a failure while writing has to set up its
  // own context.
  template <class Write>
  void write(Method method, const Write& body, bool checksum = false, bool compress = false) {
    ioPacketRegistry registry(false);
    // "unused" is known here but not in read(), which gives tests a packet of a type that the
    // reader lacks.
    for (const char* name : {"a", "b", "unused"}) registry.supportedType(new ioPacketType(name));
    ioBufferedStreamOutput output;
    output.openFile(path);
    if (checksum) output.checksum(true);
    if (compress) output.compress(true);
    const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(output, method, &registry));
    context->startFile();
    body(*context);
    context->endFile();
    EXPECT_TRUE(context->good());
    // The layers go off in the reverse order of going on, as the one switched on last lies on top.
    // "next" then follows as plain bytes, the last four of the file.
    if (compress) output.compress(false);
    if (checksum) output.checksum(false);
    output.writeString("next");
    output.close();
    EXPECT_EQ(output.getStatus(), 0);
  }

  // The status, or -1 when there is no packet file. Also tests that the stream goes on behind it.
  int read(
      const Type::Read& a, const Type::Read& b = [](ioReadContext&) {}, bool checksum = false,
      bool compress = false) {
    ioPacketRegistry registry(true);
    // Registered in the other order than in write(), so types can't be matched by their place in
    // the registry.
    registry.supportedType(new Type("b", b));
    registry.supportedType(new Type("a", a));
    ioBufferedStreamInput input;
    input.openFile(path);
    if (checksum) input.checksum(true);
    if (compress) input.compress(true);
    const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(input, &registry));
    if (!context) return -1;
    ioClientReadContext client(*context);
    context->readFile(client);
    // The layers must be off before "next" is read, because it was written outside them. Switching
    // them off can itself set the stream's status when their end is cut away, hence the second
    // check below.
    if (compress) input.compress(false);
    if (checksum) input.checksum(false);
    if (!context->good()) return context->getStatus();
    if (input.getStatus() != 0) return ioContext::kCorrupt;  // only the end of a layer is missing
    char next[5] = "";
    input.readData(next, 4);
    EXPECT_STREQ(next, "next");
    return 0;
  }

  const krOS::TestFolder folder;
  // Must stay behind `folder`, because members are initialized in the order of their declaration.
  const IString path = folder.path(u"file");
};

void onePacket(ioWriteContext& to) {
  to.startPacket("a", nullptr);
  Values::write(to);
  to.endPacket();
}

TEST_F(PacketTest, EveryEncodingKeepsEveryBit) {
  for (Method method = 0; method < 4; ++method) {
    write(method, onePacket);
    std::string values;
    EXPECT_EQ(read([&](ioReadContext& from) { values = Values::read(from); }), 0);
    EXPECT_EQ(values, Values::expected()) << method;
  }
  // Methods run from 0 to 3, so 4 gives no context.
  ioBufferedStreamOutput output;
  EXPECT_EQ(ioWriteContextAlloc(output, 4, nullptr), nullptr);
}

TEST_F(PacketTest, PacketsEndAnywhereInTheStreamsBuffer) {
  // The same as kBufferSize in layers.h; with another size there, the small packets would no
  // longer lie around the end of the buffer.
  constexpr int kBuffer = 256 * 1024;
  for (const Method method : {0, 2})
    for (int shift = 0; shift < 15; ++shift) {
      write(method, [&](ioWriteContext& to) {
        const auto fill = [&](int size) {
          to.startPacket("b", nullptr);
          to.writeString(std::string(size, 'x').c_str());
          to.endPacket();
        };
        // Ends the first packet shortly before the buffer does, one byte later in each round: its
        // string has 261994 characters for shift 0 and 262008 for shift 14. The small packets
        // behind it thus meet the boundary at different bytes.
        fill(kBuffer - 150 + shift);
        for (int i = 0; i < 10; ++i) {
          to.startPacket("a", nullptr);
          to.writeInt(i);
          to.endPacket();
        }
        // More than a buffer can hold together with its packet's own bytes, so the small packets
        // aren't the last thing the stream has to fetch.
        fill(kBuffer);
      });
      std::string numbers;
      // One digit for each packet, so one that is lost, doubled or out of order shows in the text.
      read([&](ioReadContext& from) { numbers += std::to_string(from.readInt()); });
      EXPECT_EQ(numbers, "0123456789") << method << ", " << shift;
    }
}

TEST_F(PacketTest, ReadsTheOtherByteOrder) {
  const std::string head = "ioPacketFile 1\nmethod 3\n@\n";
  const char body[] =
      "\0\0\0\2io.end\0a\0"
      "\0\0\0\1\0\0\0\0\0\0\0\x0E\0\0\0\7\x3F\xF8\0\0\0\0\0\0\1\2"
      "\0\0\0\0\0\0\0\0\0\0\0\0next";
  // The length is given because the body contains zeros, and it leaves out the one that ends the
  // literal. The body closes with "next", which read() expects behind the packet file.
  krOS::writeFile(path, head + std::string(body, sizeof body - 1));
  EXPECT_EQ(read([](ioReadContext& from) {
              EXPECT_EQ(from.readInt(), 7);
              EXPECT_EQ(from.readDouble(), 1.5);
              short number;
              from.readShorts(&number, 1);
              // The bytes 1 and 2 make 1 * 256 + 2 = 258 with the high byte first; the other order
              // would give 513.
              EXPECT_EQ(number, 258);
            }),
            0);
}

// Older readers skip what they don't know, newer ones see what is missing.
TEST_F(PacketTest, ChunksAndGroupsCanBeSkipped) {
  for (Method method = 0; method < 4; ++method) {
    write(method, [](ioWriteContext& to) {
      to.startPacket("a", nullptr);
      to.writeInt(1);
      to.startSubPacket();
      to.writeInt(2);
      to.startSubPacket();
      to.writeString("inner");
      to.endSubPacket();
      to.startChunk();
      to.writeInt(3);
      to.startChunk();
      to.writeInt(4);
      // Closes the chunk with 4 as well; chunks have no end call of their own, they last until the
      // next one starts or their group or packet ends.
      to.endSubPacket();
      to.writeInt(5);
      to.startChunk();
      to.writeInt(6);
      to.endPacket();
    });
    EXPECT_EQ(read([](ioReadContext& from) {
                EXPECT_EQ(from.readInt(), 1);
                from.startSubPacket();
                EXPECT_EQ(from.readInt(), 2);
                // The inner group is still unread. It belongs to the first chunk of this group, so
                // nextChunk() jumps over it to the 3.
                EXPECT_TRUE(from.hasPacketData());
                from.nextChunk();
                EXPECT_TRUE(from.isChunkPresent());
                EXPECT_EQ(from.readInt(), 3);
                EXPECT_FALSE(from.hasPacketData());
                // Leaves out the chunk with 4, which this reader never asks for, and goes on with
                // the 5 behind the group.
                from.endSubPacket();
                EXPECT_EQ(from.readInt(), 5);
                from.nextChunk();
                EXPECT_EQ(from.readInt(), 6);
                // Going past the last chunk is no failure: the reader learns that the chunk is
                // absent and the status stays good.
                from.nextChunk();
                EXPECT_FALSE(from.isChunkPresent());
                EXPECT_TRUE(from.good());
              }),
              0)
        << method;
  }
}

TEST_F(PacketTest, ReferencesConnectObjectsInAnyOrder) {
  int first, second, missing;
  const auto body = [&](ioWriteContext& to) {
    EXPECT_FALSE(to.isReferenceDefined(&first));
    to.startPacket("a", &first);
    EXPECT_TRUE(to.isReferenceDefined(&first));
    // An object gets its number when it is first mentioned, even before its packet: `first` has 1,
    // `second` 2 and `missing` 3. Null is 0 and uses up no number.
    EXPECT_EQ(to.writeReference(&second, false), 2);
    to.startPacket("b", &second);  // comes first in the file
    to.writeReference(&first, false);
    to.endPacket();
    EXPECT_EQ(to.writeReference(nullptr, false), 0);
    EXPECT_EQ(to.writeReference(&missing, false), 3);
    to.endPacket();
  };
  write(1, body);
  int a = 1, b = 2;
  // The last two start with addresses, so finding null there afterwards proves that the read has
  // stored it.
  void *toA = nullptr, *toB = nullptr, *toNothing = &a, *unresolved = &b;
  std::string order;
  Type::unresolved = 0;
  const auto readB = [&](ioReadContext& from) {
    order += 'b';
    EXPECT_EQ(from.getPacketReference(), 2);
    from.definePacketReference(&b);
    // The packet of `first` comes later in the file, so toA can't be filled in yet; readA sees it
    // still null, and after the read it points to `a`.
    from.readReferenceUsage(&toA, 0);
  };
  const auto readA = [&](ioReadContext& from) {
    order += 'a';
    EXPECT_EQ(toA, nullptr);
    from.definePacketReference(&a);
    toB = from.readReferenceUsage();
    from.readReferenceUsage(&toNothing);
    // Number 3 has no packet in the file. The pointer becomes null, and this is the one call that
    // Type::unresolved counts; a written null isn't counted.
    from.resolveReference(from.readReference(), &unresolved);
  };
  EXPECT_EQ(read(readA, readB), 0);
  EXPECT_EQ(order, "ba");
  EXPECT_TRUE(toA == &a && toB == &b && !toNothing && !unresolved);
  EXPECT_EQ(Type::unresolved, 1);
  // The default callback for b defines no reference, and that ends the read before a's packet. If
  // readA ran again, its check for a null toA would fail, as toA still holds &a from the first
  // read.
  EXPECT_EQ(read(readA), ioContext::kCorrupt);  // b's packet was not bound
}

TEST_F(PacketTest, SeveralFilesShareTheirReferences) {
  ioPacketRegistry registry(false), readRegistry(true);
  registry.supportedType(new ioPacketType("a"));
  int object, other, seen = 0;
  {
    ioBufferedStreamOutput output;
    output.openFile(path);
    const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(output, 1, &registry));
    for (int i = 0; i < 2; ++i) {
      context->startFile();
      // Each file starts without definitions, so the same object can be written again, but the
      // numbering goes on: it is 1 in the first file and 2 in the second, as the reader checks by
      // `seen`.
      EXPECT_FALSE(context->isReferenceDefined(&object));
      context->startPacket("a", &object);
      context->endPacket();
      context->endFile();
    }
  }
  readRegistry.supportedType(new Type("a", [&](ioReadContext& from) {
    EXPECT_EQ(from.getPacketReference(), ++seen);
    from.definePacketReference(&other);
    // Stops in the middle of the first file, so the stream isn't at the second one and has to be
    // moved there.
    from.halt();
  }));
  ioBufferedStreamInput input;
  input.openFile(path);
  const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(input, &readRegistry));
  ioClientReadContext client(*context);
  context->readFile(client);
  EXPECT_EQ(context->getStatus(), ioContext::kHalted);
  // Works because both files hold the same single packet and are equally long, so the second
  // begins at half the size.
  input.seek(input.fileSize(path) / 2);
  ASSERT_TRUE(context->reusePacketFile());
  context->readFile(client);
  EXPECT_EQ(seen, 2);
  EXPECT_FALSE(context->reusePacketFile());
}

TEST_F(PacketTest, LeavesOutPacketsOfUnknownTypes) {
  ioPacketRegistry registry(false);
  ioBufferedStreamOutput output;
  output.openFile(path);
  const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(output, 1, &registry));
  context->startFile();
  onePacket(*context);
  // The refused packet sets the status, yet endFile() still completes the file: it reads back with
  // status 0, no packets, and "next" in its place.
  EXPECT_EQ(context->getStatus(), ioContext::kFailed);
  context->endFile();
  output.writeString("next");
  output.close();
  EXPECT_EQ(read([](ioReadContext&) { FAIL(); }), 0);
}

TEST_F(PacketTest, UnknownTypesEndTheRead) {
  write(1, [](ioWriteContext& to) {
    onePacket(to);
    to.startPacket("unused", nullptr);
    to.endPacket();
    onePacket(to);
  });
  int packets = 0;
  EXPECT_EQ(read([&](ioReadContext&) { ++packets; }), ioContext::kCorrupt);
  // Only the first packet arrives. The one behind the unknown type is of a known type, but the
  // read has ended by then.
  EXPECT_EQ(packets, 1);
}

// Two packets, read with every value tested that comes without a failure.
void twoPackets(ioWriteContext& to) {
  onePacket(to);
  to.startPacket("b", nullptr);
  to.startSubPacket();
  to.writeString("end");
  to.startChunk();
  to.endSubPacket();
  to.endPacket();
}

TEST_F(PacketTest, FilesCutAtAnyLengthEndWithTheirStatus) {
  for (Method method = 0; method < 4; ++method) {
    for (const bool layers : {false, true}) {
      write(method, twoPackets, layers, layers);
      const std::string whole = krOS::readFile(path);
      // Without the 4 bytes of "next", so even the longest piece lacks one byte of the packet file
      // or its layers.
      for (std::size_t length = 0; length < whole.size() - 4; ++length) {
        krOS::writeFile(path, whole.substr(0, length));
        const int status =
            read([](ioReadContext& from) { EXPECT_EQ(Values::read(from), Values::expected()); },
                 [](ioReadContext& from) {
                   from.startSubPacket();
                   EXPECT_STREQ(from.readString(), "end");
                 },
                 layers, layers);
        // -1 stands for a cut within the head, where no context can be made; later cuts give
        // kCorrupt.
        EXPECT_TRUE(status == -1 || status == ioContext::kCorrupt) << method << ' ' << length;
      }
    }
  }
}

TEST_F(PacketTest, ChecksumsNoticeEveryFlippedByteBeforeItsValueIsUsed) {
  for (const bool compress : {false, true}) {
    write(1, twoPackets, true, compress);
    std::string file = krOS::readFile(path);
    for (std::size_t i = 0; i < file.size() - 8; ++i) {  // without the run's end and "next"
      file[i] ^= 1;
      krOS::writeFile(path, file);
      // The second flip restores the byte in memory, so each round tests a file with a single
      // damaged byte.
      file[i] ^= 1;
      const int status =
          read([](ioReadContext& from) { EXPECT_EQ(Values::read(from), Values::expected()); },
               [](ioReadContext&) {}, true, compress);
      // Any failure will do, including -1 for damage in the head. The callback still compares the
      // values, so a wrong one may not slip out before the status is set.
      EXPECT_NE(status, 0) << i;
    }
  }
}

// Damage that no checksum covers must not lead outside the packet or to huge allocations.
TEST_F(PacketTest, SurvivesEveryFlippedByte) {
  for (Method method = 0; method < 4; ++method) {
    write(method, twoPackets);
    std::string file = krOS::readFile(path);
    for (std::size_t i = 0; i < file.size() - 4; ++i) {
      // The lowest bit, the highest and all of them: a byte of 2 becomes 3, 0x82 and 0xFD, which
      // turns counts slightly wrong, very large or negative.
      for (const int bits : {1, 0x80, 0xFF}) {
        file[i] = static_cast<char>(file[i] ^ bits);
        krOS::writeFile(path, file);
        file[i] = static_cast<char>(file[i] ^ bits);
        ioPacketRegistry registry(true);
        // Used for both types, though only b has a group and only a has the values, so the calls
        // don't fit the content even where the bytes are intact. Nothing is expected of the
        // results; the reads just have to come to an end.
        const auto readAll = [](ioReadContext& from) {
          from.startSubPacket();
          from.readString();
          from.nextChunk();
          from.endSubPacket();
          Values::read(from);
        };
        registry.supportedType(new Type("a", readAll));
        registry.supportedType(new Type("b", readAll));
        ioBufferedStreamInput input;
        input.openFile(path);
        const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(input, &registry));
        if (!context) continue;
        ioClientReadContext client(*context);
        context->readFile(client);
      }
    }
  }
}

TEST_F(PacketTest, WrongTagsAndCountsGiveZeros) {
  for (const Method method : {2, 3}) {
    write(method, [](ioWriteContext& to) {
      to.startPacket("a", nullptr);
      const int values[] = {1, 2, 3};
      to.writeInts(values, 3);
      to.writeInt(4);
      to.endPacket();
    });
    EXPECT_EQ(read([](ioReadContext& from) {
                // The nines show that a failed read overwrites its target: asking for 2 ints where
                // 3 were written gives zeros, not the first two.
                int values[] = {9, 9};
                from.readInts(values, 2);
                EXPECT_EQ(values[0] + values[1], 0);
                // The failure lasts: the 4 that was written next is no longer delivered, and the
                // packet counts as having no bytes left.
                EXPECT_EQ(from.readInt(), 0);
                EXPECT_STREQ(from.readString(), "");
                EXPECT_EQ(from.bytesLeft(), 0);
              }),
              ioContext::kCorrupt);
  }
}

TEST(ioWriteContext, AnExceptionMayPassAllThatIsOpen) {
  struct Group {
    explicit Group(ioWriteContext& to) : to(to) { to.startSubPacket(); }
    // Runs while the exception passes. Destructors are noexcept by default, so an exception from
    // endSubPacket() would end the program.
    ~Group() { to.endSubPacket(); }
    ioWriteContext& to;
  };
  ioPacketRegistry registry(false);
  registry.supportedType(new ioPacketType("a"));
  const std::unique_ptr<ioHashContext> context(ioHashContextAlloc(&registry));
  const auto writeInPart = [&] {
    context->startPacket("a", nullptr);
    const Group outer(*context), middle(*context), inner(*context);
    // Stays open when the exception comes, so the three groups are ended with an unfinished packet
    // inside them, and the context is later destroyed with both packets open.
    context->startPacket("a", nullptr);
    throw 1;
  };
  EXPECT_THROW(writeInPart(), int);
}

TEST(ioHashContext, TellsOfContentWhateverItsOrder) {
  // `copy` has the value of `red` at another address, which tells apart a hash of content from one
  // of addresses.
  const int red = 1, blue = 2, copy = 1;
  const auto write = [](ioHashContext& to, const char* type, const int* object,
                        std::initializer_list<const int*> referred) {
    to.startPacket(type, object);
    to.writeInt(*object);
    for (const int* const other : referred) to.writeReference(other, false);
    to.endPacket();
  };
  const struct {
    const char* what;
    bool isSame;
    std::function<void(ioHashContext&)> write;
  } cases[] = {
      {"as it was", true,
       [&](auto& to) { write(to, "a", &red, {}), write(to, "b", &blue, {&red}); }},
      {"a reference less", false,
       [&](auto& to) { write(to, "a", &red, {}), write(to, "b", &blue, {}); }},
      {"a copy", true,
       [&](auto& to) {
         // Three packets instead of two, with `blue` referring to the copy; the hash stays the
         // same because an equal object adds nothing new.
         write(to, "a", &copy, {}), write(to, "a", &red, {}), write(to, "b", &blue, {&copy});
       }},
      {"another type", false,
       [&](auto& to) { write(to, "b", &red, {}), write(to, "b", &blue, {&red}); }},
      {"something left out", true,
       [&](auto& to) {
         write(to, "a", &red, {});
         to.startPacket("b", &blue);
         to.writeInt(blue);
         const std::size_t place = to.tell();
         to.writeString("left out");
         // Drops all that was written since tell(), so the string leaves no trace in the hash.
         to.cutBack(place);
         to.writeReference(&red, false);
         to.endPacket();
       }},
  };
  for (const auto& c : cases) {
    ioPacketRegistry registry(false);
    for (const char* const name : {"a", "b"}) registry.supportedType(new ioPacketType(name));
    // A new context for each case, so that no objects or numbers carry over from the one before.
    const std::unique_ptr<ioHashContext> context(ioHashContextAlloc(&registry));
    context->startFile();
    c.write(*context);
    EXPECT_TRUE(context->good());
    // Files tell such numbers, so they are the same for ever.
    EXPECT_EQ(context->getHash() == 0x76055351340be6b2, c.isSame)
        << c.what << std::hex << context->getHash();
  }
}

}  // namespace
