/*
 * Hands the press, the 3D-mouse reports and the controller flag on to each non-null member in list
 * order, besides keeping them itself.
 */
#include "viewing/orbitor/operations/CombinedOperation.h"

namespace Orbitor {

void CombinedOperation::Begin(int x, int y, CameraOperations* owner) {
  Operation::Begin(x, y, owner);
  for (const auto& member : m_operations)
    if (member) member->Begin(x, y, owner);
}

void CombinedOperation::UpdateParams(const Vector3& translation, const Vector3& rotation) {
  Operation::UpdateParams(translation, rotation);
  for (const auto& member : m_operations)
    if (member) member->UpdateParams(translation, rotation);
}

void CombinedOperation::SetControllerDriven(bool driven) {
  for (const auto& member : m_operations)
    if (member) member->SetControllerDriven(driven);
  Operation::SetControllerDriven(driven);
}

// Later members move down by one, so indexes held for them go stale; an index past the end is
// ignored.
void CombinedOperation::RemoveOperation(std::size_t index) {
  if (index < m_operations.size()) m_operations.erase(m_operations.begin() + index);
}

}  // namespace Orbitor
