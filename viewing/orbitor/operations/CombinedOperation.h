#pragma once

#include <memory>
#include <vector>

#include "viewing/orbitor/operations/Operation.h"

namespace Orbitor {

// An operation made of others, which get its 3D-mouse input. Null members are passed over.
class CombinedOperation : public Operation {
 public:
  void Begin(int x, int y, CameraOperations* owner) override;
  void UpdateParams(const Vector3& translation, const Vector3& rotation) override;
  void SetControllerDriven(bool driven) override;

  void AddOperation(std::unique_ptr<Operation> member) {
    m_operations.push_back(std::move(member));
  }
  // Null beyond the last.
  Operation* GetOperation(std::size_t index) const {
    return index < m_operations.size() ? m_operations[index].get() : nullptr;
  }
  void RemoveOperation(std::size_t index);
  void DeleteOperations() { m_operations.clear(); }

 private:
  std::vector<std::unique_ptr<Operation>> m_operations;
};

}  // namespace Orbitor
