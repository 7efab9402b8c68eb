#pragma once

#include "image/ReflectionMap.h"

// Write intermediate data of the lighting into files of the current folder, to look at it. A file
// that can't be made is skipped, and so is an empty reflection map.

using ReflectionMapImage = krImage::TypedImage<krImage::SH10>;

// Coefficients as "<prefix>.shrm", and up to a band on the faces of a cube as "<prefix>_nx.shrm"
// and so on. The second text is not used.
void printshrms(const char* prefix, const char*, int highestBand, const ReflectionMapImage& map,
                double scale);

// The light toward a viewer for every normal: "tmp.ppm"; the map itself for that viewer:
// "tmpref.ppm".
void dumpimage(const ReflectionMapImage& map, double x, double y, double z, double scale);
void dumpimageref(const ReflectionMapImage& map, double x, double y, double z, double scale);

// A mirroring ball: "tmpvexosphere.ppm", and with a border "tmp3D.ppm" or "tmpfreq.ppm"; for every
// highest band from 0 to 10 one picture, "tmp3D0.ppm" and so on. The arrays and the number beside
// them are not used.
void dumpreflectionsphere(const ReflectionMapImage& map, double x, double y, double z,
                          int highestBand, double scale);
void dumpimagesphere(const void*, const void*, const void*, const ReflectionMapImage& map, double x,
                     double y, double z, bool flag, int, double scale);
void dumpimagesphereall(const void*, const void*, const void*, const ReflectionMapImage& map,
                        double x, double y, double z, bool flag, int, double scale);

// An image as "<name>.ppm", bottom row first; the flag scales by 255.
void dumpImage(const char* name, const krImage::TypedImage<krImage::FloatPixel3<float>>& image,
               bool scaled);
