#pragma once

#include <cstddef>
#include <string>
#include <vector>

#include "viewing/orbitor/shots/ShotParameters.h"

namespace Orbitor {

class CameraOperations;

// One camera move of a story, as a value: a key camera, the kind of move and its measures, and the
// fade that leads into it. Durations are seconds, angles degrees, distances world units.
class ShotSpecification {
 public:
  enum ShotType : int {
    TrackLeft,
    TrackRight,
    ZoomIn,
    ZoomOut,
    CraneUp,
    CraneDown,
    Look,
    Orbit,
    PanZoom,
    Still,         // a transition to the key camera
    RecordedWalk,  // like Still while nothing is recorded
  };
  enum TransitionType : int { FadeThroughBlack, FadeThroughWhite, Cut };

  struct RecordedElement {
    CameraParameters camera;
    double time = 0;  // since the recording began
  };

  ShotSpecification() = default;
  explicit ShotSpecification(const CameraParameters& camera) : m_camera(camera) {}

  // Begins the move about the camera that the host has now, which should be GetStartCamera. False
  // for null and for an unknown type.
  bool BeginShot(CameraOperations* orbitor);
  // The key camera; a zoom has its pivot on its target, which it goes towards.
  CameraParameters GetStartCamera() const;

  void SetCameraParameters(const CameraParameters& camera) { m_camera = camera; }
  const CameraParameters& GetCameraParameters() const { return m_camera; }
  // Where in the move the key camera lies.
  void SetCameraPosition(TargetCamPos position) { m_cameraPosition = position; }
  TargetCamPos GetCameraPosition() const { return m_cameraPosition; }
  void SetDuration(double duration) { m_duration = duration; }
  double GetDuration() const { return m_duration; }
  void SetName(const std::u16string& name) { m_name = name; }
  const std::u16string& GetName() const { return m_name; }
  void SetShotType(ShotType type) { m_shotType = type; }
  ShotType GetShotType() const { return m_shotType; }
  void SetTransitionType(TransitionType type) { m_transitionType = type; }
  TransitionType GetTransitionType() const { return m_transitionType; }
  void SetTransitionDuration(double duration) { m_transitionDuration = duration; }
  double GetTransitionDuration() const { return m_transitionDuration; }

  // For PanZoom a share of the distance to the target.
  void SetInOutDistance(double distance) { m_inOutDistance = distance; }
  double GetInOutDistance() const { return m_inOutDistance; }
  void SetLeftRightAngle(double angle) { m_leftRightAngle = angle; }
  double GetLeftRightAngle() const { return m_leftRightAngle; }
  void SetLeftRightDistance(double distance) { m_leftRightDistance = distance; }
  double GetLeftRightDistance() const { return m_leftRightDistance; }
  void SetUpDownAngle(double angle) { m_upDownAngle = angle; }
  double GetUpDownAngle() const { return m_upDownAngle; }
  void SetUpDownDistance(double distance) { m_upDownDistance = distance; }
  double GetUpDownDistance() const { return m_upDownDistance; }
  void SetLookAtCenterOfInterest(bool look) { m_lookAtCenterOfInterest = look; }
  bool GetLookAtCenterOfInterest() const { return m_lookAtCenterOfInterest; }

  void AddRecordedElement(const RecordedElement& element) { m_recordedElements.push_back(element); }
  void AddRecordedElement(const CameraParameters& camera, double time) {
    AddRecordedElement({camera, time});
  }
  void ClearRecordedElements() { m_recordedElements.clear(); }
  std::size_t GetRecordedElementCount() const { return m_recordedElements.size(); }
  // Throws std::out_of_range.
  const RecordedElement& GetRecordedElement(std::size_t index) const;

 private:
  KeyframeShotParameters GetKeyframes() const;

  CameraParameters m_camera;
  TargetCamPos m_cameraPosition = TargetCamPos::Start;
  double m_duration = 3;
  double m_inOutDistance = 0;
  double m_leftRightAngle = 0, m_leftRightDistance = 0;
  double m_upDownAngle = 0, m_upDownDistance = 0;
  bool m_lookAtCenterOfInterest = false;
  std::u16string m_name;
  ShotType m_shotType = Still;
  TransitionType m_transitionType = FadeThroughBlack;
  double m_transitionDuration = 1;
  std::vector<RecordedElement> m_recordedElements;
};

}  // namespace Orbitor
