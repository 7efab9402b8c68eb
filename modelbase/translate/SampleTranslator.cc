// A translator plug-in for the tests, and an example of one. Its files list the names of a model's
// materials, one a line. With DECLARATION it is the small library that declares the services.
#include <fstream>
#include <string>

#include "krOS/Filename.h"
#include "modelbase/material/surface_material.h"
#include "modelbase/model/model.h"
#include "modelbase/translate/translator_service.h"

using namespace krModelDefn;
using krString::IString;

#ifdef DECLARATION

namespace {

template <class Service>
struct Sample : Service {
  explicit Sample(krPlugin::PluginProxy* proxy) : Service(u"material list", proxy) {
    this->m_supportedExtensions = u"mat  materials";
  }
  IString getDescription() const override { return u"Names of materials"; }
};

}  // namespace

extern "C" const char* getPluginProxyName() { return "sampleTranslator"; }

extern "C" bool installPluginServices(krPlugin::PluginProxy* proxy) {
  return (new Sample<input_service>(proxy))->registerService() &&
         (new Sample<output_service>(proxy))->registerService();
}

#else

extern "C" bool readTovraModelFromFile(const IString& path, input_service* service) {
  std::ifstream file(krOS::systemPath(path).asChar());
  const kr::Reference<model> read = new model;
  for (std::string line; std::getline(file, line);)
    read->style.createSurfaceMaterial(new label(line.c_str()));
  service->setModel(read);
  return file.eof();
}

extern "C" bool writeTovraModelToFile(const IString& path, const model* source, output_service*) {
  std::ofstream file(krOS::systemPath(path).asChar());
  for (int i = 0; i < source->style.getNumMaterials(); ++i) {
    const label& name = *source->style.getSurfaceMaterial(i)->getName();
    if (name.isEmpty()) return false;
    file << name.asUTF8() << std::endl;
  }
  return file.good();
}

#endif
