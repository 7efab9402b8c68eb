/*
 * Turns the number of a widget's texture into the path of its PNG file. The table is indexed by
 * that number, so a name put in or taken out shifts the pictures of all ids behind it. The lookup
 * strips the mark for levels, adds the width of a level if one is asked for, and puts folder and
 * extension around the name. No file is touched here: an empty result says that there is nothing
 * to look for.
 */
#include "viewing/hud/TextureNames.h"

#include <iterator>

namespace krViewing {
namespace {

// A last "@" tells that the smaller levels may be files of their own.
constexpr std::u16string_view kNames[] = {
    // From 0: the cube
    u"GYfacemap", u"GYfacetext", u"GYedge", u"GYshadow", u"GYcompass", u"GYcompassS",
    u"GYcompasstext", u"GYhome", u"GYhomeS", u"GYlock@", u"GYlockS@", u"GYcontext", u"GYcontextS",
    u"GYarrows@", u"GYarrowsS0@", u"GYarrowsS1@",
    // From 16: the large wheels for objects, buildings and both
    u"EHMWords", u"EHMRegions", u"EHMDisabled", u"EHMX", u"EHMM", u"EHMR", u"EHMC", u"EHMO",
    u"EHMZ", u"IHMWords", u"IHMRegions", u"IHMDisabled", u"IHMX", u"IHMM", u"IHMR", u"IHMF",
    u"IHML", u"IHMH", u"FHMWords", u"FHMRegions", u"FHMDisabled", u"FHMX", u"FHMM", u"FHMR",
    u"FHMO", u"FHMZ", u"FHMP", u"FHML", u"FHMW", u"FHMH", u"FHMC",
    // From 47: the small wheels
    u"MMHMRegions", u"MMHMDisabled", u"MMHMR", u"MMHMO", u"MMHMZ", u"MMHMP", u"MM2HMRegions",
    u"MM2HMDisabled", u"MM2HMW", u"MM2HMH", u"MM2HML", u"MM2HMR", u"MMEHMREGIONS", u"MMEHMDISABLED",
    u"MMEHMR", u"MMEHMO", u"MMEHMZ", u"MMEHMP", u"MMEHMC", u"MMEHMW", u"MMEHML", u"MMEHMH",
    // From 69: the 2D wheel
    u"2DHMWords", u"2DHMRegions", u"2DHMDisabled", u"2DHMP", u"2DHMR", u"2DHMZ", u"2DHMX", u"2DHMM",
    // From 77: the welcome menu
    u"HMFAMILIARWHEELONLY", u"HMFAMILIARDEFAULT", u"HMFAMILIARVO", u"HMFAMILIARTB", u"HMFAMILIARFN",
    u"HMFAMILIARLW", u"HMFAMILIARREGIONS", u"HMNEWWHEELONLY", u"HMNEWDEFAULT", u"HMNEWVO",
    u"HMNEWTB", u"HMNEWREGIONS",
    // From 89: what the wedges show at work
    u"HMborderI", u"HMborderA", u"HMbracket", u"HMbracketS", u"HMwalkI", u"HMwalkA", u"HMheight",
    u"HMheighthandleI", u"HMheighthandleA", u"HMforward", u"HMforwardhandle", u"HMrewind",
    u"HMroll",
    // From 102: the storyboard
    u"PRBORDERNORMAL", u"PRBORDERHIGHLIGHTED", u"PRBORDERSELECTED", u"PRBORDERSELECTEDHIGHLIGHTED",
    u"PRNEWSLIDENORMAL", u"PRNEWSLIDEHLIGHTED", u"PRSMALLBORDERNORMAL", u"PRSMALLBORDERHIGHLIGHTED",
    u"PRSMALLBORDERSELECTED", u"PRSMALLBORDERSELECTEDHIGHLIGHTED", u"PRSMALLNEWSLIDENORMAL",
    u"PRSMALLNEWSLIDEHLIGHTED", u"PRTITLETALL", u"PRTITLESHORT", u"PRSEQUENCEOPEN", u"PRSHOTTARGET",
    u"PRSHOTTARGETHIGHLIGHT", u"PRSHOTPAUSE", u"PRSHOTPAUSEHIGHLIGHT", u"PRSHOTPLAY",
    u"PRSHOTPLAYHIGHLIGHT", u"PRSEQUENCETARGET", u"PRSEQUENCETARGETHIGHLIGHT", u"PRSEQUENCEPAUSE",
    u"PRSEQUENCEPAUSEHIGHLIGHT", u"PRSEQUENCEPLAY", u"PRSEQUENCEPLAYHIGHLIGHT", u"PRCLOSEBUTTON",
    u"PRCLOSEBUTTONHIGHTLIGHT", u"PRCLOSEBUTTONPRESS", u"PRPAUSEBUTTON", u"PRPAUSEBUTTONHIGHTLIGHT",
    u"PRPAUSEBUTTONPRESS", u"PRPLAYBUTTON", u"PRPLAYBUTTONHIGHTLIGHT", u"PRPLAYBUTTONPRESS",
    u"PRLOOPBUTTON", u"PRLOOPBUTTONHIGHTLIGHT", u"PRNOLOOPBUTTON", u"PRNOLOOPBUTTONHIGHLIGHT",
    u"PRSTOPBUTTON", u"PRSTOPBUTTONHIGHTLIGHT", u"PRSTOPBUTTONPRESS", u"PRSHOTBAR",
    u"PRSEQUENCEBAR",
    // From 147: the navigation bar
    u"NAVBARCLOSE", u"NAVBARCUSTOMIZE", u"NAVBARFLYOUT", u"NAVBARGRIPHORIZONTAL",
    u"NAVBARGRIPVERTICAL", u"NAVBARMOREHORIZONTAL", u"NAVBARMOREVERTICAL", u"NAVBARGYROBOX",
    u"NAVBARFULLNAV", u"NAVBARMINIFULLNAV", u"NAVBARMINIOBJECT", u"NAVBARMINIBUILDING",
    u"NAVBAREASYOBJECT", u"NAVBAREASYBUILDING", u"NAVBAR2DWHEEL", u"NAVBARLOOKAT", u"NAVBARORBIT",
    u"NAVBARORBITCON", u"NAVBARPAN", u"NAVBARZOOM", u"NAVBARZOOMWIN", u"NAVBARZOOMSEL",
    u"NAVBARZOOMALL", u"NAVBARPLAYREEL", u"NAVBARCORNERTL", u"NAVBARCORNERTR", u"NAVBARCORNERBL",
    u"NAVBARCORNERBR", u"NAVBARCORNERTLS", u"NAVBARCORNERTRS", u"NAVBARCORNERBLS",
    u"NAVBARCORNERBRS", u"NAVBAR2D", u"NAVBARCENTER", u"NAVBARFLY", u"NAVBAROBJECT", u"NAVBARWALK",
    u"", u"", u"HalcyonNavBarLook", u"HalcyonNavBarPreviousView"};
// A forgotten comma joins two names into one, and a lost or surplus name changes the length too;
// both stop the build here. Two names that have changed places go unnoticed. An id without a
// picture must keep its empty entry, as 184 and 185 do, so that 186 and 187 stay where they are.
static_assert(std::size(kNames) == kTextureCount);

}  // namespace

// Id 9 is "GYlock@": width 0 gives "Orbitor/Textures/GYlock.png", width 32 gives
// "Orbitor/Textures/GYlock_32.png".
std::u16string textureFileName(Orbitor::TextureID texture, int levelWidth) {
  // As unsigned, a negative id becomes a huge number, so one comparison covers both ends of the
  // table. It has to come before the look into the table.
  if (unsigned(texture) >= kTextureCount || kNames[int(texture)].empty()) return {};
  std::u16string name(kNames[int(texture)]);
  const bool hasLevels = name.ends_with(u'@');
  if (hasLevels) name.pop_back();
  if (levelWidth > 0) {
    // Without the mark no level has a file, and the caller learns it without a search on the disk.
    if (!hasLevels) return {};
    name += u'_';
    // The digits come as char and the name holds char16_t, so they are appended one at a time;
    // each digit has the same value in both.
    for (const char digit : std::to_string(levelWidth)) name += digit;
  }
  return u"Orbitor/Textures/" + name + u".png";
}

}  // namespace krViewing
