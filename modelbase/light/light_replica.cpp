/*
 * Works out where a light stands when its parent is moved by a transformation, and keeps the
 * result in m_position. evalPosition sets m_isEvaluated; a change reported by parent or
 * transformation clears it and is passed on. Parents are bare pointers guarded by the destroy
 * signal. Links must form no ring, since climbs and dumps follow them to the end: replaceLight
 * checks this with acyclic_light_replica, reading with replica_chains.
 */
#include "modelbase/light/light_replica.h"

#include <algorithm>

#include "modelbase/entity/dump_file.h"
#include "modelbase/entity/traversal.h"
#include "modelbase/tpf/packet_triples.h"

namespace krModelDefn {
namespace {

// A packet doesn't tell which kind of operator it holds, only its matrix.
class stored_transformation : public transformation_operator {
 public:
  int dim() const override { return m_matrix.dim() == 2 ? 2 : 3; }

 private:
  // The matrix comes ready from the packet, so only the flag is left to set.
  void updateMatrix() const override { m_upToDate = true; }
};

// Null for a light that is no replica, and for null itself; this ends the climbs below.
const light* parentOf(const light* any) {
  auto* const replica = dynamic_cast<const light_replica*>(any);
  return replica ? replica->getParentLight() : nullptr;
}

// The chains of replicas in one file. A parent may come before or after its replica, so a new link
// can lengthen a chain at either end.
class replica_chains {
 public:
  // Notes the link, unless it makes a chain too long, as a ring does.
  bool admit(const light* replica, const light* parent) {
    // A light not seen yet has 0 links below. With 98 below the replica, a parent and a
    // grandparent make 100 and pass; one more above them makes 101 and is refused.
    const int below = m_linksBelow[replica];
    int length = below;
    for (const light* above = parent; above; above = parentOf(above))
      if (above == replica || ++length > kLongest) return false;
    // A second climb, made only once the first has passed, so that a refused link leaves the
    // counts as they were.
    length = below;
    for (const light* above = parent; above; above = parentOf(above)) {
      int& known = m_linksBelow[above];
      known = std::max(known, ++length);
    }
    return true;
  }

 private:
  static constexpr int kLongest = 100;  // dumps and walks recurse; real chains have a link or two

  // The longest chain found beneath each light; a shorter branch doesn't lower it.
  std::unordered_map<const light*, int> m_linksBelow;
};

}  // namespace

light_replica::light_replica(const light* parent,
                             const kr::Reference<transformation_operator>& transformation)
    : m_transformation(*this, transformation, &light_replica::isModified) {
  // Needs no ring check, as nothing hangs below a replica that is just being made.
  setParent(parent);
}

void light_replica::setParent(const light* parent) {
  if (m_parent) {
    // If the old parent stayed connected, its end would call parentDestroyed and clear the new
    // parent.
    stopListeningTo(m_parent->valueSignal);
    stopListeningTo(m_parent->destroySignal);
  }
  m_parent = parent;
  if (m_parent) {
    listenTo(m_parent->valueSignal, &light_replica::isModified);
    listenTo(m_parent->destroySignal, &light_replica::parentDestroyed);
  }
}

// In all three, listeners must find the old position forgotten.
void light_replica::replaceLight(const light* parent) {
  if (!acyclic_light_replica(this, parent)) return;
  m_isEvaluated = false;
  setParent(parent);
  sendEntityAttributeAssignment(parent);
}

void light_replica::replaceTransformation(
    const kr::Reference<transformation_operator>& transformation) {
  m_isEvaluated = false;
  m_transformation.replace(*this, transformation, &light_replica::isModified);
}

void light_replica::isModified(value_modification& change) {
  // Cleared before the message goes out, so a listener that calls evalPosition at once sets it
  // again and will hear of the next change.
  if (std::exchange(m_isEvaluated, false)) resendMessage(change);
}

void light_replica::evalPosition(krLinear::Point& position) const {
  auto* const parent = dynamic_cast<const point_light*>(m_parent);
  if (parent && !m_isEvaluated) {
    m_position = parent->getPosition();
    // A parent at (1, 2, 3) and a shift by 5 along x give (6, 2, 3).
    if (m_transformation) m_position = m_position * m_transformation->evalMatrix().getMatrix();
    m_isEvaluated = true;
  }
  position = m_position;
}

bool light_replica::dump(dump_file& file, int level, const char* name) const {
  if (!light::dump(file, level, name)) return false;
  file.dumpPart(m_parent, level + 1, "parent light");
  file.dumpPart(m_transformation.get(), level + 1, "transformation");
  if (m_isEvaluated)
    file.printf("%s  evaluated position: %f %f %f\n", file.spaces(level + 1), m_position.x,
                m_position.y, m_position.z);
  return true;
}

void light_replica::writeDataToTPF(tpf_write_interface& out) const {
  light::writeDataToTPF(out);
  // The packet has no mark for a missing transformation, so a default one is written in its place.
  // A copy thus has a transformation even where the original had none.
  if (m_transformation)
    m_transformation->writeDataToTPF(out);
  else
    stored_transformation().writeDataToTPF(out);
  const sub_packet group(out);
  out.writeReference(m_parent);
  const no_edit evaluated(out);
  writeTriple(out, m_position);
  out.context().writeBool(m_isEvaluated);
}

bool light_replica::readDataFromTPF(tpf_read_interface& in) {
  if (!light::readDataFromTPF(in)) return false;
  m_transformation.set(*this, new stored_transformation, &light_replica::isModified);
  m_transformation->readDataFromTPF(in);
  const sub_packet group(in);
  in.keep(this);
  // The parent may come later in the file, so this may run after the rest is read. setParent,
  // unlike replaceLight, leaves m_isEvaluated alone and so keeps the stored position.
  in.resolveReference<light>(in.context().readReference(), [this, &in](const light* parent) {
    if (in.state<replica_chains>().admit(this, parent)) setParent(parent);
  });
  m_position = readTriple<krLinear::Point>(in);
  m_isEvaluated = in.context().readBool();
  return true;
}

void light_replica::readTPF(tpf_read_interface& in) {
  in.readAndDefine(new light_replica(nullptr, nullptr));
}

void light_replica::traverse_internal(traversal_base& traversal) {
  traversal.traverse(m_parent);
  traversal.traverse(m_transformation.get());
}

void light_replica::traverse_container(traversal_base& traversal) {
  if (traversal.container.areReplicasInstances()) traversal.traverse(m_parent);
}

bool light_replica::traverse_xform(traversal_base& traversal, bool entering) {
  // Must decide alike on entering and leaving, or pushes and pops no longer match; the
  // transformation mustn't be set or removed in between.
  if (!traversal.container.areReplicasInstances() || !m_transformation) return false;
  if (entering)
    traversal.xform.pushTransform(this, m_transformation->evalMatrix());
  else
    traversal.xform.popTransform(this);
  return true;
}

// Climbs from `parent` to the end of its chain. A null parent is allowed at once; meeting the
// replica on the way means a ring.
bool acyclic_light_replica(const light_replica* replica, const light* parent) {
  while (parent && parent != replica) parent = parentOf(parent);
  return !parent;
}

}  // namespace krModelDefn
