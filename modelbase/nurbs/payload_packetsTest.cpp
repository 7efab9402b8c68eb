/*
 * Sends shells and splines through a packet file in memory or on disk as TestPackets provides, and
 * compares what comes back with what went in. Sound shells must keep their links, unsound geometry
 * must drop out alone, and a record claimed twice must make the file corrupt.
 */
#include <gtest/gtest.h>

#include "krNQ/shells.h"
#include "modelbase/nurbs/TestShells.h"
#include "modelbase/nurbs/payload_packets.h"
#include "modelbase/tpf/TestPackets.h"
#include "nq/Ring.h"
#include "nq/TestShapes.h"

namespace krModelDefn {
namespace {

using Shell = krNQ::NQSharedHandle<nq_shell>;
using krNQ::nqCompactSpline;

// Writes the object twice, and expects both references to give one object.
template <class T, class Handle>
tpf_status copyThroughFile(const T* object, Handle (*readReference)(tpf_read_interface&),
                           Handle& copy) {
  TestPackets file;
  EXPECT_EQ(tpfOk, file.write([&](tpf_write_interface& out) {
    // The second round finds the object already defined and adds just another reference to it.
    for (int i = 0; i < 2; ++i) {
      writeToPacketFile(out, object);
      out.context().writeReference(object, false);
    }
  }));
  // The read status is returned, not checked here, so that each test can decide what it expects.
  return file.read([&](tpf_read_interface& in) {
    copy = readReference(in);
    EXPECT_TRUE(readReference(in) == copy);
  });
}

// Two faces that share an edge.
Shell newSplitShell() {
  const Shell shell(nq_sh_face(newFacetedFace(1)));
  // The cut follows u = 1 over the full height of the face, v = 0 to 2, and so parts it in two.
  const double from[] = {1, 0}, to[] = {1, 2};
  int added, firstError, secondError;
  nq_f_split_t(shell->face, nullptr, shapes::Curve(nq_crv_line_2pt(from, to, 2)), 0, 1e-6, -1,
               &added, &firstError, &secondError);
  return shell;
}

// Pointers differ between a shell and its copy, so links show up as the order of the rings and as
// words for what is present. Each face must have a surface.
std::string topologyOf(const Shell& shell) {
  std::ostringstream text;
  for (const nq_face* face : nqi::Ring(shell->face)) {
    text << "face " << face->rev << face->act << face->srf->tag << '\n';
    for (const nq_boundary* boundary : nqi::Ring(face->bnd))
      for (const nq_tedge* edge : nqi::Ring(boundary->te)) {
        const nq_mmbox &space = *nq_box(edge), &uv = *nq_box(edge->pcrv);
        text << boundary->hole << edge->rev << edge->mate << edge->sing << ' ' << edge->tol << ' '
             << edge->ptol << ' ' << space.max[2] << ' ' << uv.min[0] << (edge->crv ? " own" : "")
             << (edge->twin ? " twin" : "") << '\n';
      }
  }
  return text.str();
}

TEST(payload_packets, ShellComesBackWithAllItsLinks) {
  const Shell shell = newSplitShell();
  shell->type = -1;
  shell->face->srf->tag = 7;
  shell->face->bnd->te->tol = 0.25;
  Shell copy;
  ASSERT_EQ(copyThroughFile(shell.get(), readShellReference, copy), tpfOk);
  // Without a twin in the original, the comparison below could not notice that twins get lost.
  EXPECT_NE(topologyOf(shell).find("twin"), std::string::npos);
  EXPECT_EQ(topologyOf(copy), topologyOf(shell));
  EXPECT_EQ(copy->type, -1);
  EXPECT_EQ(krNQ::nq_check(copy.get(), nullptr), krNQ::nq_check(shell.get(), nullptr));
  // The text holds only a surface's tag, so the shape of the second face is compared here.
  EXPECT_EQ(shapes::distance(copy->face->next->srf, shell->face->next->srf), 0);
}

TEST(payload_packets, UnsoundGeometryIsLeftOutOfAShell) {
  const Shell shell(nq_sh_face(newFacetedFace(1)));
  nq_tedge* edge = shell->face->bnd->te;
  // Each curve now has the wrong dimension for its place, 2 in space and 3 in uv, and is dropped.
  // The knots set to 99 below fall again at the next knot, which makes that curve and the surface
  // unsound.
  std::swap(edge->crv, edge->pcrv);
  *edge->next->crv->first->first->kn = 99;
  *shell->face->srf->first->ku = 99;
  Shell copy;
  ASSERT_EQ(copyThroughFile(shell.get(), readShellReference, copy), tpfOk);
  edge = copy->face->bnd->te;
  EXPECT_FALSE(copy->face->srf || edge->crv || edge->pcrv || edge->next->crv);
  // A bad curve costs only itself: the other curve of the same edge and the neighbouring edge
  // stay.
  EXPECT_TRUE(edge->next->pcrv && edge->prev->crv);
}

TEST(payload_packets, NoRecordGetsTwoOwners) {
  const Shell shell = newSplitShell();
  TestPackets file;
  file.write([&](tpf_write_interface& out) {
    writeToPacketFile(out, shell.get());
    // Only the address matters, as the identity of the packet.
    const int secondShell = 0;
    ioWriteContext& context = out.context();
    context.startPacket("kr.components.tovra.nurbs.shell", &secondShell);
    // These fill the places of next, prev and owner, which the reader skips.
    for (int link = 0; link < 3; ++link) out.writeReference(nullptr);
    context.writeInt(0);
    // The first shell has already taken this face, so its record is empty and the link counts as
    // corrupt.
    context.writeReference(shell->face->next, false);
    context.endPacket();
  });
  EXPECT_EQ(file.read([](tpf_read_interface&) {}), tpfCorrupt);
}

TEST(payload_packets, SplineIsMendedOrDropped) {
  nqCompactSpline spline(shapes::spline({3, 2, 1, 1, 0}));
  kr::Reference<nqCompactSpline> copy;
  spline.cvs[1] = NAN;
  ASSERT_EQ(copyThroughFile(&spline, readCompactSplineReference, copy), tpfOk);
  // The reader turns a coordinate that is not finite into 1, so the original gets the same value
  // before the two are compared.
  spline.cvs[1] = 1;
  EXPECT_EQ(shapes::distance(+shapes::Spline(copy->toNQ()), +shapes::Spline(spline.toNQ())), 0);

  // NaN and infinity fail the test for finite knots, while -5 passes it and is refused because the
  // knots then fall.
  for (const double knot : {-5.0, double(NAN), HUGE_VAL}) {
    spline.knots[1] = knot;
    copyThroughFile(&spline, readCompactSplineReference, copy);
    EXPECT_FALSE(copy) << knot;
  }
  spline = nqCompactSpline(shapes::spline({3, 2, 1, 1, 0}));
  // Covers the degree extra knots at both ends too. Doubles near 1e15 are 0.125 apart, so whole
  // steps between knots survive the shift.
  for (int i = -spline.deg; i <= spline.n + spline.deg; ++i) spline.knots[i] += 1e15;
  copyThroughFile(&spline, readCompactSplineReference, copy);
  EXPECT_TRUE(copy) << "a short piece of a long curve keeps its parameters";
}

}  // namespace
}  // namespace krModelDefn
