/*
 * Hands out quads and samples from blocks that are reused, and finds samples by their exact
 * parameters in a hash table. Every new sample enters the table and every released one leaves it,
 * so adjacent quads that ask for the same corner share one object.
 */
#include "tessellation/surface/SurfaceQuadAllocator.h"

#include <algorithm>
#include <bit>
#include <cstdint>
#include <utility>

namespace krTess {

using krLinear::Point2;

namespace {

// Halved parameters differ only in their high bits, which therefore have to reach the low ones.
std::uint64_t hashOf(const Point2& uv) {
  constexpr std::uint64_t kGoldenRatio = 0x9e3779b97f4a7c15;
  std::uint64_t hash = 0;
  for (double value : {uv.x, uv.y}) {
    hash ^= std::bit_cast<std::uint64_t>(value + 0.0);  // which turns -0.0 into 0.0
    hash = (hash ^ hash >> 32) * kGoldenRatio;
  }
  return hash >> 32;
}

}  // namespace

template <class T>
T* SurfaceQuadAllocator::Pool<T>::take() {
  T* element;
  if (m_free.empty()) {
    // With blocks of 50, element 120 is number 20 of block 2. After a clear the count restarts at
    // 0 and the existing blocks are filled again.
    const std::size_t block = m_numTaken / kBlockSize;
    if (block == m_blocks.size()) m_blocks.push_back(std::make_unique<T[]>(kBlockSize));
    element = &m_blocks[block][m_numTaken++ % kBlockSize];
  } else {
    element = m_free.back();
    m_free.pop_back();
  }
  element->reset();
  return element;
}

// An expectation of 1000 samples gives 2048 slots, and the smallest table has 16.
SurfaceQuadAllocator::SurfaceQuadAllocator(int expectedSamples)
    : m_firstTableSize(std::bit_ceil(2 * std::size_t(std::max(expectedSamples, 8)))),
      m_table(m_firstTableSize) {}

// Returns the slot of the sample or the empty one where it belongs. The search ends because the
// table is kept at most half full.
std::size_t SurfaceQuadAllocator::slotOf(const Point2& uv) const {
  const std::size_t mask = m_table.size() - 1;
  std::size_t slot = hashOf(uv) & mask;
  while (m_table[slot] && m_table[slot]->uv != uv) slot = (slot + 1) & mask;
  return slot;
}

void SurfaceQuadAllocator::growTable() {
  std::vector<SurfaceSample*> old(4 * m_table.size());
  old.swap(m_table);
  for (SurfaceSample* sample : old)
    if (sample) m_table[slotOf(sample->uv)] = sample;
}

SurfaceSample* SurfaceQuadAllocator::sampleAt(const Point2& uv) {
  // Growing comes first, as it would invalidate the reference to the entry.
  if (2 * std::size_t(getNumSamples()) >= m_table.size()) growTable();
  SurfaceSample*& entry = m_table[slotOf(uv)];
  if (!entry) {
    entry = m_samples.take();
    entry->uv = uv;
  }
  return entry;
}

// The entries behind the gap are entered again, as their search may have led over it.
void SurfaceQuadAllocator::releaseSample(SurfaceSample* sample) {
  const std::size_t mask = m_table.size() - 1;
  std::size_t slot = slotOf(sample->uv);
  m_table[slot] = nullptr;
  // Each entry is taken out before its new slot is sought, or the search would find the entry
  // itself. The first empty slot ends the run.
  while (SurfaceSample* moved = std::exchange(m_table[++slot & mask], nullptr))
    m_table[slotOf(moved->uv)] = moved;
  m_samples.release(sample);
}

SurfaceQuad* SurfaceQuadAllocator::newQuad(SurfaceQuad* parent) {
  SurfaceQuad* quad = m_quads.take();
  if (parent) quad->setParent(parent);
  return quad;
}

void SurfaceQuadAllocator::clear() {
  m_samples.clear();
  m_quads.clear();
  m_table.assign(m_firstTableSize, nullptr);
}

}  // namespace krTess
