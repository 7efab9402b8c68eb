/*
 * Keeps a history whose first m_inEffect commands are applied and whose others are undone. Undo
 * and Redo move that boundary by one, and Add cuts off what lies beyond it.
 */
#include "viewing/orbitor/common/UndoQueue.h"

#include "kr/core.h"

namespace Orbitor {

bool UndoQueue::Undo() {
  if (m_inEffect == 0) return false;
  UndoCommand& command = *m_commands[--m_inEffect];
  command.Undo();
  command.SetUndone(true);
  return true;
}

bool UndoQueue::Redo() {
  if (m_inEffect == m_commands.size()) return false;
  UndoCommand& command = *m_commands[m_inEffect++];
  command.Redo();
  command.SetUndone(false);
  return true;
}

void UndoQueue::Add(std::unique_ptr<UndoCommand> command, bool execute) {
  KR_CHECK(command);
  DropFrom(m_inEffect);
  m_commands.push_back(std::move(command));
  m_inEffect = m_commands.size();
  if (execute) m_commands.back()->Do();
}

void UndoQueue::Clear() {
  DropFrom(0);
  m_inEffect = 0;
}

void UndoQueue::DropFrom(std::size_t first) {
  // Resetting one by one fixes the order of deletion, oldest first, which resize alone does not
  // promise.
  for (std::size_t i = first; i < m_commands.size(); ++i) m_commands[i].reset();
  m_commands.resize(first);
}

}  // namespace Orbitor
