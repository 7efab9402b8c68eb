#pragma once

#include "viewing/orbitor/camera/CameraOperations.h"

namespace krViewing {

class OrbitorInterface;

// Where navigation meets the viewer's camera, in a world with z up. A new camera waits in the
// viewer until the host takes it over; till then navigation goes on from that one. The adapter
// owns it.
class OrbitorOperations : public Orbitor::CameraOperations {
 public:
  static constexpr Orbitor::Vector3 kDefaultFront{0, 1, 0}, kDefaultUp{0, 0, 1};

  explicit OrbitorOperations(OrbitorInterface* adapter);

  void ApplyCameraParameters(const Orbitor::CameraParameters& camera) override;
  void QueryCameraParameters(Orbitor::CameraParameters& camera) const override;
  void RequestApplicationUpdate() override;
  bool BeginOperation(Orbitor::OperationType type, int x, int y) override;
  bool EndOperation(Orbitor::OperationType type) override;
  Orbitor::Box2 GetViewportAt(int x) const override;
  void CalculateScreenRay(int x, int y, int width, int height, Orbitor::Vector3& origin,
                          Orbitor::Vector3& direction) override;
  void OnBeginShot(Orbitor::Shot*) override;
  void OnEndShot(Orbitor::Shot*) override;

  bool IsActive() const;  // an operation or a shot

 private:
  OrbitorInterface* const m_adapter;
  bool m_inShot = false;
};

}  // namespace krViewing
