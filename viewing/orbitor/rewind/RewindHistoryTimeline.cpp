// The timeline of RewindHistory. The thumbnails stand one pitch apart, so the bracket has a place
// among the elements that is a single number; the two elements beside it share the camera there.
#include <algorithm>

#include "viewing/orbitor/camera/lens.h"
#include "viewing/orbitor/hud/RenderPass.h"
#include "viewing/orbitor/hud/icons.h"
#include "viewing/orbitor/rewind/RewindHistory.h"

namespace Orbitor {
namespace {

using Observer = RewindHistoryObserver;

// The bracket is caught this near to a thumbnail's centre, and then stays for longer.
constexpr double kCatchPixels = 4, kHoldPixels = 16;
constexpr double kBracketPixels = 128;

}  // namespace

double RewindHistory::Pitch() const { return std::max(m_thumbnailSize + m_thumbnailGapSize, 1.0f); }

double RewindHistory::Place() const {
  const bool atBracket = m_timelineOpen || !m_aligned;
  return Math::Clamp(atBracket ? m_bracketElement + m_bracketShare : m_currentElement, 0,
                     LastIndex());
}

double RewindHistory::WeightOf(int index) const {
  return std::max(1 - std::abs(Place() - index), 0.0);
}

bool RewindHistory::GetInterpolatedCamera(CameraParameters& camera) const {
  if (IsTimelineEmpty()) return false;
  const int index = static_cast<int>(Place());
  const double t = Place() - index;
  camera = m_elements[t < 0.5 ? index : index + 1].camera;
  if (t > 0) blendCameras(camera, t, m_elements[index].camera, m_elements[index + 1].camera);
  camera.projectionBlend = -1;
  return true;
}

bool RewindHistory::StandsBetweenElements(const CameraParameters& camera) {
  CameraParameters between;
  if (m_aligned || m_bracketShare == 0 || !GetInterpolatedCamera(between)) return false;
  between.projectionBlend = camera.projectionBlend;
  return CamerasAreEqual(between, camera);
}

void RewindHistory::OpenTimeline(const Vector2& mouse, const CameraParameters& camera) {
  if (m_record != Record::Closed) EndElementRecord(camera);
  m_bracketElement = m_currentElement;
  // The newest element follows a camera that the host has moved, but not one that was rewound.
  if (m_currentElement == LastIndex() && !StandsBetweenElements(camera)) {
    UpdateHistoryElement(m_currentElement, camera);
    UpdateThumbnails();
  }
  if (m_aligned) {
    m_bracketShare = 0;
    m_snapped = m_snappingEnabled;
  }
  m_aligned = false;
  m_timelineOpen = true;
  m_bracketPosition = mouse;
  m_strip = {.firstCenter = mouse.x - (m_bracketElement + m_bracketShare) * Pitch(),
             .leftLimit = std::min(Margin(), m_viewportSize.x - Margin()),
             .rightLimit = std::max(Margin(), m_viewportSize.x - Margin())};
  m_observers.Notify(&Observer::OnTimelineOpened);
}

// The strip moves against a mouse that is beyond a limit, until its end has come up to the margin.
double RewindHistory::Scroll(double mouseX) {
  double scroll = 0;
  if (mouseX < m_strip.leftLimit)
    scroll = std::max(mouseX - m_strip.leftLimit, std::min(CenterOf(0) - Margin(), 0.0));
  if (mouseX > m_strip.rightLimit)
    scroll = std::min(mouseX - m_strip.rightLimit,
                      std::max(CenterOf(LastIndex()) - (m_viewportSize.x - Margin()), 0.0));
  m_strip.leftLimit += scroll;
  m_strip.rightLimit += scroll;
  m_strip.scrolled += scroll;
  m_strip.firstCenter += m_strip.pendingSnapMove - scroll;
  m_strip.pendingSnapMove = 0;
  return scroll;
}

// Returns the place. A snap moves the bracket or, while that stands at a limit, the strip.
double RewindHistory::PlaceBracket(double x, bool scrolling) {
  const double place = Math::Clamp((x - CenterOf(0)) / Pitch(), 0, LastIndex());
  const int nearest = static_cast<int>(std::round(place));
  const double toCenter = CenterOf(nearest) - x;
  const bool snaps =
      m_snappingEnabled && std::abs(toCenter) < (m_snapped ? kHoldPixels : kCatchPixels);
  m_snapped = snaps || (m_snappingEnabled && place == nearest);
  if (snaps && scrolling) {
    m_strip.firstCenter -= toCenter;
    m_strip.pendingSnapMove = toCenter;
  }
  if (snaps) x = CenterOf(nearest);
  m_bracketPosition.x = Math::Clamp(x, CenterOf(0), CenterOf(LastIndex()));
  m_strip.mouseCorrection += m_bracketPosition.x - x;
  return snaps ? nearest : place;
}

void RewindHistory::SlideTimeline(const Vector2& mouse) {
  if (!m_timelineOpen || IsTimelineEmpty()) return;
  const double mouseX = mouse.x + m_strip.mouseCorrection;
  const bool scrolling = Scroll(mouseX) != 0;
  const double place = PlaceBracket(mouseX - m_strip.scrolled, scrolling);
  m_bracketElement = static_cast<int>(std::ceil(place - 0.5));  // the earlier one from halfway
  m_bracketShare = place - m_bracketElement;
  m_aligned = false;
  m_observers.Notify(&Observer::OnTimelineSlid, m_bracketElement, WeightOf(m_bracketElement));
}

void RewindHistory::CloseTimeline(const Vector2&) {
  m_timelineOpen = false;
  if (m_currentElement != m_bracketElement) {
    m_currentElement = m_bracketElement;
    m_observers.Notify(&Observer::OnCurrentElementChanged, m_currentElement);
  }
  m_observers.Notify(&Observer::OnTimelineClosed);
}

void RewindHistory::Draw(const CameraParameters& camera) {
  if (!m_renderer || !m_timelineOpen || IsTimelineEmpty()) return;
  const Box2 viewport(m_viewportSize * 0.5, m_viewportSize * 0.5);
  const RenderPass pass{*m_renderer, viewport, camera, Renderer::RenderMode::Overlay};
  if (!pass) return;
  drawTexture(*m_renderer, m_snapped ? kSnappedBracketTexture : kBracketTexture,
              {m_bracketPosition, Vector2(kBracketPixels / 2)});
  for (int i = 0; i < GetElementCount(); ++i) {
    const Box2 bounds({CenterOf(i), m_bracketPosition.y}, Vector2(m_thumbnailSize / 2));
    if (bounds.Max().x < 0 || bounds.Min().x > m_viewportSize.x) continue;
    if (DynamicIcon2D* thumbnail = m_elements[i].thumbnail) {
      thumbnail->SetBounds(bounds);
      m_renderer->RenderDynamicIcon2D(thumbnail);
    } else {
      drawTexture(*m_renderer, kPlaceholderTexture, bounds);
    }
    drawTexture(*m_renderer, kFrameTexture, bounds, 1 - WeightOf(i));
    drawTexture(*m_renderer, kLitFrameTexture, bounds, WeightOf(i));
  }
}

}  // namespace Orbitor
