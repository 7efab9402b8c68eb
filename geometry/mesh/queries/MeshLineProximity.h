#pragma once

#include <memory>

#include "kr/ReferenceCount.h"
#include "krGeom/CompactMesh.h"
#include "krGeom/Octree.h"
#include "krGeom/adjacency.h"

// Which lines of a mesh pass closer than a distance to a vertex without ending there. The mesh, its
// octree and the lines of its leaves are referred to and must not change.
namespace krGeom {

// For all vertices that lines use.
class MeshLineProximity {
 public:
  MeshLineProximity(const CompactMesh& mesh, const Octree& octree, const OctreeLines& lines)
      : m_mesh(&mesh), m_octree(&octree), m_lines(&lines) {}

  void compute(double distance);
  int numLines(int vertex) const { return m_close.getSetSize(vertex); }
  const int* lineIndices(int vertex) const { return m_close.getSet(vertex); }

  // Whether two line strips run beside each other all along.
  bool checkLineStripsClose(int a, int b) const;

 private:
  bool checkClose(int a, int b) const;

  const CompactMesh* m_mesh;
  const Octree* m_octree;
  const OctreeLines* m_lines;
  ArrayOfSets m_close;
};

// One vertex at a time, on any number of threads.
class MeshLineProximity2 {
 public:
  class Alg;

  class Context : public kr::ReferenceCount {  // what one thread needs for its queries
   public:
    ~Context() override;

   private:
    friend class Alg;
    struct Impl;
    explicit Context(std::unique_ptr<Impl> impl);

    std::unique_ptr<Impl> m_impl;
  };

  class Alg {
   public:
    Alg(const CompactMesh& mesh, const Octree& octree, const OctreeLines& lines)
        : m_mesh(&mesh), m_octree(&octree), m_lines(&lines) {}

    void compute(float distance);  // has to come first
    kr::Reference<Context> allocContext() const;
    // Their number. The list is valid until the next query with this context.
    int getCloseLines(Context& context, int vertex, const int*& lines) const;

   private:
    const CompactMesh* m_mesh;
    const Octree* m_octree;
    const OctreeLines* m_lines;
    float m_distance = 0;
  };
};

}  // namespace krGeom
