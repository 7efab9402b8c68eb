/*
 * Builds small meshes by hand and checks what the library makes of them: index widths, computed
 * normals, projected texture coordinates, meshes that must draw nothing, and effects laid over
 * each other. The first three groups look at buffer contents, the others at the colour of one
 * pixel. The mesh from wedge and wedgeTriangles is small enough for its expected values to be
 * worked out by hand.
 */
#include <gtest/gtest.h>

#include <cmath>

#include "platform/graphics/test/Pictures.h"

namespace QVR::Devices {
namespace {

using namespace Test;

// The field offset counts floats, since it is added after the cast, while the vertex itself is
// found in bytes. A field's type is one less than its number of floats, so type 1 copies two and
// leaves z as vec3 starts it. Only float fields of at most three components fit here.
vec3<float> fieldOf(const AVertexBuffer& vertices, int vertex, EVertexFieldUsage usage) {
  const AVertexFormat& format = *vertices.Format();
  const auto& field = format.At(format.Find(AVertexFormat::Key(usage)));
  vec3<float> value;
  std::copy_n(
      reinterpret_cast<const float*>(vertices.Data() + vertex * vertices.Stride()) + field.offset,
      field.type + 1, &value.x);
  return value;
}

// Two triangles, the larger one upright.
AVertexBuffer* wedge() {
  const float positions[] = {0, 0, 0, 1, 0, 0, 0, 1, 0, 0, 0, 4};
  VertexBufferBuilder builder(nullptr);
  builder.VertexFormat(FormatCache().Acquire(kVertexPosition));
  builder.SetVertices(4, positions);
  return builder.ToVertexBuffer(0, 1, 4);
}

// The order of the corners sets the normals: 0, 1, 2 gives +z and 0, 3, 1 gives +y. The edges from
// corner 0 have cross products of length 1 and 4, so the upright triangle has four times the area.
AIndexBuffer* wedgeTriangles() {
  IndexBufferBuilder builder(6);
  for (const unsigned i : {0, 1, 2, 0, 3, 1}) builder.Add(i);
  return builder.ToIndexBuffer(true, 0, 1, 4);
}

TEST(Geometry, IndicesTakeFourBytesOnceOneNeedsThem) {
  const int corners[] = {7, 0, 65535};
  IndexBufferBuilder builder(3);
  builder.Add(corners);
  // All three indices fit in 16 bits, 65535 just so. Hence it is the flag alone that decides here:
  // false gives four bytes, true gives two.
  const AutoPtr<AIndexBuffer> wide(builder.ToIndexBuffer(false, 0, 0, 0)),
      narrow(builder.ToIndexBuffer(true, 0, 0, 0));
  EXPECT_EQ(wide->IndexSize(), 4);
  EXPECT_EQ(narrow->IndexSize(), 2);
  // The builder still holds its first three indices and grows past the 3 it was made with. The
  // second argument is added to each index, so 65535 becomes 65536, and the true below can no
  // longer give two bytes.
  builder.Add(*narrow, 1);
  builder.Add(*wide, 2);
  const AutoPtr<AIndexBuffer> all(builder.ToIndexBuffer(true, 0, 0, 0));
  EXPECT_EQ(all->IndexSize(), 4);
  const unsigned expected[] = {7, 0, 65535, 8, 1, 65536, 9, 2, 65537};
  ASSERT_EQ(all->IndexCount(), 9);
  for (int i = 0; i < 9; ++i) EXPECT_EQ(all->Index(i), expected[i]);
}

TEST(Geometry, MissingNormalsAreWeighedByArea) {
  const AutoPtr<AVertexBuffer> vertices(wedge());
  const AutoPtr<AIndexBuffer> indices(wedgeTriangles());
  FormatCache formats;
  const AutoPtr<AVertexBuffer> made(MeshSupplement::ComputeMissingData(
      vertices, indices, kTriangleList, formats.Acquire(kVertexPosition | kVertexNormal)));
  // Corner 0 lies in both triangles, corner 2 only in the flat one. Weighted by area, the normals
  // at corner 0 add up to (0, 4, 1), whose length is the root of 17. Without weights, y and z
  // would be equal.
  const vec3<float> shared = fieldOf(*made, 0, kUsageNormal),
                    flat = fieldOf(*made, 2, kUsageNormal);
  EXPECT_NEAR(shared.y, 4 / std::sqrt(17.0f), 1e-6f);
  EXPECT_NEAR(shared.z, 1 / std::sqrt(17.0f), 1e-6f);
  EXPECT_NEAR(flat.z, 1, 1e-6f);
  EXPECT_EQ(fieldOf(*made, 3, kUsagePosition).z, 4);
}

TEST(Geometry, TexturesAreProjected) {
  MeshTexturePlane plane;
  MeshTextureBox box;
  MeshTextureSphere sphere;
  MeshTextureCylinder cylinder;
  for (AMeshTexturer* texturer :
       std::initializer_list<AMeshTexturer*>{&plane, &box, &sphere, &cylinder}) {
    // Initialize comes first and the transform before ApplyTexture, so that the transform is
    // already in the coordinates read below.
    texturer->Initialize(wedge(), wedgeTriangles(), kTriangleList);
    texturer->MappingTransform(ADevMatrix::Translation(0.25f, 0.5f, 0).mMatrix);
    texturer->ApplyTexture();
    ASSERT_TRUE(texturer->VertexOutput());
    // For the sphere and the cylinder this is the only check: corners on their axis or at their
    // centre must not lead to a division by zero.
    for (int i = 0; i < 4; ++i) {
      const vec3<float> uv = fieldOf(*texturer->VertexOutput(), i, kUsageCoordinates);
      EXPECT_TRUE(std::isfinite(uv.x) && std::isfinite(uv.y));
    }
  }
  // Corner 2 is (0, 1, 0); moved by (0.25, 0.5, 0), its x and y are the coordinates.
  EXPECT_EQ(fieldOf(*plane.VertexOutput(), 2, kUsageCoordinates), (vec3<float>{0.25f, 1.5f, 0}));
  // The fourth corner looks along y, so that x and z count.
  EXPECT_EQ(fieldOf(*box.VertexOutput(), 3, kUsageCoordinates), (vec3<float>{0.25f, 4, 0}));
}

TEST(Geometry, OddMeshesDrawNothing) {
  const AutoPtr<EffectInstance> white(solid(1, 1, 1));
  // Each call has a canvas of its own, so white in the middle can only come from this mesh. The
  // square shows that the test can succeed at all.
  const auto drawn = [&](SimpleMesh* mesh) {
    Canvas canvas;
    const AutoPtr<ADrawContext> context(new ADrawContext(device()));
    const AutoPtr<RenderItem> item(new RenderItem);
    item->RenderGeometry(mesh);
    context->ActiveEffectInstance(white);
    item->Draw(*context, true);
    return pixelAt(*canvas.color, kWidth / 2, kHeight / 2) == Pixel{255, 255, 255, 255};
  };
  EXPECT_FALSE(drawn(nullptr));
  EXPECT_FALSE(drawn(new SimpleMesh));
  EXPECT_TRUE(drawn(square()));
  IndexBufferBuilder wild(3);
  // The wedge has four corners, so the last index is far outside, and it is also too large for a
  // signed int.
  for (const unsigned i : {0u, 1u, 4000000000u}) wild.Add(i);
  const AutoPtr<SimpleMesh> mesh(
      new SimpleMesh(kTriangleList, wedge(), wild.ToIndexBuffer(true, 0, 0, 0), nullptr));
  unsigned corners[3];
  EXPECT_FALSE(mesh->Triangle(0, corners));
  EXPECT_FALSE(drawn(mesh));
  // Goes straight to the draw manager, with null for every pointer but the effect and zero for the
  // counts.
  EXPECT_FALSE(DrawManager().DrawIndexedPrimitive(
      *AutoPtr<ADrawContext>(new ADrawContext(device())), kTriangleList, 0, nullptr, white, true,
      nullptr, 0, nullptr, nullptr, 0, nullptr, nullptr));
}

TEST(Effects, LayersLieOverEachOther) {
  auto* layered = static_cast<LayeredEffectInstance*>(
      AcquireEffect(device(), Intern(u"Stock_Layered"))->NewInstance());
  const AutoPtr<EffectInstance> hold(layered);
  layered->AddLayer(solid(1, 0, 0));
  // A null layer is dropped, which is why the count below is 2.
  layered->AddLayer(nullptr);
  layered->AddLayer(solid(0, 0, 1, 0.4f));
  EXPECT_EQ(layered->LayerCount(), 2);
  const AutoPtr<ADrawContext> context(new ADrawContext(device()));
  EXPECT_FALSE(layered->IsTransparent(*context, nullptr));  // as its first layer
  Canvas canvas;
  const AutoPtr<RenderItem> item(new RenderItem);
  item->RenderGeometry(square());
  context->ActiveEffectInstance(layered);
  item->Draw(*context, true);
  context->TerminateEffect();
  // Blue at 0.4 over red leaves 0.6 * 255 = 153 of the red and adds 0.4 * 255 = 102 of blue.
  EXPECT_EQ(pixelAt(*canvas.color, 80, 60), (Pixel{153, 0, 102, 255}));
  // The second layer needed blending; after TerminateEffect it must be off again for whoever draws
  // next.
  EXPECT_FALSE(device()->BlendState()->BlendEnable(0));
  const AutoPtr<EffectInstance> clone(dynamic_cast<EffectInstance*>(layered->Clone()));
  EXPECT_EQ(static_cast<LayeredEffectInstance&>(*clone).LayerCount(), 2);

  auto* outer = static_cast<LayeredEffectInstance*>(layered->Effect()->NewInstance());
  outer->AddLayer(layered);
  outer->AddLayer(solid(0, 1, 0, 0.2f));
  context->ActiveEffectInstance(outer);
  item->Draw(*context, true);
  context->TerminateEffect();
  // Green at 0.2 over the former result: 0.8 * 153 = 122, 0.2 * 255 = 51 and 0.8 * 102 = 82. The
  // opaque red at the bottom covers the earlier drawing, so that one doesn't count.
  EXPECT_EQ(pixelAt(*canvas.color, 80, 60), (Pixel{122, 51, 82, 255}));
}

}  // namespace
}  // namespace QVR::Devices
