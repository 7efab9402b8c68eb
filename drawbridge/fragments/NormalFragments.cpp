// Normals, depths and object ids for ambient occlusion and outlines, and diagnostic views.
#include "drawbridge/fragments/FragmentCatalogue.h"

namespace krDrawBridge::fragments {
namespace {

constexpr char kRecordDeclaration[] =
    "struct krNormalDepthObjectID {\n"
    "\tfloat4 objectIDNPR;\n"
    "\tfloat4 normalNPR;\n"
    "\tfloat4 depthNPR;\n"
    "};";

void declareRecord(ShadeFragment* fragment) {
  for (int i = 0; i < fragment->ImplementationCount(); ++i)
    fragment->Implementation(i)->AddDeclaration(kNormalDepthObjectID, kRecordDeclaration);
}

// Computes nothing: its outputs are the record and its fields.
void addRecordFields(krQVR::ShadeFragmentBuilder& builder) {
  ShadeFragment* const fragment = builder.start(kNormalDepthObjectID, kStructureFragment);
  builder.createInParameter(kNormalDepthObjectID, AParameter::kStruct, false,
                            "krNormalDepthObjectID", 0);
  builder.createAliasParameter(kNormalDepthObjectID);
  for (UString* field : {kObjectIDNPR, kNormalNPR, kDepthNPR})
    builder.createOutParameter(field, AParameter::kFloat4, "");
  builder.addSource("", kHLSL, 9, "", "");
  declareRecord(fragment);
  builder.duplicateImplementation();
  builder.create();
}

// clang-format off
void addOutlineRecord(Catalogue& catalogue) {
  addRecordFields(catalogue.builder());
  catalogue.addVertexValue(kNvScaled,
    R"(float3 iNvScaled(float3 Nm, float4x4 worldviewinversetranspose) {
       return (unit(mul(float3x3(worldviewinversetranspose), Nm)) + 1.0) / 2.0;
     })");
  // What has no id counts as background. "color" and "isDiscard" are never read: connecting them
  // makes culling and clipping part of the graph.
  //
  // Outlines ask whether one surface is as near as another, whatever the clip planes. So a step of
  // the depth buffer is at most 4e-6 of the distance, more than the rounding of floats: the
  // exponent and the first bits of a float are a logarithm in steps.
  declareRecord(catalogue.add(Function{kComputeNormalDepthID,
    R"(krNormalDepthObjectID krComputeNormalDepthID(float3 NvScaled, float4 PosC, float4 objectID,
                                                    float4 color) {
       float steps = float(floatBitsToInt(PosC.z) - floatBitsToInt(exp2(-32.0))) / 32.0;
       gl_FragDepth = steps / 16777216.0;
       if (dot(objectID, objectID) < 0.000001)
         return krNormalDepthObjectID(objectID, float4(0.0), float4(1.0));
       return krNormalDepthObjectID(objectID, float4(NvScaled, 1.0), float4(PosC.z, 0.0, 0.0, 0.0));
     })", {{kObjectID, {0, 0, 0, 0}}}}));
  declareRecord(catalogue.add(Function{kClipNormalDepthID,
    R"(krNormalDepthObjectID krClipNormalDepthID(krNormalDepthObjectID inputNormalDepthID,
                                                 float isDiscard) {
       return inputNormalDepthID;
     })"}));
}

// "NormalDepthSSAO" holds the normal and, as w, the depth, both in view space.
void addOcclusionValues(Catalogue& catalogue) {
  catalogue.addVertexValue(kNormalDepthSSAO,
    R"(float4 iNormalDepthSSAO(float3 Nm, float3 Pm, float4x4 worldviewinversetranspose,
                               float4x4 worldview, float projectionzsense) {
       float3 normal = mul(float3x3(worldviewinversetranspose), Nm);
       float depth = mul(worldview, float4(Pm, 1.0)).z;
       return float4(normal.xy, projectionzsense * normal.z, projectionzsense * depth);
     })");
  catalogue.add({
    {kFlipNormalSSAO, R"(float4 FlipNormalSSAO(float4 NormalDepthSSAO) {
       return float4(-NormalDepthSSAO.xyz, NormalDepthSSAO.w);
     })"},
    {kFaceCameraSSAO, R"(float4 FaceCameraSSAO(float4 NormalDepthSSAO, float krFace) {
       return float4(NormalDepthSSAO.xyz * sign(krFace), NormalDepthSSAO.w);
     })"},
    {kNormalAndDepth, R"(float4 krNormalAndDepth(float4 NormalDepthSSAO, float occlusionEnable) {
       if (occlusionEnable > 0.0) return float4(unit(NormalDepthSSAO.xyz), NormalDepthSSAO.w);
       return float4(-1.0, -1.0, -1.0, 0.0);
     })", {{kOcclusionEnable, {1}}}},
    {kExtractNormal,
     "float4 krExtractNormal(float4 value) { return float4((value.xyz + 1.0) * 0.5, 0.0); }"},
    {kExtractDepth, "float4 krExtractDepth(float4 value) { return value.wwww; }"},
  });
}

void addDiagnosticViews(Catalogue& catalogue) {
  catalogue.add({
    // Blue outside and yellow inside; green where the orientation is not known.
    {kShowNormals, R"(float4 krShowNormals(float3 Vw, float3 Nw, float normalOrientation) {
       float k = dot(Vw, Nw);
       if (normalOrientation == 0.0) return float4(float3(0.05, 0.80, 0.05) * abs(k), 1.0);
       k *= normalOrientation;
       return float4((k < 0.0 ? float3(1.0, 1.0, 0.0) : float3(0.05, 0.05, 0.80)) * abs(k), 1.0);
     })", {{kNormalOrientation, {1}}}},
    // Channel 1 shows the coordinates. 2 to 4 show normal, tangent and binormal in the model's
    // space as colours, 12 to 14 in the world's, and 22 to 24 the model's as they are.
    {kDiagnosticTextureUnit,
     R"(float4 krDiagnosticTextureUnit(float theDataIndex, float3 scaleValue, float3 offsetValue,
                                       float3 U0, float3 Nw, float3 Tw, float3 Bw,
                                       float4x4 worldinverse) {
       int channel = int(floor(theDataIndex));
       if (channel == 1) return float4(offsetValue.xy + scaleValue.xy * U0.xy, 0.0, 1.0);
       float3 data = float3(1.0);
       int axis = channel % 10;
       if (channel >= 2 && channel <= 24 && axis >= 2 && axis <= 4) {
         float3 vector = axis == 2 ? Nw : axis == 3 ? Tw : Bw;
         if (channel / 10 != 1) vector = mul(worldinverse, float4(vector, 0.0)).xyz;
         data = offsetValue + scaleValue * vector;
       }
       return float4(channel <= 20 ? 0.5 * unit(data) + 0.5 : data, 1.0);
     })", {{kDataIndex, {0}}, {kScaleValue, {1, 1, 1}}, {kOffsetValue, {0, 0, 0}}}, kCgTarget},
  });
}
// clang-format on

}  // namespace

void addNormalFragments(Catalogue& catalogue) {
  addOcclusionValues(catalogue);
  addOutlineRecord(catalogue);
  addDiagnosticViews(catalogue);
}

}  // namespace krDrawBridge::fragments
