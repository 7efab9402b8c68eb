#include <gtest/gtest.h>

#include <limits>

#include "zbq/TestScene.h"
#include "zbq/texture.h"

namespace zbq {
namespace {

std::shared_ptr<const Texture> flatTexture(bool cube) {
  auto picture = std::make_shared<krPicture::Picture>();
  picture->width = 2;
  picture->height = 1;
  picture->bytes.assign(8, 255);
  TextureSettings settings;
  settings.cube = cube;
  return std::make_shared<const Texture>(picture, settings);
}

TEST(Shader, OnlyRealChangesCount) {
  Device device;
  ShaderHandle sky = device.createShader("Sky", "zbqTestShaders");
  ASSERT_TRUE(sky.valid());
  const Revision before = revision();
  // The first value is the shader's own default.
  EXPECT_EQ(Edit(sky)->setUniform3f("above", {1, 1, 1}), 0);
  EXPECT_EQ(revision(), before);

  Edit outer(sky), inner(sky);
  EXPECT_EQ(inner->setUniform3f("above", {1, 2, 3}), 0);
  inner.end();
  EXPECT_EQ(revision(), before) << "the outer edit is still open";
  outer.end();
  EXPECT_EQ(revision().all, before.all + 1);
  EXPECT_EQ(revision().geometry, before.geometry);

  TestScene s;
  s.source.environment = sky;
  const Vec4f seen = s.render(fromEye({}, {1, 0, 0.1f}, 0.01f, 1, 1), 1)[0];
  EXPECT_EQ(seen.rgb(), Vec3f(1, 2, 3));
}

TEST(Shader, RefusesWhatItDoesNotDeclare) {
  Device device;
  ShaderHandle matte = device.createShader("Matte", "zbqTestShaders");
  const auto flat = flatTexture(false), cube = flatTexture(true);
  Edit edit(matte);
  EXPECT_EQ(edit->setUniform1f("occlusion", 1), 0);
  EXPECT_EQ(edit->setUniform1i("occlusion", 1), 1);
  EXPECT_EQ(edit->setUniform1f("gloss", 1), 1);
  EXPECT_EQ(edit->setUniformTexture2D("map", flat->handle()), 0);
  EXPECT_EQ(edit->setUniformTexture2D("map", cube->handle()), 1);
  EXPECT_EQ(edit->setUniformTextureCube("map", cube->handle()), 1);
  EXPECT_EQ(edit->setUniformTexture1D("map", flat->handle()), 1);
  EXPECT_EQ(edit->setUniformTexture3D("map", flat->handle()), 1);
  EXPECT_EQ(edit->setUniformTexture2D("map", {}), 0);
}

TEST(Shader, KeepsItsTextures) {
  Device device;
  ShaderHandle matte = device.createShader("Matte", "zbqTestShaders");
  auto texture = flatTexture(false);
  const std::weak_ptr<const Texture> watch = texture;
  Edit(matte)->setUniformTexture2D("map", texture->handle());
  texture.reset();
  EXPECT_FALSE(watch.expired());
  Edit(matte)->setUniformTexture2D("map", {});
  EXPECT_TRUE(watch.expired());
}

TEST(Device, ShadersThatAreNotThere) {
  Device device;
  const char* const cases[][2] = {
      {"Matt", "zbqTestShaders"},
      {"Matte", "noSuchModule"},
      {"Matte", "../lib/zbqTestShaders"},
      {"Sky", "QVRBrixtelShaders-3_0"},
      {"", ""},
      {nullptr, nullptr},
      {"Matte\n", "zbqTestShaders"},
  };
  for (const auto& c : cases) {
    ShaderHandle shader = device.createShader(c[0], c[1]);
    EXPECT_FALSE(shader.valid()) << (c[0] ? c[0] : "null");
    EXPECT_EQ(shader.beginEdit()->setUniform1f("u", 1), 1);  // goes on without one
    EXPECT_EQ(shader.endEdit(), 0);
  }
}

TEST(Group, MembersInOrder) {
  Device device;
  GroupHandle group = device.createGroup();
  const LightHandle a = device.createLight(), b = device.createLight(), c = device.createLight();
  Edit edit(group);
  for (const LightHandle& light : {a, b, a, c}) edit->add(light);
  edit->remove(a);
  edit->remove(c);
  edit->remove(c);  // is no longer there
  edit->add(c);
  edit.end();
  EXPECT_EQ(group->members(), (std::vector<HandleBase>{b, a, c}));
  Edit(group)->removeAll();
  EXPECT_TRUE(group->members().empty());

  GroupHandle none;
  Edit(none)->add(a);
  EXPECT_TRUE(Group::refusing().members().empty());
}

TEST(Scene, GroupsPlaceWhatTheyHold) {
  TestScene s;
  s.setSky({}, {});
  GroupHandle inner = s.device.createGroup();
  EntityHandle floor = s.add(square(0.5f), {s.shader("Matte")});
  Edit(s.source.root)->remove(floor);
  Edit(inner)->add(floor);
  Edit(inner)->setTransform({{0, 1, 0, 0, -1, 0, 0, 0, 0, 0, 1, 0, 0, 3, 0, 1}});
  Edit(s.source.root)->add(inner);
  Edit(s.source.root)->setTransform(moved(0, -2, 0));
  s.addLamp({0, 1, 100}, Vec3f(2));
  ViewSettings view = fromAbove(4, 2);
  view.filter = {0, 0, 0};
  const auto seen = s.render(view, 1);
  for (int i = 0; i < 16; ++i)
    EXPECT_NEAR(seen[i].x, i / 4 == 0 || i / 4 == 1 ? (i % 4 == 1 || i % 4 == 2) : 0, 0.01f) << i;

  Edit(inner)->add(inner);  // must end somewhere
  s.scene.update(s.source);
  Edit(inner)->removeAll();
}

TEST(Scene, EntitiesWithoutMaterialAreNotTraced) {
  TestScene s;
  s.setSky(Vec3f(1), Vec3f(1));
  const ShaderHandle none, lamp = s.shader("Lamp");
  s.add(square(1), {none, lamp}, moved(0, 0, 2));
  s.add(nullptr, {s.shader("Matte")}, moved(0, 0, 1));
  EXPECT_EQ(s.render(fromAbove(1, 0.1f), 1)[0].x, 1);
  s.add(square(1), {none, s.shader("Matte")});
  EXPECT_EQ(s.render(fromAbove(1, 0.1f), 1)[0].x, 0);
}

TEST(Mesh, BadTrianglesAreNeverHit) {
  const float nan = std::numeric_limits<float>::quiet_NaN();
  TestScene s;
  MeshBuffers b{.positions = {{-1, -1, 0}, {1, -1, 0}, {0, 1, 0}, {nan, 0, 0}},
                .normals = {{nan, 0, 0}, {0, 0, 0}, {0, 0, -1}, {}},
                .uv = {},
                .indices = {0, 1, 7, 0, 1, 3, 0, 1, 2}};
  s.add(meshOf(std::move(b)), {s.shader("Matte")});
  s.addLamp({0, 0, 9});
  const Vec4f seen = s.render(fromAbove(1, 0.1f), 1)[0];
  EXPECT_NEAR(seen.x, 0.5f, 0.01f);  // the good one, in spite of its normals
  EXPECT_EQ(meshOf({.positions = {{}, {}}, .normals = {}, .uv = {}, .indices = {0, 1}}), nullptr);
}

}  // namespace
}  // namespace zbq
