#include "viewing/orbitor/storyboard/TileIcons.h"

#include "viewing/orbitor/hud/icons.h"

namespace Orbitor {
namespace {

constexpr float kFontSize = 10;
constexpr int kLabelHeight = 16;

}  // namespace

// Pixels
struct TileIcons::Sizes {
  int thumbnailWidth, thumbnailHeight, labelWidth;
  static Sizes OfSequence() { return {126, 109, 128}; }
  static Sizes OfShot() { return {62, 45, 64}; }
};

void TileIcons::Complete(Icons& icons, const ShotSpecification& pictured,
                         const std::u16string& name, const Sizes& sizes) {
  if (!m_renderer) return;
  if (!icons.thumbnail)
    icons.thumbnail = m_renderer->CreateThumbnail(sizes.thumbnailWidth, sizes.thumbnailHeight,
                                                  pictured.GetCameraParameters());
  if (!icons.label)
    icons.label =
        m_renderer->CreateTextIcon(name.c_str(), kFontSize, sizes.labelWidth, kLabelHeight);
}

void TileIcons::Prepare(const Sequence& sequence) {
  const ShotSpecification* first = sequence.GetFirstShot();
  if (!first) return Forget(&sequence);
  Entry& entry = m_entries[&sequence];
  if (entry.pictured != first) Destroy(entry.icons.thumbnail);
  entry.pictured = first;
  Complete(entry.icons, *first, sequence.GetName(), Sizes::OfSequence());
}

void TileIcons::Prepare(const ShotSpecification& shot) {
  Complete(m_entries[&shot].icons, shot, shot.GetName(), Sizes::OfShot());
}

void TileIcons::Refresh(const ShotSpecification& shot) {
  Icons fresh, &kept = m_entries[&shot].icons;
  Complete(fresh, shot, shot.GetName(), Sizes::OfShot());
  if (fresh.thumbnail) std::swap(fresh.thumbnail, kept.thumbnail);
  if (fresh.label) std::swap(fresh.label, kept.label);
  Destroy(fresh.thumbnail);
  Destroy(fresh.label);
  ForgetPicturesOf(&shot);
}

void TileIcons::ForgetLabel(const void* item) {
  if (const auto found = m_entries.find(item); found != m_entries.end())
    Destroy(found->second.icons.label);
}

TileIcons::Icons TileIcons::Find(const void* item) const {
  const auto found = m_entries.find(item);
  return found == m_entries.end() ? Icons() : found->second.icons;
}

void TileIcons::Forget(const void* item) {
  if (auto node = m_entries.extract(item)) {
    Destroy(node.mapped().icons.thumbnail);
    Destroy(node.mapped().icons.label);
  }
  ForgetPicturesOf(item);
}

void TileIcons::ForgetPicturesOf(const void* shot) {
  for (auto& [item, entry] : m_entries)
    if (entry.pictured == shot) Destroy(entry.icons.thumbnail);
}

void TileIcons::Clear() {
  while (!m_entries.empty()) Forget(m_entries.begin()->first);
}

void TileIcons::Destroy(DynamicIcon2D*& icon) {
  if (icon && m_renderer) m_renderer->DestroyDynamicIcon(icon);
  icon = nullptr;
}

}  // namespace Orbitor
