#pragma once

#include <typeinfo>
#include <unordered_map>

#include "io/ReadContext.h"
#include "kr/unordered_map.h"
#include "modeldefn/toponet/files/TopologyFile.h"

namespace krModeling::CNetTopo {

// The inside of a ReadInterface. It trusts nothing in the file: each reference number has a type,
// pointers are filled only when the topology's packet has come, and the topology is let out only
// after a walk through its whole history has found sound each state that can be returned to. That
// takes the time of a check for each.
class TopologyReader {
 public:
  TopologyReader(ReadInterface& owner, krNQ::ReadInterface& nqReader);
  ~TopologyReader();

  static void registerTypes(ioPacketRegistry& registry, TopologyReader* reader);

  bool hasDraft() const { return bool(m_draft); }
  // For a reader that lets go of all other states before anybody can return to them.
  void keepOnlyPresent() { m_keepsOnlyPresent = true; }

  // An entity of a topology that was accepted; else null.
  template <class T>
  T* readAccepted() {
    const Definition* found = find(m_context.readReference(), typeid(T));
    return found && found->draft < m_numAccepted ? static_cast<T*>(found->address) : nullptr;
  }

 private:
  // What a reference number stands for.
  struct Definition {
    const std::type_info* type = nullptr;
    void* address = nullptr;
    std::uint8_t* marks = nullptr;  // of the record that it is or lies in
    int draft = 0;                  // the how-manieth topology of the file it belongs to
  };
  // A pointer that waits for its object.
  struct Use {
    int number;
    const std::type_info* type;
    void* slot;
    std::uint8_t** marksSlot;
  };
  // What a bulletin does to which record.
  struct Change {
    enum Kind { kCreates, kEdits, kDeletes } kind = kEdits;
    std::uint8_t* marks = nullptr;  // null for the field of a list
    std::unique_ptr<Bulletin> unclaimed;
  };
  // The topology whose packets are being read, and what it isn't made of yet.
  struct Draft {
    ~Draft();
    std::unique_ptr<Topology> topology = std::make_unique<Topology>();
    std::vector<Entity> records;
    std::unordered_map<const Bulletin*, Change> changes;
    std::unordered_map<const Transaction*, std::unique_ptr<Transaction>> unclaimedTransactions;
    std::vector<std::unique_ptr<StateImpl>> states;
    std::vector<Use> uses;
    size_t numClaimedBulletins = 0;
    int numAlive = 0;
  };
  template <class T>
  struct Field {};  // the type of a field's number

  template <class... Records>
  static void registerRecordTypes(ioPacketRegistry& registry, TopologyReader* reader);

  // ---- References
  Draft& draft();
  void require(bool condition);
  void define(int number, const std::type_info& type, void* address, std::uint8_t* marks = nullptr);
  template <class T>
  void definePacket(T* object, std::uint8_t* marks = nullptr);
  const Definition* find(int number, const std::type_info& type) const;
  template <class T>
  T* readEarlier();
  void readUse(const std::type_info& type, void* slot, std::uint8_t** marksSlot = nullptr);
  bool resolveUses();
  int readCount();

  // ---- Packets
  template <class T>
  void readValue(T& value);
  template <class T>
  void readField(TrackedField<T>& field, int owner, std::uint8_t* marks);
  template <class T>
  void readRecord();
  Change& startBulletin(Bulletin* bulletin);
  template <class T>
  void readEdit();
  template <class T, bool kDeletes>
  void readLife();
  void readAttributeEdit();
  void readTransaction();
  void readState();
  void readStateManager();
  void readTopology();

  // ---- Checks
  bool isOneTree();
  bool hasSoundTags() const;
  bool hasSoundFlags();
  bool markRecordsOfRoot();
  bool advanceMarks(const Transaction& transaction);
  void retreatMarks(const Transaction& transaction);
  bool isSoundState() const;
  bool areAllStatesSound();
  void accept();

  ReadInterface& m_owner;
  ioReadContext& m_context;
  krNQ::ReadInterface& m_nqReader;
  kr::unordered_map<int, Definition> m_definitions;
  std::unique_ptr<Draft> m_draft;
  int m_numAccepted = 0;
  bool m_keepsOnlyPresent = false;
};

}  // namespace krModeling::CNetTopo
