// Local, named and world matrices of nodes, and their pivots.
#include "krLinear/operations.h"
#include "scene/node/Group.h"
#include "scene/node/Node.h"
#include "scene/node/NodeExtras.h"

namespace krScene {

using krLinear::AffineMatrix;
using krLinear::Normal;
using krLinear::Point;
using krString::IString;

namespace {

// Differences within the tolerance count as no change: the setters then neither store the matrix
// nor mark anything.
bool same(const AffineMatrix& a, const AffineMatrix& b) {
  return krLinear::equivalent(a, b, krLinear::epsilonTol);
}

// Leaves matrix as it is when nothing is stored, so a caller can put a default there first, as
// originalLocalMatrix does with the identity.
bool copyOut(const std::unique_ptr<AffineMatrix>& stored, AffineMatrix& matrix) {
  if (stored) matrix = *stored;
  return stored != nullptr;
}

}  // namespace

void Node::markMoved() {
  dirtyBoxesAfterMove();
  setDirty(kDirtyMatrix);
}

// A missing placement stands for the identity, and getWorldTransformNoNamed skips such nodes. Once
// made, a placement stays here even if the matrix becomes the identity again.
void Node::storeMatrix(const AffineMatrix& matrix) {
  if (m_placement)
    m_placement->matrix = matrix;
  else if (matrix != AffineMatrix::Identity)
    m_placement.reset(new Placement{{}, matrix});
}

void Node::setMatrix(const AffineMatrix& matrix) {
  if (same(matrix, localMatrix())) return;
  storeMatrix(matrix);
  markMoved();
}

// Flattened, so that the product stays in registers.
[[gnu::flatten]] void Node::getWorldTransformNoNamed(AffineMatrix& matrix, bool inclusive) const {
  const Node* node = inclusive ? this : m_firstParent;
  while (node && !node->m_placement) node = node->m_firstParent;
  if (!node) return matrix.identity();
  // Points are rows and stand on the left of a matrix, so a parent's matrix is multiplied on the
  // right. The climb follows the first parent only.
  AffineMatrix world = node->m_placement->matrix;
  while ((node = node->m_firstParent))
    if (node->m_placement) world *= node->m_placement->matrix;
  matrix = world;
}

// Named matrices act after all local ones. For a node L under P with named matrices NL and NP, the
// result is L * P * NP * NL. If inclusive is false, L alone is left out: the node's own named
// matrices stay in.
void Node::getWorldTransform(AffineMatrix& matrix, bool inclusive) const {
  getWorldTransformNoNamed(matrix, inclusive);
  const Node* node = this;
  while (node && !node->hasNamedMatrices()) node = node->m_firstParent;
  if (!node) return;
  AffineMatrix named;
  for (; node; node = node->m_firstParent) node->preMultByNamed(named);
  matrix *= named;
}

bool Node::setWorldTransformInclusive(const AffineMatrix& world) {
  AffineMatrix above;
  // This is everything that acts after the local matrix, including the node's own named ones, so
  // world = local * above can be solved for local. If it can't be inverted, the node stays
  // unchanged.
  getWorldTransform(above, false);
  if (!above.invert()) return false;
  setMatrix(world * above);
  return true;
}

// Named matrices

void Node::setNamedMatrix(const IString& name, const AffineMatrix& matrix) {
  AffineMatrix before;
  if (getNamedMatrix(name, before) && same(before, matrix)) return;
  extras().namedMatrices[name] = matrix;
  markMoved();
}

void Node::applyNamedWorldTransform(const IString& name, const AffineMatrix& then) {
  AffineMatrix before;
  // A missing name leaves the identity here, and the given matrix is then stored as it is.
  getNamedMatrix(name, before);
  setNamedMatrix(name, before * then);
}

bool Node::removeNamedMatrix(const IString& name) {
  AffineMatrix removed;
  if (!getNamedMatrix(name, removed)) return false;
  extras().namedMatrices.eraseMatching(name);
  // An identity had no effect, so taking it away moves nothing.
  if (!same(removed, AffineMatrix::Identity)) markMoved();
  return true;
}

bool Node::getNamedMatrix(const IString& name, AffineMatrix& matrix) const {
  const auto& named = readExtras().namedMatrices;
  const auto entry = named.find(name);
  if (entry == named.end()) return false;
  matrix = entry->second;
  return true;
}

bool Node::hasNamedMatrix(const IString& name) const {
  return readExtras().namedMatrices.contains(name);
}

bool Node::hasNamedMatrices() const { return m_extras && !m_extras->namedMatrices.isEmpty(); }

void Node::copyNamedMatrices(const Node& other) {
  // If only this node has named matrices, the assignment clears them. If neither has any, there is
  // no need to touch the extras.
  if (hasNamedMatrices() || other.hasNamedMatrices())
    extras().namedMatrices = other.readExtras().namedMatrices;
  markMoved();
}

void Node::preMultByNamed(AffineMatrix& matrix) const {
  // Each entry goes to the left of those before it, so the one visited last acts first.
  for (const auto& entry : readExtras().namedMatrices) matrix.preMult(entry.second);
}

void Node::adjustMatrixByNamed(AffineMatrix& matrix) const {
  AffineMatrix named;
  preMultByNamed(named);
  matrix *= named;
}

// Relation to the original

AffineMatrix Node::originalLocalMatrix() const {
  // The original's present matrix goes before the one stored by setOriginalMatrix; without either,
  // the result is the identity.
  if (m_original) return m_original->localMatrix();
  AffineMatrix matrix;
  getOriginalMatrix(matrix);
  return matrix;
}

void Node::setMatrixRelativeToOriginal(const AffineMatrix& relative) {
  setMatrix(relative * originalLocalMatrix());
}

void Node::getMatrixRelativeToOriginal(AffineMatrix& relative) const {
  // A stored RTO matrix is the answer whatever the local matrix is. Otherwise the product made in
  // setMatrixRelativeToOriginal is undone, or the identity returned if the original's matrix can't
  // be inverted.
  if (getRTOMatrix(relative)) return;
  AffineMatrix base = originalLocalMatrix();
  relative = base.invert() ? localMatrix() * base : AffineMatrix::Identity;
}

bool Node::getIsMirroredRelativeToOriginal(const AffineMatrix& world, bool useGiven) const {
  AffineMatrix own = world, original;
  if (!useGiven) getWorldTransform(own, true);
  if (m_original) m_original->getWorldTransform(original, true);
  // A negative determinant means mirrored: a scale of (-2, 2, 2) has -8. Without an original the
  // identity is compared, so the answer is whether the given or own matrix mirrors.
  return (own.det3x3() < 0) != (original.det3x3() < 0);
}

// Marks nothing dirty, unlike setMatrix, as the world transform doesn't use this matrix.
void Node::setRTOMatrix(const AffineMatrix& matrix) {
  extras().rtoMatrix = std::make_unique<AffineMatrix>(matrix);
}

bool Node::getRTOMatrix(AffineMatrix& matrix) const {
  return copyOut(readExtras().rtoMatrix, matrix);
}

bool Node::hasRTOMatrix() const { return readExtras().rtoMatrix != nullptr; }

bool Node::removeRTOMatrix() {
  if (!hasRTOMatrix()) return false;
  extras().rtoMatrix.reset();
  return true;
}

void Node::setOriginalMatrix(const AffineMatrix& matrix) {
  extras().originalMatrix = std::make_unique<AffineMatrix>(matrix);
}

bool Node::getOriginalMatrix(AffineMatrix& matrix) const {
  return copyOut(readExtras().originalMatrix, matrix);
}

void Node::setOriginalWorldMatrix(const AffineMatrix& matrix) {
  extras().originalWorldMatrix = std::make_unique<AffineMatrix>(matrix);
}

bool Node::getOriginalWorldMatrix(AffineMatrix& matrix) const {
  return copyOut(readExtras().originalWorldMatrix, matrix);
}

// Pivot

void Node::setObjectPivot(const Point& pivot) { extras().pivot.point = pivot; }
void Node::getObjectPivot(Point& pivot) const { pivot = readExtras().pivot.point; }

void Node::setWorldPivot(const Point& pivot) {
  AffineMatrix world;
  getWorldTransform(world, true);
  // The pivot is kept in the node's own coordinates. If the world matrix can't be inverted, the
  // old one stays.
  if (world.invert()) setObjectPivot(pivot * world);
}

void Node::getWorldPivot(Point& pivot) const {
  AffineMatrix world;
  getWorldTransform(world, true);
  pivot = readExtras().pivot.point * world;
}

void Node::setPivotAxis(const Normal& x, const Normal& y, const Normal& z) {
  Extras::Pivot& pivot = extras().pivot;
  // The point is read before the assignment and so survives it.
  pivot = {pivot.point, x, y, z};
}

void Node::getPivotAxis(Normal& x, Normal& y, Normal& z) const {
  const Extras::Pivot& pivot = readExtras().pivot;
  x = pivot.x;
  y = pivot.y;
  z = pivot.z;
}

// The parent's world matrix without translation and scale.
AffineMatrix Node::pivotFrame() const {
  AffineMatrix frame;
  // Leaves out the node's local matrix but not its own named ones.
  getWorldTransform(frame, false);
  Point origin;
  krLinear::Vector x, y, z;
  frame.getFrame(origin, x, y, z);
  frame.setFrame(Point::origin, x.normalized(), y.normalized(), z.normalized());
  return frame;
}

void Node::setWorldPivotAxis(const Normal& x, const Normal& y, const Normal& z) {
  AffineMatrix frame = pivotFrame();
  // If the frame can't be inverted, the axes stay as they were.
  if (frame.invert()) setPivotAxis(Normal(x * frame), Normal(y * frame), Normal(z * frame));
}

void Node::getWorldPivotAxis(Normal& x, Normal& y, Normal& z) const {
  const AffineMatrix frame = pivotFrame();
  const Extras::Pivot& pivot = readExtras().pivot;
  x = pivot.x * frame;
  y = pivot.y * frame;
  z = pivot.z * frame;
}

}  // namespace krScene
