#pragma once

#include "scene/node/Group.h"

namespace krScene {

// The group that stands for an imported file.
class Import : public Group {
 public:
  explicit Import(const krString::IString& filename);

  const krString::IString& getFilename() const { return m_filename; }
  void getFilename(krString::IString& filename) const { filename = m_filename; }
  void setFilename(const krString::IString& filename) { m_filename = filename; }

  void accept(NodeVisitor& visitor) override;
  bool getIsRelativeToOriginal() const override { return false; }
  bool needToMaintainSceneHierarchy() const override;

 private:
  krString::IString m_filename;
};

}  // namespace krScene
