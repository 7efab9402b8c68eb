/*
 * Helpers for tests: two set a condition of the whole process for a scope, and TestPackets sends
 * data through a real file. It wraps the test's write function in an entity, stores that in its
 * folder, and calls the read function when the packet is read back. write() must run before
 * read(), since both use the same path.
 */
#pragma once

#include <sys/resource.h>

#include <csignal>
#include <cstdlib>
#include <functional>

#include "krOS/TestFolder.h"
#include "modelbase/tpf/tpf.h"
#include "modelbase/tpf/tpf_delegate.h"
#include "modelbase/tpf/tpf_packet_registry.h"

namespace krModelDefn {

// For tests: sets an environment variable for a scope.
class TestVariable {
 public:
  // The name is kept as a pointer, so it must outlive this object. With `set` false the variable
  // is merely removed at the end.
  explicit TestVariable(const char* name, bool set = true) : m_name(name) {
    if (set) setenv(name, "1", 1);
  }
  ~TestVariable() { unsetenv(m_name); }

 private:
  const char* m_name;
};

// For tests: within its scope no file can grow beyond a size.
class FullDisk {
 public:
  // Past the limit a write raises SIGXFSZ, which would end the process; ignored, it lets the write
  // fail with an error.
  explicit FullDisk(std::int64_t size) : m_handler(std::signal(SIGXFSZ, SIG_IGN)) {
    getrlimit(RLIMIT_FSIZE, &m_before);
    // The hard limit stays, or an unprivileged process could not raise the soft one again in the
    // destructor.
    const rlimit limit{static_cast<rlim_t>(size), m_before.rlim_max};
    setrlimit(RLIMIT_FSIZE, &limit);
  }
  ~FullDisk() {
    // The limit goes first, so the signal is still ignored while it holds.
    setrlimit(RLIMIT_FSIZE, &m_before);
    std::signal(SIGXFSZ, m_handler);
  }

 private:
  void (*m_handler)(int);
  rlimit m_before;
};

// For tests: a model partition whose last packet is written and read by the test itself.
class TestPackets : private tpf_packet_type_decl {
 public:
  using Writer = std::function<void(tpf_write_interface&)>;
  using Reader = std::function<void(tpf_read_interface&)>;

  krString::IString path() const { return m_folder.path(u"packets.tpf"); }

  tpf_status write(const Writer& writer) {
    const kr::Reference<tpf> file = new tpf(path(), tpfWriteMode);
    carrier packet(writer);
    file->open();
    file->writeEntityToPartition(tpfModelPartition, &packet);
    file->close();
    return file->getStatus();
  }

  tpf_status read(const Reader& reader) {
    const kr::Reference<tpf> file = new tpf(path(), tpfReadMode);
    const first_partition place(file.get());
    // readTPF() is static and gets just the stream, so the reader waits in a static member; two
    // reads must not overlap.
    sReader = reader;
    file->open();
    file->readEntityFromPartition(&place, tpfModelPartition);
    sReader = nullptr;
    return file->getStatus();
  }

  // What comes back of an entity; null after any failure.
  template <class T>
  kr::Reference<T> copyOf(const T& original) {
    kr::Reference<T> copy;
    // The read is skipped when the write failed, and a copy made before a later failure is
    // dropped.
    const bool good = write([&](auto& out) { out.writePart(&original); }) == tpfOk &&
                      read([&](tpf_read_interface& in) { copy = in.readReference<T>(); }) == tpfOk;
    return good ? copy : nullptr;
  }

 private:
  struct carrier : entity {
    explicit carrier(const Writer& writer) : writer(writer) {}
    void writeDataToTPF(tpf_write_interface& out) const override { writer(out); }
    static void readTPF(tpf_read_interface& in) {
      sReader(in);
      in.getTPF()->getUnload().setPartitionEntity(new carrier(nullptr));
    }
    Writer writer;
  };

  struct first_partition : tpf_delegate {
    explicit first_partition(tpf* file) : tpf_delegate(file) { unloaded(0, 0); }
    bool load() override { return false; }
    bool unload() override { return false; }
  };

  void registerPacketTypes(tpf_packet_registry* registry, tpf_file_type) override {
    registry->add(new tpf_packet<carrier>("test.carrier"));
  }

  static inline Reader sReader;
  const krOS::TestFolder m_folder;
};

}  // namespace krModelDefn
