#pragma once

#include "support/services/CustomizedFileDialog.h"
#include "support/services/Replaceable.h"

namespace krSupport {

// Shows file dialogs with the host's toolkit. The libraries have none, so this class fails.
class FileChooser : public Replaceable<FileChooser> {
 public:
  using IString = krString::IString;
  using Status = CustomizedFileDialog::Status;

  // Shows the dialog's contents until the user is done, and tells it through its on... operations
  // what happens. A check box that is toggled gets setValue first. An event may set any check box,
  // so they are read again after each.
  virtual Status choose(CustomizedFileDialog& /*dialog*/, kr::vector<IString>& /*paths*/) {
    return Status::Failed;
  }

  // Called only within `choose`.
  virtual IString getCurrentFileNameText() { return {}; }
  virtual IString getCurrentFolder() { return {}; }
  virtual void enable(bool /*on*/) {}  // when on, the dialog also takes the focus to its OK button
};

}  // namespace krSupport
