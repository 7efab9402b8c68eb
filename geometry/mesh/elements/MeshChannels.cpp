#include "geometry/mesh/elements/MeshChannels.h"

#include <algorithm>

#include "geometry/mesh/elements/MeshTriangles.h"

namespace krGeom {
namespace {

// Moves records to their new places. Those that only move down find their place already read.
template <class Record>
void moveRecords(Record* records, const Remap& places) {
  const int n = places.getDomainSize();
  if (!records) return;
  bool down = true;
  for (int i = 0; i < n && down; ++i) down = places(i) <= i;
  Array<Record> scratch;
  if (!down) scratch.assign(records, n);
  const Record* from = down ? records : scratch.data();
  for (int i = 0; i < n; ++i) {
    if (places(i) >= 0) records[places(i)] = from[i];
  }
}

void moveRecords(MeshAttributes& channel, const Remap& places) {
  float* data = channel.asFloat();
  switch (channel.getNumComponents()) {
    case 1:
      return moveRecords(data, places);
    case 2:
      return moveRecords(channel.asMeshUV(), places);
    case 3:
      return moveRecords(reinterpret_cast<MeshVertex*>(data), places);
    default:
      return moveRecords(reinterpret_cast<MeshColour*>(data), places);
  }
}

void moveBits(BitVector& bits, const Remap& places) {
  if (bits.size() == 0) return;
  BitVector moved(places.getRangeSize());
  for (int i = 0; i < places.getDomainSize(); ++i) {
    if (places(i) >= 0 && bits.isBitSet(i)) moved.setBit(places(i));
  }
  bits.swap(moved);
}

template <class Mesh, class Visit>
void forEachChannel(Mesh& mesh, const Visit& visit) {
  for (int i = 0; auto* channel = mesh.getAttributes(i); ++i) visit(*channel);
}

void gather(MeshAttributes& out, int first, const MeshAttributes& channel, int n, const int* from) {
  const int size = channel.getNumComponents();
  float* to = out.asFloat() + long(first) * size;
  for (int k = 0; k < n; ++k) {
    to = std::copy_n(channel.asFloat() + long(from[k]) * size, size, to);
  }
  out.invalidateRange();
}

void copySelection(BitVector& out, int first, const BitVector& selection, int n, const int* from) {
  for (int k = 0; k < n; ++k) {
    if (selection.isBitSet(from[k])) out.setBit(first + k);
  }
}

void renumberLines(CompactMesh& mesh, const Remap& vertices) {
  int kept = 0;
  for (int i = 0; i < mesh.getNumLines(); ++i) {
    MeshLine line = mesh.getLines()[i];
    vertices(line.vertices, 2);
    if (line[0] >= 0 && line[1] >= 0) mesh.getLines()[kept++] = line;
  }
  mesh.resizeLineArray(kept);
}

void renumberLineStrips(MeshSequence& strips, const Remap& vertices) {
  vertices(strips.indices(), strips.numIndices());
  if (std::find(strips.indices(), strips.indices() + strips.numIndices(), -1) ==
      strips.indices() + strips.numIndices()) {
    return;
  }
  kr::vector<kr::vector<int>> pieces;
  for (int i = 0; i < strips.size(); ++i) {
    kr::vector<int> piece;
    const auto end = [&] {
      if (piece.size() > 1) pieces.append(piece);
      piece.clear();
    };
    for (int k = 0; k < strips.lengths()[i]; ++k) {
      if (strips.start(i)[k] >= 0)
        piece.append(strips.start(i)[k]);
      else
        end();
    }
    end();
  }
  MeshSequence(pieces).swap(strips);
}

}  // namespace

VertexChannels::VertexChannels(const PointMesh& mesh) {
  const MeshAttributes* const normals = mesh.getAttributes(PointMesh::NormalsName);
  if (normals && !mesh.getNormalsComputed()) m_channels.append(normals);
  for (int i = 1; const MeshAttributes* channel = mesh.getAttributes(i); ++i) {
    if (channel != normals) m_channels.append(channel);
  }
}

bool VertexChannels::agree(int a, int b) const {
  return std::all_of(m_channels.begin(), m_channels.end(), [&](const MeshAttributes* channel) {
    const int size = channel->getNumComponents();
    const float *p = channel->asFloat() + long(a) * size, *q = channel->asFloat() + long(b) * size;
    return std::equal(p, p + size, q);
  });
}

int VertexChannels::compare(int a, int b) const {
  for (const MeshAttributes* channel : m_channels) {
    const int size = channel->getNumComponents();
    for (int i = 0; i < size; ++i) {
      const unsigned p = orderOf(channel->asFloat()[long(a) * size + i]);
      const unsigned q = orderOf(channel->asFloat()[long(b) * size + i]);
      if (p != q) return p < q ? -1 : 1;
    }
  }
  return 0;
}

void gatherVertices(PointMesh& out, const PointMesh& mesh, int n, const int* from) {
  PointMesh result;
  result.resizeVertexArray(n);
  forEachChannel(mesh, [&](const MeshAttributes& channel) {
    MeshAttributes& copy = *result.allocAttributes(channel.getName(), channel.getNumComponents());
    copy.setStoreable(channel.isStoreable());
    gather(copy, 0, channel, n, from);
  });
  result.setNormalsComputed(mesh.getNormalsComputed());
  if (mesh.getSelectedVertices().size()) result.getSelectedVertices().resize(n);
  copySelection(result.getSelectedVertices(), 0, mesh.getSelectedVertices(), n, from);
  out.PointMesh::swap(result);
}

void appendVertexCopies(PointMesh& mesh, int n, const int* from) {
  const int first = mesh.getNumVertices();
  mesh.resizeVertexArray(first + n);
  forEachChannel(mesh, [&](MeshAttributes& channel) { gather(channel, first, channel, n, from); });
  copySelection(mesh.getSelectedVertices(), first, mesh.getSelectedVertices(), n, from);
}

void moveVertices(PointMesh& mesh, const Remap& vertices) {
  forEachChannel(mesh, [&](MeshAttributes& channel) {
    moveRecords(channel, vertices);
    channel.invalidateRange();
  });
  moveBits(mesh.getSelectedVertices(), vertices);
  mesh.resizeVertexArray(vertices.getRangeSize());
}

void moveTriangles(CompactMesh& mesh, const Remap& triangles) {
  moveRecords(mesh.getTriangles(), triangles);
  moveRecords(mesh.getTriangleNormals(), triangles);
  moveBits(mesh.getSelectedTriangles(), triangles);
  mesh.resizeTriangleArray(triangles.getRangeSize());
}

void gatherTriangles(CompactMesh& mesh, std::span<const int> from) {
  const CompactMesh before = mesh;
  mesh.resizeTriangleArray(int(from.size()));
  BitVector selected(mesh.getNumTriangles());
  for (int t = 0; t < mesh.getNumTriangles(); ++t) {
    mesh.getTriangles()[t] = before.getTriangles()[from[t]];
    if (mesh.getTriangleNormals())
      mesh.getTriangleNormals()[t] = before.getTriangleNormals()[from[t]];
    if (before.getSelectedTriangles().isBitSet(from[t])) selected.setBit(t);
  }
  if (before.getSelectedTriangles().numSet() > 0) mesh.getSelectedTriangles().swap(selected);
}

void renumberVertices(CompactMesh& mesh, const Remap& vertices) {
  vertices(mesh.getTrianglesRaw(), 3 * mesh.getNumTriangles());
  vertices(mesh.getTriStripPoints(), mesh.getNumTriStripPoints());
  vertices(mesh.getTriFanPoints(), mesh.getNumTriFanPoints());
  vertices(mesh.getPolyPoints(), mesh.getNumPolyPoints());
  renumberLines(mesh, vertices);
  renumberLineStrips(mesh.getLineStrips(), vertices);
}

void appendTriangles(CompactMesh& mesh, int n, const MeshTriangle* triangles) {
  if (n == 0) return;
  const int first = mesh.getNumTriangles();
  mesh.resizeTriangleArray(first + n);
  std::copy_n(triangles, n, mesh.getTriangles() + first);
  if (MeshNormal* normals = mesh.getTriangleNormals()) {
    for (int t = first; t < first + n; ++t) {
      const krLinear::Normal normal =
          meshTriNormal(mesh.getVerticesRaw(), mesh.getTriangles()[t].vertices);
      normals[t].set(normal.x, normal.y, normal.z);
    }
  }
  deleteTriangleRuns(mesh);
}

void deleteTriangleRuns(CompactMesh& mesh) {
  mesh.deleteTriStrips();
  mesh.deleteTriFans();
  mesh.deletePolys();
}

}  // namespace krGeom
