/*
 * Keeps a mesh's vertices together with optional channels of data per vertex. m_channels owns the
 * channels; m_normals, m_uvs, m_sts and m_colours merely point into it, set by addChannel and
 * cleared by deleteAttributes. The vertices are a member of their own outside that list. Changing
 * the vertex count resizes all channels, so element i belongs to vertex i throughout. Bounds are
 * computed by Extent, and GridMesh adds a width and height whose product is the vertex count.
 */
#include "krGeom/PointMesh.h"

#include <algorithm>
#include <cmath>

namespace krGeom {

const krString::CString PointMesh::VerticesName("vertices");
const krString::CString PointMesh::NormalsName("normals");
const krString::CString PointMesh::UVsName("uvs");
const krString::CString PointMesh::STsName("sts");
const krString::CString PointMesh::ColoursName("colours");

MeshAttributes::MeshAttributes(const krString::CString& name, int components, int elements)
    : m_name(name), m_numComponents(components) {
  resize(elements);
}

void MeshAttributes::resize(int elements) {
  elements = std::max(elements, 0);
  // Dividing avoids overflow in the test itself: with 3 components the largest count is 715827882.
  if (elements > INT_MAX / m_numComponents) throw std::bad_alloc();
  // The data grows before the count changes, so a failed allocation leaves the old count in place.
  m_data.resize(elements * m_numComponents);
  m_numElements = elements;
}

PointMesh::PointMesh(int n, const MeshVertex* vertices, const MeshNormal* normals,
                     const MeshUV* uvs, const MeshColour* colours)
    : m_vertices(VerticesName, 3, n) {
  // Reads the count back, since a negative n has become 0.
  n = getNumVertices();
  if (vertices) std::copy_n(vertices, n, getVertices());
  // The channel has to exist before getNormals can give a place to copy to. The same holds for the
  // two below.
  if (normals) allocNormalArray(), std::copy_n(normals, n, getNormals());
  if (uvs) allocUVArray(), std::copy_n(uvs, n, getUVs());
  if (colours) allocColourArray(), std::copy_n(colours, n, getColours());
}

// Once the delegated constructor is done, the destructor runs even if the assignment throws, and
// frees the channels copied so far.
PointMesh::PointMesh(const PointMesh& other) : PointMesh() { *this = other; }

PointMesh& PointMesh::operator=(const PointMesh& other) {
  // Without this the loop below would delete the channels that are to be copied.
  if (this == &other) return *this;
  while (!m_channels.isEmpty()) deleteAttributes(m_channels.back()->getName());
  m_vertices = other.m_vertices;
  for (const MeshAttributes* channel : other.m_channels) {
    // Going through addChannel makes the standard pointers refer to this mesh's copies, not to
    // those of other.
    addChannel(new MeshAttributes(*channel));
  }
  m_selectedVertices = other.m_selectedVertices;
  m_normalsComputed = other.m_normalsComputed;
  return *this;
}

PointMesh::~PointMesh() {
  // The standard pointers refer to these same objects and must not be deleted as well.
  for (MeshAttributes* channel : m_channels) delete channel;
}

void PointMesh::swap(PointMesh& other) noexcept {
  // Channels stay where they are on the heap, so the swapped pointers remain correct.
  std::swap(m_vertices, other.m_vertices);
  std::swap(m_normals, other.m_normals);
  std::swap(m_uvs, other.m_uvs);
  std::swap(m_sts, other.m_sts);
  std::swap(m_colours, other.m_colours);
  m_channels.swap(other.m_channels);
  m_selectedVertices.swap(other.m_selectedVertices);
  std::swap(m_normalsComputed, other.m_normalsComputed);
}

void PointMesh::resizeVertexArray(int n) {
  m_vertices.resize(n);
  for (MeshAttributes* channel : m_channels) channel->resize(n);
  // An empty selection stays empty; one in use follows the vertex count.
  if (m_selectedVertices.size()) m_selectedVertices.resize(n);
}

void PointMesh::copyVertices(int n, const MeshVertex* vertices) {
  // Vertices of this mesh are fewer than it has, so they move before the array shrinks.
  const auto copy = [&] {
    // memmove allows the source to overlap the start of this array, as when a later part of the
    // mesh is moved to the front. The test keeps a negative n from turning into a huge size.
    if (n > 0) std::memmove(getVertices(), vertices, n * sizeof(MeshVertex));
  };
  if (n <= getNumVertices()) copy();
  // Noted before resizing, which changes getNumVertices.
  const bool grows = n > getNumVertices();
  resizeVertexArray(n);
  if (grows) copy();
}

// The member that points at the channel of that name, if it is a standard one.
MeshAttributes** PointMesh::standardChannel(const krString::CString& name) {
  if (name == NormalsName) return &m_normals;
  if (name == UVsName) return &m_uvs;
  if (name == STsName) return &m_sts;
  if (name == ColoursName) return &m_colours;
  return nullptr;
}

// With another width a channel is only known by its name: getNormals and the like would read past
// it.
void PointMesh::addChannel(MeshAttributes* channel) {
  m_channels.reserve(3);  // few meshes have more, and growing begins with eight
  m_channels.append(channel);
  MeshAttributes** standard = standardChannel(channel->getName());
  // An unknown name also yields 2 here, but the next line then stops at the null pointer.
  const int width = standard == &m_normals ? 3 : standard == &m_colours ? 4 : 2;
  if (standard && channel->getNumComponents() == width) *standard = channel;
}

void PointMesh::allocNormalArray() {
  allocAttributes(NormalsName, 3);
  m_normalsComputed = false;
}

MeshAttributes* PointMesh::allocAttributes(const krString::CString& name, int components) {
  KR_CHECK(components >= 1 && components <= 4);
  MeshAttributes* channel = getAttributes(name);
  // A channel that already has the right width is returned with its contents; another width means
  // a new channel.
  if (channel && channel->getNumComponents() == components) return channel;
  // Vertices cannot change their width, so asking for one other than 3 gives null.
  if (channel == &m_vertices) return nullptr;
  // Made before the old channel goes, so that a failed allocation loses nothing. The name may
  // belong to the old channel and is not used after the deletion.
  auto* fresh = new MeshAttributes(name, components, getNumVertices());
  deleteAttributes(name);
  addChannel(fresh);
  return fresh;
}

MeshAttributes* PointMesh::getAttributes(const krString::CString& name) {
  if (name == VerticesName) return &m_vertices;
  for (MeshAttributes* channel : m_channels) {
    if (channel->getName() == name) return channel;
  }
  return nullptr;
}

MeshAttributes* PointMesh::getAttributes(int i) {
  // Number 0 is the vertices and channel i - 1 of the list has number i; other numbers give null.
  if (i == 0) return &m_vertices;
  return i > 0 && i <= m_channels.size() ? m_channels[i - 1] : nullptr;
}

void PointMesh::getAttributeNames(kr::set<krString::CString>& out) const {
  out.insert(VerticesName);
  for (const MeshAttributes* channel : m_channels) out.insert(channel->getName());
}

void PointMesh::deleteAttributes(const krString::CString& name) {
  for (auto it = m_channels.begin(); it != m_channels.end(); ++it) {
    if ((*it)->getName() != name) continue;
    // Clears the shortcut first, while the name can still be read.
    if (MeshAttributes** standard = standardChannel(name)) *standard = nullptr;
    delete *it;  // the name may be its own
    m_channels.erase(it);
    // erase invalidates the iterator, so the loop must not go on.
    return;
  }
}

namespace {

// Smallest and largest value of each component, reversed without elements. Six elements of two and
// four of three components fill the lanes, which the compiler keeps in registers.
struct Extent {
  // A multiple of 2, 3 and 4, so lane k always holds component k % components.
  static constexpr int kLanes = 12;
  float min[kLanes], max[kLanes];

  Extent(const float* data, int numFloats) {
    std::fill_n(min, kLanes, HUGE_VALF);
    std::fill_n(max, kLanes, -HUGE_VALF);
    // End of the full blocks: 10 UVs are 20 floats, one block of 12 and a rest of 8 that begins
    // again at lane 0.
    const float* end = data + numFloats / kLanes * kLanes;
    for (; data != end; data += kLanes) include(data, kLanes);
    include(data, numFloats % kLanes);
  }
  void include(const float* data, int n) {
    for (int i = 0; i < n; ++i) {
      // Comparisons with NAN are false, so such values leave the extent as it was.
      min[i] = data[i] < min[i] ? data[i] : min[i];
      max[i] = data[i] > max[i] ? data[i] : max[i];
    }
  }
  template <class Box>
  Box box(int components) const {
    Box box;
    for (int i = 0; i < components; ++i) {
      float low = HUGE_VALF, high = -HUGE_VALF;
      // Merges the lanes of one component: for component 1 of 2 these are 1, 3, 5, 7, 9 and 11.
      for (int k = i; k < kLanes; k += components) {
        low = std::min(low, min[k]);
        high = std::max(high, max[k]);
      }
      // A component without a single number, as in an empty mesh, makes the whole result a default
      // box.
      if (low > high) return {};
      box.min[i] = low;
      box.max[i] = high;
    }
    return box;
  }
};

}  // namespace

krLinear::Range2d PointMesh::getUVRange() const {
  // Without UVs the count is 0, so nothing is read through the pointer.
  return Extent(getUVsRaw(), getUVs() ? 2 * getNumVertices() : 0).box<krLinear::Range2d>(2);
}

void PointMesh::getBoundingBox(krLinear::Range3d& out) const {
  out = Extent(getVerticesRaw(), 3 * getNumVertices()).box<krLinear::Range3d>(3);
}

GridMesh::GridMesh(int columns, int rows, const MeshVertex* vertices, const MeshNormal* normals,
                   const MeshUV* uvs, const MeshColour* colours)
    : PointMesh(numPoints(columns, rows), vertices, normals, uvs, colours),
      m_width(std::max(columns, 0)),
      m_height(std::max(rows, 0)) {}

int GridMesh::numPoints(int columns, int rows) {
  // Limiting both sides to 0 first keeps two negative ones from giving a positive product. With a
  // 64-bit long, 50000 * 50000 = 2500000000 is computed exactly and then refused.
  const long n = long(std::max(columns, 0)) * std::max(rows, 0);
  if (n > INT_MAX) throw std::bad_alloc();
  return int(n);
}

}  // namespace krGeom
