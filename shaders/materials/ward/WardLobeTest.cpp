/*
 * Checks that sampling and evaluating the Ward lobe agree, that extreme input stays finite, and
 * that the peak has its closed-form height. Further tests cover reflectAboveSurface, the
 * dielectric lobes and the flecks. Random numbers and noise come from TestServices.
 */
#include <gtest/gtest.h>

#include "shaders/TestHost.h"
#include "shaders/materials/ward/WardLobe.h"

namespace zbq::shading {
namespace {

// Slanted in both x and y, so that both lobe widths matter.
const Vec3f kRay = normalize({0.6f, 0.2f, -0.8f});

TEST(WardLobe, SamplesFollowTheirDensity) {
  TestServices services;
  const WardColors colors{Vec3f(0.2f), Vec3f(0.7f), 0.3f, 0.15f};
  double below = 0;
  constexpr int samples = 20000;
  for (int i = 0; i < samples; ++i) {
    Vec3f direction;
    const WardValue drawn = wardSampleDirection(kRay, colors, services.randomSample2D(), direction);
    // Draws that end below the surface are counted, since the density lost there is missing from
    // the integral further down.
    if (drawn.pdf <= 0) {
      below += 1;
      continue;
    }
    const WardValue asked = wardBrdfAndPdf(kRay, direction, colors);
    // Evaluation cuts the lobe off at 1e-6, while sampling can still draw from beyond that.
    if (asked.pdf == 0) continue;  // at the lobe's very edge
    ASSERT_NEAR(asked.pdf / drawn.pdf, 1, 2e-3);
    ASSERT_NEAR(asked.value.x / drawn.value.x, 1, 2e-3);
  }
  // The density over the upper half sphere, found with directions of the other kind.
  double integral = 0;
  for (int i = 0; i < samples; ++i) {
    const Vec3f l = cosineHemisphereSample(services.randomSample2D());
    // Dividing by the cosine density l.z / pi weights each direction; max turns the -1 of unlit
    // directions into 0.
    integral += max(wardBrdfAndPdf(kRay, l, colors).pdf, 0) * 3.1415927 / l.z;
  }
  EXPECT_NEAR(integral / samples, 1 - below / samples, 0.03);
}

TEST(WardLobe, OddInputGivesFiniteValues) {
  const float odd[] = {0, 1e-4f, 0.5f, 1, -1};
  // The first two widths fall under the lobe's lower bound of 0.001, and width * x also tries
  // negative ones.
  for (const float width : {0.f, 1e-30f, 0.01f, 1.f})
    for (const float x : odd)
      for (const float z : odd) {
        const WardColors colors{Vec3f(1), Vec3f(1), width, width * x};
        const Vec3f l = normalize({x, 0.1f, z});
        const WardValue value = wardBrdfAndPdf(kRay, l, colors);
        EXPECT_TRUE(std::isfinite(value.value.x) && std::isfinite(value.pdf)) << width << x << z;
        EXPECT_TRUE(z > 0 || value.pdf == -1);
        Vec3f direction;
        // These hit the exact mirror case, the quarter turn where the cosine nearly vanishes, and
        // a logarithm close to that of 0.
        for (const Vec2f sample : {Vec2f(0, 0), Vec2f(0.25f, 0), Vec2f(0.5f, 0.9999999f)}) {
          // Here l acts as the arriving ray, so a positive z must be rejected with finite values.
          const WardValue drawn = wardSampleDirection(l, colors, sample, direction);
          EXPECT_TRUE(std::isfinite(drawn.value.x) && std::isfinite(drawn.pdf));
        }
      }
}

TEST(WardLobe, MirrorDirectionIsTheBrightest) {
  const WardColors colors{Vec3f(), Vec3f(1), 0.1f, 0.1f};
  const Vec3f ray(0.6f, 0, -0.8f), mirrored(0.6f, 0, 0.8f);
  // The half vector is the normal, so the exponential is 1; 0.01 is the product of the widths and
  // 0.8 the root of both cosines. The result is about 9.95.
  EXPECT_NEAR(wardBrdf(ray, mirrored, colors).x, 1 / (12.566372f * 0.01f * 0.8f), 1e-3);
}

TEST(ReflectAboveSurface, StaysAboveTheGeometricSurface) {
  TestServices services;
  const Vec3f Ng(0, 0, 1);
  for (int i = 0; i < 2000; ++i) {
    const Vec3f ray = -cosineHemisphereSample(services.randomSample2D());
    const Vec3f N = cosineHemisphereSample(services.randomSample2D());
    // Normals that the ray meets from behind are left out.
    if (dot(N, ray) >= 0) continue;
    const Vec3f reflected = reflectAboveSurface(ray, Ng, N);
    EXPECT_NEAR(length(reflected), 1, 1e-4);
    // Leaves a little room for rounding below 0.05.
    EXPECT_GE(reflected.z, 0.0499f);
  }
  EXPECT_EQ(reflectAboveSurface({1, 0, 0}, Ng, Ng), Ng) << "along the surface";
}

TEST(DielectricLobes, HighlightLiesInTheMirrorDirection) {
  // Here wo leaves the surface toward the viewer, unlike the arriving ray of the Ward functions,
  // so mirroring flips x instead of z.
  const Vec3f wo = normalize({0.5f, 0, 1}), mirrored(-wo.x, 0, wo.z);
  const auto highlight = [&](const Vec3f& wi, float a2) {
    return evaluateDielectricLobes(wo, wi, 1, 1.5f, a2).weighted(1);
  };
  EXPECT_GT(highlight(mirrored, 0.01f), 5);
  EXPECT_LT(highlight(wo, 0.01f), 0.1f);
  EXPECT_TRUE(std::isfinite(highlight(mirrored, 0)));
  EXPECT_EQ(highlight(-wo, 0), 0);
}

TEST(Flecks, DependOnTheirCellOnly) {
  TestServices services;
  float brightest = 0;
  for (int i = 0; i < 200; ++i) {
    const Vec3f p(i * 0.37f, i * -0.11f, 5);
    const float fleck = flecksNoise(services, p, 0.5f, 2.5f);
    // Exact equality is meant: a tiny step inside a cell reads the same corner.
    EXPECT_EQ(fleck, flecksNoise(services, p + Vec3f(1e-7f), 0.5f, 2.5f));
    EXPECT_TRUE(fleck >= 0 && fleck <= 1);
    brightest = max(brightest, fleck);
  }
  // Guards against noise that is 0 everywhere, which would pass the checks above.
  EXPECT_GT(brightest, 0.02f);
  EXPECT_TRUE(std::isfinite(flecksNoise(services, {1, 2, 3}, 0, 2.5f)));
}

}  // namespace
}  // namespace zbq::shading
