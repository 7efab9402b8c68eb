#pragma once

#include "scene/geometry/MeshGeometry.h"

namespace krScene {

// Draws the line strips of its meshes, but not their single lines, which `getLines()` has. Its
// material holds their "color", a Double4, and as "lineWeight" their width in pixels. On an edge at
// the outline of a part only the half beside the part is seen.
class LineGeometry : public MeshGeometry {
 public:
  LineGeometry() = default;
  LineGeometry(const LineGeometry&) = default;
  LineGeometry& operator=(const LineGeometry&) = default;
  ~LineGeometry() override { leaveGeometryData(); }

  void accept(NodeVisitor& visitor) override { visitor.apply(*this); }
  const krString::IString& getGuardType() const override {
    static const krString::IString kType = u"LineGeometry";
    return kType;
  }
};

}  // namespace krScene
