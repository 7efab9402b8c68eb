/*
 * Checks products of transforms, the values cached from them and their storage. Scale and
 * orientation keep their defaults, 1 and true, until a test sets them.
 */
#include <gtest/gtest.h>

#include "modelbase/entity/transformation_matrix.h"
#include "modelbase/tpf/TestPackets.h"

namespace krModelDefn {
namespace {

using krLinear::AffineMatrix;
using Kind = void (transformation_matrix::*)();
constexpr Kind kPlacement = &transformation_matrix::setIsPlacement;
constexpr Kind kCartesian = &transformation_matrix::setIsCartesianTransformation;
constexpr Kind kGeneral = &transformation_matrix::setIsGeneralTransform;

transformation_matrix made(Kind kind, const AffineMatrix& matrix = {}) {
  transformation_matrix result;
  (result.*kind)();
  result.setTransform(matrix);
  return result;
}

TEST(TransformationMatrix, AProductIsOfTheWiderKind) {
  const Kind kinds[] = {kPlacement, kCartesian, kGeneral};
  for (int i = 0; i < 3; ++i)
    for (int j = 0; j < 3; ++j) {
      transformation_matrix m = made(kinds[i]);
      m.postMult(made(kinds[j]));
      // Codes placement, cartesian and general as 0, 1 and 2, so cartesian times general must give
      // max(1, 2) = 2.
      EXPECT_EQ(m.isCartesianTransformation() + 2 * m.isGeneralTransform(), std::max(i, j));
    }
}

TEST(TransformationMatrix, WhatIsDerivedFollowsAProduct) {
  transformation_matrix m = made(kPlacement, AffineMatrix().translate(1, 0, 0));
  // These three calls fill the cached values, so that the checks after the product would catch
  // stale ones.
  EXPECT_EQ(m.getInverse()(3, 0), -1);
  EXPECT_EQ(m.getNormalMatrix()(0, 0), 1);
  EXPECT_FALSE(m.hasMirror());
  m.postMult(AffineMatrix().scale(2, -2, 8));
  // The shift takes (0, 0, 1) to (1, 0, 1) and the scaling takes that to (2, 0, 8); the inverse
  // leads back.
  EXPECT_EQ(krLinear::Point(2, 0, 8) * m.getInverse(), krLinear::Point(0, 0, 1));
  EXPECT_EQ(std::abs(m.getNormalMatrix()(0, 0)), 0.5);
  EXPECT_EQ(m.getAverageScale(), 4);
  EXPECT_TRUE(m.hasMirror());
  m.setOrientation(false);
  EXPECT_FALSE(m.hasMirror());
}

TEST(TransformationMatrix, AnUnsetOneTimesASetOneIsStored) {
  transformation_matrix factor = made(kCartesian, AffineMatrix().scale(3).translate(1, 2, 3));
  factor.setScale(3);
  factor.setOrientation(false);
  // Both targets start as copies of factor. As unset stores no matrix, read[1] ends as the
  // identity only if reading clears it.
  transformation_matrix product, unset, read[2] = {factor, factor};
  product.setDim(2);
  product.setIsPlacement();
  product.postMult(factor);
  TestPackets file;
  file.write([&](auto& out) { product.writeDataToTPF(out), unset.writeDataToTPF(out); });
  ASSERT_EQ(file.read([&](auto& in) {
    for (auto& m : read) m.readDataFromTPF(in);
  }),
            tpfOk);
  EXPECT_EQ(read[0].getMatrix(), factor.getMatrix());
  // The determinant 27 is positive, but the product took over the false orientation, so it counts
  // as mirrored.
  EXPECT_TRUE(read[0].isCartesianTransformation() && read[0].hasMirror() && !read[0].isIdentity());
  EXPECT_EQ(read[0].getAverageScale(), 3);
  EXPECT_EQ(read[0].dim(), 2);
  EXPECT_EQ(read[1].getMatrix(), AffineMatrix::Identity);
}

}  // namespace
}  // namespace krModelDefn
