// What the viewer draws besides materials: selection, manipulators, and the backplate.
#include "drawbridge/fragments/FragmentCatalogue.h"

namespace krDrawBridge::fragments {
namespace {

// clang-format off
void addTools(Catalogue& catalogue) {
  catalogue.add({
    // At a scale of 0 all of it is line. A flat face that lies along planes of the grid has no lines
    // of theirs: in one of them it would flash as a whole. Curved ones are told by their normals,
    // which change by more than rounding does.
    {kSelectionGrid,
     R"(float4 krSelectionGrid(float3 Pw, float4 brightColor, float selectiongridoffset,
                               float selectiongridscale, float gridWidth, float3 Nw) {
       float3 cell = Pw * selectiongridscale + selectiongridoffset;
       float3 away = abs(gridWidth - frac(cell)) / gridWidth * sign(selectiongridscale);
       float3 aside = abs(Nw.yzx) + abs(Nw.zxy), turn = abs(ddx(Nw)) + abs(ddy(Nw));
       if (turn.x + turn.y + turn.z < 1e-6) away = max(away, float3(lessThan(aside, float3(1e-4))));
       return float4(brightColor.rgb, max(1.0 - min(min(away.x, away.y), away.z), 0.0));
     })", {{kBrightColor, {1, 1, 0, 1}}, {kGridWidth, {0.03f}}}},
    {kSelectionWireframe,
     "float4 krSelectionWireframe(float4 wireframeColor) { return wireframeColor; }",
     {{kWireframeColor, {1, 1, 0, 1}}}},
    // Lit by a lamp above the viewer's right shoulder.
    {kManipulatorShader, R"(float4 krManipulator(float4 color, float3 Nw, float4x4 view) {
       float3 normal = unit(mul(view, float4(Nw, 0.0)).xyz);
       return float4(color.rgb * abs(dot(float3(0.408, 0.408, -0.816), normal)), color.a);
     })", {{kColor, {0.4f, 0.8f, 0.4f, 1}}}, kCgTarget},
    {kColorShader, "float4 krColorShader(float4 color) { return color; }",
     {{kColor, {1, 1, 1, 1}}}},
    {kGripShader, "float4 krGripShader(float4 diffuseColor) { return diffuseColor; }",
     {{kDiffuseColor, {0.2f, 0.6f, 0.2f, 1}}}},
  });
  catalogue.builder().copy(kLineStipple, kColorShader);
  catalogue.builder().copy(kMarqueeCrosshair, kColorShader);
}

void addBackplate(Catalogue& catalogue) {
  catalogue.add({
    // The direction in the world in which a pixel looks.
    {kBackplateDirection,
     R"(float3 krBackplateDirection(float4x4 backplatetransform, float2 camerawindowsize, float3 U0,
                                    float backplateCloseUp, float backplateHorizon,
                                    float4x4 backplateRotate) {
       float2 window = (U0.xy - 0.5) * camerawindowsize / backplateCloseUp;
       window.y += backplateHorizon;
       float3 ray = unit(mul(float4(window, 1.0, 0.0), backplatetransform).xyz);
       return mul(float4(ray, 1.0), backplateRotate).xyz;
     })", {{kBackplateCloseUp, {1}}, {kBackplateHorizon, {0}}}, kCgTarget},
    {kBackplateSunCoord,
     R"(float3 krBackplateSunCoord(float3 direction, float3 pixelDirection,
                                   float backplateSunExponent) {
       float cosine = clamp(dot(pixelDirection, unit(direction)), 1e-30, 1.0);
       return float3(pow(cosine, backplateSunExponent), 0.0, 0.0);
     })", {{kBackplateSunExponent, {1}}}},
    {kBackplateSkyCoord,
     R"(float3 krSkyCoord(float3 pixelDirection, float backplateSkyOffset,
                          float backplateSkyScale) {
       return float3(backplateSkyOffset + backplateSkyScale * pixelDirection.z, 0.0, 0.0);
     })", {{kBackplateSkyOffset, {0}}, {kBackplateSkyScale, {1}}}},
    {kSunAndSky, R"(float4 krSunAndSky(float4 backgroundColor, float4 sunColor, float4 skyColor) {
       float cover = max(max(sunColor.r, sunColor.g), sunColor.b);
       float3 sky = sunColor.rgb + (1.0 - cover) * skyColor.rgb;
       return float4(lerp(sky, backgroundColor.rgb, backgroundColor.a), 1.0);
     })", {{kBackgroundColor, {0, 0, 0, 1}}, {kSunColor, {0, 0, 0, 1}}, {kSkyColor, {0, 0, 0, 1}}}},
  });
}
// clang-format on

}  // namespace

void addToolFragments(Catalogue& catalogue) {
  addTools(catalogue);
  addBackplate(catalogue);
}

}  // namespace krDrawBridge::fragments
