/*
 * Checks finding and cutting together on a shell of two faceted faces. findCreases() lists the
 * creases in text that is easy to compare, splitFaces() uses that list up, and the pieces are
 * judged by their number, their parameter boxes and the kernel's own check.
 */
#include <gtest/gtest.h>

#include "krNQ/shells.h"
#include "modelbase/nurbs/TestShells.h"
#include "modelbase/nurbs/shell_crease.h"
#include "nq/Ring.h"

namespace krModelDefn {
namespace {

std::string textOf(const kr::vector<shell_crease>& creases) {
  std::string text;
  for (const shell_crease& crease : creases)
    text += std::to_string(crease.getFaceIndex()) +
            (crease.getIsoline().getAlignment() == shell_crease::constant_u ? "u" : "v") +
            std::to_string(int(crease.getIsoline().getValue())) + " ";
  return text;
}

TEST(shell_crease_manager, CutsFacesIntoSmoothPieces) {
  nq_face* faces = newFacetedFace(2);
  nqi::append(faces, newFacetedFace(0.1, 10));
  const krNQ::NQSharedHandle<nq_shell> shell(nq_sh_face(faces));
  const shell_crease_manager& manager = shell_crease_manager::getInstance();
  kr::vector<shell_crease> creases;
  manager.findCreases(*shell.get(), 0.01, creases);
  // At 0.01 both faces bend along u = 1 and v = 1. At 0.2 the shallow bend of face 1 along v no
  // longer counts, and the second call replaces the first list.
  EXPECT_EQ(textOf(creases), "0u1 0v1 1u1 1v1 ");
  manager.findCreases(*shell.get(), 0.2, creases);
  EXPECT_EQ(textOf(creases), "0u1 0v1 1u1 ");

  int error = -1;
  manager.splitFaces(*shell.get(), creases, 1e-6, error);
  EXPECT_EQ(error, 0);
  EXPECT_TRUE(creases.isEmpty());
  // Face 0 is cut along v and then u, 1 to 2 to 4 pieces, and face 1 only along u, into 2.
  EXPECT_EQ(nqi::length(shell->face), 6);
  EXPECT_EQ(krNQ::nq_check(shell.get(), nullptr), 0);
  double area = 0;
  for (const nq_face* face : nqi::Ring(shell->face)) {
    const nq_mmbox& uv = *nq_box(face->bnd);
    area += (uv.max[0] - uv.min[0]) * (uv.max[1] - uv.min[1]);
    EXPECT_FALSE(shell_crease::isoline(shell_crease::constant_u, 1).intersects(uv, 1e-6));
  }
  EXPECT_NEAR(area, 12, 1e-6);

  creases = {{{shell_crease::constant_u, 2}, 0}, {{shell_crease::constant_u, 2}, 9}};
  manager.splitFaces(*shell.get(), creases, 1e-6, error);
  EXPECT_EQ(error, 1) << "no such face";
  // Face 9 is taken off the end before it is tried, so the crease of face 0 is left.
  EXPECT_EQ(creases.size(), 1);
}

}  // namespace
}  // namespace krModelDefn
