// Texture projections, sampling, and bump mapping with the tangents of each projection.
#include "drawbridge/fragments/FragmentCatalogue.h"
#include "qvr/Constants.h"

namespace krDrawBridge::fragments {
namespace {

// clang-format off
void addSampling(Catalogue& catalogue) {
  catalogue.add({
    {kTexture1D, R"(float4 krTexture1D(texture1D map, sampler1D samp, float3 texCoord) {
       return tex1D(samp, texCoord.x);
     })", {}, kCgTarget},
    {kTexture2D, R"(float4 krTexture2D(texture2D map, sampler2D samp, float3 texCoord) {
       return tex2D(samp, float2(texCoord.x, 1.0 - texCoord.y));
     })", {}, kCgTarget},
    {kTextureCube, R"(float4 krTextureCube(textureCUBE map, samplerCUBE samp, float3 texCoord) {
       return texCUBE(samp, float3(texCoord.x, texCoord.z, -texCoord.y));
     })", {}, kCgTarget},
    {kTextureLatLong, R"(float4 krTextureLatLong(texture2D map, sampler2D samp, float3 texCoord) {
       const float pi = 3.141592654;
       float latitude = 0.5 - asin(clamp(texCoord.z, -1.0, 1.0)) / pi;
       float longitude = atan2(-texCoord.y, texCoord.x) / (2.0 * pi);
       return tex2D(samp, float2(longitude + 0.25, latitude));
     })", {}, kCgTarget},
    // Rounding may lead the coordinates of a whole flat face that lies at an edge just beyond it.
    {kTextureClamp, R"(float4 krTextureClamp(float4 sampleColor, float4 color, float texCoordTest) {
       return texCoordTest < -1e-5 || texCoordTest > 1.00001 ? color : sampleColor;
     })"},
    {kTextureClampZ,
     R"(float4 krTextureClampZ(float4 sampleColor, float4 color, float texCoordTest) {
       return abs(texCoordTest) > 1.00001 ? color : sampleColor;
     })"},
    {kTextureDiscard, R"(float4 krTextureDiscard(float4 sampleColor, float texCoordTest) {
       clip(float2(texCoordTest + 1e-5, 1.00001 - texCoordTest));
       return sampleColor;
     })"},
    {kTextureDiscardZ, R"(float4 krTextureDiscardZ(float4 sampleColor, float texCoordTest) {
       clip(1.00001 - abs(texCoordTest));
       return sampleColor;
     })"},
    {krQVR::kDrawDummy, "float4 krDrawDummy(float3 Pm) { return float4(1.0, 0.0, 0.0, 1.0); }"},
  });
}

// Where coordinates jump on a smooth part, the four pixels that share a level of the texture have to
// stay on one side: the jump between them would call for the picture's mean. So each takes the
// larger of these choices, which are 0 or 1. Many devices leave the fourth pixel out of plain
// derivatives.
const std::string kChoiceOfFour = R"(
       choice = max(choice, abs(dFdxFine(choice)));
       choice = max(choice, abs(dFdyFine(choice)));)";

// For a normal n: an axis is kept as a texture axis unless the normal points mostly along it.
const std::string kKeptAxes = R"(
       float3 d = abs(n), choice = step(d, d.yzx);)" + kChoiceOfFour + R"(
       bool xy = choice.x > 0.0, yz = choice.y > 0.0, zx = choice.z > 0.0;
       bool keepX = xy || !zx, keepY = !xy || yz, keepZ = zx || !yz;)";

// Round a part the turns jump from a half to minus a half.
const std::string kJoinedTurns = R"(
       float choice = step(0.0, turns);)" + kChoiceOfFour + R"(
       if (choice * abs(turns) > 0.25) turns = abs(turns);)";

// Projected positions lie in the unit cube.
void addProjections(Catalogue& catalogue) {
  catalogue.add({
    {kProjectPosition, R"(float3 krProjectPosition(float3 Pm, float4x4 projMatrix) {
       return mul(projMatrix, float4(Pm, 1.0)).xyz;
     })", {}, kCgTarget},
    {kProjectNormal, R"(float3 krProjectNormal(float3 Nm, float4x4 projMatrix) {
       return mul(projMatrix, float4(Nm, 0.0)).xyz;
     })", {}, kCgTarget},
    {kParametricProj,
     R"(float3 krParametricCoord(float3 U0, float3 textureTransformU, float3 textureTransformV) {
       float3 t = float3(U0.xy, 1.0);
       return float3(dot(t, textureTransformU), dot(t, textureTransformV), 1.0);
     })", {{kTextureTransformU, {1, 0, 0}}, {kTextureTransformV, {0, 1, 0}}}},
    {kPlanarProj, "float3 krPlanarCoord(float3 projectedPosition) { return projectedPosition; }"},
    {kTriPlanarProjY,
     R"(float3 krTriPlanarCoordY(float3 projectedPosition, float3 projectedNormal) {
       float3 p = projectedPosition, n = projectedNormal;)" + kKeptAxes + R"(
       return float3(keepX ? p.x : p.z, keepY ? p.y : p.z, 0.5);
     })"},
    {kTriPlanarProjZ,
     R"(float3 krTriPlanarCoordZ(float3 projectedPosition, float3 projectedNormal) {
       float3 p = projectedPosition, n = projectedNormal;)" + kKeptAxes + R"(
       return float3(keepX ? p.x : p.y, keepZ ? p.z : p.y, 0.5);
     })"},
    {kCylindricalProj, R"(float3 krCylindricalCoord(float3 projectedPosition, float angularRepeat) {
       float3 p = projectedPosition - 0.5;
       float turns = 0.159154943091 * atan2(p.x, p.y);)" + kJoinedTurns + R"(
       return float3(angularRepeat * (turns + 0.5), projectedPosition.z, 0.5);
     })", {{kAngularRepeat, {1}}}},
    {kEquirectangularProj, R"(float3 krEquirectangularCoord(float3 projectedPosition) {
       const float pi = 3.141592654;
       float3 d = unit(projectedPosition - 0.5);
       float latitude = asin(clamp(d.z, -1.0, 1.0)) / pi + 0.5;
       float turns = atan2(-d.y, d.x) / (2.0 * pi);)" + kJoinedTurns + R"(
       return float3(turns + 0.25, latitude, 0.5);
     })"},
    {kTransformVectorTranspose,
     R"(float3 krTransformVectorTranspose(float3 scVector, float4x4 scTransform) {
       return mul(float4(scVector, 0.0), scTransform).xyz;
     })", {{kTransform, std::vector<float>(16, 1)}}, kCgTarget},
  });
}

// "bumpMatrixInv" leads from the projection's space back into the model's.
void addBumpMapping(Catalogue& catalogue) {
  catalogue.add({
    {kPlanarTangent, R"(float3 krPlanarTangent(float4x4 world, float4x4 bumpMatrixInv) {
       return mul(world, float4(bumpMatrixInv[0].xyz, 0.0)).xyz;
     })", {}, kCgTarget},
    {kPlanarBinormal, R"(float3 krPlanarBinormal(float4x4 world, float4x4 bumpMatrixInv) {
       return mul(world, float4(bumpMatrixInv[1].xyz, 0.0)).xyz;
     })", {}, kCgTarget},
    {kCylindricalTangent,
     R"(float3 krCylindricalTangent(float3 Pm, float4x4 bumpProjMatrixMod, float4x4 bumpMatrixInv,
                                    float4x4 world) {
       float3 p = mul(bumpProjMatrixMod, float4(Pm, 1.0)).xyz - 0.5;
       float3 around = unit(float3(-p.y, p.x, 0.0));
       return mul(float3x3(world), mul(float3x3(bumpMatrixInv), -around));
     })", {}, kCgTarget},
    {kCylindricalBinormal, R"(float3 krCylindricalBinormal(float4x4 world, float4x4 bumpMatrixInv) {
       return mul(world, float4(bumpMatrixInv[2].xyz, 0.0)).xyz;
     })", {}, kCgTarget},
    // The two texture axes of a tri-planar projection, as the first rows of a matrix.
    {kBumpAxes, R"(float4x4 krBumpAxes(float3 Nm, float4x4 bumpProjMatrixMod, bool triPlanarProjY) {
       float3 n = mul(bumpProjMatrixMod, float4(Nm, 0.0)).xyz;)" + kKeptAxes + R"(
       const float4x4 axes = float4x4(1.0);
       float4 x = axes[0], y = axes[1], z = axes[2], none = float4(0.0);
       if (triPlanarProjY) return float4x4(keepX ? x : z, keepY ? y : z, none, none);
       return float4x4(keepX ? x : y, keepZ ? z : y, none, none);
     })", {}, kCgTarget},
    {kTriPlanarTangent,
     R"(float3 krTriPlanarTangent(float4x4 world, float4x4 bumpMatrixInv, float4x4 bumpAxis) {
       return mul(world, float4(mul(bumpMatrixInv, bumpAxis[0]).xyz, 0.0)).xyz;
     })", {}, kCgTarget},
    {kTriPlanarBinormal,
     R"(float3 krTriPlanarBinormal(float4x4 world, float4x4 bumpMatrixInv, float4x4 bumpAxis) {
       return mul(world, float4(mul(bumpMatrixInv, bumpAxis[1]).xyz, 0.0)).xyz;
     })", {}, kCgTarget},
    // Gram-Schmidt, with a normal just short of 1 so that a tangent along it doesn't vanish.
    {kBumpMap,
     R"(float3 krBumpMap(float3 bumpAmount, float bumpScale, float3 Tw, float3 Bw, float3 Nw) {
       float3 bump = (2.0 * bumpAmount - 1.0) * float3(bumpScale, bumpScale, 1.0);
       float3 N = 0.999999 * Nw;
       float3 T = unit(dot(N, Tw) * N - Tw);
       float3 B = unit(Bw - dot(N, Bw) * N - dot(T, Bw) * T);
       return unit(bump.x * T + bump.y * B + bump.z * Nw);
     })", {{kBumpAmount, {0.5, 0.5, 1}}, {kBumpScale, {1}}, {kTw, {1, 0, 0}}, {kBw, {0, 1, 0}},
           {kNw, {0, 0, 1}}}},
  });
}
// clang-format on

}  // namespace

void addTextureFragments(Catalogue& catalogue) {
  addSampling(catalogue);
  addProjections(catalogue);
  addBumpMapping(catalogue);
}

}  // namespace krDrawBridge::fragments
