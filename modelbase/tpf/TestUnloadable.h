/*
 * A test entity whose bytes lie in a separate content entity, so they can leave memory while the
 * blob stays. Unloading writes the content to a partition and then drops it; loading reads it back
 * into the blob. A null content pointer stands for data that is not in memory. A `types` object
 * has to live while such files are written or read.
 */
#pragma once

#include "modelbase/entity/shared_string.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_packet_registry.h"
#include "modelbase/tpf/unloadable_entity.h"

namespace krModelDefn {

// For tests and benchmarks: the smallest entity that can be unloaded. Its data is some bytes.
class test_blob : public unloadable_entity {
 public:
  static constexpr tpf_file_type kPartition = tpfFileTexturePartition;

  struct content : entity {
    void writeDataToTPF(tpf_write_interface& out) const override { writeToTPF(out, bytes); }
    static void readTPF(tpf_read_interface& in) {
      const kr::Reference<content> read = new content;
      readFromTPF(in, read->bytes);
      in.defineEntity(read.get());
      in.getTPF()->getUnload().setPartitionEntity(read);
    }
    krString::CString bytes;
  };

  struct delegate : tpf_owned_delegate<test_blob> {
    delegate(tpf* file, test_blob* owner) : tpf_owned_delegate(file, owner) {}
    bool load() override {
      getOwner()->m_content = readPartition<content>(kPartition);
      // A failed read leaves the content null and so answers false.
      return getOwner()->isDataPresent();
    }
    bool unload() override {
      // The bytes are dropped after the write has succeeded, or a failure would lose them.
      if (!writePartition(kPartition, getOwner()->m_content.get())) return false;
      getOwner()->throwAway();
      return true;
    }
    static void readTPF(tpf_read_interface& in) {
      in.defineAndRead(new delegate(nullptr, nullptr));
    }
  };

  // The packet types are known while one of these lives.
  struct types : tpf_packet_type_decl {
    void registerPacketTypes(tpf_packet_registry* registry, tpf_file_type) override {
      registry->add(new tpf_packet<test_blob>("test.blob"));
      registry->add(new tpf_packet<content>("test.content"));
      registry->add(new tpf_packet<delegate>("test.delegate"));
    }
  };

  test_blob() = default;
  explicit test_blob(const krString::CString& bytes) { set(bytes); }

  void set(const krString::CString& bytes) {
    // A new content is made, so that a holder of the old one keeps its bytes.
    m_content = new content;
    m_content->bytes = bytes;
    sendChange(value_changed);
  }
  krString::CString loaded() { return load() && m_content ? m_content->bytes : "(lost)"; }
  void touch() { sendChange(value_changed); }

  kr::Reference<tpf_delegate> createTPFDelegate(tpf* file) override {
    return new delegate(file, this);
  }
  bool isDataPresent() const override { return m_content.get(); }

  void writeDataToTPF(tpf_write_interface& out) const override {
    // The base's data goes first, in the order in which readDataFromTPF() takes it.
    unloadable_entity::writeDataToTPF(out);
    out.writePart(m_content.get());
  }
  bool readDataFromTPF(tpf_read_interface& in) override {
    unloadable_entity::readDataFromTPF(in);
    m_content = in.readReference<content>();
    return true;
  }
  static void readTPF(tpf_read_interface& in) {
    // The argument is read first, so this call follows the one that the content inside makes.
    in.getTPF()->getUnload().setPartitionEntity(in.defineAndRead(new test_blob));
  }

 private:
  void throwAwayData() override { m_content.reset(); }

  kr::Reference<content> m_content;
};

}  // namespace krModelDefn
