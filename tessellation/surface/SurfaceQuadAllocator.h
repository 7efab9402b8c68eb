#pragma once

#include <memory>
#include <vector>

#include "tessellation/surface/SurfaceQuad.h"

namespace krTess {

// Owns the quads and samples of a tree, and sees to it that each (u, v) has one sample. Their
// addresses hold until `clear`, which keeps the memory for the next tree.
class SurfaceQuadAllocator {
 public:
  explicit SurfaceQuadAllocator(int expectedSamples);

  // A sample that is new has not been evaluated.
  SurfaceSample* sampleAt(const krLinear::Point2& uv);
  SurfaceSample* findSample(const krLinear::Point2& uv) const { return m_table[slotOf(uv)]; }
  SurfaceQuad* newQuad(SurfaceQuad* parent);

  void releaseQuad(SurfaceQuad* quad) { m_quads.release(quad); }
  void releaseSample(SurfaceSample* sample);
  void clear();

  int getNumSamples() const { return m_samples.numInUse(); }
  int getNumQuads() const { return m_quads.numInUse(); }

 private:
  template <class T>
  class Pool {
   public:
    T* take();
    void release(T* element) { m_free.push_back(element); }
    void clear() { m_numTaken = 0, m_free.clear(); }
    int numInUse() const { return m_numTaken - int(m_free.size()); }

   private:
    static constexpr int kBlockSize = 50;

    std::vector<std::unique_ptr<T[]>> m_blocks;
    int m_numTaken = 0;  // from the blocks, in order
    std::vector<T*> m_free;
  };

  std::size_t slotOf(const krLinear::Point2& uv) const;
  void growTable();

  Pool<SurfaceSample> m_samples;
  Pool<SurfaceQuad> m_quads;
  const std::size_t m_firstTableSize;
  std::vector<SurfaceSample*> m_table;  // open addressing; the size is a power of two
};

}  // namespace krTess
