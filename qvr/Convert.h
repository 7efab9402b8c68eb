#pragma once

#include "krLinear/Range.h"
#include "krLinear/Tuple.h"
#include "qvr/Types.h"
#include "zbq/math.h"

// Values across the border: Convert brings one of the graphics layer or the ray tracer into the
// system's doubles, Assign takes one out. Nothing is transposed. Any thread may call them.
namespace krQVR {

inline void Convert(const vec2<float>& from, krLinear::Tuple2& to) { to = {from.x, from.y}; }
inline void Convert(const vec2<float>& from, krLinear::Point2& to) { to = {from.x, from.y}; }
inline void Convert(const vec2<float>& from, krLinear::Vector2& to) { to = {from.x, from.y}; }
inline void Convert(const vec3<float>& v, krLinear::Tuple3& to) { to = {v.x, v.y, v.z}; }
inline void Convert(const vec3<float>& v, krLinear::Point& to) { to = {v.x, v.y, v.z}; }
inline void Convert(const vec3<float>& v, krLinear::Vector& to) { to = {v.x, v.y, v.z}; }
inline void Convert(const vec4<float>& v, krLinear::Tuple4& to) { to = {v.x, v.y, v.z, v.w}; }

inline void Assign(const krLinear::Tuple2& v, vec2<float>& to) { to = {float(v.x), float(v.y)}; }
inline void Assign(const krLinear::Point2& v, vec2<float>& to) { to = {float(v.x), float(v.y)}; }
inline void Assign(const krLinear::Vector2& v, vec2<float>& to) { to = {float(v.x), float(v.y)}; }
inline void Assign(const krLinear::Tuple3& v, vec3<float>& to) {
  to = {float(v.x), float(v.y), float(v.z)};
}
inline void Assign(const krLinear::Point& v, vec3<float>& to) {
  to = {float(v.x), float(v.y), float(v.z)};
}
inline void Assign(const krLinear::Vector& v, vec3<float>& to) {
  to = {float(v.x), float(v.y), float(v.z)};
}
inline void Assign(const krLinear::Tuple4& v, vec4<float>& to) {
  to = {float(v.x), float(v.y), float(v.z), float(v.w)};
}

// What the destination has no place for is dropped; what the source lacks is as in the identity.
void Convert(const zbq::Mat3f& from, krLinear::AffineMatrix& to);
void Convert(const zbq::Mat3f& from, krLinear::ProjMatrix& to);
void Convert(const zbq::Mat4f& from, krLinear::AffineMatrix& to);
void Convert(const zbq::Mat4f& from, krLinear::ProjMatrix& to);
void Convert(const mat4<float>& from, krLinear::AffineMatrix& to);
void Convert(const mat4<float>& from, krLinear::ProjMatrix& to);
void Convert(const ADevMatrix& from, krLinear::AffineMatrix& to);
void Convert(const ADevMatrix& from, krLinear::ProjMatrix& to);
void Convert(const SharedMatrix& from, krLinear::AffineMatrix& to);
void Convert(const SharedMatrix& from, krLinear::ProjMatrix& to);

// These take an AffineMatrix too.
void Assign(const krLinear::ProjMatrix& from, zbq::Mat3f& to);
void Assign(const krLinear::ProjMatrix& from, zbq::Mat4f& to);
void Assign(const krLinear::ProjMatrix& from, mat4<float>& to);
void Assign(const krLinear::ProjMatrix& from, ADevMatrix& to);
void Assign(const krLinear::ProjMatrix& from, SharedMatrix& to);

// The corners are rounded to floats. An empty box or range is copied as its numbers.
void Convert(const SBox3& from, krLinear::Range2d& to);
void Convert(const SBox3& from, krLinear::Range3d& to);
void Assign(const krLinear::Range2d& from, SBox3& to);
void Assign(const krLinear::Range3d& from, SBox3& to);

inline KString AssignKString(const IString& text) { return text.asWChar(); }
inline UString* AssignUString(const IString& text) { return Intern(text.asWChar()); }
inline IString UStringToIString(const UString* text) { return text ? text->String() : u""; }
inline void Convert(const KString& from, IString& to) { to = from.String(); }
inline void Convert(const UString* from, IString& to) { to = UStringToIString(from); }
inline void Assign(const IString& from, KString& to) { to = AssignKString(from); }
inline void Assign(const IString& from, UString*& to) { to = AssignUString(from); }

// The text in lower case, as the semantics of shader parameters are written.
inline UString* internLowerCase(IString text) { return AssignUString(text.toLowerCase()); }

}  // namespace krQVR
