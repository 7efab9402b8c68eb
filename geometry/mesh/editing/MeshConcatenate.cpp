/*
 * Joins placed meshes into one. The placements become a list of pieces, whose counts size a new
 * mesh; then each piece adds its triangles, strips, fans and channels in turn, its vertex numbers
 * shifted by the vertices before it. A flipped piece gets its winding and its normals reversed
 * together. The new mesh is swapped into the result at the end, which is then told of the change.
 */
#include "geometry/mesh/editing/MeshConcatenate.h"

#include "geometry/mesh/editing/MeshTransform.h"
#include "geometry/mesh/elements/TriangleStrips.h"
#include "krLinear/operations.h"

namespace krGeom {
namespace {

using krLinear::AffineMatrix;
using krLinear::AffineMatrixFlt;
using ChannelNames = kr::set<krString::CString>;

struct Piece {
  const CompactMesh& mesh;
  const AffineMatrixFlt& matrix;
  bool flip;
};

// Meshes without vertices are left out, as they have no say in what the result carries, unless
// there are no others.
kr::vector<Piece> gatherPieces(const kr::list<MeshPlacement>& placements,
                               const kr::vector<bool>* flips) {
  kr::vector<Piece> pieces, empty;
  for (int i = 0; const MeshPlacement& placement : placements) {
    const bool flip = flips && i < flips->size() && (*flips)[i];
    // Counts placements without a mesh as well, so that flips stay in step with the list. Where
    // there are fewer flips, the remaining placements aren't flipped.
    ++i;
    const CompactMesh* mesh = placement.mesh;
    if (mesh) (mesh->getNumVertices() ? pieces : empty).append({*mesh, placement.matrix, flip});
  }
  return pieces.isEmpty() ? empty : pieces;
}

ChannelNames commonChannels(const kr::vector<Piece>& pieces) {
  ChannelNames common, names;
  // The names of the first piece are enough to try, since a common channel must be there too. So
  // there must be at least one piece.
  pieces[0].mesh.getAttributeNames(names);
  for (const krString::CString& name : names) {
    const bool everywhere = std::all_of(pieces.begin(), pieces.end(), [&](const Piece& piece) {
      return piece.mesh.getAttributes(name);
    });
    if (everywhere) common.insert(name);
  }
  return common;
}

void appendTriangles(MeshTriangle* out, int firstVertex, const Piece& piece) {
  for (int t = 0; t < piece.mesh.getNumTriangles(); ++t) {
    const auto [a, b, c] = piece.mesh.getTriangles()[t].vertices;
    // Swapping two corners turns the triangle over: with firstVertex 10, the corners 0, 1, 2
    // become 12, 11, 10.
    const int first = piece.flip ? c : a, last = piece.flip ? a : c;
    out[t] = {{firstVertex + first, firstVertex + b, firstVertex + last}};
  }
}

void appendRuns(MeshSequence& out, int firstVertex, const MeshSequence& runs) {
  // The old sizes are where the new runs begin, so they are read before the resize. Lengths are
  // copied as they are; indices are shifted.
  const int numIndices = out.numIndices(), numRuns = out.size();
  out.resize(numIndices + runs.numIndices(), numRuns + runs.size());
  std::copy_n(runs.lengths(), runs.size(), out.lengths() + numRuns);
  for (int i = 0; i < runs.numIndices(); ++i) {
    out.indices()[numIndices + i] = firstVertex + runs.indices()[i];
  }
}

void appendStripsAndFans(CompactMesh& result, int firstVertex, const Piece& piece) {
  MeshSequence strips = piece.mesh.getTriStrips(), fans = piece.mesh.getTriFans();
  // Strips and fans must turn over with the triangles, or the two lists would show opposite sides.
  if (piece.flip) {
    reverseStrips(strips);
    reverseFans(fans);
  }
  appendRuns(result.getTriStrips(), firstVertex, strips);
  appendRuns(result.getTriFans(), firstVertex, fans);
}

// Normals get another length where the matrix scales. A singular one leaves them as they are.
AffineMatrixFlt normalMatrix(const Piece& piece) {
  bool ok;
  AffineMatrix matrix = AffineMatrix(piece.matrix).normalMatrix(ok);
  if (!ok) matrix.identity();
  // This doesn't depend on ok, so the normals turn with the winding even where the matrix is
  // singular.
  if (piece.flip) matrix.scale(-1);
  return AffineMatrixFlt(matrix);
}

void appendChannel(MeshAttributes& out, int firstVertex, const Piece& piece) {
  const int size = out.getNumComponents(), numVertices = piece.mesh.getNumVertices();
  const MeshAttributes* channel = piece.mesh.getAttributes(out.getName());
  if (!channel || channel->getNumComponents() != size) return;
  float* copy = out.asFloat() + long(firstVertex) * size;
  std::copy_n(channel->asFloat(), long(numVertices) * size, copy);
  if (out.getName() == PointMesh::VerticesName) {
    meshTransform(copy, numVertices, piece.matrix);
  } else if (out.getName() == PointMesh::NormalsName) {
    meshTransform(copy, numVertices, normalMatrix(piece));
  }
  out.invalidateRange();
}

}  // namespace

void meshConcatenate(CompactMesh& result, const kr::list<MeshPlacement>& placements,
                     const ChannelNames* channels, const kr::vector<bool>* flips) {
  const kr::vector<Piece> pieces = gatherPieces(placements, flips);
  if (pieces.isEmpty()) return;
  int numVertices = 0, numTriangles = 0;
  bool haveStrips = true, normalsComputed = true;
  for (const auto& [mesh, matrix, flip] : pieces) {
    numVertices += mesh.getNumVertices();
    numTriangles += mesh.getNumTriangles();
    // One piece without strips and fans is enough to drop them all, as the joined strips would
    // lack its triangles.
    haveStrips = haveStrips && (mesh.getNumTriStrips() || mesh.getNumTriFans());
    normalsComputed = normalsComputed && mesh.getNormalsComputed();
  }

  CompactMesh joined;  // the result may be one of the pieces
  joined.resizeVertexArray(numVertices);
  joined.resizeTriangleArray(numTriangles);
  // A given set is taken as it is. Positions and normals are copied by name like the rest, so it
  // must name them if they are to come along.
  const ChannelNames names = channels ? *channels : commonChannels(pieces);
  for (const krString::CString& name : names) {
    const MeshAttributes* first = pieces[0].mesh.getAttributes(name);
    if (!first) continue;
    joined.allocAttributes(name, first->getNumComponents())->setStoreable(first->isStoreable());
  }
  joined.setNormalsComputed(normalsComputed);

  int firstVertex = 0, firstTriangle = 0;
  for (const Piece& piece : pieces) {
    appendTriangles(joined.getTriangles() + firstTriangle, firstVertex, piece);
    if (haveStrips) appendStripsAndFans(joined, firstVertex, piece);
    for (const krString::CString& name : names) {
      if (MeshAttributes* channel = joined.getAttributes(name)) {
        appendChannel(*channel, firstVertex, piece);
      }
    }
    firstVertex += piece.mesh.getNumVertices();
    firstTriangle += piece.mesh.getNumTriangles();
  }
  // As a piece may refer to the result, the pieces no longer hold what was joined from here on.
  result.swap(joined);

  MeshModification modification(&result, MeshModification::kContentChanged, nullptr);
  for (const krString::CString& name : names) modification.vertexAttribsModified(name);
  if (haveStrips) modification.stripsAndFansModified();
  result.modified(modification);
}

void testDeterminants(const kr::list<MeshPlacement>& placements, kr::vector<bool>& flips) {
  flips.clear();
  for (const MeshPlacement& placement : placements) {
    // A negative determinant means mirroring: scales of -1, 1, 1 give -1 and a flip, while -1, -1,
    // 1 give 1 and none. Placements without a mesh get an entry too, which matches how
    // gatherPieces counts.
    flips.append(AffineMatrix(placement.matrix).det3x3() < 0);
  }
}

}  // namespace krGeom
