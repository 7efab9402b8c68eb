#pragma once

#include <cstddef>
#include <memory>
#include <vector>

namespace Orbitor {

class UndoCommand {
 public:
  virtual ~UndoCommand() = default;

  virtual void Do() = 0;
  virtual void Redo() { Do(); }
  virtual void Undo() = 0;

  // Lets a command's destructor know whether the edit is in effect.
  void SetUndone(bool undone) { m_undone = undone; }
  bool IsUndone() const { return m_undone; }

 protected:
  UndoCommand() = default;

 private:
  bool m_undone = false;
};

// A linear history of edits without a limit. It owns its commands and deletes them oldest first.
class UndoQueue {
 public:
  virtual ~UndoQueue() { UndoQueue::Clear(); }

  // False when there is nothing to undo or redo.
  virtual bool Undo();
  virtual bool Redo();
  virtual bool CanUndo() const { return m_inEffect > 0; }
  virtual bool CanRedo() const { return m_inEffect < m_commands.size(); }

  // Drops the undone commands. Without `execute` the caller has already made the edit.
  virtual void Add(std::unique_ptr<UndoCommand> command, bool execute);
  virtual void Clear();

 private:
  void DropFrom(std::size_t first);

  std::vector<std::unique_ptr<UndoCommand>> m_commands;
  std::size_t m_inEffect = 0;  // so many at the front; the others are undone
};

}  // namespace Orbitor
