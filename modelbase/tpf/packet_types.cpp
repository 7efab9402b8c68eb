// Every packet type of the library, in the order of registration, and what else happens when the
// library is loaded. It is one file because the static objects of several have no fixed order.

#include <initializer_list>

#include "modelbase/entity/shared_string.h"
#include "modelbase/fit/entity_spline_fit.h"
#include "modelbase/light/light_replica.h"
#include "modelbase/lod/mesh_levels.h"
#include "modelbase/lod/tessellation_settings.h"
#include "modelbase/material/decal_texture_channel.h"
#include "modelbase/material/layered_shader.h"
#include "modelbase/material/thread_texture_channel.h"
#include "modelbase/measure/measure_with_unit.h"
#include "modelbase/measure/tolerance_table.h"
#include "modelbase/measure/unit.h"
#include "modelbase/model/model.h"
#include "modelbase/model/persistent_entity.h"
#include "modelbase/model/tovra_mesh.h"
#include "modelbase/nurbs/payload_packets.h"
#include "modelbase/product/external_shape.h"
#include "modelbase/product/product_definition.h"
#include "modelbase/product/product_origin.h"
#include "modelbase/scene/scene_graph.h"
#include "modelbase/scene/scene_node_kinds.h"
#include "modelbase/style/point_style.h"
#include "modelbase/style/substitution.h"
#include "modelbase/style/surface_side_style.h"
#include "modelbase/texture/bitmap_texture.h"
#include "modelbase/tpf/tpf_file_header.h"
#include "modelbase/tpf/tpf_packet_registry.h"
#include "nq/nq_records.h"

namespace krModelDefn {
namespace {

// Adds the types of one group, if the partition at hand is one of those that may hold them.
class group {
 public:
  // Handed through all the functions below, which run alike for each partition type and leave the
  // choice to the groups.
  struct target {
    tpf_packet_registry& registry;
    tpf_file_type partition;
  };

  // Without a match m_registry stays null and each later add does nothing, so a chain needs no
  // conditions. For tpfLevelOfDetailPartition, addModel() thus registers tovra_mesh and passes
  // over model.
  group(const target& to, const char* prefix,
        std::initializer_list<tpf_file_type> partitions = {tpfModelPartition})
      : m_prefix(prefix) {
    for (const tpf_file_type partition : partitions)
      if (partition == to.partition) m_registry = &to.registry;
  }

  // The name in the file is made of a common beginning, the prefix and this name:
  // "base.model.lights." and "spot_light" give kr.tovra.base.model.lights.spot_light. The new
  // object is handed to the registry; nothing here keeps or frees it.
  template <class T>
  group& add(const char* name) {
    if (m_registry) m_registry->add(new tpf_packet<T>(m_prefix, name));
    return *this;
  }
  // Takes a bare reading function where there is no class of that name, as for model2, which model
  // reads through readTPF2.
  group& add(const char* name, tpf_reader reader) {  // a type of no class
    if (m_registry) m_registry->add(new tpf_packet_base(m_prefix, name, reader));
    return *this;
  }
  // The prefix is left out here, for a name that doesn't follow the scheme of the others.
  group& addByFullName(const char* name, tpf_reader reader) {
    if (m_registry) m_registry->add(name, reader);
    return *this;
  }
  // The function gets the registry itself, so the prefix of the group has no bearing on the names
  // it adds. The partition still decides whether it is called at all.
  group& addOthers(void (*registration)(tpf_packet_registry&)) {  // whose names their writers know
    if (m_registry) registration(*m_registry);
    return *this;
  }

 private:
  tpf_packet_registry* m_registry = nullptr;
  const char* m_prefix;
};

// The empty prefix puts the name directly below the common beginning: kr.tovra.tpf_dynamic_header.
// It is the one type that this partition knows, and no other partition knows it.
void addFileTypes(const group::target& to) {
  group(to, "", {tpfDynamicHeaderPartition}).add<tpf_dynamic_header>("tpf_dynamic_header");
}

// Given no list of partitions, a group belongs to the model partition alone. That holds for units
// and measures and for most groups below.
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

// The mesh is known in two partitions, since it can be stored within the model or with the levels
// of detail. The types of the second group stay with the model.
void addModel(const group::target& to) {
  group(to, "base.mesh.", {tpfModelPartition, tpfLevelOfDetailPartition})
      .add<tovra_mesh>("tovra_mesh");
  group(to, "base.model.")
      .add<model>("model")
      .add<model_persistent_entity>("model_persistent_entity")
      .add("model2", model::readTPF2);
}

// The first group stays in the model. Only mesh_data may also lie in a partition of its own, where
// it needs tovra_mesh from addModel() beside it; these two are all that the level of detail
// partition knows.
void addLevelsOfDetail(const group::target& to) {
  group(to, "base.model.lod.")
      .add<entity_lod>("entity_lod")
      .add<mesh_levels>("mesh_levels")
      .add<mesh_detail>("mesh_detail")
      .add<mesh_detail_tpf_delegate>("mesh_detail_tpf_delegate");
  group(to, "base.model.lod.", {tpfModelPartition, tpfLevelOfDetailPartition})
      .add<mesh_data>("mesh_data");
}

// Three prefixes keep short names apart that would be too general alone, such as "layer", "group"
// or "point". The class names play no part in what is written.
void addSceneGraph(const group::target& to) {
  group(to, "base.model.").add<scene_graph>("scene_graph");
  group(to, "base.model.scene_graph.")
      .add<scene_graph_layer>("layer")
      .add<scene_graph_category>("category");
  group(to, "base.model.scene_nodes.")
      .add<scene_brep>("brep")
      .add<scene_curve>("curve")
      .add<scene_external_model>("external_model")
      .add<scene_mesh>("mesh")
      .add<scene_node_group>("node_group")
      .add<scene_node_part>("node_part")
      .add<scene_node_reference>("node_reference")
      .add<scene_node_switch>("node_switch")
      .add<scene_node_transform>("node_transform")
      .add<scene_null>("null")
      .add<scene_point>("point")
      .add<scene_shell>("shell")
      .add<scene_surface>("surface")
      .add<scene_light>("light");
}

// Split like the levels of detail: entity and delegate in the model, the data in either partition.
// The payload packets are registered with the data because they have to be known wherever it is
// read.
void addSplineFits(const group::target& to) {
  group(to, "base.model.spline_fit.")
      .add<entity_spline_fit>("entity")
      .add<entity_spline_fit_tpf_delegate>("entity_tpf_delegate");
  group(to, "base.model.spline_fit.", {tpfModelPartition, tpfSplineFitPartition})
      .add<spline_fit_data>("data")
      .addOthers(registerNurbsPayloadPackets);
}

// Shares its prefix with addMaterials(), so a name added in one of the two must not occur in the
// other.
void addStyles(const group::target& to) {
  group(to, "base.model.style.")
      .add<colour_rgb>("colour_rgb")
      .add<curve_style>("curve_style")
      .add<fill_area_style>("fill_area_style")
      .add<fill_area_style_colour>("fill_area_style_colour")
      .add<point_style>("point_style")
      .add<pre_defined_colour>("pre_defined_colour")
      .add<surface_side_style>("surface_side_style")
      .add<surface_style_usage>("surface_style_usage")
      .add<surface_material_substitute_all>("surface_material_substitute_all")
      .add<surface_material_substitute_by_name>("surface_material_substitute_by_name")
      .add<surface_material_substitute_by_layer>("surface_material_substitute_by_layer")
      .add<surface_material_substitute_by_rgb_value>("surface_material_substitute_by_rgb_value")
      .add<layer_substitute_all>("layer_substitute_all")
      .add<layer_substitute_by_name>("layer_substitute_by_name");
}

void addMaterials(const group::target& to) {
  group(to, "base.model.style.")
      .add<file_texture_value_channel>("file_texture_value_channel")
      .add<file_texture_colour_channel>("file_texture_colour_channel")
      .add<thread_file_texture_colour_channel>("thread_file_texture_colour_channel")
      .add<thread_file_texture_value_channel>("thread_file_texture_value_channel")
      .add<decal_file_texture_colour_channel>("decal_file_texture_colour_channel")
      .add<decal_file_texture_value_channel>("decal_file_texture_value_channel")
      .add<constant_value_channel>("constant_value_channel")
      .add<rgb_channel>("rgb_channel")
      .add<file_texture>("file_texture")
      .add<file_texture_tpf_delegate>("file_texture_tpf_delegate")
      .add<surface_material>("surface_material")
      .add<colour_assignment>("colour_assignment")
      .add<value_assignment>("value_assignment")
      .add<colour_balance>("colour_balance")
      .add<layered_shader>("layered_shader");
  // The content may lie outside the model, and its further packets, such as
  // file_texture_content_chunk, must then be known in that partition too.
  group(to, "base.model.style.", {tpfModelPartition, tpfFileTexturePartition})
      .add<file_texture_content>("file_texture_content")
      .addOthers(registerFileTextureContentPackets);
}

// "entity" and "data" occur among the spline fits as well; only the prefix tells them apart.
void addBitmapTextures(const group::target& to) {
  group(to, "base.model.bitmap_texture.")
      .add<entity_bitmap_texture>("entity")
      .add<entity_bitmap_texture_tpf_delegate>("entity_delegate");
  // The pixel data comes under a full name of its own, so this partition lists two names, one with
  // the prefix and one without.
  group(to, "base.model.bitmap_texture.", {tpfModelPartition, tpfBitmapTexturePartition})
      .add<bitmap_texture>("data")
      .addByFullName(kBitmapDataPacketType, bitmap_texture_data::readTPF);
}

// These types occur in the model partition only, also external_shape.
void addProducts(const group::target& to) {
  group(to, "base.product.")
      .add<product_definition>("definition")
      .add<product_origin_file>("origin_file")
      .add<product_origin_modification>("origin_modification")
      .add<product_origin_system>("origin_system")
      .add<product_origin_top>("origin_top")
      .add<external_shape>("external_shape");
}

// The prefix is the short "base.", which persistent_entity uses too.
void addTexts(const group::target& to) {
  group(to, "base.").add<identifier>("identifier").add<label>("label").add<text>("text");
}

// A new kind of light needs a line here, and the number of model types expected in the test rises
// with it.
void addLights(const group::target& to) {
  group(to, "base.model.lights.")
      .add<ambient_light>("ambient_light")
      .add<area_light>("area_light")
      .add<directional_light>("directional_light")
      .add<light_replica>("light_replica")
      .add<linear_light>("linear_light")
      .add<point_light>("point_light")
      .add<spot_light>("spot_light")
      .add<volume_light>("volume_light");
}

class tpf_packet_registration : public tpf_packet_type_decl {
 public:
  // Called with one partition type at a time. All functions run for each type, and a type that no
  // group lists, such as tpfUnloadFilePartition, ends up with no packet types at all.
  void registerPacketTypes(tpf_packet_registry* registry, tpf_file_type type) override {
    const group::target to{*registry, type};
    addFileTypes(to);
    group(to, "base.").add<persistent_entity>("persistent_entity");
    addMeasures(to);
    addModel(to);
    addLevelsOfDetail(to);
    addSceneGraph(to);
    addSplineFits(to);
    addStyles(to);
    addMaterials(to);
    // Both strings have a single l where the class has two. They make up the name that stands in
    // files, so a change of spelling would be a change of format.
    group(to, "base.model.tesselation.").add<tessellation_settings>("tesselation_settings");
    addBitmapTextures(to);
    addProducts(to);
    addTexts(to);
    addLights(to);
  }
};

// Static objects of one file are constructed in the order of their definition, so this one exists
// before nq_init() runs below.
tpf_packet_registration sRegistration;
// The comma makes a call without a usable result into an initializer, which runs while the library
// is loaded. The value is always true and tells nothing about success.
const bool sKernelStarted = (nq_init(), true);

}  // namespace
}  // namespace krModelDefn
