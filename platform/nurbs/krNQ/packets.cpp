/*
 * Stores compact curves and surfaces in packet files and reads them back with sharing kept. On
 * writing, an object gets a packet of its own at its first use, and a reference stands at each
 * use. On reading, the registered packet types build the objects and enter them in the reader's
 * maps, where the handle readers look up references. A body is a row of sub-packets, sizes first,
 * then points, then knots, and its reader must follow the same order.
 */
#include "krNQ/packets.h"

#include <algorithm>
#include <cmath>

#include "io/MemberPacketType.h"
#include "io/ReadContext.h"
#include "io/WriteContext.h"

namespace krNQ {
namespace {

// These names go into the file with the object packets and are registered for reading, so a
// changed name would no longer match files already written.
constexpr char kSplineType[] = "kr.nq.compactSpline";
constexpr char kSurfaceType[] = "kr.nq.compactSurface";

// With a count of 0 this still writes a sub-packet, so the reader finds one in the same place.
void writeArray(ioWriteContext& context, const double* values, int count) {
  context.startSubPacket();
  context.writeDoubles(values, count);
  context.endSubPacket();
}
void readArray(ioReadContext& context, double* values, int count) {
  context.startSubPacket();
  context.readDoubles(values, count);
  context.endSubPacket();
}

void readPoint(ioReadContext& context, double* P, int size) {
  context.readDoubles(P, size);
  // Applies to all values of a point, its weight included.
  for (int i = 0; i < size; ++i)
    if (!std::isfinite(P[i])) P[i] = 1;
}

// Whether so many points and the knots that go with them can follow. Every value takes a byte at
// least.
bool fits(const ioReadContext& context, int n, int deg, int otherN, int otherDeg, int cvSize) {
  // The cap of 2^29 also keeps the products below within 64 bits.
  const std::int64_t left = std::min<std::int64_t>(context.bytesLeft(), 1 << 29);
  if (n < 1 || deg < 1 || otherN < 0 || otherDeg < 0 || cvSize < 1) return false;
  // Widened before adding, as a damaged n near the greatest int would overflow with deg.
  const std::int64_t a = std::int64_t(n) + deg, b = std::int64_t(otherN) + otherDeg;
  // The order matters: a, b and cvSize are bounded before they are multiplied, so no product
  // exceeds 2^58. For n = 3, deg = 2 and cvSize = 3 with a single row, a = 5, b = 1, and 15 bytes
  // must be left.
  return a <= left && b <= left && cvSize <= left && a * b <= left && a * b * cvSize <= left;
}

}  // namespace

void writeBody(ioWriteContext& context, const nqCompactSpline& s) {
  context.startSubPacket();
  context.writeInt(s.dim);
  context.writeInt(s.deg);
  context.writeInt(s.n);
  context.writeBool(s.rational);
  context.writeInt(s.form);
  context.endSubPacket();
  context.startSubPacket();
  for (int i = 0; i < s.getNumCVs(); ++i)
    context.writeDoubles(s.cvs + size_t(i) * s.cvSize, s.cvSize);
  context.endSubPacket();
  // The knot array starts at index -deg. An empty curve has no such pointer to form.
  writeArray(context, s.n ? s.knots - s.deg : nullptr, s.getNumKnots());
}

void readBody(ioReadContext& context, nqCompactSpline& s) {
  context.startSubPacket();
  const int dim = context.readInt(), deg = context.readInt(), n = context.readInt();
  const bool rational = context.readBool();
  const int form = context.readInt();
  context.endSubPacket();

  context.startSubPacket();
  // Tested inside the sub-packet of the points, before anything is allocated for them. A curve
  // counts as one row of points, hence 1 and 0.
  const bool good = fits(context, n, deg, 1, 0, dim) && dim >= 1;
  s.initialize(good ? n : 0, good ? deg : 0, form, good ? dim : 0, rational);
  for (int i = 0; i < s.getNumCVs(); ++i)
    readPoint(context, s.cvs + size_t(i) * s.cvSize, s.cvSize);
  context.endSubPacket();
  readArray(context, s.n ? s.knots - s.deg : nullptr, s.getNumKnots());
}

void writeBody(ioWriteContext& context, const nqCompactSurface& s) {
  context.startSubPacket();
  for (int value : {s.dim, s.degU, s.degV, s.nU, s.nV}) context.writeInt(value);
  context.writeBool(s.rational);
  context.writeInt(s.formU);
  context.writeInt(s.formV);
  context.endSubPacket();
  context.startSubPacket();
  // Points go out with u running fastest, whatever the strides are in memory; readBody() uses the
  // same loops. The indices are widened so that the offsets do not overflow an int.
  for (int j = 0; j < s.getNumVCVs(); ++j)
    for (int i = 0; i < s.getNumUCVs(); ++i)
      context.writeDoubles(s.cvs + ptrdiff_t(i) * s.strideU + ptrdiff_t(j) * s.strideV, s.cvSize);
  context.endSubPacket();
  writeArray(context, s.nU ? s.knotsU - s.degU : nullptr, s.getNumUKnots());
  writeArray(context, s.nV ? s.knotsV - s.degV : nullptr, s.getNumVKnots());
}

void readBody(ioReadContext& context, nqCompactSurface& s) {
  context.startSubPacket();
  const int dim = context.readInt(), degU = context.readInt(), degV = context.readInt();
  const int nU = context.readInt(), nV = context.readInt();
  const bool rational = context.readBool();
  const int formU = context.readInt(), formV = context.readInt();
  context.endSubPacket();

  context.startSubPacket();
  // fits() lets the second direction have degree 0 for the sake of curves, so a surface has to ask
  // for at least 1 here.
  const bool good = fits(context, nU, degU, nV, degV, dim) && nV >= 1 && degV >= 1;
  s.initialize(good ? nU : 0, nV, degU, degV, formU, formV, good ? dim : 0, rational);
  for (int j = 0; j < s.getNumVCVs(); ++j)
    for (int i = 0; i < s.getNumUCVs(); ++i)
      readPoint(context, s.cvs + ptrdiff_t(i) * s.strideU + ptrdiff_t(j) * s.strideV, s.cvSize);
  context.endSubPacket();
  readArray(context, s.nU ? s.knotsU - s.degU : nullptr, s.getNumUKnots());
  readArray(context, s.nV ? s.knotsV - s.degV : nullptr, s.getNumVKnots());
}

namespace {

template <class T>
void writeHandle(ioWriteContext& context, const T* object, const char* type) {
  // A second use finds the reference defined and skips the body. A null object writes its
  // reference alone.
  if (object && !context.isReferenceDefined(object)) {
    context.startPacket(type, object);
    writeBody(context, *object);
    context.endPacket();
  }
  context.writeReference(object, false);
}

template <class T>
T* readObject(ioReadContext& context, kr::unordered_map<void*, kr::Reference<T>>& known) {
  const kr::Reference<T> object(new T);
  readBody(context, *object);
  // The map's reference keeps the object alive after the local one is gone, which is what makes
  // the returned pointer usable. The key is the same address that the context gets for the packet.
  known.insert(object.get(), object);
  context.definePacketReference(object.get());
  return object.get();
}

// Objects of other kinds may stand behind a damaged reference.
template <class T>
void readHandle(ioReadContext& context, const kr::unordered_map<void*, kr::Reference<T>>& known,
                kr::Reference<T>& object) {
  // The address is looked up among objects of the wanted type before it is used as one. A null
  // reference finds nothing either, and the handle is then cleared, whatever it held.
  const auto place = known.find(context.readReferenceUsage());
  object = place == known.end() ? kr::Reference<T>() : place.value();
}

}  // namespace

void WriteInterface::writeNQCompactSplineHandle(const kr::Reference<nqCompactSpline>& spline) {
  writeHandle(getWriteContext(), spline.get(), kSplineType);
}
void WriteInterface::writeNQCompactSurfaceHandle(const kr::Reference<nqCompactSurface>& surface) {
  writeHandle(getWriteContext(), surface.get(), kSurfaceType);
}

void ReadInterface::readNQCompactSplineHandle(kr::Reference<nqCompactSpline>& spline) {
  readHandle(getReadContext(), m_splines, spline);
}
void ReadInterface::readNQCompactSurfaceHandle(kr::Reference<nqCompactSurface>& surface) {
  readHandle(getReadContext(), m_surfaces, surface);
}
void ReadInterface::readSpline() { readObject(getReadContext(), m_splines); }
void ReadInterface::readSurface() {
  // The body does not hold the pole words, so they are worked out again once points and knots are
  // there.
  readObject(getReadContext(), m_surfaces)->determineSingularities();
}

void registerPackets(ReadInterface* reader, ioPacketRegistry& registry) {
  registry.supportedType(new ioMemberPacketType(kSplineType, reader, &ReadInterface::readSpline));
  registry.supportedType(new ioMemberPacketType(kSurfaceType, reader, &ReadInterface::readSurface));
}

}  // namespace krNQ
