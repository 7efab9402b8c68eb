#pragma once

#include <cstdint>
#include <limits>

#include "modelbase/entity/entity.h"
#include "modelbase/tpf/tpf_interface.h"

namespace krModelDefn {

class unloadable_entity;

// Knows the partition in which an entity's bulky data lies, and moves the data there and back.
// Derive from tpf_owned_delegate:
//
//   bool unload() override {
//     if (!getOwner() || !writePartition(tpfSplineFitPartition, getOwner()->data())) return false;
//     getOwner()->throwAway();
//     return true;
//   }
//   bool load() override {
//     const kr::Reference<data> read = readPartition<data>(tpfSplineFitPartition);
//     ...
class tpf_delegate : public entity {
 public:
  ~tpf_delegate() override;

  virtual bool load() = 0;
  virtual bool unload() = 0;  // the data stays in memory unless this succeeds

  tpf* getTPF() const { return m_file.get(); }
  std::int64_t getOffset() const { return m_offset; }  // both -1 until the data was written
  std::int64_t getSize() const { return m_size; }
  bool valid() const {  // a damaged file may tell any numbers
    constexpr std::int64_t kMost = std::numeric_limits<std::int64_t>::max();
    return getTPF() && m_offset >= 0 && m_size >= 0 && m_size <= kMost - m_offset;
  }

  bool dump(dump_file& file, int level, const char* name) const override;
  // Into another file only after tpf::copyPartitions; else that file fails.
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;  // then points into the file being read

 protected:
  explicit tpf_delegate(tpf* file);
  explicit tpf_delegate(tpf_read_interface& in);

  // Appends the data to the file and points there. After a failure all is as before.
  bool writePartition(tpf_file_type type, entity* data);
  void unloaded(std::int64_t offset, std::int64_t size) { m_offset = offset, m_size = size; }

  // What the partition's reader left with the file; null after a failure or if it is no T.
  template <class T>
  kr::Reference<T> readPartition(tpf_file_type type) const {
    return dynamic_cast<T*>(readEntity(type).get());
  }

 private:
  friend unloadable_entity;

  virtual bool serves(const unloadable_entity&) const { return true; }
  kr::Reference<entity> readEntity(tpf_file_type type) const;
  void setTPF(tpf* file);

  kr::Reference<tpf> m_file;
  std::int64_t m_offset = -1, m_size = -1;
};

// A delegate that knows the entity that holds it, and adds a sub-packet with a reference to it. The
// owner is null when a damaged file names none.
template <class Owner, class Base = tpf_delegate>
class tpf_owned_delegate : public Base {
 public:
  Owner* getOwner() const { return m_owner; }

  void writeDataToTPF(tpf_write_interface& out) const override {
    Base::writeDataToTPF(out);
    const sub_packet group(out);
    out.writeReference(m_owner);
  }
  bool readDataFromTPF(tpf_read_interface& in) override {
    if (!Base::readDataFromTPF(in)) return false;
    const sub_packet group(in);
    in.keep(this);
    in.resolveReference<Owner>(in.context().readReference(),
                               [this](Owner* owner) { m_owner = owner; });
    return true;
  }

 protected:
  tpf_owned_delegate(tpf* file, Owner* owner) : Base(file), m_owner(owner) {}
  explicit tpf_owned_delegate(tpf_read_interface& in) : Base(in) {}

 private:
  bool serves(const unloadable_entity& holder) const override { return m_owner == &holder; }

  Owner* m_owner = nullptr;
};

}  // namespace krModelDefn
