/*
 * Writes compact curves and surfaces to a file and reads them back through the registered packet
 * types. The fixture wraps the handles in a packet of type "user", whose body each test supplies
 * for writing and for reading. One test checks sharing, null handles and values that are not
 * finite; the other reads files that are cut short or have a changed byte.
 */
#include <functional>

#include "io/ReadContext.h"
#include "io/WriteContext.h"
#include "krNQ/packets.h"
#include "krOS/TestFolder.h"
#include "nq/TestShapes.h"

namespace {

using namespace krNQ;
using SplineHandle = kr::Reference<nqCompactSpline>;
using SurfaceHandle = kr::Reference<nqCompactSurface>;

class NurbsPackets : public testing::Test {
 protected:
  // The body runs inside the open "user" packet, so the objects it writes for the first time have
  // to go ahead of that packet. No reader is needed to register the types here.
  void write(int method, const std::function<void(WriteInterface&)>& body) {
    ioPacketRegistry registry(false);
    registry.supportedType(new ioPacketType("user"));
    registerPackets(nullptr, registry);
    ioBufferedStreamOutput output;
    output.openFile(path);
    const std::unique_ptr<ioWriteContext> context(ioWriteContextAlloc(output, method, &registry));
    WriteInterface writer(*context);
    context->startFile();
    context->startPacket("user", nullptr);
    body(writer);
    context->endPacket();
    context->endFile();
    EXPECT_TRUE(context->good());
  }

  // Gives -1 when no context can be made for the file, otherwise the context's status, where the
  // tests take 0 for success.
  int read(const std::function<void(ReadInterface&)>& body) {
    struct User : ioPacketType {
      User() : ioPacketType("user") {}
      // Runs when the "user" packet is reached. The handles it reads refer to objects from packets
      // ahead of it, already in the reader's maps.
      void read(ioClientReadContext&) override { (*body)(*reader); }
      const std::function<void(ReadInterface&)>* body;
      ReadInterface* reader;
    };
    ioPacketRegistry registry(true);
    ioBufferedStreamInput input;
    input.openFile(path);
    const std::unique_ptr<ioReadContext> context(ioReadContextAlloc(input, &registry));
    if (!context) return -1;
    // Lives on the stack, as do the objects' maps in it; handles that a test keeps hold references
    // of their own.
    ReadInterface reader(*context);
    auto* user = new User;
    user->body = &body;
    user->reader = &reader;
    registry.supportedType(user);
    registerPackets(&reader, registry);
    context->readFile(reader);
    return context->getStatus();
  }

  const krOS::TestFolder folder;
  const krString::IString path = folder.path(u"file");
};

TEST_F(NurbsPackets, SharedObjectsStayShared) {
  const SplineHandle spline(new nqCompactSpline(shapes::spline({3, 4, 1, 1, 0})));
  const double C[3] = {};
  int err = 0;
  const SurfaceHandle sphere(new nqCompactSurface(shapes::Surface(nq_srf_sph(C, 1, &err))));
  // To be read as 1, see below.
  spline->cvs[1] = NAN;
  for (int method = 0; method < 4; ++method) {
    write(method, [&](WriteInterface& to) {
      to.writeNQCompactSplineHandle(spline);
      to.writeNQCompactSplineHandle(nullptr);
      to.writeNQCompactSurfaceHandle(sphere);
      to.writeNQCompactSplineHandle(spline);
    });
    // b starts out set, to show that reading a null handle clears it.
    SplineHandle a, b = spline, c;
    SurfaceHandle s;
    EXPECT_EQ(read([&](ReadInterface& from) {
                from.readNQCompactSplineHandle(a);
                from.readNQCompactSplineHandle(b);
                from.readNQCompactSurfaceHandle(s);
                from.readNQCompactSplineHandle(c);
              }),
              0);
    ASSERT_TRUE(a && s);
    EXPECT_FALSE(b);
    // Two uses of one curve must give one object, not two equal ones.
    EXPECT_EQ(a, c);
    EXPECT_EQ(a->cvs[1], 1) << "in place of what is no number";
    // A NaN would spoil the comparison, so both curves get the same number in that place first.
    a->cvs[1] = spline->cvs[1] = 5;
    EXPECT_EQ(nq_compare(shapes::Spline(a->toNQ()), shapes::Spline(spline->toNQ())), 0);
    // Not stored in the file, but found again by readSurface().
    EXPECT_EQ(s->poleU, 3);
    EXPECT_EQ(s->formV, sphere->formV);
    EXPECT_EQ(nq_compare(shapes::Surface(s->toNQ()), shapes::Surface(sphere->toNQ())), 0);
    // Back to NaN for the next method.
    spline->cvs[1] = NAN;
  }
}

TEST_F(NurbsPackets, DamageDoesNoHarm) {
  const SplineHandle spline(new nqCompactSpline(shapes::spline({2, 2, 1, 0, 0})));
  const SurfaceHandle surface(
      new nqCompactSurface(shapes::surface({1, 1, 1, 0, 0}, {2, 1, 1, 0, 0})));
  write(1, [&](WriteInterface& to) {
    to.writeNQCompactSplineHandle(spline);
    to.writeNQCompactSurfaceHandle(surface);
  });
  // Kept in memory, so that each damaged file differs from the good one in one way.
  const std::string file = krOS::readFile(path);
  const auto readAll = [&] {
    return read([](ReadInterface& from) {
      SplineHandle c;
      SurfaceHandle s;
      from.readNQCompactSplineHandle(c);
      from.readNQCompactSurfaceHandle(s);
      double P[3];
      if (c) c->eval(1, P);
      if (s && s->dim == 3) s->eval(1, 1, P);
      // The conversions run on whatever was read, and the temporary handles take the results,
      // which may be null.
      shapes::Spline(c ? c->toNQ() : nullptr);
      shapes::Surface(s ? s->toNQ() : nullptr);
    });
  };
  // Starts with an empty file. No shortened file may pass as complete.
  for (size_t cut = 0; cut < file.size(); cut += 7) {
    krOS::writeFile(path, file.substr(0, cut));
    EXPECT_NE(readAll(), 0) << cut;
  }
  // The status is not checked here, as the new value may equal the old byte or change a mere
  // coordinate; reading just has to come to an end.
  for (size_t at = 40; at < file.size(); ++at)
    for (const char value : {'\xFF', '\x7F', '\2'}) {
      std::string damaged = file;
      damaged[at] = value;
      krOS::writeFile(path, damaged);
      readAll();
    }
}

}  // namespace
