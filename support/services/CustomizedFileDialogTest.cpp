/*
 * Tests how CustomizedFileDialog splits its filter and how it works with a chooser and the host's
 * controls. The chooser here is a fake that acts as a user would from within choose: it toggles
 * the check box, sends events, resizes the dialog and picks a type and two files. The box in turn
 * asks the dialog for the current folder, so calls are tested in both directions.
 */
#include <gtest/gtest.h>

#include "support/services/CustomizedFileDialog.h"
#include "support/services/FileChooser.h"

namespace krSupport {
namespace {

using krString::IString;
using Dialog = CustomizedFileDialog;

Dialog makeDialog(const IString& filter, bool oldStyle = false) {
  return {0, u"Open", u"/", filter, 0, Dialog::MultipleSelection, u"", oldStyle, true};
}

TEST(CustomizedFileDialog, ReadsTheFilterInPairs) {
  // Exactly 50 characters, the longest name that keeps its brackets; the cases with "!" added have
  // 51.
  const IString fifty = IString(45, u'n') + u"(*.a)";
  const struct {
    IString filter;
    bool oldStyle;
    IString types;
  } cases[] = {
      {u"", false, u""},
      {u"A|*.a|lone", false, u"A=*.a,"},
      {u"A|*.a|B|", false, u"A=*.a,B=,"},
      {fifty + u"|x", false, fifty + u"=x,"},
      {fifty + u"!|x", false, IString(45, u'n') + u"=x,"},
      {fifty + u"!|x", true, fifty + u"!=x,"},
      {IString(60, u'n') + u"|x", false, IString(60, u'n') + u"=x,"},
  };
  for (const auto& c : cases) {
    const Dialog dialog = makeDialog(c.filter, c.oldStyle);
    IString types;
    for (const auto& type : dialog.getContents().fileTypes)
      types += type.name + u'=' + type.pattern + u',';
    EXPECT_EQ(types, c.types) << c.filter.asUTF8();
  }
}

struct Box : CustomizedFileDialogCheckBox {
  explicit Box(Dialog& dialog)
      : CustomizedFileDialogCheckBox(u"Merge", -100, 5, 80, 20, true), dialog(dialog) {}
  void onEvent() override { seen += dialog.getCurrentFolder(); }

  Dialog& dialog;
  IString seen;
};

struct User : FileChooser {
  User() { install(this); }
  ~User() override { install(nullptr); }

  Status choose(Dialog& dialog, kr::vector<IString>& paths) override {
    auto& box = dynamic_cast<Box&>(*dialog.getContents().controls[1]);
    box.setValue(!box.getValue());
    // Only 0 and 1 are ids of controls, so -1 and 2 have to be ignored. The button does nothing on
    // its event, and the box notes the folder once.
    for (const int id : {-1, 0, 1, 2}) dialog.onControlEvent(id);
    dialog.onResizeXP(600, 400);
    dialog.onTypeChange(1);
    paths = {u"/a", u"/b"};
    return answer;
  }
  IString getCurrentFolder() override { return u"here"; }

  Status answer = Status::Ok;
};

TEST(CustomizedFileDialog, TheHostsChooserShowsItsControls) {
  Dialog dialog = makeDialog(u"A|*.a|B|*.b", true);
  const kr::Reference<Box> box(new Box(dialog));
  dialog.addControl(new CustomizedFileDialogPushButton(u"Help", 10, 5, 80, 20));
  dialog.addControl(box.get());
  // The box needs 100 + 80 across, more than the button's 10 + 80. Both need 5 + 20 + 24 down.
  EXPECT_EQ(dialog.getContents().templateWidth, 180);
  EXPECT_EQ(dialog.getContents().templateHeight, 49);
  // The box was made checked, but it has no id and so no state before the first showing.
  EXPECT_FALSE(box->getValue());
  // No chooser is installed until `user` is made below.
  EXPECT_EQ(dialog.showModal(), Dialog::Failed);

  User user;
  EXPECT_EQ(dialog.showModal(), Dialog::Ok);
  EXPECT_EQ(dialog.getPaths(), (kr::vector<IString>{u"/a", u"/b"}));
  EXPECT_EQ(dialog.getFileTypeIndex(), 1);
  EXPECT_EQ(box->seen, u"here");
  // The fake would still answer "here", so the empty text shows that the dialog has let go of it.
  EXPECT_EQ(dialog.getCurrentFolder(), u"");
  // 600 - 100 - 80 - 4 gives 416, and 400 + 5 - 49 - 27 gives 329.
  EXPECT_EQ(box->getPlace().x, 416);
  EXPECT_EQ(box->getPlace().y, 329);
  EXPECT_EQ(dialog.getContents().controls[0]->getPlace().x, 10);

  user.answer = Dialog::Cancelled;
  EXPECT_EQ(dialog.showModal(), Dialog::Cancelled);
  EXPECT_TRUE(dialog.getPaths().isEmpty());
  // The fake toggles the box, so false means that it was checked at the start. Had it kept its
  // state from the showing before, it would now be true.
  EXPECT_FALSE(box->getValue());  // it began checked again
}

}  // namespace
}  // namespace krSupport
