#pragma once

#include <array>

#include "viewing/orbitor/cube/GyroboxParameters.h"
#include "viewing/orbitor/hud/Renderer.h"

// The quads of the orientation cube, in its own frame. The same ones are drawn and picked.
namespace Orbitor {

// The first number of each kind of part, and one past the last.
inline constexpr int kFirstEdge = 6, kFirstLetter = 26, kFirstRingSegment = 30, kPartCount = 58;

inline bool isFace(int part) { return 0 <= part && part < kFirstEdge; }
inline bool isCubePart(int part) { return 0 <= part && part < kFirstLetter; }
inline bool isLetter(int part) { return kFirstLetter <= part && part < kFirstRingSegment; }

// The direction from the cube's centre to the part, which is 0 to kPartCount - 1. Those of the
// compass have length 1 and don't know where north is.
Vector3 partDirection(int part);

// The distance from the centre to a face.
inline float cubeRadius(const GyroboxParameters& p) {
  return p.faceHalfSize + p.edgeWidth + p.partInset;
}

// Gathers what shares a material, so that it costs one call of the renderer and no allocation.
class Quads {
 public:
  using Corners = std::array<Vector3, 4>;
  using TexCoords = std::array<Vector2, 4>;

  void Add(const Corners& corners, const TexCoords& texCoords);
  // Adds a quad about a centre, by two half axes.
  void Add(const Vector3& center, const Vector3& axis1, const Vector3& axis2,
           const Vector2& texMin = {0, 0}, const Vector2& texMax = {1, 1});

  // Both empty it.
  void Draw(Renderer& renderer, const Renderer::MaterialParams& material);
  void Pick(Renderer& renderer, int id);

 private:
  // All 26 parts with the six sides of their boxes, which an odd shape can have, and the arrows.
  static constexpr unsigned kMostVertices = 4 * (26 * 6 + 4);

  unsigned m_vertexCount = 0;
  float m_positions[3 * kMostVertices], m_texCoords[2 * kMostVertices];
};

// The outer sides of a face, an edge or a corner, with their share of the face texture. For a pick,
// `pickView` is the view direction: parts on the silhouette then reach out, being too thin to hit.
void addPartBox(Quads& quads, const GyroboxParameters& p, const Vector3& direction,
                const Vector3& pickView);
void addOutlineBox(Quads& quads, const GyroboxParameters& p);
// The arrow that stands beside the face in view, on the side of the face in `direction`. For a pick
// it is a larger rectangle.
void addFaceArrow(Quads& quads, const GyroboxParameters& p, const Vector3& direction,
                  const Vector3& view, bool pick);

}  // namespace Orbitor
