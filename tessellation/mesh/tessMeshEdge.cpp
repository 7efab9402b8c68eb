/*
 * Keeps the links of half-edges in agreement with the edge lists of their start vertices, which an
 * edge leaves before it dies, is detached or turns round.
 */
#include "tessellation/mesh/tessMeshEdge.h"

#include <utility>

namespace krTess {

tessMeshEdge::~tessMeshEdge() {
  if (startVert()) startVert()->removeEdge(this);
}

krLinear::Vector tessMeshEdge::asVectorUV() const {
  return {endUV().x - startUV().x, endUV().y - startUV().y, 0};
}

bool tessMeshEdge::isOnSeam() const {
  return m_twin && endVertUV() != m_twin->startVertUV() && startVertUV() != m_twin->endVertUV();
}

void tessMeshEdge::unlinkFromEdges() {
  m_twin.reset();
  m_next.reset();
  m_prev.reset();
}

void tessMeshEdge::detach() {
  if (startVert()) startVert()->removeEdge(this);
  unlinkFromFace();
  unlinkFromEdges();
}

// The edge must leave the old start's list before the ends are swapped. Its neighbours' links stay
// as they are, so the whole loop has to be reversed together.
void tessMeshEdge::reverse() {
  startVert()->removeEdge(this);
  m_next.swap(m_prev);
  std::swap(m_start, m_end);
  startVert()->addEdge(this);
}

void linkEdges(const EdgeRef& edge, const EdgeRef& next) {
  edge->setNext(next);
  next->setPrev(edge);
}

void linkTwins(const EdgeRef& a, const EdgeRef& b) {
  a->setTwin(b);
  b->setTwin(a);
}

}  // namespace krTess
