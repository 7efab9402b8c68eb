#pragma once

#include <cstdint>
#include <memory>

#include "kr/BlockAllocator.h"
#include "kr/map.h"
#include "krLinear/Point.h"
#include "krNQ/nqCompactSpline.h"
#include "krNQ/nqCompactSurface.h"
#include "krOS/Uuid.h"
#include "krString/CString.h"

// What a Topology is made of. Clients use the handles of Entities.h; only the topology writes to
// records. They are kept small, since a network of a million quads has nine million of them.
namespace krModeling::CNetTopo {

using SplineRef = kr::Reference<krNQ::nqCompactSpline>;
using SurfaceRef = kr::Reference<krNQ::nqCompactSurface>;

enum EntityType : int { kVertexType, kEdgeType, kCoedgeType, kLoopType, kFaceType };

// Kinds of change. A summary keeps the largest.
enum ModType : int {
  kModNone,
  kModConsistent,
  kModMoved,
  kModTransformed,
  kModReplaced,  // also every change of a link
  kModSplit,
  kModCreated,
  kModDeleted,
  kModReversed
};

// Named identifiers. The null identifier is never stored.
class Attributes {
 public:
  using Map = kr::map<krString::CString, krOS::Uuid>;

  const Map& attributes() const;
  bool hasAttribute(const krString::CString& name) const { return findAttribute(name).valid(); }
  krOS::Uuid findAttribute(const krString::CString& name) const;

 private:
  friend class AttributeBulletin;
  friend class TopologyReader;
  void store(const krString::CString& name, const krOS::Uuid& value);

  std::unique_ptr<Map> m_map;  // from the first attribute on
};

// A field whose changes go into the history, which knows it by its address. Whoever changes one
// names the record that holds it, so that it needs no room beyond its value.
template <class T>
using TrackedField = T;

template <class T, EntityType type>
struct BaseData : Attributes {
  static constexpr EntityType kType = type;
  EntityType getType() const { return kType; }

  TrackedField<T*> next = nullptr, prev = nullptr;  // the ring of all records of this kind
  // The transaction that changed the record last, and a bit for each word of eight bytes that it
  // has saved. So no two tracked fields may begin in one word.
  std::uint32_t stamp = 0;
  std::uint16_t saved = 0;
  mutable std::uint8_t marks = 0;  // for checks, which clear them again
  // One byte is left here, which each record fills with its flag.
};

struct EdgeData;
struct CoedgeData;
struct LoopData;
struct FaceData;

struct VertexData : BaseData<VertexData, kVertexType> {
  TrackedField<bool> positionValid = false;
  TrackedField<EdgeData*> firstEdge = nullptr;
  TrackedField<krLinear::Point> position;
};

struct EdgeData : BaseData<EdgeData, kEdgeType> {
  static constexpr double kNoStart = 6.54321, kNoEnd = -1.23456;  // a range that holds nothing

  TrackedField<bool> reversed = false;  // from v1 to v2 it runs against the curve
  TrackedField<VertexData*> v1 = nullptr, v2 = nullptr;
  TrackedField<CoedgeData*> firstCoedge = nullptr;
  TrackedField<SplineRef> curve;
  TrackedField<double> t0 = kNoStart, t1 = kNoEnd;
};

struct CoedgeData : BaseData<CoedgeData, kCoedgeType> {
  // The links of the ring around an end of the edge.
  CoedgeData*& nextAt(const VertexData* v) { return v == edge->v1 ? nextAtStart : nextAtEnd; }
  CoedgeData*& prevAt(const VertexData* v) { return v == edge->v1 ? prevAtStart : prevAtEnd; }

  TrackedField<bool> reversed = false;  // it runs from the edge's v2 to its v1
  TrackedField<EdgeData*> edge = nullptr;
  TrackedField<LoopData*> loop = nullptr;
  TrackedField<SplineRef> paramCurve;
  TrackedField<CoedgeData*> nextAtStart = nullptr, prevAtStart = nullptr;
  TrackedField<CoedgeData*> nextAtEnd = nullptr, prevAtEnd = nullptr;  // null on a closed edge
  TrackedField<CoedgeData*> nextInLoop = nullptr, prevInLoop = nullptr;
};

struct LoopData : BaseData<LoopData, kLoopType> {
  TrackedField<FaceData*> face = nullptr;
  TrackedField<CoedgeData*> firstCoedge = nullptr;
  TrackedField<LoopData*> nextInFace = nullptr, prevInFace = nullptr;
};

struct FaceData : BaseData<FaceData, kFaceType> {
  TrackedField<bool> reversed = false;  // its normal is opposite to the surface's
  TrackedField<LoopData*> firstLoop = nullptr;
  TrackedField<SurfaceRef> surface;
};

// The records of one kind that are part of a topology, and the memory of these and of those that
// only its history holds.
template <class T>
struct EntityList {
  static_assert(sizeof(T) <= 8 * 16, "a bit of `saved` for each word");
  // Page faults are most of the time of building a large network, and such blocks get large pages.
  static constexpr int kLargestBlock = 64 << 20;

#ifdef __SANITIZE_ADDRESS__  // it sees the use of a freed record only in a block of its own
  T* allocate() { return new T; }
  void free(T* record) { delete record; }
#else
  T* allocate() { return ::new (memory.alloc()) T; }
  void free(T* record) {
    record->~T();
    memory.free(record);
  }
#endif

  std::uint32_t stamp = 0;  // as in BaseData
  std::uint16_t saved = 0;
  TrackedField<int> count = 0;
  TrackedField<T*> first = nullptr;
  kr::BlockAllocator memory{sizeof(T), 8, kLargestBlock};
};

}  // namespace krModeling::CNetTopo
