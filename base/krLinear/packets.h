/*
 * Offers a writer and a reader for each of the basic geometric types. Writers take the value by
 * const reference, and readers fill an object that the caller already has. None returns a status,
 * so a caller asks the context after reading, as packetsTest.cpp does. Calls on the reading side
 * must follow the order of those on the writing side.
 */
#pragma once

#include "krLinear/Line.h"
#include "krLinear/Matrix.h"
#include "krLinear/Point.h"
#include "krLinear/Range.h"
#include "krLinear/Tuple.h"

// References need no more than a declaration; code that calls members of a context includes the io
// headers itself.
class ioReadContext;
class ioWriteContext;

// How the basic types stand in packet files: each is a group of its own.
namespace krLinear {

void writeTuple2(ioWriteContext& context, const Tuple2& tuple);
void readTuple2(ioReadContext& context, Tuple2& tuple);
void writePoint2(ioWriteContext& context, const Point2& point);
void readPoint2(ioReadContext& context, Point2& point);
void writePoint2Flt(ioWriteContext& context, const Point2Flt& point);
void readPoint2Flt(ioReadContext& context, Point2Flt& point);
void writeVector2Flt(ioWriteContext& context, const Vector2Flt& vector);
void readVector2Flt(ioReadContext& context, Vector2Flt& vector);
void writePoint(ioWriteContext& context, const Point& point);
void readPoint(ioReadContext& context, Point& point);
void writeVector(ioWriteContext& context, const Vector& vector);
void readVector(ioReadContext& context, Vector& vector);
// An exact match for a Normal, so such a call fails to compile instead of setting the components
// behind the back of Normal's constructor.
void readVector(ioReadContext& context, Normal&) = delete;  // see readNormal()
void writeNormal(ioWriteContext& context, const Normal& normal);
void readNormal(ioReadContext& context, Normal& normal);  // valid, whatever was written

void writeLine(ioWriteContext& context, const Line& line);
void readLine(ioReadContext& context, Line& line);
void writeParamLine(ioWriteContext& context, const ParamLine& line);
void readParamLine(ioReadContext& context, ParamLine& line);
void writePlane(ioWriteContext& context, const Plane& plane);
void readPlane(ioReadContext& context, Plane& plane);
void writeParamPlane(ioWriteContext& context, const ParamPlane& plane);
void readParamPlane(ioReadContext& context, ParamPlane& plane);

// Both matrices are one flat row of numbers, 12 here and 16 for ProjMatrix, without inner groups.
void writeAffineMatrix(ioWriteContext& context, const AffineMatrix& matrix);
void readAffineMatrix(ioReadContext& context, AffineMatrix& matrix);
void writeProjMatrix(ioWriteContext& context, const ProjMatrix& matrix);
void readProjMatrix(ioReadContext& context, ProjMatrix& matrix);
void writeRange3d(ioWriteContext& context, const Range3d& range);
void readRange3d(ioReadContext& context, Range3d& range);

}  // namespace krLinear
