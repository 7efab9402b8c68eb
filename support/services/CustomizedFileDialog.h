#pragma once

#include <memory>

#include "kr/vector.h"
#include "krPython/Tunnel.h"
#include "support/services/CustomizedFileDialogControl.h"

namespace krSupport {

class FileChooser;

// A dialog for opening files, with buttons and check boxes of the host's. The host's FileChooser
// shows it. All of it runs on the thread that calls showModal.
class CustomizedFileDialog {
 public:
  using IString = krString::IString;

  enum Style : unsigned { SingleSelection = 0, MultipleSelection = 0x10 };
  enum Status { Ok, Cancelled, Failed };

  struct FileType {
    IString name, pattern;
  };

  // What the chooser is to show.
  struct Contents {
    unsigned long owner;  // a window
    IString title, initialFolder;
    IString okLabel;  // empty for the usual one
    std::vector<FileType> fileTypes;
    bool multipleSelection;
    bool oldStyle;  // controls stand where they say; else the chooser lays them out
    kr::vector<kr::Reference<CustomizedFileDialogControl>> controls = {};
    int templateWidth = 0, templateHeight = 0;  // the room that they need
    kr::vector<IString> places = {};            // kept, but not shown
  };

  // The filter is "name|pattern|name|pattern", and the index counts its pairs from 0. With
  // `useScriptLock` the controls get their events under the lock of the host's scripts.
  CustomizedFileDialog(unsigned long owner, const IString& title, const IString& initialFolder,
                       const IString& filter, int fileTypeIndex, Style style,
                       const IString& okLabel, bool forceOldStyle, bool useScriptLock);
  virtual ~CustomizedFileDialog() = default;

  void addControl(const kr::Reference<CustomizedFileDialogControl>& control);
  void addPlace(const IString& folder) { m_contents.places.append(folder); }

  Status showModal();                                              // Failed without a chooser
  const kr::vector<IString>& getPaths() const { return m_paths; }  // none unless it gave Ok
  int getFileTypeIndex() const { return m_fileTypeIndex; }

  // For a control's onEvent. While the dialog is closed the texts are empty.
  IString getCurrentFileNameText() const;
  IString getCurrentFolder() const;
  void enable(bool on);

  // For the chooser.
  const Contents& getContents() const { return m_contents; }
  void onControlEvent(int id);
  void onTypeChange(int fileTypeIndex) { m_fileTypeIndex = fileTypeIndex; }
  void onResizeXP(int width, int height);

 private:
  Contents m_contents;
  int m_fileTypeIndex;
  kr::vector<IString> m_paths;
  std::shared_ptr<krPython::Tunnel> m_tunnel;  // or null
  FileChooser* m_openChooser = nullptr;
};

}  // namespace krSupport
