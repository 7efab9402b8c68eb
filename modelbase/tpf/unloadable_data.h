#pragma once

#include <functional>

namespace krModelDefn {

class entity;
class tpf_write_interface;
class unloadable_entity;

// How an unloadable_entity writes its data, which `data` tells at present: null while it is out of
// memory.
//
// For a hash the data counts by itself, as in a partition of its own. What is out of memory has to
// be loaded for that only once, as the file that holds it knows the number from then on.
void writeData(tpf_write_interface& out, const unloadable_entity& owner,
               const std::function<const entity*()>& data);

}  // namespace krModelDefn
