#pragma once

#include "krString/IString.h"
#include "support/objects/Thing.h"

namespace krSupport {

// A control that the host adds to a CustomizedFileDialog. It overrides onEvent to hear of the user.
class CustomizedFileDialogControl : public kr::Thing {
 public:
  using IString = krString::IString;

  // In pixels of the area for added controls. A negative x counts from the dialog's right edge.
  struct Rectangle {
    int x, y, width, height;
  };

  CustomizedFileDialogControl(const IString& label, int x, int y, int width, int height)
      : m_label(label), m_wanted{x, y, width, height}, m_place(m_wanted) {}

  virtual void onEvent() {}  // pressed or toggled

  const IString& getLabel() const { return m_label; }
  int getId() const { return m_id; }  // its place among the controls last shown; -1 before that
  const Rectangle& getPlace() const { return m_place; }  // where a chooser of the old style puts it

 protected:
  friend class CustomizedFileDialog;

  ~CustomizedFileDialogControl() override = default;

  virtual void addToDialog(int id);  // each time that the dialog opens
  virtual void onDialogResizeXP(int width, int height, int templateWidth, int templateHeight);

 private:
  IString m_label;
  Rectangle m_wanted, m_place;
  int m_id = -1;
};

class CustomizedFileDialogPushButton : public CustomizedFileDialogControl {
 public:
  using CustomizedFileDialogControl::CustomizedFileDialogControl;
};

// Has a state only once it was shown, and begins each showing as `checked` says.
class CustomizedFileDialogCheckBox : public CustomizedFileDialogControl {
 public:
  CustomizedFileDialogCheckBox(const IString& label, int x, int y, int width, int height,
                               bool checked)
      : CustomizedFileDialogControl(label, x, y, width, height), m_initialValue(checked) {}

  bool getValue() const { return m_value; }
  void setValue(bool value) { m_value = value && getId() >= 0; }

 protected:
  void addToDialog(int id) override;

 private:
  bool m_initialValue;
  bool m_value = false;
};

}  // namespace krSupport
