/*
 * Implements the item list as a thin layer over a vector, and lets a flyout button take on the
 * look and identity of one of its flyout items: FindFlyoutItem finds the choice by tag, and
 * StandFor copies it.
 */
#include "viewing/orbitor/bar/ToolbarItem.h"

namespace Orbitor {

ResourceIcon2D makeToolbarIcon(TextureID texture, int width, int height) {
  ResourceIcon2D icon(texture);
  icon.SetSize(width, height);
  icon.flag = true;
  return icon;
}

std::size_t ToolbarItem::List::GetCount() const { return m_items.size(); }

bool ToolbarItem::List::IsEmpty() const { return m_items.empty(); }

ToolbarItem& ToolbarItem::List::GetAt(std::size_t index) { return m_items.at(index); }

const ToolbarItem& ToolbarItem::List::GetAt(std::size_t index) const { return m_items.at(index); }

// May move all items in memory, so pointers and references to them end here.
void ToolbarItem::List::Append(const ToolbarItem& item) { m_items.push_back(item); }

void ToolbarItem::List::InsertAt(std::size_t index, const ToolbarItem& item) {
  m_items.insert(m_items.begin() + std::min(index, m_items.size()), item);
}

void ToolbarItem::List::RemoveAt(std::size_t index) {
  if (index < m_items.size()) m_items.erase(m_items.begin() + index);
}

void ToolbarItem::List::RemoveAll() { m_items.clear(); }

ToolbarItem* ToolbarItem::List::end() { return begin() + m_items.size(); }

const ToolbarItem* ToolbarItem::List::end() const { return begin() + m_items.size(); }

// With duplicate tags the first one counts.
const ToolbarItem* ToolbarItem::FindFlyoutItem(int tag) const {
  for (const ToolbarItem& item : m_flyoutItems)
    if (item.m_tag == tag) return &item;
  return nullptr;
}

// Size, type, state and the flyout items stay, so the button can offer the same choice again.
void ToolbarItem::StandFor(const ToolbarItem& other) {
  m_tag = other.m_tag;
  m_icon = other.m_icon;
  tooltip = other.tooltip;
  m_data = other.m_data;
}

}  // namespace Orbitor
