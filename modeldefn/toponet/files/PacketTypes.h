#pragma once

#include <string>

#include "modeldefn/toponet/core/Bulletin.h"

// What the writer and the reader of topologies agree on: the names of the packet types and the
// order of the fields in each record.
namespace krModeling::CNetTopo {

template <class T>
inline constexpr const char* kPacketWord = nullptr;
template <class T>
inline constexpr const char* kPacketWord<T*> = kPacketWord<T>;
template <>
inline constexpr const char* kPacketWord<VertexData> = "vertex";
template <>
inline constexpr const char* kPacketWord<EdgeData> = "edge";
template <>
inline constexpr const char* kPacketWord<CoedgeData> = "coedge";
template <>
inline constexpr const char* kPacketWord<LoopData> = "loop";
template <>
inline constexpr const char* kPacketWord<FaceData> = "face";
template <>
inline constexpr const char* kPacketWord<bool> = "bool";
template <>
inline constexpr const char* kPacketWord<int> = "int";
template <>
inline constexpr const char* kPacketWord<double> = "double";
template <>
inline constexpr const char* kPacketWord<krLinear::Point> = "point";
template <>
inline constexpr const char* kPacketWord<SplineRef> = "spline";
template <>
inline constexpr const char* kPacketWord<SurfaceRef> = "surface";

inline std::string packetName(const char* word, const char* suffix = "") {
  return std::string("kr.modeling.cnet.") + word + suffix;
}

// Calls `visit` for each field of the record but the links of its list. It may be const or not.
template <class Record, class Visit>
void forEachOwnField(Record& r, Visit visit) {
  const auto each = [&](auto&... fields) { (visit(fields), ...); };
  if constexpr (Record::kType == kVertexType)
    each(r.firstEdge, r.position, r.positionValid);
  else if constexpr (Record::kType == kEdgeType)
    each(r.v1, r.v2, r.firstCoedge, r.curve, r.t0, r.t1, r.reversed);
  else if constexpr (Record::kType == kCoedgeType)
    each(r.edge, r.loop, r.reversed, r.paramCurve, r.nextAtStart, r.prevAtStart, r.nextAtEnd,
         r.prevAtEnd, r.nextInLoop, r.prevInLoop);
  else if constexpr (Record::kType == kLoopType)
    each(r.face, r.firstCoedge, r.nextInFace, r.prevInFace);
  else
    each(r.firstLoop, r.surface, r.reversed);
}

// The values of a group, from its construction to its end.
template <class Context>
class SubPacket {
 public:
  explicit SubPacket(Context& context) : m_context(context) { context.startSubPacket(); }
  ~SubPacket() { m_context.endSubPacket(); }
  SubPacket(const SubPacket&) = delete;
  SubPacket& operator=(const SubPacket&) = delete;

 private:
  Context& m_context;
};

}  // namespace krModeling::CNetTopo
