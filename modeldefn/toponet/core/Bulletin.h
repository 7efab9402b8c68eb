#pragma once

#include <algorithm>
#include <utility>
#include <vector>

#include "kr/vector.h"
#include "modeldefn/toponet/core/Records.h"

// The change records of a topology's history. Each belongs to one Transaction, sends no signal and
// relies on the history to apply and revert it in order. Their packets are in files/.
namespace krModeling::CNetTopo {

class WriteInterface;

// A record that a transaction creates, deletes, or both. Its memory reaches to `end`.
struct Life {
  const char *begin, *end;
  bool created, deleted;

  bool isOver() const { return created && deleted; }
};

class Bulletin {
 public:
  virtual ~Bulletin() = default;

  void apply() { redo(), m_applied = true; }
  void revert() { undo(), m_applied = false; }
  bool isApplied() const { return m_applied; }
  // The history lets go of it: it frees the records that nothing else leads to.
  virtual void discard() {}

  // For joined transactions. An edit tells where its value belongs, and takes over what a later one
  // does there, unless that is about another value. The others tell of their records, and let go of
  // those whose life is over; these are sorted by address.
  virtual const void* place() const { return nullptr; }
  virtual bool absorb(Bulletin& /*later*/) { return false; }
  virtual void addLives(std::vector<Life>& /*lives*/) const {}
  virtual void forget(const std::vector<Life>& /*over*/) {}

  // Writes so many packets, each followed by a reference to it.
  virtual int numPackets() const { return 1; }
  virtual void writePF(WriteInterface& out) const = 0;

 private:
  friend class TopologyReader;
  virtual void redo() {}
  virtual void undo() {}

  bool m_applied = false;
};

// Holds the value that its field doesn't have at present.
template <class T>
class EditBulletin : public Bulletin {
 public:
  EditBulletin(TrackedField<T>* field, T value) : m_field(field), m_value(std::move(value)) {}
  const void* place() const override { return m_field; }
  bool absorb(Bulletin& later) override {
    if (!isApplied()) m_value = std::move(static_cast<EditBulletin&>(later).m_value);
    return true;
  }
  void writePF(WriteInterface& out) const override;

 private:
  friend class TopologyReader;
  void redo() override { std::swap(*m_field, m_value); }
  void undo() override { std::swap(*m_field, m_value); }

  TrackedField<T>* m_field;
  T m_value;
};

class AttributeBulletin : public Bulletin {
 public:
  AttributeBulletin(Attributes* attributes, const krString::CString& name, const krOS::Uuid& value)
      : m_attributes(attributes), m_name(name), m_value(value) {}
  const void* place() const override { return m_attributes; }
  bool absorb(Bulletin& other) override {
    const auto& later = static_cast<AttributeBulletin&>(other);
    if (!(m_name == later.m_name)) return false;
    if (!isApplied()) m_value = later.m_value;
    return true;
  }
  void writePF(WriteInterface& out) const override;

 private:
  friend class TopologyReader;
  void redo() override {
    m_attributes->store(m_name, std::exchange(m_value, m_attributes->findAttribute(m_name)));
  }
  void undo() override { redo(); }

  Attributes* m_attributes;
  krString::CString m_name;
  krOS::Uuid m_value;  // null: absent
};

// Records that a transaction has created, or deleted. Edits link and unlink them; this only owns
// them while they are not part of the topology, so that one serves a whole transaction.
template <class T, bool kDeletes>
class LifeBulletin : public Bulletin {
 public:
  explicit LifeBulletin(EntityList<T>* list) : m_list(list) {}

  void add(T* record) { m_records.append(record); }
  void discard() override {
    if (ownsRecords())
      for (T* record : m_records) m_list->free(record);
  }
  void addLives(std::vector<Life>& lives) const override {
    for (T* record : m_records) {
      const char* begin = reinterpret_cast<const char*>(record);
      lives.push_back({begin, begin + sizeof(T), !kDeletes, kDeletes});
    }
  }
  void forget(const std::vector<Life>& over) override {
    const auto isOver = [&](T* record) {
      return std::ranges::binary_search(over, reinterpret_cast<const char*>(record), {},
                                        &Life::begin);
    };
    const auto rest = std::stable_partition(m_records.begin(), m_records.end(),
                                            [&](T* record) { return !isOver(record); });
    if (ownsRecords())
      for (auto it = rest; it != m_records.end(); ++it) m_list->free(*it);
    m_records.erase(rest, m_records.end());
  }
  int numPackets() const override { return m_records.size(); }
  void writePF(WriteInterface& out) const override;

 private:
  friend class TopologyReader;
  bool ownsRecords() const { return isApplied() == kDeletes; }

  EntityList<T>* m_list;
  kr::vector<T*> m_records;
};

template <class T>
using CreateBulletin = LifeBulletin<T, false>;
template <class T>
using DeleteBulletin = LifeBulletin<T, true>;

}  // namespace krModeling::CNetTopo
