/*
 * Keeps the look of one surface: a name, two shader strings and a row of slots that each hold an
 * assignment or a channel. The setters of the slots hand both slot and material to
 * assignAppearance, which ties them so that later changes inside a part are heard through the
 * material. The getters with `create` go through obtain, which fills an empty slot without that
 * tie. Parts are shared references, so one part may sit in several slots or materials, and an edit
 * made through one holder shows in the others. Name, asset and home are plainly assigned and
 * announce nothing.
 */
#pragma once

#include <memory>

#include "Components/NacreneExt/NacreneAssetInstanceHidden.h"
#include "modelbase/material/assignment.h"

namespace krModelDefn {

// Declared only, since a shared_ptr to an incomplete type can be held and copied; code that looks
// inside the home needs the full type.
class material_home;

// A named material: thirteen parameters, any of which may be null, and perhaps an asset of a
// material library. Make one with model_style::createSurfaceMaterial, which keeps names unique.
class surface_material : public entity {
 public:
  using Asset = kr::Reference<NacreneExt::NacreneAssetInstanceHidden>;
  using Colour = kr::Reference<colour_assignment>;
  using Value = kr::Reference<value_assignment>;
  using Constant = kr::Reference<constant_value_channel>;
  using Texture = kr::Reference<texture_colour_channel>;

  // Leaves the slots empty and the home and asset unset; the shader type is "unknown" until
  // someone sets it.
  explicit surface_material(const kr::Reference<label>& name)
      : m_name(name), m_shaderType("unknown") {}

  const label* getName() const override { return m_name.get(); }    // null only from a file
  // Replaces the reference and nothing else: no listener is told and no other name is compared.
  void rename(const kr::Reference<label>& name) { m_name = name; }  // only before a model lists it
  // The constant diffuse colour; false if there is none.
  bool getRGB(double& red, double& green, double& blue) const;
  // Takes all but name and asset. The two materials then share their assignments.
  void copyContentFrom(const surface_material* other);

  const krString::CString& getShaderType() const { return m_shaderType; }
  const krString::CString& getShaderImplementation() const { return m_shaderImplementation; }
  // Heard by whatever holds the material: a layered_shader logs an entry when the type of one of
  // its materials is set.
  void setShaderType(const krString::CString& type);
  void setShaderImplementation(const krString::CString& implementation);

  // Where the names of its pictures start; null for a material of no model.
  const material_home* getHome() const { return m_home.get(); }
  // The home is shared, so it lives at least as long as the last material that points to it.
  void setHome(const std::shared_ptr<const material_home>& home) { m_home = home; }

  // The model's style aspect saves the asset; it isn't in the material's packet.
  Asset getAsset() const { return m_asset; }
  void setAsset(Asset asset) { m_asset = std::move(asset); }

  // Without an argument an assignment comes back const, even from a material that isn't. To edit
  // one that exists, call getDiffuse(false); null means an empty slot. The pointers are borrowed
  // and last only while something holds the part.
  const colour_assignment* getDiffuse() const { return m_diffuse.get(); }
  const constant_value_channel* getDiffuseValue() const { return m_diffuseValue.get(); }
  const colour_assignment* getSpecular() const { return m_specular.get(); }
  const value_assignment* getSpecularExponent() const { return m_specularExponent.get(); }
  const colour_assignment* getReflection() const { return m_reflection.get(); }
  const value_assignment* getReflectivity() const { return m_reflectivity.get(); }
  const value_assignment* getEccentricity() const { return m_eccentricity.get(); }
  const value_assignment* getSpecularRolloff() const { return m_specularRolloff.get(); }
  const colour_assignment* getTransparency() const { return m_transparency.get(); }
  const texture_colour_channel* getBumpMap() const { return m_bumpMap.get(); }
  const texture_colour_channel* getDisplacementMap() const { return m_displacementMap.get(); }
  const colour_assignment* getEmission() const { return m_emission.get(); }
  const colour_assignment* getAmbient() const { return m_ambient.get(); }

  // These three slots hold a channel directly and have no `create`: a texture_colour_channel has a
  // protected constructor, so the caller must choose a concrete kind and set it.
  constant_value_channel* getDiffuseValue() { return m_diffuseValue.get(); }
  texture_colour_channel* getBumpMap() { return m_bumpMap.get(); }
  texture_colour_channel* getDisplacementMap() { return m_displacementMap.get(); }
  // With `create`, a missing assignment is made. Its changes are not passed on until it is set.
  colour_assignment* getDiffuse(bool create) { return obtain(m_diffuse, create); }
  colour_assignment* getSpecular(bool create) { return obtain(m_specular, create); }
  value_assignment* getSpecularExponent(bool create) { return obtain(m_specularExponent, create); }
  colour_assignment* getReflection(bool create) { return obtain(m_reflection, create); }
  value_assignment* getReflectivity(bool create) { return obtain(m_reflectivity, create); }
  value_assignment* getEccentricity(bool create) { return obtain(m_eccentricity, create); }
  value_assignment* getSpecularRolloff(bool create) { return obtain(m_specularRolloff, create); }
  colour_assignment* getTransparency(bool create) { return obtain(m_transparency, create); }
  colour_assignment* getEmission(bool create) { return obtain(m_emission, create); }
  colour_assignment* getAmbient(bool create) { return obtain(m_ambient, create); }

  // A null argument empties the slot. If x is both diffuse and ambient, setAmbient(nullptr) ends
  // only one of two ties, and changes in x still arrive through the diffuse slot.
  void setDiffuse(const Colour& to) { assignAppearance(*this, m_diffuse, to); }
  void setDiffuseValue(const Constant& to) { assignAppearance(*this, m_diffuseValue, to); }
  void setSpecular(const Colour& to) { assignAppearance(*this, m_specular, to); }
  void setSpecularExponent(const Value& to) { assignAppearance(*this, m_specularExponent, to); }
  void setReflection(const Colour& to) { assignAppearance(*this, m_reflection, to); }
  void setReflectivity(const Value& to) { assignAppearance(*this, m_reflectivity, to); }
  void setEccentricity(const Value& to) { assignAppearance(*this, m_eccentricity, to); }
  void setSpecularRolloff(const Value& to) { assignAppearance(*this, m_specularRolloff, to); }
  void setTransparency(const Colour& to) { assignAppearance(*this, m_transparency, to); }
  void setBumpMap(const Texture& to) { assignAppearance(*this, m_bumpMap, to); }
  void setDisplacementMap(const Texture& to) { assignAppearance(*this, m_displacementMap, to); }
  void setEmission(const Colour& to) { assignAppearance(*this, m_emission, to); }
  void setAmbient(const Colour& to) { assignAppearance(*this, m_ambient, to); }

  bool dump(dump_file& file, int level, const char* role) const override;
  void writeDataToTPF(tpf_write_interface& out) const override;
  bool readDataFromTPF(tpf_read_interface& in) override;
  static void readTPF(tpf_read_interface& in);

 protected:
  // For reading: the name stays null and the shader type doesn't get its "unknown" here, so the
  // object is of use only once readDataFromTPF has filled it.
  explicit surface_material(tpf_read_interface&) {}

 private:
  template <class Assignment>
  static Assignment* obtain(appearance_part<Assignment>& slot, bool create) {
    // Made only when the slot is empty, so repeated calls return the same assignment. Being
    // static, this has no material to pass along, hence hold and not the tie that the setters
    // make.
    if (create && !slot) slot.hold(new Assignment);
    return slot.get();
  }

  kr::Reference<label> m_name;
  krString::CString m_shaderType, m_shaderImplementation;
  // A slot added here also needs its line in surface_material_iterator::iterate, or its pictures
  // are never visited, and a place in copyContentFrom, dump and the two packet methods.
  appearance_part<colour_assignment> m_diffuse;
  appearance_part<constant_value_channel> m_diffuseValue;
  appearance_part<colour_assignment> m_specular;
  appearance_part<value_assignment> m_specularExponent;
  appearance_part<colour_assignment> m_reflection;
  appearance_part<value_assignment> m_reflectivity;
  appearance_part<value_assignment> m_eccentricity;
  appearance_part<value_assignment> m_specularRolloff;
  appearance_part<colour_assignment> m_transparency;
  appearance_part<texture_colour_channel> m_bumpMap;
  appearance_part<texture_colour_channel> m_displacementMap;
  appearance_part<colour_assignment> m_emission;
  appearance_part<colour_assignment> m_ambient;
  Asset m_asset;
  std::shared_ptr<const material_home> m_home;
};

}  // namespace krModelDefn
