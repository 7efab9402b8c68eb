#pragma once

#include <string>
#include <vector>

// What the face search is tried on, by trade. BenchSketches.h tells how the texts are read.

namespace krModeling::sketches {

struct Kind {
  std::string name, drawing;
};
struct Trade {
  const char* name;
  bool areSheets;  // so their outline is no face
  std::vector<Kind> kinds;
};

// Each of the drawings in each of the forms, which come first in the text.
inline std::vector<Kind> inForms(const std::vector<Kind>& drawings,
                                 const std::vector<Kind>& forms) {
  std::vector<Kind> kinds;
  for (const Kind& drawing : drawings)
    for (const Kind& form : forms)
      kinds.push_back({drawing.name + ", " + form.name, form.drawing + "," + drawing.drawing});
  return kinds;
}

inline const std::vector<Kind> kSheets = {
    {"one panel", "s00/00"},
    {"strip of 3", "s00/00/00/00"},
    {"strip of 14", "s00/00/00/00/00/00/00/00/00/00/00/00/00/00/00"},
    {"grid of 2 x 2", "s000/000/000"},
    {"grid of 5 x 3", "s000000/000000/000000/000000"},
    {"folded sheet", "s00/33/00/33/00"},
    {"corrugated sheet", "~s000/222/000/222/000"},
    {"saddle", "~s41014/74347/85458/74347/41014"},
    {"dome", "~s03430/36763/47874/36763/03430"},
    {"waves", "~s2310/3422/1321/0112"},
    {"half a pipe", "~000 0a0 | 134 1a4 | 456 4a6 | 886 8a6 | b34 ba4 | c00 ca0"},
    {"twisted strip", "~004 084 | 412 476 | 821 867 | c40 c48"},
    {"spiral ramp",
     "~c90 g90 | bb1 ee1 | 9c2 9g2 | 7b3 4e3 | 694 294 | 775 445 | 966 926 | b77 e47 | c98 g98"},
    {"triangles", "000 400 240, 400 640 240, 400 800 640, 240 640 480, 640 880 480, 640 a40 880"},
    {"bricks", "000-420, 400-820, 220-640, 620-a40, 040-460, 440-860"},
    {"square with its diagonals", "4o00 > 4o40"},
    {"disc", "O00 > O40"},
    {"disc of three rings", "O00 > O30 > O50 > O90"},
    {"block on a sheet", "s0000/0000/0000/0000, [440-880 > +006]"},
    {"two blocks on a sheet", "s00000/00000/00000/00000, [440-880 > +006], [c40-g80 > d52-f72]"},
    {"sheet with a bump", "s0000/0330/0330/0000"},
    {"sail with battens", "~000 800 | 015 715 | 02a 52a | 01f 21f | 00k"},
};

inline const std::vector<Kind> kCartons = inForms(
    {
        {"one flap", "[000-860 > +005, 065 865 ^3"},
        {"two opposite flaps", "[000-860 > +005, 065 865 ^3, 005 805 ^3"},
        {"two flaps side by side", "[000-860 > +005, 065 865 ^3, 005 065 ^3"},
        {"four flaps", "[000-860 > +005, 065 865 ^3, 005 805 ^3, 005 065 ^3, 805 865 ^3"},
        {"open below, a flap at each end", "000-860 > +005, 065 865 ^3, 060 860 ^3"},
        {"open below, two flaps at each end",
         "000-860 > +005, 065 865 ^3, 005 805 ^3, 060 860 ^3, 000 800 ^3"},
        {"open below, three flaps at each end",
         "000-860 > +005, 065 865 ^3, 005 065 ^3, 805 865 ^3, 060 860 ^3, 000 060 ^3, 800 860 ^3"},
        {"open below, four flaps at each end",
         "000-860 > +005, 065 865 ^3, 005 805 ^3, 005 065 ^3, 805 865 ^3, 060 860 ^3, 000 800 ^3, "
         "000 060 ^3, 800 860 ^3"},
    },
    {
        {"upright", "t00"},
        {"leaning out", "t04"},
        {"nearly level", "t49"},
        {"hanging", "t9e"},
        {"ajar", "tsz"},
    });

inline const std::vector<Kind> kBoxes = {
    {"box", "#"},
    {"open box", "[000-860 > +005"},
    {"sleeve", "000-860 > +005"},
    {"chest, open, its lid has a rim", "[000-860 > +004, 064-86a > +020]"},
    {"suitcase, open", "[000-860 > +002, 062 862 8a6 0a6 > 071 871 8b5 0b5]"},
    {"pizza box", "[000-880 > +001, 081-889, 089-879, 081 089 079, 881 889 879"},
    {"cabinet with an open door", "tx3 [000 060 860 800 | +00a], 000 00a ^8"},
    {"cabinet with two open doors", "tx3 [000 060 860 800 | +00a], 000 00a ^4, 800 80a ^4"},
    {"letter box with an open flap", "t1c 000 040 043 025 003 > +800], 000 040 ^3"},
    {"book", "t29 400-509, 400 409 ^6, 500 509 ^6"},
    {"envelope", "333-d93, 333 d33 804, 393 d93 8c4, 333 393 064, d33 d93 g64"},
    {"unfolded box", "t59 333-d93, 333 d33 ^3, 393 d93 ^3, 333 393 ^3, d33 d93 ^3"},
    {"bag with gussets",
     "000-860, 000-80a, 060-86a, 000 060 033, 000 033 23a 00a, 060 033 23a 06a, 800 860 833, 800 "
     "833 63a 80a, 860 833 63a 86a"},
    {"milk carton", "[000-660 > +00a, 00a 60a 43d 23d, 06a 66a 43d 23d, 00a 06a 23d, 60a 66a 43d"},
    {"display with sloping sides", "[067 060 000 002 | +800]"},
    {"dustpan", "[063 060 000 | +800]"},
    {"tray with two handles", "t59 [110-970 > 002-a82, 002 082 ^2, a02 a82 ^2"},
    {"box of paper tissues", "[000-860 > +005 > 225-645"},
    {"bellows", "[110-970 > 001-a81 > 112-972 > 003-a83 > 114-974]"},
    {"egg carton",
     "000-440 > 113-333], 400-840 > 513-733], 040-480 > 153-373], 440-880 > 553-773]"},
    {"handbag", "[000-840 > 015-835, ~015 035 | +205 | +400 | 815 835"},
    {"trough", "[002 010 030 042 | +800]"},
};

inline const std::vector<Kind> kPipes = inForms(
    {
        {"3 sides", "3O50 > 3O51 > 3O41 > 3O40 > 3O50"},
        {"4 sides", "4O50 > 4O51 > 4O41 > 4O40 > 4O50"},
        {"6 sides", "6O50 > 6O51 > 6O41 > 6O40 > 6O50"},
        {"8 sides", "8O50 > 8O51 > 8O41 > 8O40 > 8O50"},
        {"12 sides", "12O50 > 12O51 > 12O41 > 12O40 > 12O50"},
    },
    {
        {"a ring", "z2"},
        {"short", "z5"},
        {"as long as wide", "za"},
        {"long", "zm"},
    });

inline const std::vector<Kind> kPlates = inForms(
    {
        {"small hole", "000-ii0 > 001-ii1 > 4O21 > 4O20 > 000-ii0"},
        {"hole", "000-ii0 > 001-ii1 > 4O41 > 4O40 > 000-ii0"},
        {"large hole", "000-ii0 > 001-ii1 > 4O61 > 4O60 > 000-ii0"},
    },
    {
        {"thin", "z1"},
        {"thick", "z2"},
        {"very thick", "z5"},
        {"a block", "zi"},
    });

inline const std::vector<Kind> kFrames = inForms(
    {
        {"sides in line", "### #.# ###"},
        {"mitred", "000-303 > 101-202 > +010 > 010-313 > -010"},
        {"parts beside",
         "000-303 > +010, 101-202 > +010, 000-103, 200-303, 100-201, 102-203, 010-113, 210-313, "
         "110-211, 112-213"},
        {"parts above",
         "000-303 > +010, 101-202 > +010, 000-301, 002-303, 001-102, 201-302, 010-311, 012-313, "
         "011-112, 211-312"},
    },
    {
        {"frame", "x181 y1 z181"},
        {"frame of two widths", "x282 y1 z1c1"},
        {"wall with a window", "x545 y1 z434"},
        {"board with a small hole", "x949 y2 z949"},
        {"thin plate", "xmmm y1 zmmm"},
        {"block with a duct", "x353 y9 z353"},
        {"cube with a hole", "x333 y9 z333"},
    });

inline const std::vector<Kind> kBlocks = {
    {"bar of 5", "#####"},
    {"block of 2 x 2 x 2", "##/## ##/##"},
    {"block of 3 x 3", "###/###/###"},
    {"window of two sashes", "x15151 z151 ##### #.#.# #####"},
    {"hollow block of two holes", "x15151 y151 z7 #####/#.#.#/#####"},
    {"ladder", "x141 z3131313 #.# ### #.# ### #.# ### #.#"},
    {"chair",
     "x171 y171 z715232 #.#/.../#.# ###/###/### .../.../#.# .../.../### .../.../#.# .../.../###"},
    {"stool", "x161 y161 z71 #.#/.../#.# ###/###/###"},
    {"bench", "x1a1 y4 z41 #.# ###"},
    {"table with a crossbar", "x1a1 y161 z2151 #.#/.../#.# ###/.../### #.#/.../#.# ###/###/###"},
    {"gate", "x262 y3 z82 #.# ###"},
    {"loudspeaker", "x222 y24 z316 ###/### #.#/### ###/###"},
    {"shelves with a back", "x191 y41 z15151 ###/### #.#/### ###/### #.#/### ###/###"},
    {"shelves without a back", "x191 y4 z1515151 ### #.# ### #.# ### #.# ###"},
    {"shelves, their sides run through",
     "000-c0k > +040, 000-10k, b00-c0k, 100-b01, 109-b0a, 10j-b0k, 040-14k, b40-c4k, 140-b41, "
     "149-b4a, 14j-b4k, 101-b09 > +040, 10a-b0j > +040"},
    {"window of two panes, its stiles run through",
     "000-c0k > +010, 000-10k, b00-c0k, 100-b01, 10j-b0k, 501-60j, 010-11k, b10-c1k, 110-b11, "
     "11j-b1k, 511-61j, 101-50j > +010, 601-b0j > +010"},
    {"window of three panes, its rails run through",
     "000-h0m > +020, 000-h01, 00l-h0m, 001-10l, g01-h0l, 601-80l, c01-e0l, 020-h21, 02l-h2m, "
     "021-12l, g21-h2l, 621-82l, c21-e2l, 101-60l > +020, 801-c0l > +020, e01-g0l > +020"},
    {"window of two panes, mitred",
     "000-c0g > +010, 202-50e > +010, 702-a0e > +010, 000 00g 20e 202, c00 c0g a0e a02, 000 c00 "
     "a02 202, 00g c0g a0e 20e, 502-70e, 010 01g 21e 212, c10 c1g a1e a12, 010 c10 a12 212, 01g "
     "c1g a1e 21e, 512-71e"},
    {"castle tower", "x222 y222 z92 ###/###/### #.#/.../#.#"},
    {"wall with merlons", "x2323232 y2 z82 ####### #.#.#.#"},
    {"engine block", "x15151 y151 z26 #####/#####/##### #####/#.#.#/#####"},
    {"sofa", "x272 y52 z422 ###/### #.#/### .../###"},
    {"bridge on three piers", "x2a2a2 y5 z81 #.#.# #####"},
    {"basket with a hoop",
     "x1a1 y13231 z1571 ###/###/###/###/### ###/#.#/#.#/#.#/### .../.../#.#/.../... "
     ".../.../###/.../..."},
    {"cup with a handle",
     "x831 y424 z31613 #../#../#.. #../###/#.. #../#.#/#.. #../###/#.. #../#../#.."},
    {"case with a grip", "x61516 y212 z721 #####/#####/##### ...../.#.#./..... ...../.###./....."},
    {"drawer front with a grip",
     "x61516 y121 z515 ...../...../##### .###./.#.#./##### ...../...../#####"},
    {"pot with two ears",
     "x13a31 y51315 z813 ..#../..#../..#../..#../..#.. ..#../#####/#.#.#/#####/..#.. "
     "..#../..#../..#../..#../..#.."},
    {"pallet", "x15151 y31313 z31 #.#.#/#.#.#/#.#.#/#.#.#/#.#.# #####/...../#####/...../#####"},
    {"steps", "x2222 y9 #### .### ..## ...#"},
    {"pyramid of steps",
     "#####/#####/#####/#####/##### ...../.###./.###./.###./..... ...../...../..#../...../....."},
    {"letter A", "#.# #.# ### #.# ###"},
    {"letter B", "### #.# ### #.# ###"},
    {"letter E", "### #.. ### #.. ###"},
    {"letter H", "#.# #.# ### #.# #.#"},
    {"letter P", "#.. #.. ### #.# ###"},
    {"letter S", "### ..# ### #.. ###"},
    {"letter T", ".#. .#. .#. ###"},
    {"node of six bars", "x313 y313 z313 .../.#./... .#./###/.#. .../.#./..."},
    {"cage", "x161 y161 z161 ###/#.#/### #.#/.../#.# ###/#.#/###"},
    {"cube with crossing ducts", "x232 y232 z232 ###/###/### #.#/.../#.# ###/###/###"},
    {"angle iron", "x16 ym z16 ## #."},
    {"H beam", "x313 ym z151 ### .#. ###"},
    {"U beam", "x151 ym z14 ### #.#"},
    {"comb", "x1212121 z28 ####### #.#.#.#"},
    {"plug with two pins", "x21312 y212 z53 #####/#####/##### ...../.#.#./....."},
    {"ash tray", "x262 y262 z23 ###/###/### ###/#.#/###"},
    {"box of two compartments", "x17171 y171 z15 #####/#####/##### #####/#.#.#/#####"},
    {"figure with arms and legs", "x22222 y2 z44242 .#.#. .###. ##### ..#.."},
    {"camera", "x262 y23 z232 .../### .#./### .../###"},
    {"hammer", "x424 y3 z93 .#. ###"},
    {"dumb-bell", "x292 y232 z232 #.#/#.#/#.# #.#/###/#.# #.#/#.#/#.#"},
    {"rooms on one floor", "x44 y44 z3 ##/##, 110 111"},
    {"rooms on two floors",
     "x4444 y44 z33 ####/#### ####/####, 011 411, 101 121, 201 221, 301 321, 110 112, 210 212, 310 "
     "312"},
    {"two towers on a base", "x2323 y3 z26 #### #.#."},
};

inline const std::vector<Kind> kTurned = {
    {"bottle", "[o40 > o46 > o28 > o2b"},
    {"bottle with a lid", "[o40 > o46 > o28 > o2b]"},
    {"bottle with a waist", "[o40 > o43 > o35 > o47 > o29 > o2b"},
    {"flower pot with a rim", "[o30 > o46 > o56 > o55"},
    {"bucket", "[o30 > o46"},
    {"bowl", "[o20 > o51 > o63"},
    {"plate", "[o40 > o71"},
    {"wine glass", "[o40 > o11 > o17 > o49 > o4d"},
    {"vase", "~[o20 > o43 > o36 > o28 > o39"},
    {"funnel", "o10 > o13 > o57"},
    {"hopper", "o10 > o12 > o66 > o69"},
    {"lamp shade", "o60 > o35"},
    {"lamp shade with a skirt", "o61 > o52 > o36"},
    {"can", "[o40 > o47]"},
    {"barrel", "~[o40 > o54 > o48]"},
    {"drum of rings", "[o40 > o42 > o44 > o46 > o48]"},
    {"tin with a sunk lid", "[o40 > o46 > o36 > o35]"},
    {"cup with a thick wall", "[o40 > o57 > o47 > o31]"},
    {"bell", "~o60 > o42 > o35 > o07"},
    {"hour glass", "[o40 > o14 > o48]"},
    {"candlestick", "[o50 > o11 > o16 > o27"},
    {"lid with a knob", "o60 > o51 > o11 > o12 > o23 > o04"},
    {"spinning top", "o00 > o43 > o14 > o17]"},
    {"double cone", "o00 > o44 > o08"},
    {"ball", "~o00 > o31 > o43 > o35 > o06"},
    {"rugby ball", "~o00 > o33 > o46 > o39 > o0c"},
    {"diamond", "o00 > o54 > o36]"},
    {"pawn", "[o40 > o41 > o22 > o16 > o38 > o0b"},
    {"rocket", "[o20 > o31 > o3a > o0f"},
    {"pulley", "o20 > o60 > o41 > o42 > o63 > o23 > o20"},
    {"nut", "6o50 > 6o53 > 6O33 > 6O30 > 6o50"},
    {"pipe with flanges", "o60 > o40 > o4a > o6a"},
    {"thick pipe with flanges", "O30 > O60 > O61 > O41 > O4a > O6a > O6b > O3b > O30"},
    {"ring", "o50 > o61 > o52 > o41 > o50"},
    {"tyre", "O50 > O70 > O81 > O83 > O74 > O54 > O63 > O61 > O50"},
    {"sink in a worktop", "004-ii4 > 4O64 > 4O51]"},
    {"trumpet", "~o50 > o22 > o19 > o1i"},
    {"parasol", "o60 > o03"},
    {"parasol with a valance", "o60 > o61 > o04"},
    {"umbrella", "~o60 > o43 > o05"},
    {"parachute with a vent", "~o60 > o53 > o15"},
    {"hat", "~o81 > o50 > o46 > o35 > o05"},
    {"helmet with a brim", "o70 > o61 > o54 > o07"},
    {"dome with a lantern", "o60 > o62 > o56 > o28 > o2a > o0c"},
    {"tower with a spire", "[o40 > o4a > o0j"},
    {"tower with a gallery", "[o40 > o4a > o5b > o5d > o0g"},
    {"cooling tower", "~o60 > o46 > o4b > o5f"},
    {"pagoda", "o50 > o53 > o72 > o45 > o47 > o66 > o0a"},
    {"round tent", "o60 > o63 > o26 > o07"},
    {"duct from square to round", "4o60 > 4O46 > 4O4a"},
};

inline const std::vector<Kind> kBranched = {
    {"mug",
     "[8o30 > 8o31 > 8o32 > 8o35 > 8o36 > 8o37, [c81-ca2 > f81 fa1 ea2 e82 > f86 fa6 ea5 e85 > "
     "c86-ca5]"},
    {"vase with two handles",
     "[8o20 > 8o31 > 8o32 > 8o35 > 8o36 > 8o28 > 8o3a, [c81-ca2 > f81 fa1 ea2 e82 > f86 fa6 ea5 "
     "e85 > c86-ca5], [681-6a2 > 381 3a1 4a2 482 > 386 3a6 4a5 485 > 686-6a5]"},
    {"pan with a stick", "[8o50 > 8o51 > 8o52 > 8o53, [e71-eb2 > m82-ma3]"},
    {"watering can", "[8o30 > 8o31 > 8o34 > 8o37, [c81-ca4 > h85-ha7 > +403"},
    {"teapot",
     "[8o20 > 8o31 > 8o32 > 8o35 > 8o36 > 8o27 > o08, [c82-ca5 > g85-ga7, [681-6a2 > 381 3a1 4a2 "
     "482 > 386 3a6 4a5 485 > 686-6a5]"},
    {"tap", "[8o30 > 8o33 > 8o35 > 8o37], [c83-ca5 > h83 ha3 ja5 j85 > h81 ha1 ja1 j81"},
    {"T piece", "8o30 > 8o32 > 8o35 > 8o37, [c82-ca5 > +600"},
    {"cross piece", "8o30 > 8o32 > 8o35 > 8o37, [c82-ca5 > +600, [682-6a5 > -600"},
    {"manifold",
     "8o30 > 8o31 > 8o33 > 8o35 > 8o37 > 8o39 > 8o3b > 8o3c, [c81-ca3 > +600, [c85-ca7 > +600, "
     "[c89-cab > +600"},
    {"boiler with a door", "[8o40 > 8o42 > 8o46 > 8o4a], [d72-db6 > +100]"},
    {"propeller",
     "[8o30 > 8o32 > 8o33 > 8o35 > o07, [c82-ca3 > m81 ma3 ma4 m82], [682-6a3 > 083 0a1 0a2 084]"},
    {"rocket with four fins",
     "[8o30 > 8o33 > 8o3c > o0i, [c80-ca3 > i80-ia1], [680-6a3 > 080-0a1], [860-a63 > 800-a01], "
     "[8c0-ac3 > 8i0-ai1]"},
    {"wheel with four spokes",
     "[8o30 > 8o32 > 8o33 > 8o35], 8o60 > 8o62 > 8o63 > 8o65 > 8o85 > 8o80 > 8o60, [c82-ca3 > "
     "f72-fb3], [682-6a3 > 372-3b3], [862-a63 > 732-b33], [8c2-ac3 > 7f2-bf3]"},
    {"igloo with a tunnel",
     "8o60 > 8o45 > o07, f70 fb0 db5 d75, f70 d75 db5 fb0 | k70 k74 kb4 kb0"},
    {"peaked cap", "t69 8o60 > 8o43 > o05, 730 b30 ^4"},
    {"guitar with a sound hole",
     "[510 d10 e50 cb0 ch0 6h0 6b0 450 > 514 d14 e54 cb4 ch4 6h4 6b4 454 > 8o24"},
};

inline const std::vector<Kind> kBuildings = {
    {"gabled house", "[000 003 025 043 040 > +800]"},
    {"gabled house without a floor", "[000 003 025 043 040 | +800]"},
    {"house with a line under the gables", "[000-840 > +003, [003 025 043 | +800]"},
    {"house with a doorway", "000 003 025 043 040 | +800], 000 003 025 043 040 030 032 012 010"},
    {"hipped house", "[000-a60 > +003, 003 a03 736 336, a03 a63 736, a63 063 336 736, 063 003 336"},
    {"house with a tent roof", "[000-660 > +004 > 337"},
    {"L-shaped hipped house",
     "[000 a00 a40 440 4a0 0a0 > +003, 003 a03 825 225, a03 a43 825, a43 443 225 825, 443 4a3 285 "
     "225, 4a3 0a3 285, 0a3 003 225 285"},
    {"barn with a gambrel roof", "[000 003 015 036 055 063 060 > +a00]"},
    {"barn, open in front", "000 003 015 036 055 063 060 | +a00]"},
    {"mansard roof", "[000-a80 > +003 > 115-975 > 336-756]"},
    {"chimney on the ridge",
     "000-a03, 080-a83, 000 003 047 083 080, a00 a03 a47 a83 a80, 003 a03 a47 647 636 436 447 047, "
     "083 a83 a47 647 656 456 447 047, 436-639, 456-659, 436 447 456 459 439, 636 647 656 659 639, "
     "439-659"},
    {"chimney where the roof is divided",
     "000-a03, 080-a83, 000 003 047 083 080, a00 a03 a47 a83 a80, 003 403 436 447 047, 603 a03 a47 "
     "647 636, 403 603 636 436, 083 483 456 447 047, 683 a83 a47 647 656, 483 683 656 456, "
     "436-639, 456-659, 436 447 456 459 439, 636 647 656 659 639, 439-659"},
    {"dormer at the eave",
     "000-803, 080-883, 000 003 047 083 080, 800 803 847 883 880, 083 883 847 047, 303 503 505 406 "
     "305, 303 305 325, 503 505 525, 305 406 436 325, 505 406 436 525, 047 003 303 325 436 525 503 "
     "803 847"},
    {"dormer in the roof",
     "000-803, 080-883, 000 003 047 083 080, 800 803 847 883 880, 083 883 847 047, 003 803 614 "
     "214, 803 847 636 614, 847 047 236 636, 047 003 214 236, 214-616, 214 236 216, 614 636 616, "
     "216-636"},
    {"church with a tower",
     "000-40a, 040-44a, 000-04a, 404 426 444 44a 40a, 00a-44a > 22f, 400-c04, 440-c44, 404 c04 c26 "
     "426, 444 c44 c26 426, c00 c04 c26 c44 c40"},
    {"basilica", "[000 003 024 026 059 086 084 0a3 0a0 > +e00]"},
    {"factory", "[000 004 037 034 067 064 097 090 > +c00]"},
    {"two houses of different heights",
     "[000 003 025 043 040 > +600, 603 605 627 645 643 625, 600 605 627 645 640 > +600]"},
    {"greenhouse", "[000 003 025 043 040 > +300 > +300 > +300]"},
    {"greenhouse with a vent",
     "[000 003 025 043 040 > +300 > +300 > +300], 325 625 643 343, 325 625 646 346"},
    {"bus shelter", "060-867, 067 867 808 008, 000 060 067 008, 800 860 867 808"},
    {"tent", "[000 023 040 | +900]"},
    {"tent, open", "000 023 040 | +900"},
    {"tent with a seam in its doors",
     "000 023 040 | +900, 000 020 023, 020 040 023, 900 920 923, 920 940 923"},
    {"tent with an awning", "400 403 425 443 440 | +800], 403 425 443 | -400"},
    {"barrel vault",
     "000 300 600 | +004, ~004 304 604 | +013 | +032 | 077 377 677 | 084 384 684, 080 380 680 | "
     "+004"},
    {"wall with a bay window", "030 330 410 610 730 a30 | +008, 338 418 618 738"},
    {"stairs", "[000 001 101 102 202 203 303 300 > +040]"},
    {"treads and risers", "000 001 101 102 202 203 303 | +040"},
    {"stairs with a landing", "[000 001 101 102 202 203 603 604 704 705 805 800 > +040]"},
    {"stand with a roof", "003 063 06a 009 | +a00"},
};

inline const std::vector<Kind> kBoats = {
    {"canoe", "~054 052 054 | 324 350 384 | +300 | 954 952 954"},
    {"boat of two planks", "~054 050 054 | 424 450 484 | 854 850 854"},
    {"boat with chines", "~055 053 051 053 055 | 424 431 450 471 484 | +400 | c55 c53 c51 c53 c55"},
    {"dinghy with a transom", "~055 053 051 053 055 | 424 431 450 471 484 | 834 841 850 861 874]"},
    {"boat with a deck", "~055 053 051 053 055 > 424 431 450 471 484 > +400 > c55 c53 c51 c53 c55"},
    {"boat with a foredeck",
     "~055 053 051 053 055 | 424 431 450 471 484 | 834 841 850 861 874], 055 424 484"},
    {"boat with a cabin",
     "055 053 051 053 055 > 424 431 450 471 484 > +400 > c55 c53 c51 c53 c55, [424-884 > 537-777]"},
    {"yacht with a keel",
     "~059 057 055 055 057 059 > 428 435 444 464 475 488 > +400 > c59 c57 c55 c55 c57 c59, "
     "[444-864 > 540-760]"},
    {"catamaran", "[005 010 024 084 090 0a5 > +c00]"},
    {"surfboard", "~051 051 051 051 > 431 450 471 452 > +400 > c52"},
    {"kayak with a cockpit",
     "~054 054 054 054 > 434 450 474 455 > +400 > c54, 434 455 855 834, 474 455 855 874"},
    {"submarine", "~055 055 055 055 > 333-377 > +600 > f55, [337 377 977 937 > 44a 46a 86a 84a]"},
    {"barge", "[003 010 050 063 | +c00]"},
    {"ship with a bridge",
     "[003 020 040 063 > 503 510 550 563 > +500 > f34 f32 f32 f34, [003-563 > 107-457]"},
};

inline const std::vector<Kind> kVehicles = {
    {"car in outline", "[001 003 304 506 906 b04 d03 d01 > +060]"},
    {"car", "[001-d61 > +002, 003-463, b03-d63, 403-b63 > 516-956]"},
    {"car with its bonnet open", "[001-d61 > +002, 403 463 167 107, b03-d63, 403-b63 > 516-956]"},
    {"pickup", "[001-d61 > +002, 003-263, 203-663 > 316-656]"},
    {"van with an open tailgate",
     "t39 001 003 205 307 | +060, c61-001, 307-c67, 001 003 205 307 c07 c01, 061 063 265 367 c67 "
     "c61, c07 c67 ^6"},
    {"bus", "[000 003 016 056 063 060 > +300 > +300 > +300 > +300]"},
    {"caravan", "[002 005 107 907 a05 a02 > +060]"},
    {"sledge", "~000 040 | +400 | +400 | +302 | +003"},
    {"slide with side boards",
     "~008 048 | 404 444 | 801 841 | +400, ~008 00a | 404 406 | 801 803 | +400, ~048 04a | 444 446 "
     "| 841 843 | +400"},
    {"aeroplane", "[084-0a6 > 573-5b7 > +400 > g84-ga6], [573-977 > 704-905], [5b3-9b7 > 7i4-9i5]"},
    {"flying wing", "~[001 300 601 302 > +250 > 6c1 7c1 9c1 7c2]"},
    {"wing with a winglet",
     "~[001 300 601 302 > 481 580 781 582, 481 580 781 582 > 5a7 6a7 7a7 6b7]"},
    {"saddle of a bicycle", "~044 044 044 | 534 545 554 | 914 946 974"},
    {"bucket of a digger", "[005 102 400 701 804 | +060], 814 824 a25 a15, 844 854 a55 a45"},
};

inline const std::vector<Kind> kTools = {
    {"glove",
     "000-806, 010-816, 000-016, 800-812, 804-816, 802-814 > b05-b16], 006-216 > 00b-11b], 206-416 "
     "> 20c-31c], 406-616 > 50c-61c], 606-816 > 70a-81a]"},
    {"trousers", "00a-84a > -004, 006-446 > 100-330, 406-846 > 500-730"},
    {"shirt",
     "400-c40 > +006, 406-c0a, 446-c4a, 406-44a > 015-038, c06-c4a > g15-g38, 64a-40a, c4a-a0a"},
    {"shoe", "[010 400 900 b10 b30 940 440 030 > 014 403 902 b12 b32 942 443 034"},
    {"boot", "[000 400 930 460 060 > 003 403 932 463 063, 403 932 463, 003-463 > +006"},
    {"spoon", "~050 050 050 | 241 250 261 | +200 | 651 651 652"},
    {"telephone handset", "[000-034 > +300 > 402-434 > +500 > a00-a34 > +300]"},
    {"computer mouse", "[010 013 035 053 050 > 400 404 437 464 460 > 910 912 934 952 950]"},
    {"electric iron", "[000 060 930 > 011 051 731]"},
    {"screen on a stand", "[003-c0b > 013-c1b > 415-819 > 435-839], [415-835 > 300-950]"},
    {"guitar", "[510 d10 e50 cb0 ch0 6h0 6b0 450 > +004], [6h0-ch4 > 8m2-am4]"},
    {"piano with its lid up", "[000 900 940 6a0 0c0 > +002, 002 707 747 5a5 0c2"},
    {"chair shell",
     "~000 080 | +500 | +205 | +105, ~000 003 | 500 504 | 705 607, ~080 083 | 580 584 | 785 687"},
    {"kite", "050 451 480, 480 451 850, 850 451 400, 400 451 050"},
    {"star lantern",
     "444-884 > 660, 448-888 > 66c, 444-848 > 606, 484-888 > 6c6, 444-488 > 066, 844-888 > c66"},
};

inline const std::vector<Trade> kTrades = {
    {"sheets", true, kSheets},
    {"cartons with flaps", false, kCartons},
    {"boxes and cases", false, kBoxes},
    {"pipes", false, kPipes},
    {"drilled plates", false, kPlates},
    {"frames and walls with an opening", false, kFrames},
    {"things of blocks", false, kBlocks},
    {"turned things", false, kTurned},
    {"vessels and pipes with branches", false, kBranched},
    {"buildings", false, kBuildings},
    {"boats", false, kBoats},
    {"vehicles", false, kVehicles},
    {"clothes, tools and instruments", false, kTools},
};

}  // namespace krModeling::sketches
