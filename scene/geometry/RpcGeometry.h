#pragma once

#include "scene/geometry/Geometry.h"

namespace krScene {

// Stands for content that an outside library draws from a URL.
class RpcGeometry : public Geometry {
 public:
  enum { kDirtyURL = 10 };

  RpcGeometry() = default;
  RpcGeometry(const RpcGeometry& other) : Geometry(other) { setURL(other.m_url); }
  RpcGeometry& operator=(const RpcGeometry& other) {
    if (this == &other) return *this;
    m_url = other.m_url;
    Geometry::operator=(other);
    return *this;
  }

  const krString::IString& getURL() const { return m_url; }
  void setURL(const krString::IString& url) {
    m_url = url;
    setDirty(kDirtyURL);
  }

  void accept(NodeVisitor& visitor) override { visitor.apply(*this); }
  void setAllDirty(bool on) override { setFlagsUpTo(kDirtyURL, on); }

 private:
  krString::IString m_url;
};

}  // namespace krScene
