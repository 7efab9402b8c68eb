#pragma once

#include <cstdint>

#include "modelbase/tpf/tpf_delegate.h"

namespace krModelDefn {

// An entity whose bulky data can leave memory and come back. Data is dropped only when a delegate
// knows where it lies as it is now: every value change of the entity marks it as modified.
//
// The reader of such an entity must define it before it reads its data.
class unloadable_entity : public entity {
 public:
  bool isLoaded() const { return isDataPresent() || !m_delegate; }  // also with no data at all
  bool isModifiedSinceLoad() const { return m_modified; }
  bool load();
  void throwAway();  // drops the data, whether or not it can come back

  // These answer whether the data is out of memory now; after a failure it is still there.
  // Writes only what was changed or never written, to the model's unload file. Without one, which
  // is null, only the rest can go.
  bool unloadToUnloadFile(tpf* unloadFile);
  // Writes to that file in any case. Only for an entity that has a delegate.
  bool unload(tpf* file);

  // Before a model is written: brings the bytes of unloaded data into its file. Changes nothing.
  bool copyUnloadedData(tpf& file) const;

  bool hasDelegate() const { return static_cast<bool>(m_delegate); }
  tpf_delegate* getDelegate() const { return m_delegate.get(); }
  void setDelegate(const kr::Reference<tpf_delegate>& delegate) { m_delegate = delegate; }
  bool getDelegateOffsetSize(std::int64_t& offset, std::int64_t& size) const;

  virtual kr::Reference<tpf_delegate> createTPFDelegate(tpf* file) = 0;
  virtual bool isDataPresent() const = 0;

  bool dump(dump_file& file, int level, const char* name) const override;
  // Unloaded data that was not copied into the file is loaded for the moment and written in place.
  void writeTPF(tpf_write_interface& out, bool withReference) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;

 protected:
  unloadable_entity();

  virtual void throwAwayData() = 0;
  void setModifiedSinceLoad() { m_modified = true; }  // for a change that is not announced

 private:
  void isNowModified(value_modification&) { m_modified = true; }
  bool createDelegate(tpf* file);
  bool unloadWithNewDelegate(tpf* file);

  bool m_modified = false;
  kr::Reference<tpf_delegate> m_delegate;
};

// Loads an entity's data until it goes, unless the data was in memory anyway. For reading only.
class temporary_load {
 public:
  explicit temporary_load(unloadable_entity& record)
      : m_record(record), m_borrowed(!record.isLoaded() && record.load()) {}
  ~temporary_load() {
    if (m_borrowed) m_record.throwAway();
  }
  temporary_load(const temporary_load&) = delete;
  temporary_load& operator=(const temporary_load&) = delete;

  bool failed() const { return !m_record.isLoaded(); }

 private:
  unloadable_entity& m_record;
  const bool m_borrowed;
};

}  // namespace krModelDefn
