#pragma once

#include <deque>
#include <unordered_map>

#include "krNQ/NQShared.h"
#include "modeldefn/curvenet/surfacing/NetworkInfo.h"

namespace krModeling {

class CNetNetwork;

// The infos and kernel objects that an interface has made or read. It lives as long as the
// interface or any face built from it.
struct CNetInfoStore : kr::ReferenceCount {
  std::deque<CNetVertexInfo> vertices;
  std::deque<CNetFaceInfo> faces;
  std::vector<krNQ::NQSharedHandle<nq_spline>> splines;
  std::vector<krNQ::NQSharedHandle<nq_surface>> surfaces;
};

// Holds the info layer and makes a network of it: MakeG1Edges, FindAndSplitNSidedFaces,
// BuildNetwork. CNetBuilder does all that; a host that knows its faces, or has contact surfaces,
// fills an interface itself. Copies share the infos. One thread at a time may use them.
class CNetInterface {
 public:
  // What is added by pointer stays the caller's and must outlive the networks built from it; what
  // is added by value is kept in the store.
  void AddVertex(CNetVertexInfo* vertex);  // references its splines
  CNetVertexInfo* AddVertex(CNetVertexInfo vertex);
  void AddFace(CNetFaceInfo* face) { m_faces.append(face); }
  CNetFaceInfo* AddFace(CNetFaceInfo face);
  nq_spline* KeepSpline(krNQ::NQSharedHandle<nq_spline> spline);
  void ReferenceSpline(nq_spline* spline) { m_splines.insert(spline); }
  void ReferenceSurface(nq_surface* surface) { m_surfaces.insert(surface); }

  const kr::vector<CNetVertexInfo*>& VertexList() const { return m_vertices; }
  const kr::vector<CNetFaceInfo*>& FaceList() const { return m_faces; }

  // BuildNetwork enters the network segment of each segment info here.
  void MapPointer(const void* key, void* value) { m_pointers[key] = value; }
  void* PointerLookup(const void* key) const;  // null when absent

  // The largest gap, and the largest sine of an angle, within a side of a face. They also become
  // the tolerances of the surfaces.
  double DistTolerance() const { return m_distTolerance; }
  void DistTolerance(double distance) { m_distTolerance = distance; }
  double AngTolerance() const { return m_angTolerance; }
  void AngTolerance(double sine) { m_angTolerance = sine; }

  void MakeG1Edges();
  void FindAndSplitNSidedFaces();
  // Cuts the segment's curve, in every face, at the point nearest to the vertex. False, and nothing
  // is changed, when that is an end.
  bool InsertVertex(CNetSegmentInfo* segment, CNetVertexInfo* vertex);
  // A face for each four-sided face info; see CNetNetwork for who deletes what. Null when one of
  // their segments has no spline or an unlisted vertex. Calls CNetFace::SetTolerances.
  CNetNetwork* BuildNetwork();

  // The info layer as a binary file, to look at a problem away from its model. A failure leaves the
  // old file, or the interface, as it was. What is read needs MakeG1Edges.
  bool WriteTestfile(const char* path);
  bool ReadTestfile(const char* path);
  void DumpNetwork(const char* label) const;  // to standard output

 private:
  kr::Reference<CNetInfoStore> m_store = new CNetInfoStore;
  kr::vector<CNetVertexInfo*> m_vertices;
  kr::vector<CNetFaceInfo*> m_faces;
  kr::set<nq_spline*> m_splines;
  kr::set<nq_surface*> m_surfaces;
  std::unordered_map<const void*, void*> m_pointers;
  double m_distTolerance = 0.01, m_angTolerance = 0.01;
};

}  // namespace krModeling
