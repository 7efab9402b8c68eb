#include "modeldefn/toponet/core/History.h"

#include <algorithm>
#include <string>

namespace krModeling::CNetTopo {

void Transaction::apply() {
  for (const auto& bulletin : m_bulletins) bulletin->apply();
  m_applied = true;
}

void Transaction::revert() {
  for (auto it = m_bulletins.rbegin(); it != m_bulletins.rend(); ++it) (*it)->revert();
  m_applied = false;
}

void Transaction::discard() {
  for (const auto& bulletin : m_bulletins) bulletin->discard();
  m_bulletins.clear();
}

void StateImpl::unref() {
  if (--m_refs > 0) return;
  if (m_manager)
    m_manager->prune(this);
  else
    delete this;
}

StateImpl::Transactions::iterator StateImpl::incoming() const {
  return std::ranges::find(m_parent->m_transactions, this, &Transaction::target);
}

StateManager::StateManager() { m_root = m_current = newState(); }

void StateManager::clear() {
  for (StateImpl* state : breadthFirst()) destroyState(state);
  m_root = m_current = nullptr;
  m_open = nullptr;
}

Transaction* StateManager::startTransaction() {
  ++m_serial;
  return m_open = m_current->m_transactions.emplace_back(new Transaction).get();
}

StateImpl* StateManager::newState() {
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

void StateManager::prune(StateImpl* state) {
  while (state && canPrune(state)) removeState(std::exchange(state, state->m_parent));
}

void StateManager::removeState(StateImpl* state) {
  Transaction* out = state->m_transactions.empty() ? nullptr : state->m_transactions[0].get();
  if (state == m_root) {
    m_root = out->m_target;
  } else if (out) {
    Transaction& in = **state->incoming();
    std::ranges::move(out->m_bulletins, std::back_inserter(in.m_bulletins));
    out->m_bulletins.clear();
    in.m_target = out->m_target;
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
  if (state->refs() == 0) delete state;
}

std::vector<StateImpl*> StateManager::breadthFirst() const {
  std::vector<StateImpl*> states;
  if (m_root) states.push_back(m_root);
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
