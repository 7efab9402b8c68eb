#pragma once

#include <cfloat>

#include "krOS/DebugChannel.h"
#include "krString/CString.h"

// Bakes ambient occlusion, the share of the sky that a point sees, by casting rays: 1 is open and 0
// is covered. See computeAttributes.h for values at vertices and computeTextures.h for textures.
namespace krOcclusion {

struct Options {
  int maxVerticesPerVoxel = 16;    // carried for the caller, who builds the Octree
  int numSamples = 128;            // rays from each point
  int filterSize = 5;              // of the blur of textures, in texels
  bool sumOpenDirections = false;  // asks for directions instead of values: none is written
  bool useChordLength = false;     // spreads texels evenly over a NURBS surface, not its domain
  // Rays start this far above their point. With less than the meshes deviate from their surfaces,
  // round parts shade themselves.
  float normalOffset = 0;
  float backfaceCullDistance = 0;  // back faces that are nearer don't count
  float minCosine = 0.02f;  // rays spread evenly over the directions up to this from the normal

  bool useFalloff = false;
  float dropoffDistance = FLT_MAX;      // carried for the caller's function
  double (*falloff)(double) = nullptr;  // what a hit at a distance weighs; cut to 0 to 1

  bool useHammersley = true;    // these are the only directions there are, whatever it says
  bool coherentPackets = true;  // similar rays run in a row, which is faster
  bool useMeshUvRange = false;  // a texture covers the uvs of its mesh, not the surface's domain
  bool sampleCulling = false;   // only texels on or beside the mesh are sampled

  // Instead of numSamples: rays are cast, four at a time, until the last estimates agree.
  bool adaptive = false;
  float adaptiveTolerance = 0.01f;
  int adaptiveWindow = 6;
  int adaptiveMinSamples = 24;
  int adaptiveMaxSamples = 1024;
};

// Rounds numSamples up to whole packets of four.
void validateOptions(Options& options);

const krString::CString& valueAttrName();  // the channel of values on a grid of texels
// How far inside its domain the outer texels of a grid lie, in texels.
inline float getSampleOffset() { return -0.9f; }
krOS::DebugChannel& debugChannel();  // times and statistics

}  // namespace krOcclusion
