/*
 * Turns points, lines, planes, matrices and ranges into nested groups of packet data and back.
 * Rows of numbers end in writeNumbers() and readNumbers(), while composed types call the functions
 * of their parts inside group(). The data carry no field names, so a reader must ask for the same
 * parts, in the same order and width, as its writer gave. The position lies in the context, and no
 * function here passes back an error.
 */
#include "krLinear/packets.h"

#include "io/ReadContext.h"
#include "io/WriteContext.h"

namespace krLinear {

namespace {

// The element type picks the overload and so the width in the file, which lets the templates below
// serve double and float alike. n counts numbers, not bytes.
void put(ioWriteContext& context, const double* values, int n) { context.writeDoubles(values, n); }
void put(ioWriteContext& context, const float* values, int n) { context.writeFloats(values, n); }
void get(ioReadContext& context, double* values, int n) { context.readDoubles(values, n); }
void get(ioReadContext& context, float* values, int n) { context.readFloats(values, n); }

// Numbers and a closing flag, which no reader looks at.
template <class T>
void writeNumbers(ioWriteContext& context, const T* values, int n) {
  context.startSubPacket();
  put(context, values, n);
  context.writeBool(true);
  context.endSubPacket();
}

template <class T>
void readNumbers(ioReadContext& context, T* values, int n) {
  context.startSubPacket();
  get(context, values, n);
  // Consumed although the value is dropped, so that the whole group has been read before it ends.
  context.readBool();
  context.endSubPacket();
}

template <class V>
void writePair(ioWriteContext& context, const V& v) {
  // Takes the member's own type: float members go out as floats, double members as doubles. The
  // braces would not compile if y were wider than x.
  const decltype(v.x) values[] = {v.x, v.y};
  writeNumbers(context, values, 2);
}

template <class V>
void readPair(ioReadContext& context, V& v) {
  decltype(v.x) values[2];
  readNumbers(context, values, 2);
  v.x = values[0], v.y = values[1];
}

template <class V>
void writeTriple(ioWriteContext& context, const V& v) {
  // Double whatever the members are, unlike writePair(), so readTriple() has to ask for doubles
  // too.
  const double values[] = {v.x, v.y, v.z};
  writeNumbers(context, values, 3);
}

template <class V>
void readTriple(ioReadContext& context, V& v) {
  double values[3];
  readNumbers(context, values, 3);
  v.x = values[0], v.y = values[1], v.z = values[2];
}

// Calls parts() between the ends of a group.
template <class Context, class Parts>
void group(Context& context, const Parts& parts) {
  // parts() runs once and before group() returns, so the callers' lambdas may capture by
  // reference.
  context.startSubPacket();
  parts();
  context.endSubPacket();
}

}  // namespace

void writeTuple2(ioWriteContext& context, const Tuple2& tuple) { writePair(context, tuple); }
void readTuple2(ioReadContext& context, Tuple2& tuple) { readPair(context, tuple); }
void writePoint2(ioWriteContext& context, const Point2& point) { writePair(context, point); }
void readPoint2(ioReadContext& context, Point2& point) { readPair(context, point); }
void writePoint2Flt(ioWriteContext& context, const Point2Flt& point) { writePair(context, point); }
void readPoint2Flt(ioReadContext& context, Point2Flt& point) { readPair(context, point); }
void writeVector2Flt(ioWriteContext& context, const Vector2Flt& vector) {
  writePair(context, vector);
}
void readVector2Flt(ioReadContext& context, Vector2Flt& vector) { readPair(context, vector); }
void writePoint(ioWriteContext& context, const Point& point) { writeTriple(context, point); }
void readPoint(ioReadContext& context, Point& point) { readTriple(context, point); }
void writeVector(ioWriteContext& context, const Vector& vector) { writeTriple(context, vector); }
void readVector(ioReadContext& context, Vector& vector) { readTriple(context, vector); }
void writeNormal(ioWriteContext& context, const Normal& normal) { writeTriple(context, normal); }

void readNormal(ioReadContext& context, Normal& normal) {
  // The numbers take a detour through a Vector, because the Normal has to be built by its own
  // constructor rather than filled member by member. packetsTest.cpp expects a valid result even
  // from a default Normal.
  Vector v;
  readTriple(context, v);
  normal = Normal(Normal::Unit{}, v.x, v.y, v.z);
}

void writeLine(ioWriteContext& context, const Line& line) {
  group(context, [&] {
    writePoint(context, line.origin);
    writeNormal(context, line.direction);
  });
}

void readLine(ioReadContext& context, Line& line) {
  group(context, [&] {
    readPoint(context, line.origin);
    readNormal(context, line.direction);
  });
}

void writeParamLine(ioWriteContext& context, const ParamLine& line) {
  group(context, [&] {
    writePoint(context, line.origin);
    // A Vector keeps its length: (7, 8, 9) comes back as such, whereas writeLine() stores a
    // Normal.
    writeVector(context, line.vector);
  });
}

void readParamLine(ioReadContext& context, ParamLine& line) {
  group(context, [&] {
    readPoint(context, line.origin);
    readVector(context, line.vector);
  });
}

void writePlane(ioWriteContext& context, const Plane& plane) {
  group(context, [&] {
    writePoint(context, plane.point);
    writeNormal(context, plane.normal);
  });
}

void readPlane(ioReadContext& context, Plane& plane) {
  group(context, [&] {
    readPoint(context, plane.point);
    readNormal(context, plane.normal);
  });
}

void writeParamPlane(ioWriteContext& context, const ParamPlane& plane) {
  group(context, [&] {
    writePoint(context, plane.origin);
    // Stored beside u and v, so the reader restores the normal instead of deriving it from them.
    writeNormal(context, plane.normal);
    writeVector(context, plane.u);
    writeVector(context, plane.v);
  });
}

void readParamPlane(ioReadContext& context, ParamPlane& plane) {
  group(context, [&] {
    readPoint(context, plane.origin);
    readNormal(context, plane.normal);
    readVector(context, plane.u);
    readVector(context, plane.v);
  });
}

void writeAffineMatrix(ioWriteContext& context, const AffineMatrix& matrix) {
  // The numbers go out in the order of data(), so a change of the matrix's layout in memory would
  // change the file format as well.
  writeNumbers(context, matrix.data(), 12);
}
void readAffineMatrix(ioReadContext& context, AffineMatrix& matrix) {
  readNumbers(context, matrix.data(), 12);
}
void writeProjMatrix(ioWriteContext& context, const ProjMatrix& matrix) {
  writeNumbers(context, matrix.data(), 16);
}
void readProjMatrix(ioReadContext& context, ProjMatrix& matrix) {
  readNumbers(context, matrix.data(), 16);
}

void writeRange3d(ioWriteContext& context, const Range3d& range) {
  group(context, [&] {
    // The two ends are neither compared nor sorted, here or in readRange3d(); only their order
    // tells them apart.
    writePoint(context, range.min);
    writePoint(context, range.max);
  });
}

void readRange3d(ioReadContext& context, Range3d& range) {
  group(context, [&] {
    readPoint(context, range.min);
    readPoint(context, range.max);
  });
}

}  // namespace krLinear
