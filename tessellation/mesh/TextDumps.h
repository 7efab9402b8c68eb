#pragma once

#include <cstdio>
#include <memory>

#include "krGeom/CompactMesh.h"
#include "krLinear/Matrix.h"
#include "krOS/Filename.h"
#include "tessellation/ResultRecords.h"

// Tessellations as text, for inspection: "tesselation { ... }" blocks of the types "curve",
// "surface" (one face) and "shell", with six decimals and a "." in every locale. A null file, or
// one that can't be opened or written, is passed over in silence. A matrix applies to points and
// normals unless `isIdentity`. Null faces keep their number and have no content.
namespace krTess {

void write_kanvas_tt_curve_tess(std::FILE* file, const CurveData& data);
void write_kanvas_tt_curve_tess(std::FILE* file, const CurveData& data,
                                const krLinear::AffineMatrix& matrix, bool isIdentity);
void write_kanvas_tt_curve_tess(const krOS::Filename& path, const CurveData& data);
// The library has no display of its own, so this shows nothing.
inline void draw_kanvas_tt_curve_tess(const CurveData&) {}

void write_kanvas_tt_face_tess(std::FILE* file, const kr::vector<const FaceData*>& faces);
void write_kanvas_tt_face_tess(std::FILE* file, const FaceData* face);
void write_kanvas_tt_face_tess(const krOS::Filename& path,
                               const kr::vector<const FaceData*>& faces);
void write_kanvas_tt_face_tess(const krOS::Filename& path, const FaceData* face);

void write_kanvas_tt_face_tess(std::FILE* file, const kr::vector<const CompactFaceData*>& faces,
                               const krLinear::AffineMatrix& matrix, bool isIdentity);
void write_kanvas_tt_face_tess(std::FILE* file, const kr::vector<const CompactFaceData*>& faces);
void write_kanvas_tt_face_tess(const krOS::Filename& path,
                               const kr::vector<const CompactFaceData*>& faces);

// The triangles, the normals as short lines, and the triangles in (u, v). Nothing for a mesh whose
// vertices lack normals or uvs.
void write_kanvas_tt_compact_mesh(const krOS::Filename& path, const krGeom::CompactMesh& mesh);
// The loops as Tess2dConstrainedTriangulate takes them, each as a curve.
void write_kanvas_tt_cdt_boundaries(const krOS::Filename& path,
                                    const kr::vector<krLinear::Point2>& points,
                                    const kr::vector<int>& indices,
                                    const kr::vector<int>& loopSizes);

// Calls write(file) if the file can be made.
template <class Write>
void writeDumpFile(const krOS::Filename& path, const Write& write) {
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(
      std::fopen(krOS::systemPath(path.getPath()).asChar(), "wbe"), std::fclose);
  if (file) write(file.get());
}

}  // namespace krTess
