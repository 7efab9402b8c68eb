/*
 * Places the tiles of one row from the scroll and the viewport width, and tells what the pointer
 * is on. A layout fills m_tiles from left to right; the selection, the highlight and the drop are
 * indices into it. Tiles overlap in the piles, so hit tests, drawing order and drop bars share one
 * rule, IsFirstAboveSecondSlide. Each layout begins with Clear, which forgets the hover state too,
 * so UpdateHover has to run again after it.
 */
#include "viewing/orbitor/storyboard/TileRow.h"

#include <algorithm>
#include <numeric>
#include <utility>

namespace Orbitor {
namespace {

using enum DisplayElement::Stack;

// Pixels
constexpr int kSequenceSize = 128, kShotSize = 64, kGap = 6;
constexpr int kSequencePitch = kSequenceSize + kGap, kShotPitch = kShotSize + kGap;
constexpr int kRowInset = 15;      // from the corner of the panel
constexpr int kRightMargin = 32;   // of the viewport; the tile for a new sequence shows in it
// Sequences reach 64 above their centres and shots 32 below theirs, which leaves 103 - 64 - 32 = 7
// pixels between the rows.
constexpr int kShotRowRise = 103;  // from the centres of the sequences to those of the shots
// A pile shows this much of each tile; one of sequences of at most five.
constexpr int kSequenceStep = 5, kShotStep = 3, kMostSteps = 5;

// The pictures of the buttons have them here, from the centre of the tile.
struct Buttons {
  Vector2 play, goTo;
  double radius;
};
constexpr Buttons kSequenceButtons{{47, 46}, {47, -30}, 10}, kShotButtons{{20, 20}, {20, -4}, 8};

}  // namespace

void TileRow::LayOutSequences(const Story& story, const Sequence* open, const Frame& frame) {
  Clear();
  const auto add = [&](Sequence* sequence, int x, DisplayElement::Stack stack) {
    const bool selected = sequence && sequence == open;
    if (selected) m_selected = m_tiles.size();
    const Vector2 half(kSequenceSize / 2);
    m_tiles.push_back(
        {sequence, nullptr, {Vector2(x, frame.panel.y + kRowInset) + half, half}, stack, selected});
  };
  const int leftLimit = int(frame.panel.x) + kRowInset;
  const int rightLimit = frame.viewportWidth - kRightMargin - kSequenceSize;
  const int count = story.GetSequenceCount(), start = leftLimit + frame.scroll;
  int next = std::max(std::min(start, frame.viewportWidth - kRightMargin), leftLimit);
  // With the panel at x = 0, a viewport 1000 wide, no scroll and 8 sequences, the limits are 15
  // and 840. The first lies at 15 and already counts as stacked left, the next six at 149 to 819.
  // The last would lie at 953, beyond its place in the pile, 840 - 5 * 1 = 835, and goes there.
  // The new tile follows at 835 + 134 = 969.
  for (int i = 0, piledLeft = 0, piledRight = 0; i < count; ++i) {
    const int leftPile = leftLimit + kSequenceStep * std::min(piledLeft, kMostSteps - 1);
    // Steps count from the end of the row: the last five sequences get one each, and earlier ones
    // in the pile share the fifth.
    const int rightPile = rightLimit - kSequenceStep * std::min(count - i, kMostSteps);
    int x = start + kSequencePitch * i;
    const DisplayElement::Stack stack = x <= leftPile   ? StackedLeft
                                        : x > rightPile ? StackedRight
                                                        : NotStacked;
    if (stack == StackedLeft) {
      ++piledLeft;
      x = leftPile;
    } else if (stack == StackedRight) {
      // The maximum keeps the right pile to the right of leftLimit when the viewport is too narrow
      // for both piles.
      x = std::max(leftLimit + kSequenceStep * std::min(++piledRight, kMostSteps), rightPile);
    }
    add(story.GetSequence(i), x, stack);
    next = x + kSequencePitch;
  }
  if (frame.withNewTile) add(nullptr, next, NotStacked);
}

// The sequence tile must come from another row and hold a sequence: Clear destroys this row's
// tiles before it is read, and the tile for a new sequence holds null.
void TileRow::LayOutShots(const DisplayElement& sequenceTile, const ShotSpecification* selected,
                          const Frame& frame) {
  Clear();
  Sequence* sequence = sequenceTile.sequence;
  // Here x is the centre of a tile.
  const auto add = [&](ShotSpecification* shot, int x, DisplayElement::Stack stack) {
    if (shot && shot == selected) m_selected = m_tiles.size();
    const Box2 bounds({double(x), sequenceTile.bounds.center.y + kShotRowRise},
                      Vector2(kShotSize / 2));
    m_tiles.push_back({sequence, shot, bounds, stack, shot && shot == selected});
  };
  const int leftLimit = int(sequenceTile.bounds.center.x) - kShotSize / 2;
  const int rightLimit = frame.viewportWidth - kShotSize - kShotStep;
  const int count = sequence->GetShotCount(), start = leftLimit + 1 + frame.scroll;
  int x = start;
  for (int i = 0, piledLeft = 0, piledRight = 0; i < count; ++i) {
    if (!sequence->GetShot(i)) continue;
    const int leftPile = leftLimit + kShotStep * piledLeft;
    const int rightPile = rightLimit - kShotStep * (count - i);
    // Counts the tiles made so far, not i, so that a null shot leaves no hole in the row.
    x = start + kShotPitch * int(m_tiles.size());
    const DisplayElement::Stack stack = x < leftPile    ? StackedLeft
                                        : x > rightPile ? StackedRight
                                                        : NotStacked;
    if (stack == StackedLeft) {
      ++piledLeft;
      x = leftPile;
    } else if (stack == StackedRight) {
      x = std::max(leftPile + kShotStep * ++piledRight, rightPile);
    }
    add(sequence->GetShot(i), x, stack);
  }
  if (frame.withNewTile) add(nullptr, x + kShotPitch, NotStacked);
}

// At the lowest scroll the last sequence just reaches the final step of the left pile: for 8 of
// them 5 * 4 - 134 * 7 = -918. The highest is 1000 - 32 - 128 - 6 * 7 = 798 in a viewport 1000
// wide. It is applied last, so it wins when a narrow viewport puts it below the lowest.
int TileRow::ClampSequenceScroll(int scroll, std::size_t sequenceCount, int viewportWidth) {
  const int others = std::max(int(sequenceCount) - 1, 0);
  const int lowest = kSequenceStep * std::min(others, kMostSteps - 1) - kSequencePitch * others;
  const int highest =
      viewportWidth - kRightMargin - (sequenceCount > 0 ? kSequenceSize : 0) - kGap * others;
  return std::min(std::max(scroll, lowest), highest);
}

const void* TileRow::ItemOf(const DisplayElement& tile) const {
  if (m_type == DisplayElement::ShotTile) return tile.shot;
  return tile.sequence;
}

const DisplayElement* TileRow::GetSelected() const {
  return m_selected ? &m_tiles[*m_selected] : nullptr;
}

const DisplayElement* TileRow::GetHighlighted() const {
  return m_highlighted ? &m_tiles[*m_highlighted] : nullptr;
}

bool TileRow::HasStack(DisplayElement::Stack stack) const {
  return std::ranges::find(m_tiles, stack, &DisplayElement::stack) != m_tiles.end();
}

double TileRow::GetHalfPitch() const {
  return (m_type == DisplayElement::ShotTile ? kShotPitch : kSequencePitch) / 2;
}

// Tiles lie on their left neighbours, except beyond the open sequence and in the shots' right pile.
bool TileRow::IsFirstAboveSecondSlide(std::size_t first, std::size_t second) const {
  // The greater pair lies higher. Five sequences with index 2 open go 0, 1, 4, 3, 2 from the
  // bottom up; five shots with the last two stacked right go 4, 3, 0, 1, 2. The index is signed
  // because an unsigned 0 stays 0 when negated and would sort below the others.
  const auto height = [&](std::size_t i) {
    const auto index = static_cast<std::ptrdiff_t>(i);
    if (m_type == DisplayElement::ShotTile)
      return m_tiles[i].stack == StackedRight ? std::pair(0, -index) : std::pair(1, index);
    return m_selected && i >= *m_selected ? std::pair(1, -index) : std::pair(0, index);
  };
  return height(first) > height(second);
}

std::vector<std::size_t> TileRow::GetDrawingOrder() const {
  std::vector<std::size_t> order(m_tiles.size());
  std::iota(order.begin(), order.end(), 0);
  std::ranges::sort(order, [&](auto a, auto b) { return IsFirstAboveSecondSlide(b, a); });
  return order;
}

std::optional<std::size_t> TileRow::FindTile(const Vector2& pointer) const {
  std::optional<std::size_t> top;
  for (std::size_t i = 0; i < m_tiles.size(); ++i)
    if (m_tiles[i].bounds.IsPointInside(pointer) && (!top || IsFirstAboveSecondSlide(i, *top)))
      top = i;
  return top;
}

TileRow::Button TileRow::FindButton(const DisplayElement& tile, const Vector2& pointer) const {
  const Buttons& buttons = m_type == DisplayElement::ShotTile ? kShotButtons : kSequenceButtons;
  const Vector2 local = pointer - tile.bounds.center;
  if ((local - buttons.play).Length() < buttons.radius) return Play;
  return (local - buttons.goTo).Length() < buttons.radius ? GoTo : Body;
}

// Each gap has a zone as wide as a tile, which reaches a tile's size above and below the row.
std::optional<TileRow::Drop> TileRow::FindDrop(const Vector2& pointer, const void* dragged) const {
  for (std::size_t i = 0; i < m_tiles.size(); ++i) {
    const DisplayElement &tile = m_tiles[i], *previous = i > 0 ? &m_tiles[i - 1] : nullptr;
    const Vector2& half = tile.bounds.halfSize;
    const Box2 zone(tile.bounds.center - Vector2(GetHalfPitch(), 0), {half.x, 3 * half.y});
    // Two tiles of the same pile have no gap between them to drop into, but the ends of a pile
    // still do.
    const bool withinPile = previous && tile.stack != NotStacked &&
                            (tile.stack == StackedRight) == (previous->stack == StackedRight);
    if (!zone.IsPointInside(pointer) || withinPile) continue;
    // A drop on either side of the dragged tile would leave the order as it is.
    if (ItemOf(tile) == dragged || (previous && ItemOf(*previous) == dragged)) break;
    return Drop{i, previous && IsFirstAboveSecondSlide(i - 1, i) ? i - 1 : i};
  }
  return std::nullopt;
}

bool TileRow::UpdateHover(const Vector2& pointer, const void* dragged) {
  const auto before = std::pair(m_highlighted, m_button);
  m_highlighted = FindTile(pointer);
  m_button = m_highlighted ? FindButton(m_tiles[*m_highlighted], pointer) : Body;
  // FindDrop must not get null, which would match the tile for a new item.
  m_drop = dragged ? FindDrop(pointer, dragged) : std::nullopt;
  return before != std::pair(m_highlighted, m_button);
}

bool TileRow::IsNear(const Vector2& pointer) const {
  return std::ranges::any_of(m_tiles, [&](const DisplayElement& tile) {
    return Box2(tile.bounds.center, tile.bounds.halfSize + Vector2(kGap)).IsPointInside(pointer);
  });
}

}  // namespace Orbitor
