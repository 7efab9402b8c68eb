// The welcome menu: one large picture that introduces the wheels, in a form for new users and one
// for those familiar with them. Its regions have no listeners; they only tell the colour of the
// item under the pointer, and the Helmdial swaps the picture.
#include <algorithm>

#include "viewing/orbitor/wheel/Helmdial.h"

namespace Orbitor {
namespace {

using Observer = HelmdialObserver;

// Edge length of the square picture. Half of it, 256, is both the step from the corner to the
// centre and the half-extent of the bounds.
constexpr int kPixels = 512;
constexpr TextureID kFamiliarMap{83}, kNewMap{88};
// The menu's pictures while the pointer is elsewhere.
constexpr TextureID kFamiliarWheelOnly{77}, kNewWheelOnly{84};

// The pointer enters through the body. The rest of these leave the picture as it is.
constexpr Vector3 kBody{1, 0, 0}, kInnerBody{0, 0, 0.5}, kNeutral{0, 1, 1};
// These two regions are exceptions among the neutral ones: passing over them changes nothing, but
// a click on them swaps the form and reports the choice below.
constexpr Vector3 kFamiliarButton{0.5, 0, 0}, kNewButton{0, 0.5, 0};
constexpr int kFamiliarChoice = 2, kNewChoice = 3;

// One wheel on offer in one form of the menu: the map colour that selects it, the picture shown
// meanwhile, the number told to the observers and the wheel a click activates. ClickWelcome finds
// the row by its picture, so no two rows may share one.
struct Item {
  bool familiar;
  Vector3 color;
  TextureID picture;
  int choice;
  Helmdial::WheelType wheel;
};
// The kInnerBody row of each form is its default item, shown when the pointer comes in through the
// body.
constexpr Item kItems[] = {{true, kInnerBody, TextureID{78}, 0, Helmdial::FULL_NAVIGATION},
                           {false, kInnerBody, TextureID{85}, 1, Helmdial::VIEW_OBJECT},
                           {true, {1, 1, 0}, TextureID{79}, 7, Helmdial::MINI_VIEW_OBJECT},
                           {true, {0, 1, 0}, TextureID{80}, 6, Helmdial::MINI_TOUR_BUILDING},
                           {true, {1, 0, 1}, TextureID{81}, 5, Helmdial::MINI_FULL_NAVIGATION},
                           {true, {0, 0, 1}, TextureID{82}, 4, Helmdial::FULL_NAVIGATION},
                           {false, {0.5, 0.5, 0}, TextureID{86}, 9, Helmdial::VIEW_OBJECT},
                           {false, {0.5, 0, 0.5}, TextureID{87}, 8, Helmdial::TOUR_BUILDING}};

// Looks kBody up as kInnerBody, so in the familiar form both give picture 78 and in the new one
// 85. A colour without a row in the given form yields null, which UpdateWelcome takes as having
// left the items.
const Item* findItem(bool familiar, const Vector3& color) {
  for (const Item& item : kItems)
    if (item.familiar == familiar && item.color == (color == kBody ? kInnerBody : color))
      return &item;
  return nullptr;
}

}  // namespace

// The maps come first because AddRegion fails without one. The menu is made visible, and so
// active, before it gets its picture, since it holds the picture's texture only while active.
bool Helmdial::InitWelcome() {
  if (!m_welcomeMenu) return false;
  TrackMenu& menu = *m_welcomeMenu;
  menu.keepSize = false;
  menu.SetUseSingleIconForDraw(true);
  menu.SetRegionMap(kFamiliarMap);
  menu.SetAlternateRegionMap(kNewMap);
  menu.SetLocked(true);
  for (const Vector3& color : {kBody, kInnerBody, kNeutral, kFamiliarButton, kNewButton})
    menu.AddRegion({.color = color});
  // kInnerBody has a row in both forms and was added above, so it is skipped here.
  for (const Item& item : kItems)
    if (item.color != kInnerBody) menu.AddRegion({.color = item.color});
  menu.SetVisible(true);

  UseWelcomeForm(m_parameters.welcomeFamiliar);
  ChangeWelcomeIcon(m_welcomeFamiliar ? kFamiliarWheelOnly : kNewWheelOnly);
  // Comes after the picture is chosen, as it gives that picture its bounds.
  SetWelcomeMenuPosition(int(m_welcomePosition.x), int(m_welcomePosition.y));
  m_overWelcome = false;
  return true;
}

void Helmdial::UseWelcomeForm(bool familiar) {
  m_welcomeFamiliar = familiar;
  m_welcomeMenu->UseAlternateRegionMap(!familiar);
}

// Takes the corner, while the menu and its maps are placed by their centre: (100, 50) puts the
// centre at (356, 306).
void Helmdial::SetWelcomeMenuPosition(int x, int y) {
  m_welcomePosition = Vector2(x, y);
  const Vector2 center = m_welcomePosition + Vector2(kPixels / 2);
  m_welcomeImage.SetBounds({center, Vector2(kPixels / 2)});
  if (m_welcomeMenu) m_welcomeMenu->SetLocation(int(center.x), int(center.y));
}

// Puts the new picture into the same member with the old bounds. The menu must be handed the icon
// again, although its address is unchanged, because its texture handle still belongs to the old
// picture.
void Helmdial::ChangeWelcomeIcon(TextureID picture) {
  if (picture == m_welcomeImage.GetTextureResourceID()) return;
  const Box2 bounds = m_welcomeImage.GetBounds();
  m_welcomeImage = ResourceIcon2D(picture);
  m_welcomeImage.SetBounds(bounds);
  m_welcomeMenu->SetSingleIconForDraw(&m_welcomeImage);
  if (m_renderer) m_renderer->ApplyTextureUsage();
}

void Helmdial::UpdateWelcome() {
  const Vector3 color = m_welcomeMenu->GetActiveRegion()->color;
  if (color == kNeutral || color == kFamiliarButton || color == kNewButton) return;
  // Coming straight from outside onto the colour {1, 1, 0} does nothing; the pointer has to cross
  // the body first.
  if (!m_overWelcome && color != kBody && color != kInnerBody) return;
  const Item* item = findItem(m_welcomeFamiliar, color);
  ChangeWelcomeIcon(item ? item->picture : m_welcomeFamiliar ? kFamiliarWheelOnly : kNewWheelOnly);
  // Observers hear only of a change between inside and outside, not of moves from item to item.
  if (m_overWelcome == (item != nullptr)) return;
  m_overWelcome = !m_overWelcome;
  m_parameters.welcomeSeen = true;
  m_observers.Notify(m_overWelcome ? &Observer::OnWelcomeEnter : &Observer::OnWelcomeLeave);
}

bool Helmdial::ClickWelcome() {
  if (!m_overWelcome) return false;
  const Vector3 color = m_welcomeMenu->GetActiveRegion()->color;
  if (color == kFamiliarButton || color == kNewButton) {
    UseWelcomeForm(color == kFamiliarButton);
    ChangeWelcomeIcon(findItem(m_welcomeFamiliar, kBody)->picture);
    m_observers.Notify(&Observer::OnWelcomeClicked,
                       m_welcomeFamiliar ? kFamiliarChoice : kNewChoice);
    return true;
  }
  // Goes by the picture on show and not by the colour, so a click on a neutral region takes the
  // item last highlighted. Picture 79, for example, reports choice 7 and activates
  // MINI_VIEW_OBJECT.
  const Item* item =
      std::ranges::find(kItems, m_welcomeImage.GetTextureResourceID(), &Item::picture);
  if (item == std::end(kItems)) return false;
  m_observers.Notify(&Observer::OnWelcomeClicked, item->choice);
  SetActiveWheel(item->wheel);
  return m_welcomeClickTaken = m_pressCaptured = true;
}

}  // namespace Orbitor
