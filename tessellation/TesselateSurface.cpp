/*
 * Turns a surface into a mesh by one of two routes: adaptive subdivision, or a fixed grid that is
 * first sampled and then meshed. The mesh exists from construction on and starts empty, so compute
 * can report its counts even when neither route ran. The record form is built from the mesh on
 * first demand.
 */
#include "tessellation/TesselateSurface.h"

#include "krOS/AppOutput.h"
#include "tessellation/EvalContext.h"
#include "tessellation/surface/SampleGrid.h"
#include "tessellation/surface/TessSurfaceTovra.h"

namespace krTess {

TesselateSurface::TesselateSurface(const krNQ::nqCompactSurface& surface,
                                   const TessellationProperties& properties, bool flipNormals)
    : Tesselator(properties),
      m_surface(surface),
      m_flipNormals(flipNormals),
      m_mesh(new krGeom::CompactMesh) {
  surface.setReallyRational(kEqualWeightsTol);
}

TesselateSurface::~TesselateSurface() {
  // Null until getSurfaceData has run, which delete accepts. After releaseSurfaceData the records
  // must survive this object.
  if (m_ownsData) delete m_data;
}

bool TesselateSurface::compute() {
  const krOS::AppOutput& output = krOS::AppOutput::getInstance();
  output(2, "\n--------------------\nTessellate surface:\n");
  bool done = false;
  if (getTessellationType() == kTessellationOn && m_surface.nU > 0 && m_surface.dim == 3)
    done = isAdaptive() ? TessSurfaceTovra(*this).compute() : computeFixed();
  output(2, "    %d vertices and %d triangles\n", m_mesh->getNumVertices(),
         m_mesh->getNumTriangles());
  return done;
}

bool TesselateSurface::computeFixed() {
  constexpr double kEqualParametersTol = 1e-10;  // only repeated knots are to be thinned out
  SampleGrid grid;
  // A failed sampling skips the meshing, so the mesh stays empty.
  return sampleSurfaceFixed(m_surface, m_flipNormals, *this, kEqualParametersTol, grid) &&
         meshSampleGrid(grid, getGenerateStrips(), m_mesh.get());
}

const FaceData& TesselateSurface::getSurfaceData() {
  if (!m_data) m_data = createFaceData(m_mesh.get());
  return *m_data;
}

}  // namespace krTess
