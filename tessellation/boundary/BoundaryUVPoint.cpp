#include "tessellation/boundary/BoundaryUVPoint.h"

namespace krTess {

BoundaryUVPoint::BoundaryUVPoint(ShellEdgeTesselation* owner, double parameter,
                                 kr::Reference<tessMeshVertex> vertex, const krLinear::Point2& uv,
                                 const krLinear::Vector& normal)
    : m_owner(owner),
      m_vertex(std::move(vertex)),
      m_vertexUV(new tessMeshVertexUV(uv)),
      m_vertexNormal(new tessMeshVertexNormal(normal)),
      m_parameter(parameter) {}

BoundaryUVPoint::~BoundaryUVPoint() {
  setTwin(nullptr);
  setPartner(nullptr);
}

// Former counterparts are let go, since a link that led only one way could come to dangle.
void BoundaryUVPoint::link(BoundaryUVPoint* BoundaryUVPoint::*member, BoundaryUVPoint* other) {
  if (this->*member) this->*member->*member = nullptr;
  if (other) {
    other->link(member, nullptr);
    other->*member = this;
  }
  this->*member = other;
}

}  // namespace krTess
