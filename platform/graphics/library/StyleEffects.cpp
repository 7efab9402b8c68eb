#include "platform/graphics/library/StyleEffects.h"

#include "platform/graphics/library/Builder.h"

namespace QVR::Devices {
namespace {

// Pixels are counted in the target; what lies outside the view repeats its border.
constexpr char kReading[] = R"(float2 pixelOf(sampler2D map, float3 uv) {
  return floor(uv.xy * float2(textureSize(map, 0)));
}
float4 texelIn(float4 area, sampler2D map, float2 pixel) {
  pixel = clamp(pixel, area.xy, area.xy + area.zw - 1.0);
  return tex2D(map, (pixel + 0.5) / float2(textureSize(map, 0)));
}
float lightOf(float3 color) { return dot(color, float3(0.2126, 0.7152, 0.0722)); })";

void registerEffect(const char16_t* name, const std::string& text) {
  FragmentBuilder builder(name, text.c_str());
  builder.Fragment()->Implementation(0)->AddDeclaration(Intern(u"texelIn"), kReading);
  builder.Register();
}

// "depths" come without the division by w. "projection" gives depth and w from the distance, by a
// factor and a sum for each.
constexpr char kNearest[] =
    R"(float4 styleNearest(texture2D depths, sampler2D samp, texture2D pictureDepth,
    sampler2D pictureSamp, float4 projection, float3 U0) {
  float depth = tex2D(samp, U0.xy).r, away = (depth - projection.z) / projection.x;
  gl_FragDepth = min(depth / (projection.y * away + projection.w), tex2D(pictureSamp, U0.xy).r);
  return float4(0.0);
})";

// Finds the edges between each pixel and the next one to the right or below. Red: creases and
// borders of objects; green: silhouettes; blue: the nearer depth. A slope is no jump: the second
// difference must be large at both pixels. Labels hide the edges of what they lie before.
constexpr char kEdges[] =
    R"(float4 styleEdges(texture2D ids, sampler2D idSamp, texture2D normals, sampler2D normalSamp,
    texture2D depths, sampler2D depthSamp, texture2D labels, sampler2D labelSamp,
    float normalEdgeMultiplier, float normalEdgeOffset, float normalWhiteLevel,
    float depthEdgeMultiplier, float depthEdgeOffset, float4 view, float3 U0) {
  float2 p = pixelOf(depthSamp, U0), owner = p;  // of the edge: the nearer one
  float here = texelIn(view, depthSamp, p).r, nearest = here, bend = 0.0, turn = 0.0, other = 0.0;
  for (int i = 0; i < 2; ++i) {
    float2 way = float2(1 - i, i);
    float before = texelIn(view, depthSamp, p - way).r, next = texelIn(view, depthSamp, p + way).r;
    float after = texelIn(view, depthSamp, p + 2.0 * way).r;
    float jump = min(abs(before + next - 2.0 * here), abs(here + after - 2.0 * next));
    bend = max(bend, min(jump, abs(next - here)) / max(min(here, next), 1e-6));
    if (next < nearest) owner = p + way;
    nearest = min(nearest, next);
    turn = max(turn, length((texelIn(view, normalSamp, p + way) - texelIn(view, normalSamp, p)).xyz));
    other = max(other, length(texelIn(view, idSamp, p + way) - texelIn(view, idSamp, p)));
  }
  float silhouette = saturate(20.0 * depthEdgeMultiplier * bend - depthEdgeOffset);
  float crease = saturate(normalEdgeMultiplier * turn / max(normalWhiteLevel, 1e-6) - normalEdgeOffset);
  if (other > 0.001) crease = 1.0;
  float shown = 1.0 - texelIn(view, labelSamp, owner).a;
  return float4(shown * (silhouette < 1.0 ? crease : 0.0), shown * silhouette, nearest, 0.0);
})";

// A line stops short of a silhouette that it passes behind (Appel's haloed lines). Behind means by
// a twentieth of the depth, more than a line itself recedes within a halo.
constexpr char kLines[] =
    R"(float4 styleLines(texture2D edges, sampler2D samp, float halo, bool soften, float4 view,
    float3 U0) {
  float2 p = pixelOf(samp, U0);
  float3 edge = texelIn(view, samp, p).rgb;
  float2 ink = edge.rg;
  if (soften) {  // the inner corner of a step
    float2 beside = max(texelIn(view, samp, p - float2(1, 0)).rg, texelIn(view, samp, p + float2(1, 0)).rg);
    float2 above = max(texelIn(view, samp, p - float2(0, 1)).rg, texelIn(view, samp, p + float2(0, 1)).rg);
    ink = max(ink, 0.4 * min(beside, above));
  }
  int limit = ink == float2(0.0) ? -1 : int(halo);
  for (int y = -limit; y <= limit; ++y)
    for (int x = -limit; x <= limit; ++x) {
      float3 there = texelIn(view, samp, p + float2(x, y)).rgb;
      if (length(float2(x, y)) <= halo && there.g >= 1.0 && there.b < 0.95 * edge.b) return float4(0.0);
    }
  return float4(ink, 0.0, 0.0);
})";

// The texture for posterising maps light, along its width, to light.
constexpr char kFill[] =
    R"(float4 styleFill(texture2D source, sampler2D samp, texture2D posterizeTexture,
    sampler2D rampSamp, float blur, bool toon, bool posterize, bool hasRamp, float steps,
    float3 celLightColor, float3 celDarkColor, float posterizeSteps, float posterizeOffset,
    float gamma, float4 view, float3 U0) {
  float2 p = pixelOf(samp, U0);
  float4 color = texelIn(view, samp, p);
  if (blur > 0.0) {  // along a spiral of the golden angle
    for (int i = 0; i < 16; ++i) {
      float turn = 2.4 * float(i), away = blur * sqrt((float(i) + 0.5) / 16.0);
      color.rgb += texelIn(view, samp, p + floor(away * float2(cos(turn), sin(turn)) + 0.5)).rgb;
    }
    color.rgb /= 17.0;
  }
  if (!toon && !posterize) return color;
  float light = max(color.r, max(color.g, color.b));  // blue has little luminance
  float3 tint = color.rgb / max(light, 1e-4);
  light = saturate(light);
  if (posterize) {
    light = saturate(pow(light, gamma) + posterizeOffset);
    light = hasRamp ? lightOf(tex2D(rampSamp, float2(clamp(light, 0.002, 0.998), 0.5)).rgb)
                    : floor(light * 0.999 * posterizeSteps) / max(posterizeSteps - 1.0, 1.0);
  }
  if (!toon) return float4(tint * light, color.a);
  float stair = floor(saturate(light) * 0.999 * steps) / max(steps - 1.0, 1.0);
  return float4(tint * lerp(celDarkColor, celLightColor, stair), color.a);
})";

// Draws either the grey pixels or the coloured ones, each with rasters of their own. "ncolors"
// pencils lie over each other: that of the hue, in shadows that of its complement, then graphite.
std::string pencilText() {
  std::string arguments, rasters, primary, complement;
  for (int i = 1; i <= kNumRasters; ++i) {
    arguments += ", texture2D " + numbered("raster", i) + ", sampler2D " + numbered("samp", i);
    rasters += "    if (level == " + std::to_string(i - 1) + ") grain = tex2D(" +
               numbered("samp", i) + ", place).r;\n";
  }
  for (int i = 1; i <= kNumPencils; ++i) {
    const std::string hue = numbered("primaryHue", i), opposite = numbered("complementHue", i);
    const std::string color = numbered("pencilColor_", i, true);
    arguments += ", float " + hue + ", float " + opposite + ", float3 " + color;
    primary += "    if (HUE_GAP(hue, " + hue + ") < nearest) { nearest = HUE_GAP(hue, " + hue +
               "); ink = " + color + "; otherHue = " + opposite + "; }\n";
    complement += "    if (HUE_GAP(otherHue, " + hue +
                  ") < nearest) { nearest = HUE_GAP(otherHue, " + hue + "); shade = " + color +
                  "; }\n";
  }
  return R"(float4 stylePencil(texture2D source, sampler2D samp, texture2D ColorPencil_raster,
    sampler2D paperSamp, bool forGrey, bool hasRasters, bool hasPaper, float2 textureScale,
    float multiply, float ncolors, float complement, float4 view, float3 U0)" +
         arguments + R"() {
  float2 p = pixelOf(samp, U0), at = p - view.xy + 0.5, place = frac(at / view.zw * textureScale);
  float4 color = texelIn(view, samp, p);
  float most = max(color.r, max(color.g, color.b)), span = most - min(color.r, min(color.g, color.b));
  if ((span <= 0.15 * most) != forGrey) discard;
  float dark = saturate(1.0 - lightOf(color.rgb));
  float3 graphite = float3(0.25), ink = graphite;
  if (!forGrey) {
    float hue = 60.0 * (most == color.r ? (color.g - color.b) / span
                        : most == color.g ? 2.0 + (color.b - color.r) / span
                                          : 4.0 + (color.r - color.g) / span);
    #define HUE_GAP(a, b) abs(frac((a - b) / 360.0 + 0.5) - 0.5)
    float nearest = 1.0, otherHue = 0.0;
    float3 shade = graphite;
)" + primary +
         "    nearest = 1.0;\n" + complement + R"(    #undef HUE_GAP
    if (ncolors >= 2.0) ink = lerp(ink, shade, complement * smoothstep(0.4, 0.8, dark));
    if (ncolors >= 3.0) ink = lerp(ink, graphite, 0.5 * smoothstep(0.7, 1.0, dark));
  }
  // Strokes in one direction, and across where it is dark.
  float pressure = 0.6 * multiply * dark, wobble = sin(at.x * 0.13 + 1.7 * sin(at.y * 0.07));
  float along = 0.5 + 0.5 * sin((at.x + at.y) * 1.1 + wobble);
  float across = 0.5 + 0.5 * sin((at.x - at.y) * 1.1 + wobble);
  float grain = 1.0 - smoothstep(0.0, 0.35, pressure - along) -
                0.6 * smoothstep(0.0, 0.35, pressure - 0.6 - 0.4 * across);
  if (hasRasters) {
    int level = int(saturate(0.5 * multiply * dark) * 0.999 * )" +
         std::to_string(kNumRasters) + ".0);\n" + rasters + R"(  }
  if (hasPaper && !forGrey) grain = lerp(grain, 1.0, 0.5 * tex2D(paperSamp, place).r);
  return float4(lerp(ink, float3(1.0), saturate(grain)), color.a);
})";
}

// "widths" are those of creases and of silhouettes, in pixels.
constexpr char kInk[] =
    R"(float4 styleInk(texture2D source, sampler2D samp, texture2D edges, sampler2D edgeSamp,
    float2 widths, float4 edgeCompMapColor, float postContrast, float postBrightness,
    float postPower, float4 view, float3 U0) {
  float2 p = pixelOf(samp, U0);
  float4 fill = texelIn(view, samp, p);
  float3 color = (fill.rgb - 0.5) * (1.0 + postContrast) + 0.5 + postBrightness;
  color = pow(max(color, 0.0), float3(postPower));
  float2 drawn = float2(0.0);
  int limit = int(ceil(0.5 * max(widths.x, widths.y) - 0.5));
  for (int y = -limit; y <= limit; ++y)
    for (int x = -limit; x <= limit; ++x) {
      float2 cover = min(saturate(0.5 * widths + 0.5 - length(float2(x, y))), widths);
      drawn = max(drawn, cover * texelIn(view, edgeSamp, p + float2(x, y)).rg);
    }
  return float4(lerp(color, edgeCompMapColor.rgb, max(drawn.x, drawn.y) * edgeCompMapColor.a), fill.a);
})";

}  // namespace

void registerStyleEffects() {
  registerEffect(u"styleNearest", kNearest);
  registerEffect(u"styleEdges", kEdges);
  registerEffect(u"styleLines", kLines);
  registerEffect(u"styleFill", kFill);
  registerEffect(u"stylePencil", pencilText());
  registerEffect(u"styleInk", kInk);
}

}  // namespace QVR::Devices
