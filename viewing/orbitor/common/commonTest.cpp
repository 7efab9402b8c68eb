/*
 * Checks what an undo history deletes and in which state, and how the debug printers encode and
 * cut text.
 */
#include <gtest/gtest.h>

#include "viewing/orbitor/common/UndoQueue.h"
#include "viewing/orbitor/common/debugPrint.h"

namespace Orbitor {
namespace {

struct Append : UndoCommand {
  Append(char letter, std::string& text, std::string& dropped)
      : letter(letter), text(text), dropped(dropped) {}
  // Upper case records a command deleted while in effect, lower case one that was undone.
  ~Append() override { dropped += IsUndone() ? letter : char(std::toupper(letter)); }
  void Do() override { text += letter; }
  void Undo() override { text.pop_back(); }
  char letter;
  std::string &text, &dropped;
};

TEST(UndoQueue, AnEditDropsWhatWasUndone) {
  std::string text, dropped;
  UndoQueue queue;
  EXPECT_FALSE(queue.Undo() || queue.Redo());
  for (char letter : {'a', 'b', 'c', 'd'})
    queue.Add(std::make_unique<Append>(letter, text, dropped), true);
  // This leaves a and b in effect and c and d undone. Adding e deletes those two, and Clear then
  // deletes a, b and e.
  EXPECT_TRUE(queue.Undo() && queue.Undo() && queue.Undo() && queue.Redo() && queue.CanRedo());
  queue.Add(std::make_unique<Append>('e', text, dropped), false);
  EXPECT_EQ(text, "ab");
  EXPECT_FALSE(queue.CanRedo());
  queue.Clear();
  EXPECT_FALSE(queue.CanUndo());
  EXPECT_EQ(dropped, "cdABE");
}

TEST(DebugPrintf, WritesUtf8AndCutsLongTexts) {
  testing::internal::CaptureStderr();
  DebugWPrintf(L"%d %ls", 7, L"\u00e4\U0001F600");
  DebugPrintf("%5000d", 1);
  // The 1 comes last of 5000 characters, so only spaces survive the cut.
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "7 \u00e4\U0001F600" + std::string(4095, ' '));
}

}  // namespace
}  // namespace Orbitor
