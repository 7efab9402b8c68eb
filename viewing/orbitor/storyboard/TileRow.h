#pragma once

#include <optional>
#include <vector>

#include "viewing/orbitor/story/Story.h"
#include "viewing/orbitor/values/Box2.h"

namespace Orbitor {

// A tile of the storyboard. The last one of a row, which makes a new item, shows none.
struct DisplayElement {
  enum Type { SequenceTile, ShotTile };
  enum Stack { NotStacked, StackedLeft, StackedRight };

  Sequence* sequence = nullptr;  // of a shot: the one that holds it
  ShotSpecification* shot = nullptr;
  Box2 bounds;
  Stack stack = NotStacked;
  bool selected = false;  // the open sequence, or its selected shot
};

// The row of sequences or the row of shots: where its tiles lie and what the pointer is on. Tiles
// that don't fit don't scroll out of view, but pile up at the ends. Viewport pixels, y up.
class TileRow {
 public:
  enum Button { Body, Play, GoTo };
  // Where a dragged tile would go: before the tile `before`. The bar that shows it belongs to the
  // upper of the two tiles there.
  struct Drop {
    std::size_t before, barTile;
  };
  struct Frame {
    Vector2 panel;  // its lower left corner
    int viewportWidth = 0;
    int scroll = 0;
    bool withNewTile = false;
  };

  explicit TileRow(DisplayElement::Type type) : m_type(type) {}

  void Clear() { *this = TileRow(m_type); }
  void LayOutSequences(const Story& story, const Sequence* open, const Frame& frame);
  void LayOutShots(const DisplayElement& sequenceTile, const ShotSpecification* selected,
                   const Frame& frame);
  // The nearest scroll at which the sequences don't all leave the view.
  static int ClampSequenceScroll(int scroll, std::size_t sequenceCount, int viewportWidth);

  // `dragged` is an item of this row, or null. True when the row now looks different.
  bool UpdateHover(const Vector2& pointer, const void* dragged);
  // Whether a point is on a tile or in the gap around one.
  bool IsNear(const Vector2& pointer) const;

  DisplayElement::Type GetType() const { return m_type; }
  const std::vector<DisplayElement>& GetTiles() const { return m_tiles; }
  // Its sequence or its shot.
  const void* ItemOf(const DisplayElement& tile) const;
  // Null when there is none.
  const DisplayElement* GetSelected() const;
  const DisplayElement* GetHighlighted() const;
  Button GetHighlightedButton() const { return m_button; }
  const std::optional<Drop>& GetDrop() const { return m_drop; }
  bool HasStack(DisplayElement::Stack stack) const;
  // Indices, from the bottom up.
  std::vector<std::size_t> GetDrawingOrder() const;
  // From the centre of a tile to the middle of the gap beside it.
  double GetHalfPitch() const;

 private:
  bool IsFirstAboveSecondSlide(std::size_t first, std::size_t second) const;
  std::optional<std::size_t> FindTile(const Vector2& pointer) const;
  Button FindButton(const DisplayElement& tile, const Vector2& pointer) const;
  std::optional<Drop> FindDrop(const Vector2& pointer, const void* dragged) const;

  DisplayElement::Type m_type;
  std::vector<DisplayElement> m_tiles;
  std::optional<std::size_t> m_selected, m_highlighted;
  Button m_button = Body;
  std::optional<Drop> m_drop;
};

}  // namespace Orbitor
