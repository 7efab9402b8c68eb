#include "modelbase/nurbs/payload_packets.h"

#include <algorithm>
#include <cmath>
#include <unordered_map>

#include "krNQ/packets.h"
#include "krNQ/shells.h"
#include "modelbase/tpf/tpf_interface.h"
#include "modelbase/tpf/tpf_packet_registry.h"
#include "nq/Ring.h"
#include "nq/nq_curve.h"

// A shell is written record by record, parts ahead of their owners, each with all its links.
//
// Links from a file can't be trusted, so they never become pointers as they stand. A record that
// was read waits unlinked, with the numbers of its parts and of its successor. The shell's packet
// then assembles the shell from the top, and can take each record only once. What nobody takes is
// freed with the read interface.

namespace krModelDefn {
namespace {

using krNQ::nqCompactSpline;
using krNQ::nqCompactSurface;
using nqi::Ring;

constexpr char kCompactSplineType[] = "kr.components.tovra.nurbs.compactSpline";
constexpr char kSplineType[] = "kr.components.tovra.nurbs.spline";
constexpr char kCompactSurfaceType[] = "kr.components.tovra.nurbs.compactSurface";
constexpr char kSurfaceType[] = "kr.components.tovra.nurbs.surface";
constexpr char kCurveType[] = "kr.components.tovra.nurbs.curve";
constexpr char kEdgeType[] = "kr.components.tovra.nurbs.tedge";
constexpr char kBoundaryType[] = "kr.components.tovra.nurbs.boundary";
constexpr char kFaceType[] = "kr.components.tovra.nurbs.face";
constexpr char kShellType[] = "kr.components.tovra.nurbs.shell";

// ---- Writing

void writeLinks(ioWriteContext& out, std::initializer_list<const void*> links) {
  for (const void* link : links) out.writeReference(link, false);
}

void writeInts(ioWriteContext& out, std::initializer_list<int> values) {
  for (int value : values) out.writeInt(value);
}

void writeSpline(ioWriteContext& out, const nq_spline* spline) {
  out.startPacket(kSplineType, spline);
  krNQ::writeBody(out, nqCompactSpline(spline));
  out.startSubPacket();
  out.writeInt(spline->tag);
  writeLinks(out, {spline->next, spline->prev});
  out.endSubPacket();
  out.endPacket();
}

void writeCurve(ioWriteContext& out, const nq_curve* curve) {
  if (!curve) return;
  for (const nq_spline* spline : Ring(curve->first)) writeSpline(out, spline);
  out.startPacket(kCurveType, curve);
  writeInts(out, {curve->dim, nqi::length(curve->first), curve->form});
  writeLinks(out, {curve->first});
  out.endPacket();
}

void writeEdge(ioWriteContext& out, const nq_tedge* edge) {
  writeCurve(out, edge->crv);
  writeCurve(out, edge->pcrv);
  out.startPacket(kEdgeType, edge);
  writeLinks(out, {edge->next, edge->prev, edge->bnd, edge->crv});
  out.writeDouble(edge->tol);
  writeInts(out, {edge->rev, edge->mate});
  writeLinks(out, {edge->pcrv});
  out.writeInt(edge->sing);
  out.writeDouble(edge->ptol);
  writeLinks(out, {edge->twin});
  out.endPacket();
}

void writeBoundary(ioWriteContext& out, const nq_boundary* boundary) {
  for (const nq_tedge* edge : Ring(boundary->te)) writeEdge(out, edge);
  out.startPacket(kBoundaryType, boundary);
  writeLinks(out, {boundary->next, boundary->prev, boundary->face});
  out.writeInt(boundary->hole);
  writeLinks(out, {boundary->te});
  out.endPacket();
}

void writeSurface(ioWriteContext& out, const nq_surface* surface) {
  if (!surface) return;
  out.startPacket(kSurfaceType, surface);
  krNQ::writeBody(out, nqCompactSurface(surface));
  out.startSubPacket();
  writeInts(out, {surface->tag, surface->poleu, surface->polev});
  out.endSubPacket();
  out.endPacket();
}

void writeFace(ioWriteContext& out, const nq_face* face) {
  writeSurface(out, face->srf);
  for (const nq_boundary* boundary : Ring(face->bnd)) writeBoundary(out, boundary);
  out.startPacket(kFaceType, face);
  writeLinks(out, {face->next, face->prev, face->sh, face->srf});
  writeInts(out, {face->rev, face->act});
  writeLinks(out, {face->bnd});
  out.endPacket();
}

template <class Compact>
void writeCompact(ioWriteContext& out, const char* type, const Compact* object) {
  if (!object || out.isReferenceDefined(object)) return;
  out.startPacket(type, object);
  krNQ::writeBody(out, *object);
  out.endPacket();
}

// ---- Reading curves and surfaces

// `knots` points at the start of the domain, with `degree` more knots before it.
bool areSoundKnots(const double* knots, int numSpans, int degree) {
  if (numSpans < 1) return false;
  const double *first = knots - degree, *end = knots + numSpans + degree + 1;
  const auto falls = [](double a, double b) { return b < a - NQ_tol_knot; };
  return std::all_of(first, end, [](double knot) { return std::isfinite(knot); }) &&
         std::adjacent_find(first, end, falls) == end && knots[0] < knots[numSpans];
}

bool isSound(const nqCompactSpline& spline) {
  return areSoundKnots(spline.knots, spline.n, spline.deg);
}

bool isSound(const nqCompactSurface& surface) {
  return areSoundKnots(surface.knotsU, surface.nU, surface.degU) &&
         areSoundKnots(surface.knotsV, surface.nV, surface.degV);
}

template <class Compact>
kr::Reference<Compact> readBody(tpf_read_interface& in) {
  const kr::Reference object(new Compact);
  krNQ::readBody(in.context(), *object);
  return isSound(*object) ? object : nullptr;
}

template <class Compact>
void readCompact(tpf_read_interface& in) {
  in.define<Compact>(readBody<Compact>(in).get());
}

// ---- Reading the records of a shell

// A record that no shell has taken yet, and the reference numbers that came with it.
struct LooseRecord : krNQ::NQShared {
  explicit LooseRecord(nq_ob* object) : NQShared(object), unsound(!object) {}

  const bool unsound;  // a spline or surface that made no sense
  int next = 0;
  int parts = 0;     // the first of its ring of splines, edges or boundaries
  int geometry = 0;  // a face's surface, an edge's curve in space
  int uvCurve = 0, twin = 0;
};

LooseRecord& defineRecord(tpf_read_interface& in, nq_ob* object) {
  auto* record = new LooseRecord(object);
  in.define<LooseRecord>(record);
  return *record;
}

// The links to predecessor and owner follow from the others.
int readNextLink(ioReadContext& in) {
  const int next = in.readReference();
  in.readReference();
  in.readReference();
  return next;
}

void readSpline(tpf_read_interface& in) {
  const auto body = readBody<nqCompactSpline>(in);
  nq_spline* spline = body ? body->toNQ() : nullptr;
  LooseRecord& record = defineRecord(in, spline);
  const sub_packet group(in);
  const int tag = in.context().readInt();
  if (spline) spline->tag = tag;
  record.next = in.context().readReference();
}

void readSurface(tpf_read_interface& in) {
  const auto body = readBody<nqCompactSurface>(in);
  nq_surface* surface = body && body->dim == 3 ? body->toNQ() : nullptr;
  defineRecord(in, surface);
  if (!surface) return;
  const sub_packet group(in);
  for (int* value : {&surface->tag, &surface->poleu, &surface->polev}) in.context().readInt(*value);
}

void readCurve(tpf_read_interface& in) {
  ioReadContext& context = in.context();
  nq_curve* curve = nq_bld_crv(context.readInt());
  LooseRecord& record = defineRecord(in, curve);
  context.readInt();  // the splines are counted when they are taken
  const int form = context.readInt();
  if (curve) curve->form = form;
  record.parts = context.readReference();
}

void readEdge(tpf_read_interface& in) {
  ioReadContext& context = in.context();
  auto* edge = static_cast<nq_tedge*>(nq_create(NQ_K_TE));
  LooseRecord& record = defineRecord(in, edge);
  record.next = readNextLink(context);
  record.geometry = context.readReference();
  edge->tol = context.readDouble();
  edge->rev = context.readInt();
  edge->mate = context.readInt();
  record.uvCurve = context.readReference();
  edge->sing = context.readInt();
  edge->ptol = context.readDouble();
  record.twin = context.readReference();
}

void readBoundary(tpf_read_interface& in) {
  ioReadContext& context = in.context();
  auto* boundary = static_cast<nq_boundary*>(nq_create(NQ_K_BND));
  LooseRecord& record = defineRecord(in, boundary);
  record.next = readNextLink(context);
  boundary->hole = context.readInt();
  record.parts = context.readReference();
}

void readFace(tpf_read_interface& in) {
  ioReadContext& context = in.context();
  auto* face = static_cast<nq_face*>(nq_create(NQ_K_FACE));
  LooseRecord& record = defineRecord(in, face);
  record.next = readNextLink(context);
  record.geometry = context.readReference();
  face->rev = context.readInt();
  face->act = context.readInt();
  record.parts = context.readReference();
}

// Links the records of one shell. A link to nothing, to another kind or to what has an owner makes
// the file corrupt. Unsound geometry is only left out: one bad curve must not cost the whole model.
class ShellAssembly {
 public:
  explicit ShellAssembly(tpf_read_interface& in) : m_in(in) {}

  void assemble(nq_shell* shell, int firstFace) {
    takeRing(shell->face, firstFace, NQ_K_FACE,
             [&](nq_face* face, const LooseRecord& record) { assembleFace(face, record); });
    for (const auto& [record, edge] : m_edges) {
      const auto twin = m_edges.find(find(record->twin));
      if (twin != m_edges.end()) edge->twin = twin->second;
    }
    krNQ::nqPtrLoopFix(shell);  // the links back, and twins that aren't mutual
  }

 private:
  LooseRecord* find(int number) { return m_in.getObject<LooseRecord>(number); }

  // Null unless the record is there, free and of that kind.
  template <class Record>
  Record* take(int number, int kind) {
    LooseRecord* record = find(number);
    if (record && nq_id_object(record->get()) == kind)
      return static_cast<Record*>(record->release());
    if (number != 0 && !(record && record->unsound)) m_in.context().invalidPacket();
    return nullptr;
  }

  // False when the ring breaks off.
  template <class Record, class Assemble>
  bool takeRing(Record*& ring, int first, int kind, Assemble assembleOne) {
    int number = first;
    while (Record* part = take<Record>(number, kind)) {
      nqi::append(ring, part);
      const LooseRecord& record = *find(number);
      assembleOne(part, record);
      number = record.next == first ? 0 : record.next;
    }
    return number == 0;
  }

  void assembleFace(nq_face* face, const LooseRecord& record) {
    face->srf = take<nq_surface>(record.geometry, NQ_K_SRF);
    takeRing(
        face->bnd, record.parts, NQ_K_BND, [&](nq_boundary* boundary, const LooseRecord& ring) {
          takeRing(boundary->te, ring.parts, NQ_K_TE,
                   [&](nq_tedge* edge, const LooseRecord& links) { assembleEdge(edge, links); });
        });
  }

  void assembleEdge(nq_tedge* edge, const LooseRecord& record) {
    edge->crv = takeCurve(record.geometry, 3);
    edge->pcrv = takeCurve(record.uvCurve, 2);
    m_edges.emplace(&record, edge);
  }

  nq_curve* takeCurve(int number, int dimension) {
    nq_curve* curve = take<nq_curve>(number, NQ_K_CRV);
    if (!curve) return nullptr;
    bool fits = curve->dim == dimension;
    const bool whole =
        takeRing(curve->first, find(number)->parts, NQ_K_BS,
                 [&](nq_spline* spline, const LooseRecord&) { fits &= spline->dim == dimension; });
    if (!whole || !fits || !curve->first) nq_delete(&curve);
    return curve;
  }

  tpf_read_interface& m_in;
  std::unordered_map<const LooseRecord*, nq_tedge*> m_edges;
};

void readShell(tpf_read_interface& in) {
  auto* shell = static_cast<nq_shell*>(nq_create(NQ_K_SH));
  in.define<krNQ::NQShared>(new krNQ::NQShared(shell));
  shell->next = shell->prev = shell;  // a fit owns one shell, whatever ring that stood in
  readNextLink(in.context());
  shell->type = in.context().readInt();
  ShellAssembly(in).assemble(shell, in.context().readReference());
}

}  // namespace

void registerNurbsPayloadPackets(tpf_packet_registry& registry) {
  registry.add(kCompactSplineType, &readCompact<nqCompactSpline>);
  registry.add(kSplineType, &readSpline);
  registry.add(kCompactSurfaceType, &readCompact<nqCompactSurface>);
  registry.add(kSurfaceType, &readSurface);
  registry.add(kCurveType, &readCurve);
  registry.add(kEdgeType, &readEdge);
  registry.add(kBoundaryType, &readBoundary);
  registry.add(kFaceType, &readFace);
  registry.add(kShellType, &readShell);
}

void writeToPacketFile(tpf_write_interface& out, const nqCompactSpline* spline) {
  writeCompact(out.context(), kCompactSplineType, spline);
}

void writeToPacketFile(tpf_write_interface& out, const nqCompactSurface* surface) {
  writeCompact(out.context(), kCompactSurfaceType, surface);
}

void writeToPacketFile(tpf_write_interface& out, const nq_shell* shell) {
  ioWriteContext& context = out.context();
  if (!shell || context.isReferenceDefined(shell)) return;
  for (const nq_face* face : Ring(shell->face)) writeFace(context, face);
  context.startPacket(kShellType, shell);
  writeLinks(context, {shell->next, shell->prev, shell->owner});
  context.writeInt(shell->type);
  writeLinks(context, {shell->face});
  context.endPacket();
}

kr::Reference<nqCompactSpline> readCompactSplineReference(tpf_read_interface& in) {
  return in.readReference<nqCompactSpline>();
}

kr::Reference<nqCompactSurface> readCompactSurfaceReference(tpf_read_interface& in) {
  return in.readReference<nqCompactSurface>();
}

krNQ::NQSharedHandle<nq_shell> readShellReference(tpf_read_interface& in) {
  return in.readReference<krNQ::NQShared>();
}

}  // namespace krModelDefn
