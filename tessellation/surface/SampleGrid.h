#pragma once

#include "kr/vector.h"
#include "krGeom/CompactMesh.h"
#include "tessellation/TessellationProperties.h"
#include "tessellation/surface/SurfaceQuadAllocator.h"

// Sampling that is not adaptive: a list of u parameters times a list of v parameters.
namespace krTess {

struct SampleGrid {
  kr::vector<double> uParams, vParams;
  kr::vector<SurfaceSample> samples;  // row after row

  SurfaceSample& at(int i, int j) { return samples[j * uParams.size() + i]; }
};

// Places the parameters as the sample type and count of the properties say, none closer than the
// tolerance, and evaluates them. False for a surface without area.
bool sampleSurfaceFixed(const krNQ::nqCompactSurface& surface, bool flipNormals,
                        const TessellationProperties& properties, double tolerance,
                        SampleGrid& grid);

// The same for nU by nV samples over the whole domain.
bool sample_surface_fixed_domain(const krNQ::nqCompactSurface& surface, bool flipNormals, int nU,
                                 int nV, kr::vector<SurfaceSample>& samples,
                                 kr::vector<double>& uParams, kr::vector<double>& vParams,
                                 double tolerance);

// Evaluates the grid's parameters, and marks the samples on boundaries, seams and poles.
void sampleSurfaceGrid(const krNQ::nqCompactSurface& surface, bool flipNormals, SampleGrid& grid);

// Is the surface smooth across the line u = value (axis 0) or v = value (axis 1)?
bool isIsoLineTangentContinuous(const krNQ::nqCompactSurface& surface, int axis, double value);

// Two triangles for each cell, one at a pole. False unless the mesh is empty and gets a triangle.
bool meshSampleGrid(SampleGrid& grid, bool strips, krGeom::CompactMesh* mesh);

// A tree with one leaf for each cell. It points into the grid's samples.
SurfaceQuad* buildGridQuadTree(SampleGrid& grid, SurfaceQuadAllocator& allocator);

}  // namespace krTess
