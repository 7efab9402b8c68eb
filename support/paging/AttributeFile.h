#pragma once

#include "krGeom/CompactMesh.h"
#include "krString/IString.h"

// One vertex channel of a list of meshes, such as baked occlusion, in a file. Little-endian:
//
//   int32 meshes; for each: int32 components, int32 elements, float32 [elements][components]
//
// A mesh without the channel has 0 of both. The channel's name is not stored.
namespace krSupport {

// False, before any file is made, for an empty list, a null mesh, or a mesh that has vertices but
// not the channel. False also when the file can't be written.
bool saveAttributeToFile(const kr::vector<kr::Reference<krGeom::CompactMesh>>& meshes,
                         const krString::CString& name, const krString::IString& path);

// Makes the channel where it is missing. False at the first record that is cut or doesn't fit its
// mesh; that mesh stays as it was, those before it have their values.
bool readAttributeFromFile(kr::vector<kr::Reference<krGeom::CompactMesh>>& meshes,
                           const krString::CString& name, const krString::IString& path);

}  // namespace krSupport
