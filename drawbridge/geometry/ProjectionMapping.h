#pragma once

#include "drawbridge/Types.h"
#include "krLinear/Matrix.h"

namespace krDrawBridge {

// Texture coordinates by projection: "planar", "box", "sphere" or "cylinder", placed by a matrix.
// Round the last two u ends somewhere. There the mesh gets copies of its vertices, for u to go on.
class ProjectionMapping {
 public:
  const IString& getProjectionType() const { return m_type; }
  void setProjectionType(const IString& type) { m_type = type; }
  const krLinear::ProjMatrix& getProjectionMatrix() const { return m_matrix; }
  void setProjectionMatrix(const krLinear::ProjMatrix& matrix) { m_matrix = matrix; }

  // Replaces the buffers of a triangle list. With any other type they stay as they are.
  void mapTextureCoords(AutoPtr<AVertexBuffer>& vertices, AutoPtr<AIndexBuffer>& indices) const;

 private:
  IString m_type;
  krLinear::ProjMatrix m_matrix;
};

}  // namespace krDrawBridge
