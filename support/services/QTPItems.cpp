/*
 * Defines the table that gives each item of a usage report its place, its type of value and its
 * key. The rows form three tiers: 0 to 5 are waypoints, 6 to 20 are states and 21 to 94 are
 * attributes. A row's parent is the index of a row in the tier above, and its key is the parent's
 * key with one more part. Row 26, for example, has parent 7, "TLV.STARTUP.HARDWARE", whose own
 * parent is 0, "TLV.STARTUP". Only attributes have a type of value.
 */
#include "support/services/QTPItems.h"

namespace krSupport {

// Each row's first number must equal its position, because `QTPWaypoint` and `QTPItem` name rows
// by number: `kQTPStereo` is 57, the row of "TLV.SCENE.RENDERING.STEREO". A row put in the middle
// moves all later ones, so their indexes, any parent numbers that point at them and the enum
// values have to move too. A row added at the end takes index 95 and needs `kQTPItemCount` raised
// to 96. If the count is raised without a row, the code still compiles, but the last entry has
// parent 0 and a null key; a row too many doesn't compile.
const QTPItemInfo sQTPItems[kQTPItemCount] = {
    {0, -1, kQTPNoValue, u"TLV.STARTUP"},
    {1, -1, kQTPNoValue, u"TLV.SCENE"},
    {2, -1, kQTPNoValue, u"TLV.IMPORT"},
    {3, -1, kQTPNoValue, u"TLV.SESSION"},
    {4, -1, kQTPNoValue, u"TLV.HELP"},
    {5, -1, kQTPNoValue, u"TLV.SHUTDOWN"},

    {6, 0, kQTPNoValue, u"TLV.STARTUP.PRODUCT"},
    {7, 0, kQTPNoValue, u"TLV.STARTUP.HARDWARE"},
    {8, 0, kQTPNoValue, u"TLV.STARTUP.DEVICES"},
    {9, 0, kQTPNoValue, u"TLV.STARTUP.OS"},
    {10, 0, kQTPNoValue, u"TLV.STARTUP.MODE"},
    {11, 0, kQTPNoValue, u"TLV.STARTUP.MISC"},
    {12, 1, kQTPNoValue, u"TLV.SCENE.FILE"},
    {13, 1, kQTPNoValue, u"TLV.SCENE.STATS"},
    {14, 1, kQTPNoValue, u"TLV.SCENE.RENDERING"},
    {15, 1, kQTPNoValue, u"TLV.SCENE.IMPORT"},
    {16, 1, kQTPNoValue, u"TLV.SCENE.MISC"},
    {17, 2, kQTPNoValue, u"TLV.IMPORT.INFO"},
    {18, 3, kQTPNoValue, u"TLV.SESSION.USAGE"},
    {19, 4, kQTPNoValue, u"TLV.HELP.ACCESS"},
    {20, 5, kQTPNoValue, u"TLV.SHUTDOWN.USAGE"},

    {21, 6, kQTPString, u"TLV.STARTUP.PRODUCT.CUT"},
    {22, 6, kQTPString, u"TLV.STARTUP.PRODUCT.NAME"},
    {23, 6, kQTPString, u"TLV.STARTUP.PRODUCT.LANG"},

    {24, 7, kQTPString, u"TLV.STARTUP.HARDWARE.GPU"},
    {25, 7, kQTPString, u"TLV.STARTUP.HARDWARE.CPU"},
    {26, 7, kQTPNumber, u"TLV.STARTUP.HARDWARE.RAM_SIZE"},  // megabytes

    {27, 8, kQTPBoolean, u"TLV.STARTUP.DEVICES.SPACE_MOUSE"},
    {28, 8, kQTPBoolean, u"TLV.STARTUP.DEVICES.GAME_CONTROLLER"},
    {29, 8, kQTPBoolean, u"TLV.STARTUP.DEVICES.TABLET"},

    {30, 9, kQTPString, u"TLV.STARTUP.OS.NAME"},
    {31, 9, kQTPBoolean, u"TLV.STARTUP.OS.3G_FLAG"},

    {32, 10, kQTPString, u"TLV.STARTUP.MODE.PRESENTATION_MODE"},  // none, present or headless
    {33, 10, kQTPString, u"TLV.STARTUP.MODE.RENDERING_MODE"},

    {34, 11, kQTPString, u"TLV.STARTUP.MISC.PLUG_IN"},

    {35, 12, kQTPNumber, u"TLV.SCENE.FILE.SIZE"},  // megabytes

    {36, 13, kQTPNumber, u"TLV.SCENE.STATS.EXTENT_MINX"},
    {37, 13, kQTPNumber, u"TLV.SCENE.STATS.EXTENT_MINY"},
    {38, 13, kQTPNumber, u"TLV.SCENE.STATS.EXTENT_MINZ"},
    {39, 13, kQTPNumber, u"TLV.SCENE.STATS.EXTENT_MAXX"},
    {40, 13, kQTPNumber, u"TLV.SCENE.STATS.EXTENT_MAXY"},
    {41, 13, kQTPNumber, u"TLV.SCENE.STATS.EXTENT_MAXZ"},
    {42, 13, kQTPNumber, u"TLV.SCENE.STATS.NUM_OBJECTS"},
    {43, 13, kQTPNumber, u"TLV.SCENE.STATS.NUM_MATERIALS"},
    {44, 13, kQTPNumber, u"TLV.SCENE.STATS.NUM_XRITE_MATERIALS"},
    {45, 13, kQTPNumber, u"TLV.SCENE.STATS.NUM_NACRENE_MATERIALS"},
    {46, 13, kQTPNumber, u"TLV.SCENE.STATS.NUM_LUMIVIST_MATERIALS"},
    {47, 13, kQTPNumber, u"TLV.SCENE.STATS.NUM_TRIANGLES"},  // of all levels of detail
    {48, 13, kQTPBoolean, u"TLV.SCENE.STATS.USING_XRITE_MATERIALS"},
    {49, 13, kQTPString, u"TLV.SCENE.STATS.ENVIRONMENTS"},
    {50, 13, kQTPString, u"TLV.SCENE.STATS.VISUAL_STYLE"},  // with their occurrences

    {51, 14, kQTPBitfield, u"TLV.SCENE.RENDERING.HW_OR_RT"},  // hardware, ray tracing
    {52, 14, kQTPAverageNumber, u"TLV.SCENE.RENDERING.RT_FPS"},
    {53, 14, kQTPAverageNumber, u"TLV.SCENE.RENDERING.HW_FPS"},
    {54, 14, kQTPBitfield, u"TLV.SCENE.RENDERING.MODE"},  // presenting, editing
    {55, 14, kQTPBoolean, u"TLV.SCENE.RENDERING.AMBIENT_CALC"},
    {56, 14, kQTPAccumulatedNumber, u"TLV.SCENE.RENDERING.AMBIENT_TIME"},
    {57, 14, kQTPBoolean, u"TLV.SCENE.RENDERING.STEREO"},
    {58, 14, kQTPBoolean, u"TLV.SCENE.RENDERING.RT_CLUSTER_REQUESTED"},
    {59, 14, kQTPBoolean, u"TLV.SCENE.RENDERING.RT_CLUSTER_FAILED"},
    {60, 14, kQTPBoolean, u"TLV.SCENE.RENDERING.MULTI_MACHINE_DISPLAY"},

    {61, 15, kQTPAccumulatedNumber, u"TLV.SCENE.IMPORT.UPDATE_FROM_STATUS"},

    {62, 16, kQTPNumber, u"TLV.SCENE.MISC.SAVE_IMG_SIZE"},  // megabytes
    {63, 16, kQTPBoolean, u"TLV.SCENE.MISC.SHOW_CUSTOM_UI"},
    {64, 16, kQTPBoolean, u"TLV.SCENE.MISC.USING_HELM_DIAL"},
    {65, 16, kQTPBoolean, u"TLV.SCENE.MISC.USING_NAVIGATION_BAR"},
    {66, 16, kQTPBoolean, u"TLV.SCENE.MISC.CREATING_WALK_ZONE"},
    {67, 16, kQTPBoolean, u"TLV.SCENE.MISC.USING_SIDE_BY_SIDE"},
    {68, 16, kQTPString, u"TLV.SCENE.MISC.PUBLISH_IMAGE_TYPE"},
    {69, 16, kQTPString, u"TLV.SCENE.MISC.PUBLISH_MOVIE_TYPE"},
    {70, 16, kQTPAccumulatedNumber, u"TLV.SCENE.MISC.PUBLISH_WEB_PRESENTATION"},
    {71, 16, kQTPAccumulatedNumber, u"TLV.SCENE.MISC.NUM_EXPORT_IMAGE"},
    {72, 16, kQTPAccumulatedNumber, u"TLV.SCENE.MISC.NUM_EXPORT_MOVIE"},
    {73, 16, kQTPAccumulatedNumber, u"TLV.SCENE.MISC.NUM_EXPORT_YOUTUBE"},
    {74, 16, kQTPAccumulatedNumber, u"TLV.SCENE.MISC.NUM_EXPORT_PPT"},
    {75, 16, kQTPNumber, u"TLV.SCENE.MISC.EXPORT_PIXEL_COUNT"},
    {76, 16, kQTPBoolean, u"TLV.SCENE.MISC.PUBLISH_TO_CLOUD"},
    {77, 16, kQTPBoolean, u"TLV.SCENE.MISC.PUBLISH_TO_YOUTUBE"},
    {78, 16, kQTPBoolean, u"TLV.SCENE.MISC.USING_BLOOM"},
    {79, 16, kQTPString, u"TLV.SCENE.MISC.MEASUREMENT_TYPE"},
    {80, 16, kQTPBoolean, u"TLV.SCENE.MISC.USING_STORYBOARD"},
    {81, 16, kQTPBoolean, u"TLV.SCENE.MISC.USING_ALTERNATIVE"},
    {82, 16, kQTPBoolean, u"TLV.SCENE.MISC.THROUGH_FERRO"},  // a partner started us
    {83, 16, kQTPString, u"TLV.SCENE.MISC.PERFORMANCE_QUALITY_SETTING"},

    {84, 17, kQTPString, u"TLV.IMPORT.INFO.TYPES"},
    {85, 17, kQTPString, u"TLV.IMPORT.INFO.TESSELLATION_SCRIPTS"},
    {86, 17, kQTPNumber, u"TLV.IMPORT.INFO.IMPORT_TIME"},  // until the scene is drawn
    {87, 17, kQTPNumber, u"TLV.IMPORT.INFO.NUM_CONSTRAINTS"},
    {88, 17, kQTPString, u"TLV.IMPORT.INFO.UP_AXIS"},  // for each type of file
    {89, 17, kQTPNumber, u"TLV.IMPORT.INFO.NUM_SHOTS_SELECTION"},

    {90, 18, kQTPNumber, u"TLV.SESSION.USAGE.TIME_ELAPSED"},
    {91, 18, kQTPNumber, u"TLV.SESSION.USAGE.MAX_CLIENT_COUNT"},
    {92, 18, kQTPBoolean, u"TLV.SESSION.USAGE.IS_HOST"},

    {93, 19, kQTPBoolean, u"TLV.HELP.ACCESS.LOCATION_ONLINE"},

    {94, 20, kQTPAccumulatedNumber, u"TLV.SHUTDOWN.USAGE.NSCENE_OPENED"},
};

}  // namespace krSupport
