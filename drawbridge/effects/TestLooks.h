/*
 * Renders one fixed scene under changing materials and fails a test when two settings give
 * pictures that look alike. Building a Looks sets up the scene; take then uses the real-time path,
 * or the ray tracer once startTracing has run. The shoot methods check that a picture is finite
 * and that the material was left as it was, and expectNew compares it with the earlier pictures
 * that the fixture keeps. Pictures are compared pixel by pixel and so must have one size: a test
 * starts tracing before its first shot or not at all.
 */
#pragma once

#include "drawbridge/effects/TestStudio.h"

// For tests that a setting shows in the picture. With KR_LOOKS_FOLDER set, the pictures are written
// there, to be looked at: traced ones with the real-time picture on their left.
namespace krDrawBridge::studio {

using krScene::ShadowCaster;

struct Look {
  const char* name;
  Values values;         // beyond those of the plain look that it must differ from
  bool isTraced = true;  // false: the ray-traced material has no such setting
};

// A ball over a ground, under a sun and a sky with two windows.
class Looks : public Studio {
 protected:
  // The field initializers below have run by now, so the picture files, sun, ball and ground
  // exist. The switch set here belongs to the whole process; the destructor of Studio turns it off
  // again.
  Looks() {
    krSupport::SystemInformation::instance().setConfigSwitch(u"LinearizeInput", true);
    sun->setProperty(krScene::Node::kEnvironment, true, false);
    sun->attributes()->setName(u"sun");
    object->setUniqueId(u"ball");
    ground->setUniqueId(u"ground");
    ground->setMaterial(
        material(u"TPF", {{u"diffuseSource", u"texture"}, {u"diffuseTexture", tiles}}));
    for (const auto& node : {ground, object}) {
      root->insertChild(node);
      node->getAppearance()->setLighting(sun->attributes());
      node->getAppearance()->setEnvironmentLighting(environment);
    }
    lookFrom({0, -230, 130}, {0, 0, 45}, {0, 0, 1});
  }

  // Hides the method of Studio, which is not virtual, and calls it first because that creates the
  // tracer. Saved pictures use 9 refinement levels in place of the 4 set there.
  void startTracing() {
    Studio::startTracing();
    tracer->setEnvironmentLight(environment);
    tracer->setRTUsePrecalculatedAO(true);
    if (kSheetFolder) tracer->setRTRefineImageLevels(9);
  }

  // Traced, once tracing has started.
  Picture take(int size, const Color& background) {
    return tracer ? trace(size, background) : draw(size, background);
  }

  Picture shoot(const std::string& name) {
    const int size = kSheetFolder ? 128 : tracer ? 32 : 48;
    const Color background{0.2f, 0.25f, 0.3f, 1};
    const Picture picture = take(size, background);
    const auto isFinite = [](const Color& c) { return std::isfinite(c.x + c.y + c.z + c.w); };
    EXPECT_TRUE(std::ranges::all_of(picture, isFinite)) << name;
    if (kSheetFolder && tracer) save(name, size, {draw(size, background), picture});
    if (kSheetFolder && !tracer) save(name, size, {picture});
    return picture;
  }

  Picture shoot(const std::string& name, const Material& group) {
    object->setMaterial(group);
    const IString before = group->asXML();
    const Picture picture = shoot(name);
    EXPECT_TRUE(group->asXML() == before) << name << " has changed its material";
    return picture;
  }

  // In some pixels of each thousand, by more than an eye would miss.
  static bool differ(const Picture& a, const Picture& b) {
    std::size_t count = 0;
    for (std::size_t i = 0; i < a.size(); ++i) {
      const Color change = a[i] - b[i];
      count += std::abs(change.x) + std::abs(change.y) + std::abs(change.z) > 0.02f;
    }
    // At 48 by 48 pixels, 2304 / 500 gives 4, so five changed pixels count as a difference; at 32
    // by 32 it takes three. Alpha is left out of the sum.
    return count > a.size() / 500;
  }

  void expectNew(const std::string& name, const Picture& picture) {
    for (const auto& [other, seen] : m_seen)
      EXPECT_TRUE(differ(picture, seen)) << name << " looks like " << other;
    m_seen.emplace_back(name, picture);
  }

  template <class Make>
  void expectAllNew(Make make, const IString& type, const Values& plain, std::vector<Look> looks) {
    // The plain look goes first, so that the later ones are compared with it too. Each look gets
    // its own group from make, so no value carries over from the look before.
    looks.insert(looks.begin(), {"plain", {}});
    for (const Look& look : looks) {
      if (tracer && !look.isTraced) continue;
      const Material group = make(type, plain);
      setValues(*group, look.values);
      const std::string name = type.asUTF8() + ('-' + std::string(look.name));
      expectNew(name, shoot(name, group));
    }
  }

  Values decal(const char16_t* source) const {
    return {{u"decalSource", source},
            {u"decalTexture", spots},
            {u"decalProjection", u"planar"},
            {u"decalRepeatU", u"Clamp"},
            {u"decalRepeatV", u"Clamp"},
            {u"decalProjMatrix", u"0.016 0 0 0 0 0.01 0 0.016 0 0.5 -0.5 0.5"}};
  }

  void addShadow(const Light& light, ShadowCaster::ShadowType type) {
    const kr::Reference<ShadowCaster> caster(new ShadowCaster);
    caster->setLight(light.getUniqueId());
    caster->addCasterNode(u"ball");
    caster->addReceiverNode(u"ground");
    caster->setShadowType(type);
    caster->setShadowMapSize(256);
    caster->setShadowSoftness(4);
    caster->setShadowDensity(1);
    shadow = shadows->addShadowCaster(caster);
  }

  static Color skyAt(float u, float v) {
    // With the shift by 0.1 the windows lie at u from 0.4 to 0.52 and from 0.9 across the seam to
    // 0.02. Their brightness of 3 survives only in a file that holds floats, hence the .hdr name
    // of the sky.
    const bool window = v > 0.6f && v < 0.75f && std::fmod(u + 0.1f, 0.5f) < 0.12f;
    if (window) return {3, 3, 2.7f, 1};
    return v > 0.5f ? Color{0.5f - 0.35f * v, 0.55f - 0.3f * v, 0.6f, 1}
                    : Color{0.15f, 0.12f, 0.08f, 1};
  }

  const IString sky = pictureFile("sky.hdr", 128, 64, skyAt);
  const IString tiles = pictureFile("tiles.png", 64, 64, [](float u, float v) {
    const float grey = (int(u * 16) + int(v * 16)) % 2 ? 0.8f : 0.5f;
    return Color{grey, grey, grey, 1};
  });
  // Yellow, opaque spots; between them red on top and blue below, and clear.
  const IString spots = pictureFile("spots.png", 64, 64, [](float u, float v) {
    const bool spot = std::hypot(std::fmod(u * 8, 1) - 0.5, std::fmod(v * 4, 1) - 0.5) < 0.3;
    return spot ? Color{1, 0.9f, 0.1f, 1} : Color{0.6f * v, 0.1f, 0.6f * (1 - v), 0};
  });
  const IString waves = pictureFile("waves.png", 64, 64, [](float u, float v) {
    return Color{0.5f + 0.3f * std::sin(u * 50.27f), 0.5f + 0.3f * std::sin(v * 25.13f), 0.95f, 1};
  });
  const Value red{u"diffuseColor", u"0.8 0.25 0.2"};
  // Maps the box around the ball to the range from 0 to 1: x from -50 to 50 becomes 0.01 * x +
  // 0.5, and z from 10 to 110 becomes 0.01 * z - 0.1.
  const Value box{u"diffuseProjMatrix", u"0.01 0 0 0 0.01 0 0 0 0.01 0.5 0.5 -0.1"};
  const ParametersRef environment = material(u"", {{u"sourceImage", sky},
                                                   {u"reflectCube", sky},
                                                   {u"diffuseCube", sky},
                                                   {u"specularCube", sky}});
  const kr::Reference<Light> sun = addLight(u"sun", Light::kDirectionalLight, {-200, -150, 400},
                                            {{u"lightColor", u"0.6 0.6 0.6 0.6"}});
  const kr::Reference<krScene::MeshGeometry> object = ball({0, 0, 60}, 50), ground = square(400);
  kr::Reference<ShadowCaster> shadow;

 private:
  void save(const std::string& name, int size, const std::vector<Picture>& sideBySide) {
    krPicture::Picture file{size * int(sideBySide.size()), size, false, false, {}, {}};
    // Takes the same row of each picture in turn, which puts them side by side. The test for light
    // > 0 makes negative values and NaN black before the power is taken; 0.5 becomes 255 * 0.732,
    // stored as 186.
    for (int row = 0; row < size; ++row)
      for (const Picture& picture : sideBySide)
        for (const Color& c : std::span(picture).subspan(row * size, size))
          for (const float light : {c.x, c.y, c.z, 1.f})
            file.bytes.push_back(
                light > 0 ? std::uint8_t(255 * std::pow(std::min(light, 1.f), 0.45f)) : 0);
    std::string test = testing::UnitTest::GetInstance()->current_test_info()->name();
    // Names of parameterized tests contain slashes, which would be read as folders. Counting from
    // 100 keeps the files of a test in the order of their shots when sorted by name.
    std::ranges::replace(test, '/', '.');
    const std::string path =
        kSheetFolder + ('/' + test) + '.' + std::to_string(100 + m_shots++) + '.';
    krPicture::save(IString((path + name + ".png").c_str(), krString::kUTF8).asWChar(), file);
  }

  static inline const char* const kSheetFolder = std::getenv("KR_LOOKS_FOLDER");
  std::vector<std::pair<std::string, Picture>> m_seen;
  int m_shots = 0;
};

}  // namespace krDrawBridge::studio
