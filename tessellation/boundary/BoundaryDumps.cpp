// The members of the boundary classes that write files for diagnosis. Tessellation never calls
// them.
#include <memory>
#include <set>

#include "krNQ/NQShared.h"
#include "krString/CString.h"
#include "nq/nq_curve.h"
#include "nq/nq_surface.h"
#include "nq/nq_topo.h"
#include "tessellation/boundary/ShellTesselation.h"

namespace krTess {

namespace {

// The result owns its text. Callers take asChar() from the temporary inside a call, which keeps it
// alive until that call returns.
template <class... Arguments>
krString::CString formatted(const char* format, const Arguments&... arguments) {
  krString::CString text;
  text.format(format, arguments...);
  return text;
}

// `line` gives the text for a sample and its position.
template <class Line>
void writeLineStrip(std::FILE* file, const kr::vector<BoundarySample>& samples, Line line) {
  if (!file) return;
  // The size is written ahead of the vertices, so `line` must give exactly one line of text for
  // each sample.
  std::fprintf(file,
               "tesselation {\n  type { \"curve\" }\n  crv_line_strip {\n    size { %d }\n"
               "    vertices {\n",
               samples.size());
  for (int i = 0; i < samples.size(); ++i) std::fputs(line(*samples[i], i).asChar(), file);
  std::fputs("    }\n  }\n}\n", file);
}

template <class Write>
void writeFile(const char* path, Write write) {
  // Closes the file on every way out. If it can't be opened, the pointer is null, nothing is
  // written and nobody is told. An existing file is overwritten.
  const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file(std::fopen(path, "wb"), std::fclose);
  if (file) write(file.get());
}

void writeRecord(const nq_ob* object, std::FILE* file) {
  // Lets callers pass on what they got without testing it, such as an image that was never made.
  if (!object || !file) return;
  nq_box(object);
  nq_write(object, file);
}

// The edge's (u, v) curve as it lies on the surface.
void writeImage(const nq_tedge* edge, std::FILE* file) {
  constexpr double kGoodToLookAt = 0.01;
  double domain[2];
  if (nq_domain(edge->pcrv, domain) != 0) return;
  // Stays null if no image is made, and writeRecord() then skips it. The temporary handle below
  // lasts until the record is written.
  nq_spline* image = nullptr;
  rma_pushforward(nq_srf_of_face(nq_face_of_te(edge)), edge->pcrv, domain[0], domain[1],
                  kGoodToLookAt, 0, &image);
  writeRecord(krNQ::NQSharedHandle<nq_spline>(image).get(), file);
}

// The index goes into each name, so face 3 gives tess_boundary_3_2d.tt and its companions,
// relative to the working directory. It counts from 0, while the face numbers in the reports of
// checkBoundaries() count from 1.
void dumpFace(const ShellFaceTesselation& face, int i) {
  const auto write = [i](const char* name, auto content) {
    writeFile(formatted(name, i).asChar(), content);
  };
  write("tess_boundary_%d_2d.tt", [&](std::FILE* file) { face.dumpBoundaries(file, true); });
  write("tess_boundary_%d_3d.tt", [&](std::FILE* file) { face.dumpBoundaries(file, false); });
  write("tess_boundary_%d_2d.nq", [&](std::FILE* file) { face.writeBoundaryCurves(file, true); });
  write("tess_face_%d_3d.nq", [&](std::FILE* file) {
    writeRecord(face.getFace(), file);
    face.writeBoundaryCurves(file, false);
  });
  // Unlike the file before, this one shows the (u, v) curves carried onto the surface. Comparing
  // the two shows how far an edge's curve in space lies from its image.
  write("tess_face_%d_2d.nq", [&](std::FILE* file) {
    writeRecord(face.getFace(), file);
    face.forEachEdge([file](const ShellEdgeTesselation& edge) {
      if (nq_edge_of_te(edge.getEdge())) writeImage(edge.getEdge(), file);
    });
  });
}

}  // namespace

void ShellEdgeTesselation::writeCurve(std::FILE* file, bool uv) const {
  writeRecord(uv ? m_edge->pcrv : nq_edge_of_te(m_edge), file);
}

// Writes the samples of this edge alone, each as its position followed by its parameter.
void ShellEdgeTesselation::dump(std::FILE* file) const {
  writeLineStrip(file, m_samples, [](const BoundaryUVPoint& s, int) {
    return formatted("      %f %f %f %f\n", s.point().x, s.point().y, s.point().z,
                     s.getParameter());
  });
}

void ShellBoundaryTesselation::writeCurves(std::FILE* file, bool uv) const {
  for (const auto& edge : m_edges) edge->writeCurve(file, uv);
}

void ShellBoundaryTesselation::dump(std::FILE* file, bool uv) {
  writeLineStrip(file, getPoints(), [uv](const BoundaryUVPoint& s, int i) {
    const krLinear::Point& p = s.point();
    // Equal addresses in two lines of a dump mean that the samples share that vertex, which equal
    // coordinates alone wouldn't prove.
    const krString::CString addresses = formatted("bndPtr: 0x%p vert: 0x%p vertUV: 0x%p", &s,
                                                  s.getVertex().get(), s.getVertexUV().get());
    const krString::CString flags = formatted("edge:%d seam:%d pole:%d imprint:%d", s.isEdge(),
                                              s.isSeam(), s.isPole(), s.isImprint());
    // Ahead of the semicolon stand the coordinates to draw and the index of the sample, behind it
    // the details for the reader.
    if (!uv)
      return formatted("%f %f %f %d ; uv: %f %f %s %s\n", p.x, p.y, p.z, i, s.uv().x, s.uv().y,
                       addresses, flags);
    // The third coordinate is a constant 0, so that the loop is drawn flat in the (u, v) plane.
    return formatted("%f %f 0 %d ; xyz: %.2f %.2f %.2f t:%.4f %s edge: 0x%p %s refine:%d\n",
                     s.uv().x, s.uv().y, i, p.x, p.y, p.z, s.getParameter(), addresses,
                     s.getOwner(), flags, s.isRefine());
  });
}

// All loops go into the same file, one strip after the other, in the order of the face.
void ShellFaceTesselation::dumpBoundaries(std::FILE* file, bool uv) const {
  for (const auto& loop : m_loops) loop->dump(file, uv);
}

void ShellFaceTesselation::writeBoundaryCurves(std::FILE* file, bool uv) const {
  for (const auto& loop : m_loops) loop->writeCurves(file, uv);
}

void ShellFaceTesselation::writeFace(const char* path) const {
  writeFile(path, [this](std::FILE* file) { writeRecord(m_face, file); });
}

void ShellTesselation::dumpBoundaries() const {
  for (int i = 0; i < m_faces.size(); ++i) dumpFace(*m_faces[i], i);
  writeFile("tess_face_twins.nq", [this](std::FILE* file) {
    // Shared by all faces, because twins may belong to different ones. For twins A and B, reaching
    // A records A and writes both; reaching B finds A recorded and returns.
    std::set<const nq_tedge*> written;
    for (const auto& face : m_faces) {
      face->forEachEdge([&](const ShellEdgeTesselation& edge) {
        const nq_tedge *own = edge.getEdge(), *twin = own->twin;
        // Edges without a twin have nothing to be compared with and are left out.
        if (!twin || written.contains(twin)) return;
        written.insert(own);
        writeImage(own, file);
        writeImage(twin, file);
      });
    }
  });
}

}  // namespace krTess
