/*
 * Checks what becomes of scene meshes, and of projected texture coordinates, by reading the
 * resulting vertices and indices back. The fixture starts with one square patch in `data`; a test
 * changes the fixture's fields, and `convert` passes them to the converter. Since the converter
 * has a cache, a list that a test still holds may come back from a later `convert`. Tests
 * therefore hold or drop lists on purpose, or ask with `reconvert`.
 */
#include <gtest/gtest.h>

#include "drawbridge/fragments/TestDrawing.h"
#include "drawbridge/geometry/ProjectionMapping.h"
#include "drawbridge/mirror/TestMirror.h"
#include "krOS/TestFolder.h"
#include "support/paging/AttributeFile.h"

namespace krDrawBridge::test {
namespace {

using krSupport::GeometryData;
using Floats = std::vector<float>;
using Indices = std::vector<unsigned>;

SimpleMesh& meshOf(const Ref<SharedGeomList>& list, int i = 0) {
  return *queryAs<SimpleMesh>(list->At(i));
}

Indices indicesOf(const SimpleMesh& mesh) {
  Indices indices;
  for (int i = 0; i < mesh.ElementCount(); ++i) indices.push_back(mesh.IndexBuffer()->Index(i));
  return indices;
}

// Empty when the vertices have no such field.
Floats field(const AVertexBuffer& vertices, int vertex, EVertexFieldUsage usage, int set = 0) {
  const int i = vertices.Format()->Find(AVertexFormat::Key(usage, set));
  if (i < 0) return {};
  const AVertexFormat::Field& at = vertices.Format()->At(i);
  const auto* first =
      reinterpret_cast<const float*>(vertices.Data() + vertex * vertices.Stride()) + at.offset;
  // The type's number is one less than its count of floats: a normal has type 2 and gives three.
  return Floats(first, first + at.type + 1);
}

class Converter : public testing::Test {
 protected:
  Converter() {
    converter->setGeometryCache(new GeometryCache(*drawing::device()));
    addSquare(*data, 1);
  }

  Ref<SharedGeomList> convert(bool reconvert = false) {
    DrawGeometryConversionData conversion(
        *data, true, deleted, reversed, transform, occlusion, occlusionIsTexture,
        group->textureTransforms(), group->areTextureTransformsNormalized() ? nullptr : group);
    // Emptied first, so that its content stems from this call, also when the list comes from the
    // cache.
    patchMap.clear();
    return converter->getGeometry(conversion, patchMap, reconvert);
  }
  krGeom::CompactMesh& patch(int i = 0) { return *data->compactMeshes()[i]; }

  const Ref<KrToQVRGeometryConverter> converter = new KrToQVRGeometryConverter(*drawing::device());
  Ref<GeometryData> data = new GeometryData;
  const Ref<krScene::LodGroup> group = new krScene::LodGroup;
  krUtil::BitFieldAuto deleted, reversed;
  krLinear::AffineMatrix transform;
  IString occlusion;
  bool occlusionIsTexture = false;
  krScene::MeshGeometry::PatchMap patchMap;
};

// The rows without normals come first, because the array stays with the patch once it is
// allocated. Without normals the winding decides; with them the triangle is turned to agree, so a
// normal of -1 is drawn as -1. Reversing flips either result.
TEST_F(Converter, TurnsTrianglesToTheirNormalsWithoutTouchingTheScene) {
  const struct {
    float given;  // z of the normals; 0: none
    bool reverse;
    float drawn;
  } cases[] = {{0, false, 1}, {0, true, -1},   {1, false, 1},
               {1, true, -1}, {-1, false, -1}, {-1, true, 1}};
  for (const auto& c : cases) {
    if (c.given) patch().allocNormalArray();
    for (int i = 0; c.given && i < 4; ++i) patch().getNormalsRaw()[3 * i + 2] = c.given;
    reversed.setBit(0, c.reverse);
    const auto list = convert(true);
    const SimpleMesh& mesh = meshOf(list);
    const Indices corners = indicesOf(mesh);
    const auto at = [&](int i) {
      return *reinterpret_cast<const vec3<float>*>(mesh.Position(corners[i]));
    };
    SCOPED_TRACE(testing::Message() << c.given << ' ' << c.reverse);
    EXPECT_EQ(cross(at(1) - at(0), at(2) - at(0)).z, c.drawn);
    EXPECT_EQ(field(*mesh.VertexBuffer(), 0, kUsageNormal), (Floats{0, 0, c.drawn}));
    EXPECT_EQ(patch().getTrianglesRaw()[1], 1);
    EXPECT_EQ(c.given ? patch().getNormalsRaw()[2] : 0, c.given);
  }
}

TEST_F(Converter, MergesPatchesAndSharesTheResultWhileItIsUsed) {
  for (int i = 1; i < 3; ++i) addSquare(*data, 1 + i);
  deleted.setBit(1, true);
  Ref<SharedGeomList> list = convert();
  ASSERT_EQ(list->Count(), 1);
  EXPECT_EQ(meshOf(list).PrimitiveCount(), 4);
  EXPECT_EQ(convert(), list);
  // The call just before found the list in the cache, so the map has to come with it. Patch 2
  // starts at triangle 2, since the deleted patch 1 takes up none.
  EXPECT_EQ(patchMap, (krScene::MeshGeometry::PatchMap{{{0, 0}, {2, 2}}}));

  // So small a shift does not count as another transform. One by 10 does, and moves the third
  // square's end from 3 to 13.
  transform = shift(1e-14);
  EXPECT_EQ(convert(), list);
  transform = shift(10);
  EXPECT_EQ(meshOf(convert()).ModelBox().mMax[0], 13);
  transform = {};

  const Ref<SharedGeomList> renewed = convert(true);
  EXPECT_NE(renewed, list);
  // The replaced list ends here and leaves the cache, which must go on finding its successor.
  list.reset();
  EXPECT_EQ(convert(), renewed);

  data = new GeometryData;
  EXPECT_FALSE(convert());
}

TEST_F(Converter, ForgetsAListThatNobodyDraws) {
  // The result is dropped at once, which ends the list. Were it still found, the next call would
  // give the two triangles of one square.
  convert();
  addSquare(*data, 2);
  EXPECT_EQ(meshOf(convert()).PrimitiveCount(), 4);
}

TEST_F(Converter, LeavesOutWhatPointsNowhere) {
  struct Ignoring : IErrorHandler {
    void LogError(KString*, KString*, KString*, KString*, const char16_t*, int) override {}
  } handler;
  // Bad indices are reported, so a silent handler stands in. It is a local object and has to be
  // taken out again before the test ends.
  IErrorHandler* const former = ObjModel::ErrorHandler();
  ObjModel::ErrorHandler(&handler);

  addSquare(*data, 2);
  patch(0).getTrianglesRaw()[1] = 5;  // after merging that would be a vertex of the other patch
  patch(1).getTrianglesRaw()[5] = -1;
  patch(1).getVerticesRaw()[9] = NAN;
  // One number per vertex is too little for a colour or a normal, so neither attribute is used as
  // such.
  patch(0).allocAttributes(krGeom::PointMesh::ColoursName, 1);
  patch(1).allocAttributes(krGeom::PointMesh::ColoursName, 1);
  for (int i : {0, 1}) patch(i).allocAttributes(krGeom::PointMesh::NormalsName, 1);
  EXPECT_FALSE(patch().getNormals());
  data->compactMeshes().append(nullptr);
  const auto list = convert();
  // A bad triangle shrinks to the first vertex of its patch, 0 or 4. It keeps its place, so the
  // triangles after it keep theirs.
  EXPECT_EQ(indicesOf(meshOf(list)), (Indices{0, 0, 0, 0, 2, 3, 4, 5, 6, 4, 4, 4}));
  EXPECT_EQ(meshOf(list).ModelBox().mMax[0], 2);
  EXPECT_EQ(field(*meshOf(list).VertexBuffer(), 0, kUsageColor), Floats());

  const Ref<krScene::MeshGeometry> lines = new krScene::MeshGeometry;
  lines->setGeometryData(data);
  // Of the segments 0-1, 1-9, 9-2 and 2-3, the two that touch vertex 9 fall away: the patch has
  // four vertices.
  patch().getLineStrips() = krGeom::MeshSequence({{}, {0, 1, 9, 2, 3}});
  EXPECT_EQ(AutoPtr<SimpleMesh>(converter->getLineGeometry(*lines))->PrimitiveCount(), 2);
  ObjModel::ErrorHandler(former);
}

TEST_F(Converter, AddsBakedOcclusion) {
  const krOS::TestFolder folder;
  occlusion = folder.path(u"values");
  patch().allocAttributes("baked", 1)->asFloat()[2] = 0.25f;
  ASSERT_TRUE(krSupport::saveAttributeToFile(data->compactMeshes(), "baked", occlusion));
  const auto byVertex = convert();
  EXPECT_EQ(field(*meshOf(byVertex).VertexBuffer(), 2, kUsageColor), Floats(4, 0.25f));

  // The surface's domain reaches from 2 to 6, and its place in the texture from 0.5 to 0.75.
  auto* surface = new krNQ::nqCompactSurface(1, 1, 1, 1, 0, 0, 3, false);
  for (double* knots : {surface->knotsU, surface->knotsV})
    std::ranges::copy(std::array{2.0, 2.0, 6.0, 6.0}, knots - 1);
  group->getSurfaceData()->append(new krSupport::SurfaceDatum(surface));
  group->setTextureTransforms({{0.25f, 0.25f, 0.5f, 0.5f, 0}});
  group->setTextureTransformsNormalized(false);
  patch().allocUVArray();
  // Vertex 0 lies at (2, 6), so its place in the texture is (2 - 2) / 4 * 0.25 + 0.5 = 0.5 and (6
  // - 2) / 4 * 0.25 + 0.5 = 0.75.
  std::ranges::copy(Floats{2, 6}, patch().getUVsRaw());
  occlusionIsTexture = true;
  const auto byTexture = convert();
  const AVertexBuffer& vertices = *meshOf(byTexture).VertexBuffer();
  EXPECT_EQ(field(vertices, 0, kUsageCoordinates, 0), (Floats{2, 6}));
  EXPECT_EQ(field(vertices, 0, kUsageCoordinates, 1), (Floats{0.5f, 0.75f}));
  EXPECT_TRUE(group->areTextureTransformsNormalized());

  // Held on to, so that the cache could still offer it after the transforms change.
  const auto normalized = convert();
  group->setTextureTransforms({{1, 1, 0, 0, 0}});
  EXPECT_NE(convert(), normalized);
}

TEST_F(Converter, ProjectsCoordinatesOfKnownKindsOnly) {
  const auto list = convert();
  AutoPtr<AVertexBuffer> vertices = meshOf(list).VertexBuffer();
  AutoPtr<AIndexBuffer> indices = meshOf(list).IndexBuffer();
  ProjectionMapping mapping;
  mapping.setProjectionMatrix(krLinear::AffineMatrix(3));
  // The capital letter makes this an unknown type, so no coordinates are added.
  mapping.setProjectionType(u"Planar");
  mapping.mapTextureCoords(vertices, indices);
  EXPECT_EQ(field(*vertices, 2, kUsageCoordinates), Floats());

  mapping.setProjectionType(u"planar");
  mapping.mapTextureCoords(vertices, indices);
  EXPECT_EQ(field(*vertices, 2, kUsageCoordinates)[0] - field(*vertices, 0, kUsageCoordinates)[0],
            3);
}

// Of a pipe with eight sides, each spans an eighth of the picture.
TEST_F(Converter, APictureGoesRoundAPipeOnce) {
  std::vector<float> places;
  IndexBufferBuilder triangles(48);
  for (unsigned i = 0; i < 8; ++i) {
    // The 0.3 keeps the corners off the multiples of 45 degrees, so that none sits right where u
    // may end.
    const float angle = 0.25f * std::numbers::pi_v<float> * (float(i) + 0.3f);
    for (const float z : {0.25f, 0.75f})
      places.insert(places.end(), {0.5f + std::cos(angle), 0.5f + std::sin(angle), z});
    const unsigned a = 2 * i, b = 2 * ((i + 1) % 8);
    for (const unsigned corner : {a, b, a + 1, b, b + 1, a + 1}) triangles.Add(corner);
  }
  for (const char16_t* type : {u"cylinder", u"sphere"}) {
    VertexBufferBuilder builder(nullptr);
    builder.VertexFormat(FormatCache().Acquire(kVertexPosition));
    builder.SetVertices(16, places.data());
    AutoPtr<AVertexBuffer> vertices(builder.ToVertexBuffer(0, 0, 0));
    AutoPtr<AIndexBuffer> indices(triangles.ToIndexBuffer(true, 0, 0, 0));
    ProjectionMapping mapping;
    mapping.setProjectionType(type);
    mapping.mapTextureCoords(vertices, indices);
    // One side lies across the end of u. Its two triangles share the corners that need a copy, one
    // at each height, which makes 16 + 2 vertices. The triangles themselves stay 16, with 48
    // indices.
    EXPECT_EQ(vertices->VertexCount(), 18);
    ASSERT_EQ(indices->IndexCount(), 48);
    for (int i = 0; i < 48; i += 3) {
      const auto u = [&](int k) {
        return field(*vertices, int(indices->Index(i + k)), kUsageCoordinates)[0];
      };
      const auto [first, last] = std::minmax({u(0), u(1), u(2)});
      EXPECT_NEAR(last - first, 0.125f, 1e-5f);
    }
  }
}

}  // namespace
}  // namespace krDrawBridge::test
