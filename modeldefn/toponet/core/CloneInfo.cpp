/*
 * Copies a topology in two passes. The first creates an empty record for each source record and
 * enters the pair, with its attributes, in a CloneInfo. The second fills in the fields and sends
 * each link through that CloneInfo, so that it leads to the copy's own records. Records link to
 * one another in both directions, so all of them must exist before the first link is translated.
 */
#include "modeldefn/toponet/core/CloneInfo.h"

#include "modeldefn/toponet/core/Editing.h"

namespace krModeling::CNetTopo {
namespace {

// Two edges that share a curve share one copy of it too: the first call makes it, the second finds
// it. `copy` refers to the map's entry, so assigning it also fills the map.
template <class T>
kr::Reference<T> copyOnce(kr::map<kr::Reference<T>, kr::Reference<T>>& copies,
                          const kr::Reference<T>& source) {
  if (!source) return {};
  kr::Reference<T>& copy = copies[source];
  if (!copy) copy = new T(*source);
  return copy;
}

}  // namespace

void CloneInfo::add(Entity source, Entity copy) {
  if (!source || !copy) return;
  m_entities[source] = copy;
  cloneAttrs(source, copy);
}

// Ids are replaced by fresh ones, but entities that had an id in common still have one in common.
void CloneInfo::cloneAttrs(Entity source, Entity copy) {
  const Attributes::Map& attributes = source.getAttributes()->attributes();
  for (auto it = attributes.begin(); it != attributes.end(); ++it)
    m_b->setAttribute(copy, it.key(), clone(it.value()));
}

// Null links take this way too: add() never enters a null source, so the result is null again,
// with the type kept.
Entity CloneInfo::clone(Entity source) const {
  const auto place = m_entities.find(source);
  return place == m_entities.end() ? Entity(nullptr, source.getType()) : place.value();
}

SplineRef CloneInfo::clone(const SplineRef& source) { return copyOnce(m_splines, source); }
SurfaceRef CloneInfo::clone(const SurfaceRef& source) { return copyOnce(m_surfaces, source); }

const krOS::Uuid& CloneInfo::clone(const krOS::Uuid& source) {
  krOS::Uuid& fresh = m_identifiers[source];
  if (!fresh.valid()) fresh.generate();
  return fresh;
}

template <class T>
void Topology::createCopies(const Topology& source, CloneInfo& info) {
  // create() appends at the end, so the copy's list has the order of the source's. copyFields
  // relies on this to pair the records.
  for (T* record = source.list<T>().first; record; record = source.after(record))
    info.add(EntityHandle(record), EntityHandle(create<T>()));
}

void Topology::copyFields(const Topology& source, CloneInfo& info) {
  const auto forAll = [&]<class T>(T* first, auto copyRecord) {
    T* to = list<T>().first;
    // Only `from` can end the loop: the copy's list is a ring, where the last record's next is the
    // first.
    for (T* from = first; from; from = source.after(from), to = to->next) {
      const auto same = [&](auto... field) { (set(to, to->*field, from->*field), ...); };
      const auto mapped = [&](auto... field) {
        (set(to, to->*field, info.clone(from->*field)), ...);
      };
      copyRecord(same, mapped);
    }
  };
  forAll(source.firstVertex().data(), [](auto same, auto mapped) {
    mapped(&VertexData::firstEdge);
    same(&VertexData::position, &VertexData::positionValid);
  });
  forAll(source.firstEdge().data(), [](auto same, auto mapped) {
    mapped(&EdgeData::v1, &EdgeData::v2, &EdgeData::firstCoedge, &EdgeData::curve);
    same(&EdgeData::t0, &EdgeData::t1, &EdgeData::reversed);
  });
  forAll(source.firstCoedge().data(), [](auto same, auto mapped) {
    using C = CoedgeData;
    mapped(&C::edge, &C::loop, &C::paramCurve, &C::prevAtStart, &C::nextAtStart, &C::prevAtEnd,
           &C::nextAtEnd, &C::prevInLoop, &C::nextInLoop);
    same(&C::reversed);
  });
  forAll(source.firstLoop().data(), [](auto, auto mapped) {
    mapped(&LoopData::face, &LoopData::firstCoedge, &LoopData::prevInFace, &LoopData::nextInFace);
  });
  forAll(source.firstFace().data(), [](auto same, auto mapped) {
    mapped(&FaceData::firstLoop, &FaceData::surface);
    same(&FaceData::reversed);
  });
}

// Nobody can listen to the copy before it is returned, so it makes no annotations.
Topology* Topology::clone(CloneInfo* given) const {
  auto copy = std::make_unique<Topology>();
  CloneInfo local;
  CloneInfo& info = given ? *given : local;
  // The maps aren't cleared, so curves, surfaces and ids already entered in a given info are used
  // as they are.
  info.initialize(const_cast<Topology*>(this), copy.get());
  copy->createCopies<VertexData>(*this, info);
  copy->createCopies<EdgeData>(*this, info);
  copy->createCopies<CoedgeData>(*this, info);
  copy->createCopies<LoopData>(*this, info);
  copy->createCopies<FaceData>(*this, info);
  copy->copyFields(*this, info);
  return copy.release();
}

}  // namespace krModeling::CNetTopo
