#pragma once

#include <memory>
#include <span>
#include <vector>

#include "modeldefn/toponet/core/Bulletin.h"

// The history of a topology is a tree: states are its nodes, transactions its edges. A state that
// nobody holds, that isn't current and where the tree doesn't branch is pruned at once, so memory
// is spent only on what clients can return to. States are held and released on the topology's
// thread; they may outlive it.
namespace krModeling::CNetTopo {

class StateImpl;
class StateManager;

class State {
 public:
  State(const State&) = delete;
  State& operator=(const State&) = delete;

  virtual void ref() = 0;
  virtual void unref() = 0;
  int refs() const { return m_refs; }
  int getTag() const { return m_tag; }  // unique among the living states of one history

 protected:
  explicit State(int tag) : m_tag(tag) {}
  virtual ~State() = default;

  int m_tag;
  int m_refs = 0;
};

// The edits between two states.
class Transaction {
 public:
  Bulletin& add(std::unique_ptr<Bulletin> bulletin) {
    return *m_bulletins.emplace_back(std::move(bulletin));
  }
  std::span<const std::unique_ptr<Bulletin>> bulletins() const {
    return std::span(m_bulletins).subspan(m_numFree);
  }
  StateImpl* target() const { return m_target; }  // null while it is open

  // Needed once for each field, so it stays out of the code that is inlined for all edits.
  template <class T>
  [[gnu::noinline]] void edit(TrackedField<T>& field, T value) {
    add(std::make_unique<EditBulletin<T>>(&field, std::move(value))).apply();
  }

  // The transaction's one bulletin for creations, or deletions, in this list.
  template <bool kDeletes, class T>
  LifeBulletin<T, kDeletes>& lifeBulletin(EntityList<T>& list) {
    Bulletin*& known = m_lifeBulletins[kDeletes][T::kType];
    if (!known) {
      known = &add(std::make_unique<LifeBulletin<T, kDeletes>>(&list));
      known->apply();
    }
    return static_cast<LifeBulletin<T, kDeletes>&>(*known);
  }

 private:
  friend StateManager;
  friend class TopologyReader;
  void apply();
  void revert();
  void discard();
  void join(Transaction& next);  // takes over all that it does
  void addBefore(std::span<std::unique_ptr<Bulletin>> former);
  void condense();
  void condenseEdits(const std::vector<Life>& lives);
  int countPackets() const;

  StateImpl* m_target = nullptr;
  std::vector<std::unique_ptr<Bulletin>> m_bulletins;
  size_t m_numFree = 0;  // places before them, for what is joined there
  int m_numPackets = 0;  // once it is joined
  int m_numNeeded = 0;   // of them when it was condensed last
  Bulletin* m_lifeBulletins[2][kFaceType + 1] = {};
  bool m_applied = true;  // it lies between the root and the present
};

class StateImpl final : public State {
 public:
  explicit StateImpl(int tag) : State(tag) {}
  ~StateImpl() override = default;

  void ref() override { ++m_refs; }
  void unref() override;
  void writePF(WriteInterface& out) const;

 private:
  friend StateManager;
  friend class TopologyReader;
  using Transactions = std::vector<std::unique_ptr<Transaction>>;
  Transactions::iterator incoming() const;  // in the parent's list

  StateImpl* m_parent = nullptr;
  Transactions m_transactions;
  StateManager* m_manager = nullptr;  // null once the history is gone
};

class StateManager {
 public:
  StateManager();
  ~StateManager() { clear(); }
  StateManager(const StateManager&) = delete;
  StateManager& operator=(const StateManager&) = delete;

  Transaction* getCurrentTransaction() { return m_open ? m_open : startTransaction(); }
  std::uint32_t serial() const { return m_serial; }  // of the open transaction

  kr::Reference<State> createState();
  void setState(const kr::Reference<State>& state);
  krString::CString getDebugString() const;
  void writePF(WriteInterface& out) const;
  void clear();  // leaves no state at all

 private:
  friend StateImpl;
  friend class TopologyReader;
  Transaction* startTransaction();
  StateImpl* newState();
  void moveTo(StateImpl* target);  // prunes nothing
  void setCurrent(StateImpl* state);
  bool canPrune(const StateImpl* state) const;
  void prune(StateImpl* state);
  void removeState(StateImpl* state);
  void destroyState(StateImpl* state);
  std::vector<StateImpl*> breadthFirst() const;

  StateImpl* m_root = nullptr;
  StateImpl* m_current = nullptr;
  Transaction* m_open = nullptr;  // the last of the current state
  std::uint32_t m_serial = 1;     // records begin with the stamp 0
  int m_nextTag = 0;
  kr::vector<int> m_freeTags;
};

}  // namespace krModeling::CNetTopo
