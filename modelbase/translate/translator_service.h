#pragma once

#include "krOS/AppOutput.h"
#include "krPlugin/Service.h"

namespace krOS {
class ProtectedWrite;
}

// Translators between models and foreign files. A plug-in declares a service of one of these kinds,
// and its main library exports, with C linkage,
//   bool readTovraModelFromFile(const krString::IString& file, input_service*)
//   bool writeTovraModelToFile(const krString::IString& file, const model*, output_service*)
// A built-in translator overrides localReadModel or localWriteFile instead. Failures are reported
// on the application output, but what a translator throws goes through to the host. A service runs
// one translation at a time.
namespace krModelDefn {

class model;

class tovra_service : public krPlugin::Service {
 public:
  krPlugin::Plugin* getServicePlugin() const { return getPluginProxy(); }  // null when built in

 protected:
  using IString = krString::IString;

  tovra_service(const IString& name, bool overridePermission) : Service(name, overridePermission) {}
  tovra_service(const IString& name, krPlugin::PluginProxy* proxy) : Service(name, proxy) {}

  krOS::AppOutput& m_output = krOS::AppOutput::getInstance();
};

class translator_service : public tovra_service {
 public:
  virtual bool isInputTranslator() const = 0;
  virtual bool supportsNumberedExtensions() const { return true; }
  virtual IString getDescription() const = 0;  // of the format, for the host's lists

  const IString& getSupportedExtensions() const { return m_supportedExtensions; }
  bool supportsExtension(const IString& extension) const;  // case counts

  // Banners on output channel 1, for the translator to call.
  virtual void startTranslation(IString formatName, const IString& fileName, bool isExport);
  virtual void endTranslation(bool succeeded);

 protected:
  using tovra_service::tovra_service;

  // Loads the main library. Null, with a message that names the `purpose`, on failure.
  void* findEntryPoint(const char16_t* symbol, const char* purpose);

  IString m_supportedExtensions;  // with blanks between them; subclasses fill it
};

class input_service : public translator_service {
 public:
  input_service(const IString& name, bool overridePermission);
  input_service(const IString& name, krPlugin::PluginProxy* proxy);
  ~input_service() override;

  IString getServiceType() const override { return u"input translator"; }
  bool isInputTranslator() const override { return true; }

  // For translators that know their files by the first bytes.
  virtual bool ableToRecognize() const { return false; }
  virtual int getRecognitionBufferSize() const { return -1; }
  virtual bool recognizeFile(const char* /*buffer*/, int /*size*/) { return false; }

  kr::Reference<model> readFile(const IString& fileName);  // null on failure
  void setModel(kr::Reference<model> result);              // the plug-in hands it over

 protected:
  virtual kr::Reference<model> localReadModel(const IString& fileName);

 private:
  kr::Reference<model> readWithPlugin(const IString& fileName);

  kr::Reference<model> m_model;
};

class output_service : public translator_service {
 public:
  output_service(const IString& name, bool overridePermission)
      : translator_service(name, overridePermission) {}
  output_service(const IString& name, krPlugin::PluginProxy* proxy)
      : translator_service(name, proxy) {}

  IString getServiceType() const override { return u"output translator"; }
  bool isInputTranslator() const override { return false; }

  // The translator writes a temporary file, which replaces the real one only on success.
  bool writeFile(const IString& fileName, const model* source);

  // With both, a translator has the finished file moved to another name, which must be free.
  void setFinalName(const IString& name) { m_finalName = name; }
  void renameFinalName() { m_renameFinal = true; }
  const IString& getFinalName() const { return m_finalName; }

 protected:
  virtual bool localWriteFile(const IString& /*fileName*/, model* /*source*/) { return false; }
  void avoidTemporaryFile() { m_avoidTemporary = true; }

 private:
  bool replaceFile(const IString& fileName, krOS::ProtectedWrite& file, const model* source);
  bool translate(const IString& fileName, const IString& target, const model* source);
  bool moveToFinalName(const IString& written);
  void reportStatus(const krOS::ProtectedWrite& file) const;

  IString m_finalName;
  bool m_avoidTemporary = false;
  bool m_renameFinal = false;
};

}  // namespace krModelDefn
