/*
 * Moves a topology back and forth between remembered states by undoing and redoing the edits on
 * the way. Edits gather in the open transaction until createState closes it with a new current
 * state. setState closes it as well, then moveTo reverts up to the common ancestor and applies
 * down to the target. When a state loses its last reference or stops being current, prune may take
 * it out: the transactions on its two sides are joined, or edits that lead nowhere are discarded.
 * Joined transactions are condensed from time to time, so that superseded edits don't pile up.
 */
#include "modeldefn/toponet/core/History.h"

#include <algorithm>
#include <ranges>
#include <string>

namespace krModeling::CNetTopo {

void Transaction::apply() {
  for (const auto& bulletin : bulletins()) bulletin->apply();
  m_applied = true;
}

void Transaction::revert() {
  for (const auto& bulletin : bulletins() | std::views::reverse) bulletin->revert();
  m_applied = false;
}

void Transaction::discard() {
  for (const auto& bulletin : bulletins()) bulletin->discard();
  m_bulletins.clear();
  m_numFree = 0;
}

int Transaction::countPackets() const {
  int count = 0;
  for (const auto& bulletin : bulletins()) count += bulletin->numPackets();
  return count;
}

// Only the shorter list is moved. Condensing takes time with the length of the whole, so it waits
// until half of it may be superfluous.
void Transaction::join(Transaction& next) {
  // A count of 0 means not counted yet. This comes before the swap, while each list still belongs
  // to its own counts.
  for (Transaction* part : {this, &next})
    if (part->m_numPackets == 0) part->m_numPackets = part->m_numNeeded = part->countPackets();
  const bool isShorter = bulletins().size() < next.bulletins().size();
  if (isShorter) std::swap(m_bulletins, next.m_bulletins), std::swap(m_numFree, next.m_numFree);
  const auto moved = std::span(next.m_bulletins).subspan(next.m_numFree);
  if (isShorter)
    addBefore(moved);
  else
    std::ranges::move(moved, std::back_inserter(m_bulletins));
  next.m_bulletins.clear();
  next.m_numFree = 0;
  // The flag m_applied needs no merging: the state between the two isn't current, so either both
  // are applied or neither is.
  m_target = next.m_target;
  m_numPackets += next.m_numPackets;
  m_numNeeded = std::max(m_numNeeded, next.m_numNeeded);
  // If 4 packets at a time join 10, the totals 14 and 18 pass; 22 exceeds 2 * 10 and condenses.
  if (m_numPackets > 2 * m_numNeeded) condense();
}

// The list, which is at least as long, grows at its front as a vector does at its end.
void Transaction::addBefore(std::span<std::unique_ptr<Bulletin>> former) {
  // With 1 free place, 5 bulletins and 3 to add, the 6 places become 12, of which 7 are free. The
  // 3 then go to places 4 to 6, right before the others.
  if (m_numFree < former.size()) {
    std::vector<std::unique_ptr<Bulletin>> wider(2 * m_bulletins.size());
    std::ranges::move_backward(m_bulletins, wider.end());
    m_numFree += m_bulletins.size();
    m_bulletins.swap(wider);
  }
  m_numFree -= former.size();
  std::ranges::move(former, m_bulletins.begin() + m_numFree);
}

// Drops what only states in between needed: all edits of a value but one, and the records that
// begin and end in this transaction.
void Transaction::condense() {
  std::erase(m_bulletins, nullptr);
  m_numFree = 0;
  std::vector<Life> lives;
  for (const auto& bulletin : m_bulletins) bulletin->addLives(lives);
  std::ranges::sort(lives, {}, &Life::begin);
  size_t numRecords = 0;
  for (const Life& life : lives) {
    // Two lives with the same begin are the creation and the deletion of one record, so they merge
    // into one that is marked as both.
    if (numRecords && lives[numRecords - 1].begin == life.begin)
      lives[numRecords - 1].created = lives[numRecords - 1].deleted = true;
    else
      lives[numRecords++] = life;
  }
  lives.resize(numRecords);

  // This also needs the records that are only created or only deleted here, so those leave the
  // list afterwards.
  condenseEdits(lives);
  std::erase_if(lives, [](const Life& life) { return !life.isOver(); });
  for (const auto& bulletin : m_bulletins) bulletin->forget(lives);
  std::erase_if(m_bulletins, [](const auto& bulletin) { return bulletin->numPackets() == 0; });
  m_numPackets = m_numNeeded = countPackets();
}

// A record that is created or deleted here has only one state to remember. It gets the values from
// there for good, as others may lead to records that are over.
void Transaction::condenseEdits(const std::vector<Life>& lives) {
  struct Edit {
    const char* place;
    std::unique_ptr<Bulletin>* bulletin;
  };
  std::vector<Edit> edits;
  for (auto& bulletin : m_bulletins)
    if (const void* place = bulletin->place())
      edits.push_back({static_cast<const char*>(place), &bulletin});
  // Stable, because edits of the same place must stay in the order they were made for the later to
  // be absorbed by the earlier.
  std::ranges::stable_sort(edits, {}, &Edit::place);

  auto life = lives.begin();
  for (auto first = edits.begin(), edit = first; edit != edits.end(); ++edit) {
    if (first->place != edit->place) first = edit;
    const auto takes = [&](const Edit& earlier) {
      return *earlier.bulletin && (*earlier.bulletin)->absorb(**edit->bulletin);
    };
    if (std::any_of(first, edit, takes)) edit->bulletin->reset();
  }
  // Edits and lives are both sorted by address, so one pass matches them. The end is exclusive: a
  // record from 100 to 180 owns an edit at 100, but not one at 180.
  for (const Edit& edit : edits) {
    while (life != lives.end() && life->end <= edit.place) ++life;
    if (!*edit.bulletin || life == lives.end() || edit.place < life->begin) continue;
    Bulletin& last = **edit.bulletin;
    // A created record keeps its values from after the edits, one that is only deleted those from
    // before. The transaction may be undone at the moment, so the bulletin can be on the wrong
    // side.
    if (last.isApplied() != life->created) life->created ? last.apply() : last.revert();
    edit.bulletin->reset();
  }
  std::erase(m_bulletins, nullptr);
}

// The last release need not delete: prune keeps the state if it is current or the tree branches
// there.
void StateImpl::unref() {
  if (--m_refs > 0) return;
  if (m_manager)
    m_manager->prune(this);
  else
    delete this;
}

// Must not be called for the root, which has no parent.
StateImpl::Transactions::iterator StateImpl::incoming() const {
  return std::ranges::find(m_parent->m_transactions, this, &Transaction::target);
}

StateManager::StateManager() { m_root = m_current = newState(); }

void StateManager::clear() {
  // The states are listed beforehand, since destroying one cuts its links to those below.
  for (StateImpl* state : breadthFirst()) destroyState(state);
  m_root = m_current = nullptr;
  m_open = nullptr;
}

Transaction* StateManager::startTransaction() {
  ++m_serial;
  return m_open = m_current->m_transactions.emplace_back(new Transaction).get();
}

StateImpl* StateManager::newState() {
  // Freed tags are used first, the latest before others. If 1 is freed among 0, 1 and 2, the next
  // states get 1 and 3.
  if (m_freeTags.isEmpty()) m_freeTags.append(m_nextTag++);
  auto* state = new StateImpl(m_freeTags.back());
  m_freeTags.eraseBack();
  state->m_manager = this;
  return state;
}

kr::Reference<State> StateManager::createState() {
  if (m_open) {
    StateImpl* state = newState();
    state->m_parent = m_current;
    // The new state must be linked both ways before setCurrent, which may prune the former one and
    // join across it.
    std::exchange(m_open, nullptr)->m_target = state;
    setCurrent(state);
  }
  return m_current;
}

void StateManager::setState(const kr::Reference<State>& state) {
  auto* target = static_cast<StateImpl*>(state.get());
  if (!target || target->m_manager != this) return;
  const kr::Reference<State> left = createState();  // to be pruned unless somebody holds it
  moveTo(target);
}

// The first state above the target that was reached by an applied transaction is the common
// ancestor, so the time is that of the edits on the way.
void StateManager::moveTo(StateImpl* target) {
  std::vector<Transaction*> down;
  StateImpl* ancestor = target;
  // From B below A to C, where A and C are both children of the root, this stops at the root; then
  // B and A are reverted and C is applied.
  for (; ancestor->m_parent && !(*ancestor->incoming())->m_applied; ancestor = ancestor->m_parent)
    down.push_back(ancestor->incoming()->get());
  for (; m_current != ancestor; m_current = m_current->m_parent) (*m_current->incoming())->revert();
  for (auto it = down.rbegin(); it != down.rend(); ++it) (*it)->apply();
  m_current = target;
}

void StateManager::setCurrent(StateImpl* state) { prune(std::exchange(m_current, state)); }

bool StateManager::canPrune(const StateImpl* state) const {
  return state != m_current && state->refs() == 0 && state->m_transactions.size() <= 1;
}

// Goes on to the parent, which may no longer branch once a leaf is gone.
void StateManager::prune(StateImpl* state) {
  while (state && canPrune(state)) removeState(std::exchange(state, state->m_parent));
}

void StateManager::removeState(StateImpl* state) {
  Transaction* out = state->m_transactions.empty() ? nullptr : state->m_transactions[0].get();
  // A root without transactions is the sole state and thus current, so out isn't null here. Its
  // edits are discarded with it, as nothing can return to before them.
  if (state == m_root) {
    m_root = out->m_target;
  } else if (out) {
    (*state->incoming())->join(*out);
  } else {
    (*state->incoming())->discard();
    state->m_parent->m_transactions.erase(state->incoming());
  }
  if (out) out->m_target->m_parent = state->m_parent;
  destroyState(state);
}

void StateManager::destroyState(StateImpl* state) {
  for (const auto& transaction : state->m_transactions) transaction->discard();
  state->m_transactions.clear();
  m_freeTags.append(state->getTag());
  state->m_manager = nullptr;
  state->m_parent = nullptr;
  // A state that is still held lives on without a manager, and its last unref deletes it.
  if (state->refs() == 0) delete state;
}

std::vector<StateImpl*> StateManager::breadthFirst() const {
  std::vector<StateImpl*> states;
  if (m_root) states.push_back(m_root);
  // Goes by index because the list grows, and may be reallocated, during the walk.
  for (size_t i = 0; i < states.size(); ++i)
    for (const auto& transaction : states[i]->m_transactions)
      if (transaction->m_target) states.push_back(transaction->m_target);
  return states;
}

krString::CString StateManager::getDebugString() const {
  struct Step {
    const StateImpl* state;
    bool closes;
  };
  std::string text;
  // A stack replaces recursion, and each state is on it twice, to open and to close. A root 0 with
  // children 1 and 2 gives "0( 1()1 2()2 )0".
  for (std::vector<Step> steps{{m_root, false}}; !steps.empty();) {
    const auto [state, closes] = steps.back();
    steps.pop_back();
    const std::string tag = std::to_string(state->getTag());
    if (closes) {
      text += ')', text += tag, text += ' ';
      continue;
    }
    steps.push_back({state, true});
    const size_t withoutChildren = steps.size();
    for (auto it = state->m_transactions.rbegin(); it != state->m_transactions.rend(); ++it)
      if ((*it)->m_target) steps.push_back({(*it)->m_target, false});
    text += tag, text += steps.size() > withoutChildren ? "( " : "(";
  }
  text.pop_back();
  return krString::CString(text.c_str());
}

}  // namespace krModeling::CNetTopo
