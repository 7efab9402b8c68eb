#include "viewing/orbitor/cube/cubeShape.h"

#include <algorithm>
#include <utility>

#include "viewing/orbitor/camera/CubeDirections.h"

namespace Orbitor {
namespace {

// x and z of the four letters, then of the ring's segments.
constexpr int kCompassDirections[kPartCount - kFirstLetter][2] = {
    {1, 0},  {-1, 0},  {0, 1},   {0, -1},  {1, -3},  {1, -2},  {2, -3},  {1, -1},
    {3, -2}, {2, -1},  {3, -1},  {3, 1},   {2, 1},   {3, 2},   {1, 1},   {2, 3},
    {1, 2},  {1, 3},   {-1, 3},  {-1, 2},  {-2, 3},  {-1, 1},  {-3, 2},  {-2, 1},
    {-3, 1}, {-3, -1}, {-2, -1}, {-3, -2}, {-1, -1}, {-2, -3}, {-1, -2}, {-1, -3}};

enum class Mapping { Faces, Outline };

// The face texture has six rows: Top, Bottom, Right, Left, Back, Front. `side` is a face's number.
Vector2 faceTexCoord(int side, const Vector3& point, double cubeSize) {
  static constexpr struct {
    bool mirrored;
    int rowsToItsFoot;
  } kTiles[] = {{false, 5}, {true, 6}, {true, 2}, {false, 1}, {true, 3}, {false, 4}};
  const int axis = side / 2;
  double across = point[(axis + 1) % 3], upwards = point[(axis + 2) % 3];
  if (axis == 0) std::swap(across, upwards);
  const double u = across / cubeSize + 0.5, v = upwards / cubeSize + 0.5;
  return {kTiles[side].mirrored ? 1 - u : u, (kTiles[side].rowsToItsFoot - v) / 6};
}

// Adds only those sides of the box that lie on the surface of the cube, clockwise seen from
// outside.
void addBox(Quads& quads, const GyroboxParameters& p, const Vector3& min, const Vector3& max,
            Mapping mapping) {
  const float surface = p.faceHalfSize + p.edgeWidth;
  for (int side = 0; side < 6; ++side) {
    const int k = side / 2, j = (k + 1) % 3, l = (k + 2) % 3;
    const bool upper = side % 2 == 1;
    Quads::Corners corners;
    corners.fill(upper ? max : min);
    if (std::abs(corners[0][k]) < surface) continue;
    corners[0][j] = corners[3][j] = min[j];
    corners[1][j] = corners[2][j] = max[j];
    corners[0][l] = corners[1][l] = upper ? max[l] : min[l];
    corners[2][l] = corners[3][l] = upper ? min[l] : max[l];
    Quads::TexCoords texCoords{{{0, 0}, {1, 0}, {0, 0}, {1, 0}}};
    if (mapping == Mapping::Faces)
      for (int i = 0; i < 4; ++i) texCoords[i] = faceTexCoord(side, corners[i], 2 * cubeRadius(p));
    quads.Add(corners, texCoords);
  }
}

}  // namespace

Vector3 partDirection(int part) {
  if (part < kFirstLetter) return kCubeDirections[part];
  const auto [x, z] = kCompassDirections[part - kFirstLetter];
  return Vector3(x, 0, z).Normalized();
}

void Quads::Add(const Corners& corners, const TexCoords& texCoords) {
  for (int i = 0; i < 4; ++i, ++m_vertexCount) {
    corners[i].ToArray(m_positions + 3 * m_vertexCount);
    texCoords[i].ToArray(m_texCoords + 2 * m_vertexCount);
  }
}

void Quads::Add(const Vector3& center, const Vector3& axis1, const Vector3& axis2,
                const Vector2& texMin, const Vector2& texMax) {
  Add({center - axis1 - axis2, center + axis1 - axis2, center + axis1 + axis2,
       center - axis1 + axis2},
      {texMin, Vector2(texMax.x, texMin.y), texMax, Vector2(texMin.x, texMax.y)});
}

void Quads::Draw(Renderer& renderer, const Renderer::MaterialParams& material) {
  if (const unsigned count = std::exchange(m_vertexCount, 0))
    renderer.RenderGeometry(count, m_positions, m_texCoords, &material);
}

void Quads::Pick(Renderer& renderer, int id) {
  if (const unsigned count = std::exchange(m_vertexCount, 0))
    renderer.RenderSelectionGeometry(count, m_positions, id);
}

void addPartBox(Quads& quads, const GyroboxParameters& p, const Vector3& direction,
                const Vector3& pickView) {
  constexpr double kMostReach = 3;  // edge widths
  const Vector3 away(pickView.x * direction.x, pickView.y * direction.y, pickView.z * direction.z);
  // One of its sides faces the viewer and another doesn't: it grows towards the latter.
  const bool onSilhouette = std::min({away.x, away.y, away.z}) < 0;
  Vector3 min, max;
  for (int k = 0; k < 3; ++k) {
    double inner = p.partInset - p.faceHalfSize, outer = -inner;
    if (direction[k] != 0) {
      const double reach = onSilhouette ? std::max(away[k], 0.0) * kMostReach * p.edgeWidth : 0;
      inner = direction[k] * p.faceHalfSize;
      outer = direction[k] * (p.faceHalfSize + p.edgeWidth + reach);
    }
    min[k] = std::min(inner, outer);
    max[k] = std::max(inner, outer);
  }
  addBox(quads, p, min, max, Mapping::Faces);
}

void addOutlineBox(Quads& quads, const GyroboxParameters& p) {
  addBox(quads, p, Vector3(-cubeRadius(p)), Vector3(cubeRadius(p)), Mapping::Outline);
}

void addFaceArrow(Quads& quads, const GyroboxParameters& p, const Vector3& direction,
                  const Vector3& view, bool pick) {
  // A blank stretch of the face texture.
  static constexpr Quads::TexCoords kTexCoords{
      {{0.1, 0.1}, {0.1, 1 / 6.0}, {0.9, 1 / 6.0}, {0.9, 0.1}}};
  const Vector3 sideways = view.Cross(direction).Normalized() * p.arrowWidth;
  const Vector3 tip = direction * (cubeRadius(p) + p.arrowOffset);
  if (pick) {
    const Vector3 inner = direction * cubeRadius(p), outer = tip + direction * (2.5 * p.arrowWidth);
    const Vector3 half = sideways * 2;
    quads.Add({inner + half, outer + half, outer - half, inner - half}, kTexCoords);
  } else {
    const Vector3 base = tip + direction * p.arrowWidth;
    quads.Add({base + sideways, tip, base - sideways, base + sideways}, kTexCoords);
  }
}

}  // namespace Orbitor
