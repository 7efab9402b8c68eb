#pragma once

#include "krOS/descriptor.h"

namespace krOS {

// Gives a new file the rights of the old one whose place it will take: owner, group, mode and
// access control list, as far as the system lets it. Without an old one nothing changes. False if
// it may not go there.
bool takeOverRights(const Descriptor& file, const krString::IString& old);

// Gives a copy, which belongs to whoever makes it, the original's mode and access control list. A
// file system without permissions of its own may refuse: then all its files are alike.
void copyPermissions(const Descriptor& copy, const krString::IString& original);

}  // namespace krOS
