/*
 * Gives the host's controls their ids and starting state when a dialog opens, and moves those with
 * a negative x when it is resized.
 */
#include "support/services/CustomizedFileDialogControl.h"

namespace krSupport {

void CustomizedFileDialogControl::addToDialog(int id) {
  m_id = id;
  m_place = m_wanted;
}

void CustomizedFileDialogControl::onDialogResizeXP(int width, int height, int /*templateWidth*/,
                                                   int templateHeight) {
  constexpr int kRightFrame = 4, kTitleAndFrame = 27;
  if (m_wanted.x >= 0) return;
  // The control's right edge stays -x pixels left of the frame, and its distance from the bottom
  // stays the same.
  m_place.x = width + m_wanted.x - m_wanted.width - kRightFrame;
  m_place.y = height + m_wanted.y - templateHeight - kTitleAndFrame;
}

void CustomizedFileDialogCheckBox::addToDialog(int id) {
  CustomizedFileDialogControl::addToDialog(id);
  // The base has to set the id first, since setValue refuses true while the id is negative.
  setValue(m_initialValue);
}

}  // namespace krSupport
