#pragma once

// The assets of a model's materials in its file: one block of bytes with all of them and their
// pictures, then the name of each material with the id of its asset.
namespace krModelDefn {

class model_style;
class tpf_read_interface;
class tpf_write_interface;

void writeMaterialAssets(tpf_write_interface& writer, const model_style& style);  // or nothing
// The pictures become files in the folder of model_temp_directory.
void readMaterialAssets(tpf_read_interface& reader, const model_style& style);

}  // namespace krModelDefn
