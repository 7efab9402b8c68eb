/*
 * Holds what a file dialog is to show and passes calls between the host's controls and the
 * FileChooser that does the showing. The constructor and addControl fill the contents, and
 * showModal numbers the controls, hands the dialog to the chooser and keeps the chosen paths.
 * While that call runs, the chooser reports events, type changes and resizing back to the dialog,
 * and controls can query or enable the open dialog through it. The pointer to the open chooser is
 * set only for that time, which is how the other methods know whether a dialog is open.
 */
#include "support/services/CustomizedFileDialog.h"

#include <algorithm>

#include "support/application/ScriptLock.h"
#include "support/services/FileChooser.h"

namespace krSupport {

using krString::IString;

namespace {

// A long name loses the list of patterns in brackets at its end.
IString shortened(const IString& name) {
  constexpr unsigned kLongestName = 50;
  // Without a bracket, find gives npos and substr keeps the whole name, however long.
  return name.length() > kLongestName ? name.substr(0, name.find(u'(')) : name;
}

// A last name without a pattern is dropped.
std::vector<CustomizedFileDialog::FileType> fileTypesOf(const IString& filter, bool shorten) {
  std::vector<CustomizedFileDialog::FileType> types;
  // "A|*.a|lone" gives the pair A and *.a with `end` at 5, then starts again at 6, finds no
  // further bar and stops. "B|" is still a pair, with an empty pattern.
  for (unsigned start = 0; start < filter.length();) {
    const unsigned bar = filter.find(u'|', start);
    if (bar == IString::npos) break;
    // The last pattern has no bar after it, so npos is cut down to the length of the filter.
    const unsigned end = std::min(filter.find(u'|', bar + 1), filter.length());
    const IString name = filter.substr(start, bar - start);
    types.push_back({shorten ? shortened(name) : name, filter.substr(bar + 1, end - bar - 1)});
    start = end + 1;
  }
  return types;
}

}  // namespace

// Names are shortened only for the new style, hence the negated flag.
CustomizedFileDialog::CustomizedFileDialog(unsigned long owner, const IString& title,
                                           const IString& initialFolder, const IString& filter,
                                           int fileTypeIndex, Style style, const IString& okLabel,
                                           bool forceOldStyle, bool useScriptLock)
    : m_contents{.owner = owner,
                 .title = title,
                 .initialFolder = initialFolder,
                 .okLabel = okLabel,
                 .fileTypes = fileTypesOf(filter, !forceOldStyle),
                 .multipleSelection = (style & MultipleSelection) != 0,
                 .oldStyle = forceOldStyle},
      m_fileTypeIndex(fileTypeIndex),
      m_tunnel(makeScriptLock(useScriptLock)) {}

void CustomizedFileDialog::addControl(const kr::Reference<CustomizedFileDialogControl>& control) {
  constexpr int kRoomBelow = 24;
  if (!control) return;
  m_contents.controls.append(control);
  // A control at x -100 with width 80 needs 180 pixels, since a negative x is a distance from the
  // right edge. One at y 5 with height 20 needs 49, the room below included.
  const auto [x, y, width, height] = control->m_wanted;
  m_contents.templateWidth = std::max(m_contents.templateWidth, std::abs(x) + width);
  m_contents.templateHeight = std::max(m_contents.templateHeight, y + height + kRoomBelow);
}

CustomizedFileDialog::Status CustomizedFileDialog::showModal() {
  m_paths.clear();
  // A control's id is its index in the list, and onControlEvent relies on that to find it again.
  // This has to precede choose, which may already ask for places and check box states.
  for (int id = 0; id < m_contents.controls.size(); ++id) m_contents.controls[id]->addToDialog(id);

  // The member is a reference to m_openChooser itself, so the destructor clears the dialog's
  // pointer and not a copy.
  const struct Showing {
    ~Showing() { chooser = nullptr; }  // also when a control throws
    FileChooser*& chooser;
  } showing{m_openChooser = &FileChooser::get()};
  kr::vector<IString> paths;
  const Status status = showing.chooser->choose(*this, paths);
  if (status == Ok) m_paths = std::move(paths);
  return status;
}

IString CustomizedFileDialog::getCurrentFileNameText() const {
  return m_openChooser ? m_openChooser->getCurrentFileNameText() : IString();
}

IString CustomizedFileDialog::getCurrentFolder() const {
  return m_openChooser ? m_openChooser->getCurrentFolder() : IString();
}

void CustomizedFileDialog::enable(bool on) {
  if (m_openChooser) m_openChooser->enable(on);
}

void CustomizedFileDialog::onControlEvent(int id) {
  // Ids that belong to no added control are ignored, so a chooser may pass on the ids of its own
  // controls.
  if (id < 0 || id >= m_contents.controls.size()) return;
  // The lock is held until onEvent returns. The tunnel is null when the dialog was made without
  // the script lock.
  const krPython::Tunnel::Lock lock(m_tunnel.get());
  m_contents.controls[id]->onEvent();
}

void CustomizedFileDialog::onResizeXP(int width, int height) {
  for (const auto& control : m_contents.controls)
    control->onDialogResizeXP(width, height, m_contents.templateWidth, m_contents.templateHeight);
}

}  // namespace krSupport
