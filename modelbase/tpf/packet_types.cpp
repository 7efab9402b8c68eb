// Every packet type of the library, in the order of registration, and what else happens when the
// library is loaded. It is one file because the static objects of several have no fixed order.

#include <initializer_list>

#include "modelbase/entity/shared_string.h"
#include "modelbase/measure/measure_with_unit.h"
#include "modelbase/measure/tolerance_table.h"
#include "modelbase/measure/unit.h"
#include "modelbase/tpf/tpf_file_header.h"
#include "modelbase/tpf/tpf_packet_registry.h"
#include "nq/nq_records.h"

namespace krModelDefn {
namespace {

// Adds the types of one group, if the partition at hand is one of those that may hold them.
class group {
 public:
  struct target {
    tpf_packet_registry& registry;
    tpf_file_type partition;
  };

  group(const target& to, const char* prefix,
        std::initializer_list<tpf_file_type> partitions = {tpfModelPartition})
      : m_prefix(prefix) {
    for (const tpf_file_type partition : partitions)
      if (partition == to.partition) m_registry = &to.registry;
  }

  template <class T>
  group& add(const char* name) {
    if (m_registry) m_registry->add(new tpf_packet<T>(m_prefix, name));
    return *this;
  }
  group& add(const char* name, tpf_reader reader) {  // a type of no class
    if (m_registry) m_registry->add(new tpf_packet_base(m_prefix, name, reader));
    return *this;
  }
  group& addByFullName(const char* name, tpf_reader reader) {
    if (m_registry) m_registry->add(name, reader);
    return *this;
  }

 private:
  tpf_packet_registry* m_registry = nullptr;
  const char* m_prefix;
};

void addFileTypes(const group::target& to) {
  group(to, "", {tpfDynamicHeaderPartition}).add<tpf_dynamic_header>("tpf_dynamic_header");
}

void addMeasures(const group::target& to) {
  group(to, "base.measure.")
      .add<tolerance_table>("tolerance_table")
      .add<length_conversion_unit>("length_conversion_unit")
      .add<length_measure_with_unit>("length_measure_with_unit")
      .add<length_si_unit>("length_si_unit")
      .add<measure_with_unit>("measure_with_unit")
      .add<plane_angle_conversion_unit>("plane_angle_conversion_unit")
      .add<plane_angle_measure_with_unit>("plane_angle_measure_with_unit")
      .add<plane_angle_si_unit>("plane_angle_si_unit")
      .add<length_measure>("length_measure")
      .add<parameter_value>("parameter_value")
      .add<plane_angle_measure>("plane_angle_measure")
      .add<positive_length_measure>("positive_length_measure")
      .add<positive_plane_angle_measure>("positive_plane_angle_measure");
}

void addTexts(const group::target& to) {
  group(to, "base.").add<identifier>("identifier").add<label>("label").add<text>("text");
}

class tpf_packet_registration : public tpf_packet_type_decl {
 public:
  void registerPacketTypes(tpf_packet_registry* registry, tpf_file_type type) override {
    const group::target to{*registry, type};
    addFileTypes(to);
    addMeasures(to);
    addTexts(to);
  }
};

tpf_packet_registration sRegistration;
const bool sKernelStarted = (nq_init(), true);

}  // namespace
}  // namespace krModelDefn
