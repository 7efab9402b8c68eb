#pragma once

#include "krUtil/Progress.h"
#include "support/objects/Thing.h"

namespace krSupport {

// The progress of a long operation with the texts to show for it, shared by the one who works and
// those who watch. Any thread may set, read and cancel the progress; the texts have no lock.
class Progress : public kr::Thing, public krUtil::Progress {
 public:
  Progress() = default;

  double getProgress() const { return get(); }
  virtual void setProgress(double fraction) { set(fraction); }
  bool isCancelled() { return cancelled(); }
  void setIsCancelled() { cancel(); }

  const krString::IString& getTitle() const { return m_title; }
  void setTitle(const krString::IString& title) { m_title = title; }

  // A format is given the percentage that is done, as in "Baking, %.0f%%".
  void setProgressDescription(const krString::IString& text, bool isFormat) {
    m_description = text;
    m_descriptionIsFormat = isFormat;
  }
  krString::IString getProgressDescription() const {
    krString::IString text = m_description;
    if (m_descriptionIsFormat) text.format(m_description, get() * 100);
    return text;
  }

 protected:
  ~Progress() override = default;

 private:
  krString::IString m_title;
  krString::IString m_description;
  bool m_descriptionIsFormat = false;
};

}  // namespace krSupport
