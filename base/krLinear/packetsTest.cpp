/*
 * Checks that values survive the way through a text packet file, and that the text itself keeps
 * its form. write() makes a file with a single packet of type "t", and read() runs a reader on the
 * body of such a packet. The first test compares the value read with the one written. A change
 * made alike in writer and reader would pass there, so the second test compares the text with
 * literals.
 */
#include <gtest/gtest.h>

#include <functional>
#include <memory>

#include "io/ReadContext.h"
#include "io/WriteContext.h"
#include "krLinear/packets.h"
#include "krOS/TestFolder.h"
#include "krOS/Uuid.h"
#include "krString/packets.h"
#include "krUtil/packets.h"

namespace krLinear {
namespace {

// Writes one packet, as text, and returns the text of its body.
std::string write(const krString::IString& path, std::function<void(ioWriteContext&)> body) {
  ioPacketRegistry registry(false);
  registry.supportedType(new ioPacketType("t"));
  ioBufferedStreamOutput output;
  output.openFile(path);
  const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(output, 0, &registry));
  context->startFile();
  context->startPacket("t", nullptr);
  body(*context);
  context->endPacket();
  context->endFile();
  // Must come before readFile(), so that the buffered text has reached the file.
  output.close();
  const std::string file = krOS::readFile(path);
  // The text sought has five characters, counting the line break, so start is the first character
  // of the body. The result ends before the next line break but keeps the blank behind the last
  // value.
  const std::size_t start = file.find("\n1 0 ") + 5;  // behind type and number
  return file.substr(start, file.find('\n', start) - start);
}

void read(const krString::IString& path, std::function<void(ioReadContext&)> body) {
  // A local class cannot use the parameters of the function around it, so the callback is copied
  // into a member, which must be set before the file is read.
  struct Type : ioPacketType {
    using ioPacketType::ioPacketType;
    void read(ioClientReadContext& client) override { body(client.getReadContext()); }
    std::function<void(ioReadContext&)> body;
  };
  ioPacketRegistry registry(true);
  Type* const type = new Type("t");
  type->body = body;
  registry.supportedType(type);
  ioBufferedStreamInput input;
  input.openFile(path);
  const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(input, &registry));
  ioClientReadContext client(*context);
  context->readFile(client);
  // The readers return nothing, so a failure shows only here.
  EXPECT_EQ(context->getStatus(), 0);
}

TEST(packets, KeepBasicTypes) {
  const krOS::TestFolder folder;
  // Writes the value, reads it into a fresh object and returns that. Each case uses the same file
  // name again, and the type needs a default constructor.
  const auto test = [&](const auto& value, auto writeIt, auto readIt) {
    write(folder.path(u"f"), [&](ioWriteContext& to) { writeIt(to, value); });
    std::decay_t<decltype(value)> copy;
    read(folder.path(u"f"), [&](ioReadContext& from) { readIt(from, copy); });
    return copy;
  };
  // 0.1 has no exact binary form, so it also tries the digits written to the text.
  const Point p(1, -2, 0.1), q(4, 5, 6);
  const Normal n(1, 2, 3);
  const Vector v(7, 8, 9), w(0, 1, 0);
  AffineMatrix matrix;
  matrix.rotateX(1).translate(1, 2, 3);
  ProjMatrix projection(matrix);
  projection.data()[7] = 2.5;

  EXPECT_EQ(test(Tuple2{1, 2}, writeTuple2, readTuple2).y, 2);
  EXPECT_EQ(test(Point2(1, 2), writePoint2, readPoint2), Point2(1, 2));
  EXPECT_EQ(test(Point2Flt(1, .1f), writePoint2Flt, readPoint2Flt), Point2Flt(1, .1f));
  EXPECT_EQ(test(Vector2Flt(1, 2), writeVector2Flt, readVector2Flt), Vector2Flt(1, 2));
  EXPECT_EQ(test(p, writePoint, readPoint), p);
  // readVector names two overloads, one of them deleted, so `auto` could not deduce its type; the
  // lambda settles the choice.
  EXPECT_EQ(test(v, writeVector, [](ioReadContext& context, Vector& v) { readVector(context, v); }),
            v);
  EXPECT_EQ(test(n, writeNormal, readNormal), n);
  EXPECT_TRUE(test(Normal(), writeNormal, readNormal).isValid());
  EXPECT_EQ(test(Line(p, n), writeLine, readLine).direction, n);
  EXPECT_EQ(test(ParamLine(p, v), writeParamLine, readParamLine).vector, v);
  EXPECT_EQ(test(Plane(p, n), writePlane, readPlane).normal, n);
  EXPECT_EQ(test(ParamPlane(p, v, w, false), writeParamPlane, readParamPlane).u, v);
  EXPECT_EQ(test(matrix, writeAffineMatrix, readAffineMatrix), matrix);
  EXPECT_EQ(test(projection, writeProjMatrix, readProjMatrix), projection);
  EXPECT_EQ(test(Range3d(p, q), writeRange3d, readRange3d), Range3d(p, q));
  // ~0u does not fit into an int, which tries the unsigned range.
  EXPECT_EQ(test(krOS::Uuid(1, 2, 3, ~0u), krOS::writeUuid, krOS::readUuid),
            krOS::Uuid(1, 2, 3, ~0u));
  // Blanks separate the values in the text, so this string comes back whole only if its length,
  // not a blank, ends it.
  EXPECT_EQ(test(krString::CString("a b"), krString::writeCString, krString::readCString), "a b");
  // One sign of two bytes in UTF-8, and one that takes two units in UTF-16.
  EXPECT_EQ(
      test(krString::IString(u"\u00E4\U0001F600"), krString::writeIString, krString::readIString),
      u"\u00E4\U0001F600");
  EXPECT_EQ(test(krUtil::Color{1, 2, 3, 4}, krUtil::writeColor, krUtil::readColor),
            (krUtil::Color{1, 2, 3, 4}));
  EXPECT_EQ(test(krUtil::Color8{1, 2, 3, 255}, krUtil::writeColor8, krUtil::readColor8),
            (krUtil::Color8{1, 2, 3, 255}));
}

// Groups begin with their length and a sign whether another chunk follows.
TEST(packets, HaveTheirPlaceInTheFile) {
  const krOS::TestFolder folder;
  const auto text = [&](auto writeIt, const auto& value) {
    return write(folder.path(u"f"), [&](ioWriteContext& to) { writeIt(to, value); });
  };
  // Lengths count the characters behind "length 0 ", closing blank included: "1 2 3 1 " has 8, two
  // points with their heads 2 * 12 = 24, and the outer group with its head 5 + 24 = 29.
  EXPECT_EQ(text(writeRange3d, Range3d(Point(1, 2, 3), Point(4, 5, 6))),
            "29 0 24 0 8 0 1 2 3 1 8 0 4 5 6 1 ");
  // The 5 covers "2 ab ", so a string opens no group of its own; a Uuid does, but without the
  // closing flag of the geometric types.
  EXPECT_EQ(text(krString::writeCString, krString::CString("ab")), "5 0 2 ab ");
  EXPECT_EQ(text(krOS::writeUuid, krOS::Uuid(1, 2, 3, 4)), "12 0 8 0 1 2 3 4 ");
  EXPECT_EQ(text(krUtil::writeColor8, krUtil::Color8{1, 2, 3, 4}), "12 0 8 0 1 2 3 4 ");
}

}  // namespace
}  // namespace krLinear
