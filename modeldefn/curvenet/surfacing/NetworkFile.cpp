/*
 * Saves a network to a file and builds it again from one. Writing numbers the objects as they are
 * first named, so ids and not addresses link them. Reading gathers the whole file in plain records
 * and checks them before it touches the interface. The sides of faces and the splines of segments
 * are not stored; MakeG1Edges finds them again from the vertices' splines, so it has to run after
 * reading.
 */
#include <cstdio>

#include "krOS/ProtectedWrite.h"
#include "modeldefn/curvenet/surfacing/CNetInterface.h"
#include "modeldefn/nqvalues/Geometry.h"

// An interface's test file. Numbers are 32-bit integers and doubles in the kernel's binary form;
// each list starts with its count. No two objects have the same id, and none has 0.
//
//   the distance and angle tolerance
//   vertices: id, position, list of spline ids
//   faces:    id, list of segments (ids of V1 and V2, continuity, id of the contact surface or 0)
//   splines:  id, kernel record
//   surfaces: id, kernel record

namespace krModeling {
namespace {

using namespace nqv;

struct FileCloser {
  void operator()(FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<FILE, FileCloser>;

class Writer {
 public:
  explicit Writer(FILE* file) : m_file(file) {}

  // A failure is remembered while writing goes on, so good() tells the whole story only after the
  // last write.
  void number(int value) { m_good &= nq_fwrite_ints(&value, 1, m_file) == 1; }
  void number(double value) { m_good &= nq_fwrite_doubles(&value, 1, m_file) == 1; }
  void id(const void* object) { number(object ? idOf(object) : 0); }

  void vertex(const CNetVertexInfo& info) {
    id(&info);
    for (int c = 0; c < 3; ++c) number(info.Position()[c]);
    number(info.Splines());
    for (const nq_spline* spline : info.SplineList()) id(spline);
  }

  void face(const CNetFaceInfo& info) {
    id(&info);
    number(info.Segments());
    for (const CNetSegmentInfo* segment : info.SegmentList()) {
      id(segment->V1());
      id(segment->V2());
      number(segment->Continuity());
      id(segment->ContactSurface());
    }
  }

  // Writes the objects in the order in which they were first named, not in that of their addresses.
  template <class T>
  void records(const kr::set<T*>& objects) {
    std::vector<std::pair<int, const T*>> sorted;
    // An object that no vertex or face has named gets its id here.
    for (const T* object : objects) sorted.emplace_back(idOf(object), object);
    std::ranges::sort(sorted);
    number(objects.size());
    for (const auto& [objectId, object] : sorted) {
      number(objectId);
      m_good &= nq_write(object, m_file) == 0;
    }
  }

  bool good() const { return m_good; }

 private:
  // The emplace leaves a known object's id alone and gives a new one the next number: the first
  // vertex gets 1, its two splines 2 and 3, and the next vertex 4.
  int idOf(const void* object) { return m_ids.emplace(object, m_ids.size() + 1).first->second; }

  FILE* m_file;
  std::unordered_map<const void*, int> m_ids;
  bool m_good = true;
};

// What a file holds, before anything is made of it.
struct Contents {
  struct Vertex {
    int id;
    Vec position;
    std::vector<int> splines;
  };
  struct Segment {
    int v1, v2, continuity, surface;
  };

  double dist, ang;
  std::vector<Vertex> vertices;
  std::vector<std::vector<Segment>> faces;
  kr::map<int, krNQ::NQSharedHandle<nq_spline>> splines;
  kr::map<int, krNQ::NQSharedHandle<nq_surface>> surfaces;

  // ReadTestfile looks ids up with operator[], which would quietly add a null entry for an unknown
  // one. This check is what rules that out: vertex ids are distinct, and every id that a vertex or
  // segment refers to exists, but for surface 0, which means none.
  bool hasSoundIds() const {
    kr::set<int> vertexIds;
    for (const Vertex& vertex : vertices) {
      const auto isKnown = [&](int id) { return splines.contains(id); };
      if (!vertexIds.insert(vertex.id).second || !std::ranges::all_of(vertex.splines, isKnown))
        return false;
    }
    for (const std::vector<Segment>& face : faces)
      for (const Segment& s : face)
        if (!vertexIds.contains(s.v1) || !vertexIds.contains(s.v2) ||
            (s.surface != 0 && !surfaces.contains(s.surface)))
          return false;
    return true;
  }
};

// After the first failure all lists end. Counts size nothing, so a wrong one runs into the file's
// end.
class Reader {
 public:
  explicit Reader(FILE* file) : m_file(file) {}

  std::optional<Contents> read() {
    // Braces evaluate their items from left to right, which keeps the reads here and below in the
    // order of the file. The arguments of a call in parentheses have no such order.
    Contents file{real(), real(), {}, {}, {}, {}};
    list([&] {
      Contents::Vertex vertex{integer(), Vec{real(), real(), real()}, {}};
      list([&] { vertex.splines.push_back(integer()); });
      file.vertices.push_back(std::move(vertex));
    });
    list([&] {
      integer();  // nothing refers to a face
      std::vector<Contents::Segment>& face = file.faces.emplace_back();
      list([&] { face.push_back({integer(), integer(), integer(), integer()}); });
    });
    list([&] { record(NQ_K_BS, file.splines); });
    list([&] { record(NQ_K_SRF, file.surfaces); });
    if (!m_good || file.dist < 0 || file.ang < 0 || !file.hasSoundIds()) return {};
    return file;
  }

 private:
  int integer() {
    int value = 0;
    m_good &= nq_fread_ints(&value, 1, m_file) == 1;
    return value;
  }

  double real() {
    double value = 0;
    // A NaN or an infinity would get past the later checks for negative tolerances, so it is
    // refused here.
    m_good &= nq_fread_doubles(&value, 1, m_file) == 1 && std::isfinite(value);
    return value;
  }

  template <class ReadItem>
  void list(ReadItem readItem) {
    const int count = integer();
    m_good &= count >= 0;
    for (int i = 0; m_good && i < count; ++i) readItem();
  }

  template <class T>
  void record(int kind, kr::map<int, krNQ::NQSharedHandle<T>>& objects) {
    const int id = integer();
    krNQ::Owned<nq_ob> object(nq_read(m_file));
    // The kind has to be checked before the cast below, which checks nothing itself. A refused
    // object stays with `object` and is freed on return.
    m_good &= id != 0 && nq_id_object(object) == kind && !objects.contains(id);
    if (!m_good) return;
    const T* kept = (objects[id] = static_cast<T*>(object.release())).get();
    // Plain assignment will do, as m_good is true here. An unsound object is already in the map,
    // but read() then returns nothing and the map goes with it.
    m_good = isSound(kept) && kept->dim == 3;
  }

  FILE* m_file;
  bool m_good = true;
};

}  // namespace

bool CNetInterface::WriteTestfile(const char* path) {
  // Every spline and contact surface that is named must also get a record, or the reader would
  // refuse the file for an unknown id. This adds them to the interface's own sets, even if the
  // writing then fails.
  for (const CNetVertexInfo* vertex : m_vertices)
    for (nq_spline* spline : vertex->SplineList()) ReferenceSpline(spline);
  for (const CNetFaceInfo* face : m_faces)
    for (const CNetSegmentInfo* segment : face->SegmentList())
      if (segment->ContactSurface()) ReferenceSurface(segment->ContactSurface());

  krOS::ProtectedWrite protection(krString::IString(path, krString::kUTF8));
  if (!protection.init()) return false;
  // The stream takes over the descriptor, so closing the stream closes both.
  File file(fdopen(protection.create().release(), "wb"));
  if (!file) return false;
  Writer writer(file.get());
  writer.number(m_distTolerance);
  writer.number(m_angTolerance);
  writer.number(m_vertices.size());
  for (const CNetVertexInfo* vertex : m_vertices) writer.vertex(*vertex);
  writer.number(m_faces.size());
  for (const CNetFaceInfo* face : m_faces) writer.face(*face);
  writer.records(m_splines);
  writer.records(m_surfaces);
  // The order matters: closing flushes the buffer and can be the first to report a full disk, and
  // only a file that was written and closed without error is finalized. The release() keeps
  // FileCloser from closing it twice.
  return std::fclose(file.release()) == 0 && writer.good() && protection.finalize();
}

// Returns false and leaves the interface as it was unless the whole file is sound. Otherwise the
// tolerances are replaced, and vertices and faces are added to those already there.
bool CNetInterface::ReadTestfile(const char* path) {
  const File file(std::fopen(path, "rb"));
  if (!file) {
    std::printf("'%s' not found\n", path);
    return false;
  }
  std::optional<Contents> contents = Reader(file.get()).read();
  if (!contents) return false;

  m_distTolerance = contents->dist;
  m_angTolerance = contents->ang;
  // The interface keeps its own handles to the splines and surfaces, as vertices and segments get
  // bare pointers that must outlive `contents`.
  for (const auto& entry : contents->splines) ReferenceSpline(KeepSpline(entry.second));
  for (const auto& entry : contents->surfaces)
    ReferenceSurface(m_store->surfaces.emplace_back(entry.second).get());
  kr::map<int, CNetVertexInfo*> vertices;
  for (const Contents::Vertex& vertex : contents->vertices) {
    CNetVertexInfo* info = vertices[vertex.id] = AddVertex(CNetVertexInfo(vertex.position));
    for (int id : vertex.splines) info->AddSpline(contents->splines[id].get());
  }
  for (const std::vector<Contents::Segment>& segments : contents->faces) {
    CNetFaceInfo* face = AddFace(CNetFaceInfo());
    for (const Contents::Segment& segment : segments) {
      CNetSegmentInfo* info = face->AddSegment({vertices[segment.v1], vertices[segment.v2]});
      info->Continuity(segment.continuity);
      if (segment.surface != 0) info->ContactSurface(contents->surfaces[segment.surface].get());
    }
  }
  return true;
}

}  // namespace krModeling
