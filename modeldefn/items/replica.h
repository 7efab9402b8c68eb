#pragma once

#include "modelbase/entity/traversal.h"
#include "modelbase/product/transformation_operator.h"
#include "modeldefn/items/point.h"

namespace krModelDefn {

// What all replicas share: a parent of their own kind, shown under a transformation and never
// copied. Neither may be null.
template <class Kind>
class replica : public Kind {
 public:
  transformation_operator* getTransformation() const { return m_transformation.get(); }
  void replaceTransformation(const kr::Reference<transformation_operator>& transformation) {
    forgetDerived();
    m_transformation.replace(*this, transformation, &replica::isModified);
  }

  // False if the chain of parents that begins with `parent` passes this replica.
  bool mayHaveParent(const Kind* parent) const {
    while (const auto* link = dynamic_cast<const replica*>(parent)) {
      if (link == this) return false;
      parent = link->getParent();
    }
    return true;
  }

  void traverse_internal(traversal_base& traversal) override {
    Kind::traverse_internal(traversal);
    traversal.traverse(getParent());
    traversal.traverse(getTransformation());
  }
  void traverse_container(traversal_base& traversal) override {
    if (traversal.container.areReplicasInstances()) traversal.traverse(getParent());
  }
  bool traverse_xform(traversal_base& traversal, bool entering) override {
    if (!traversal.container.areReplicasInstances()) return false;
    if (entering)
      traversal.xform.pushTransform(this, m_transformation->evalMatrix());
    else
      traversal.xform.popTransform(this);
    return true;
  }

 protected:
  replica(const kr::Reference<Kind>& parent,
          const kr::Reference<transformation_operator>& transformation)
      : m_parent(*this, parent, &replica::isModified),
        m_transformation(*this, transformation, &replica::isModified) {}

  Kind* getParent() const { return m_parent.get(); }
  // False, and nothing changes, for a parent that would close a ring.
  bool replaceParent(const kr::Reference<Kind>& parent) {
    if (!mayHaveParent(parent.get())) return false;
    forgetDerived();
    m_parent.replace(*this, parent, &replica::isModified);
    return true;
  }

  const krLinear::AffineMatrix& matrix() const {
    return m_transformation->evalMatrix().getMatrix();
  }
  const krLinear::AffineMatrix& inverse() const {
    return m_transformation->evalMatrix().getInverse();
  }

  // No vector grows by more: Gershgorin's bound for M M^T, which is exact without shear.
  double greatestStretch() const {
    krLinear::Point origin;
    krLinear::Vector x, y, z;
    matrix().getFrame(origin, x, y, z);
    const auto rowSum = [&](const krLinear::Vector& row) {
      return std::abs(row * x) + std::abs(row * y) + std::abs(row * z);
    };
    return std::sqrt(std::max({rowSum(x), rowSum(y), rowSum(z)}));
  }

  // Drops what was computed from the parts; true if the listeners have to hear of their change.
  virtual bool forgetDerived() { return true; }

 private:
  void isModified(value_modification& change) {
    if (forgetDerived()) this->resendMessage(change);
  }

  part<Kind, forwarding::appearance> m_parent;
  part<transformation_operator, forwarding::none> m_transformation;
};

}  // namespace krModelDefn
