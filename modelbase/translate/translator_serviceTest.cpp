/*
 * Takes translators through whole reads and writes on files in a test folder. The first test
 * installs a sample plug-in step by step and uses its reader and writer. The others use a built-in
 * service whose fields say what its writer shall do and record what it found, so that the handling
 * of the temporary file, the final name and the permissions can be seen from inside the call.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>

#include <fstream>

#include "modelbase/material/surface_material.h"
#include "modelbase/model/TestModels.h"
#include "modelbase/model/TestOutput.h"
#include "modelbase/translate/translator_service.h"

namespace krModelDefn {
namespace {

using krString::IString;

// Reader and writer share one name, so the type decides between them. The cast gives null if the
// service found is of another class.
template <class Service>
Service* findSample(const char16_t* type) {
  return dynamic_cast<Service*>(
      krPlugin::ServiceManager::getInstance().getService(type, u"material list"));
}

TEST(translator_service, PluginIsFoundByNameAndTranslatesBothWays) {
  const krOS::TestFolder folder;
  const auto install = [&](const char16_t* library) {
    krOS::fileCopy(krOS::Filename(SAMPLE_FOLDER, library), folder.path(library), true);
  };
  // This library only declares the services. They can be registered and asked for their extensions
  // while the main library is still absent, and the first read has to fail.
  install(u"libserviceDecl_sampleTranslator.so");
  ASSERT_EQ(krPlugin::ServiceManager::getInstance().registerServices(folder.path()), 1);
  auto* const reader = findSample<input_service>(u"input translator");
  auto* const writer = findSample<output_service>(u"output translator");
  ASSERT_TRUE(reader && writer);
  EXPECT_TRUE(reader->supportsExtension(u"mat") && reader->supportsExtension(u"materials"));
  EXPECT_FALSE(reader->supportsExtension(u"MAT") || reader->supportsExtension(u""));

  const TestOutput output;
  const IString in = folder.path(u"in.mat"), out = folder.path(u"out.mat");
  krOS::writeFile(in, "steel\noak\n");
  EXPECT_FALSE(reader->readFile(in));
  EXPECT_TRUE(output.has("Installation error: error in loading the plugin: sampleTranslator\n"));

  // Nothing is registered anew: the same reader finds the library now, so a failed load is not
  // final.
  install(u"libsampleTranslator.so");
  EXPECT_FALSE(reader->readFile(folder.path(u"none.mat")));
  EXPECT_TRUE(output.has("The input translation failed.\n"));
  const kr::Reference<model> read = reader->readFile(in);
  ASSERT_TRUE(read);
  // The service has kept no reference to the model it was handed.
  EXPECT_EQ(read->refs(), 1);
  EXPECT_EQ(read->file.getRelativeFilename(), u"in.mat");
  ASSERT_TRUE(writer->writeFile(out, read.get()));
  EXPECT_EQ(krOS::readFile(out), "steel\noak\n");

  read->style.createSurfaceMaterial(new label("brass"));
  read->style.createSurfaceMaterial(new label(""));  // at which the plug-in gives up
  EXPECT_FALSE(writer->writeFile(out, read.get()));
  // Not even "brass" got through: the failed write had touched only the temporary file.
  EXPECT_EQ(krOS::readFile(out), "steel\noak\n");
}

struct Renaming : output_service {
  Renaming() : output_service(u"renaming", false) {}
  IString getDescription() const override { return {}; }
  bool localWriteFile(const IString& file, model*) override {
    // Looked up before the write, so it tells whether the service had made the file beforehand.
    findsFile = krOS::doesFileExist(file);
    // The stream is a temporary that closes at the end of the statement, so stat() below sees the
    // finished file. With an empty text it still opens and truncates the file.
    if (writes) std::ofstream(krOS::systemPath(file).asChar()) << text;
    struct stat info;
    if (stat(krOS::systemPath(file).asChar(), &info) == 0) mode = info.st_mode & 0777;
    // Set during every call, since writeFile() puts the name back to the requested one first.
    setFinalName(finalName);
    renameFinalName();
    return true;
  }

  IString finalName;
  const char* text = "new";
  bool writes = true, findsFile = false;
  int mode = 0;  // of the temporary file
};

TEST(translator_service, MovesOnlyAFinishedFileToItsFinalName) {
  const krOS::TestFolder folder;
  const IString file = folder.path(u"a");
  krOS::writeFile(file, "old");
  Renaming service;
  service.finalName = folder.path(u"b");

  // The translator claims success but leaves no file, and the old one must survive that.
  service.writes = false;
  EXPECT_FALSE(service.writeFile(file, nullptr));
  EXPECT_EQ(krOS::readFile(file), "old");

  service.writes = true;
  EXPECT_TRUE(service.writeFile(file, nullptr));
  EXPECT_EQ(krOS::readFile(service.finalName), "new");
  // The new text went to "a" first and then on to "b", which leaves no "a" behind.
  EXPECT_FALSE(krOS::doesFileExist(file));
  EXPECT_FALSE(service.writeFile(file, nullptr));  // the name is taken now
  EXPECT_FALSE(service.writeFile(folder.path(u"none/a"), nullptr));
}

TEST(translator_service, AModelThatItsTranslatorSavesIsNamedAfterTheFinalFile) {
  // Saves the model into the file it is given, by which the model takes the temporary file for its
  // own.
  struct Saving : Renaming {
    bool localWriteFile(const IString& file, model* source) override {
      return save(*source, file, strategy) && Renaming::localWriteFile(file, source);
    }
    tpf_location strategy = kInPlace;
  };
  const krOS::TestFolder folder;
  krOS::writeFile(folder.path(u"wood.png"), "GIF8 oak");
  Saving service;
  // The save has filled the file already, and the stream would overwrite it.
  service.writes = false;
  for (const tpf_location strategy : {kInPlace, kPackage}) {
    const kr::Reference<model> m = new model;
    file_texture_colour_channel* const channel = addTexturedMaterial(*m, u"wood.png");
    // The name should go from before.tpf by way of the temporary file and first.tpf to the final
    // name, a.tpf or b.tpf.
    m->file.setFilename(folder.path(u"before.tpf"));
    service.strategy = strategy;
    service.finalName = folder.path(strategy == kInPlace ? u"a.tpf" : u"b.tpf");
    ASSERT_TRUE(service.writeFile(folder.path(u"first.tpf"), m.get()));
    EXPECT_EQ(krOS::Filename(m->file.getModelLocation()).getPath(), service.finalName);
    EXPECT_EQ(pictureOf(*m, *channel), "GIF8 oak");
    // Saving once more and reading back shows that the model still finds its picture after its
    // file has been renamed twice.
    EXPECT_TRUE(save(*m, service.finalName));
    EXPECT_EQ(pictureOf(*readModel(service.finalName), *channel), "GIF8 oak");
  }
}

TEST(translator_service, WhatReplacesAPrivateFileIsPrivateFromTheStart) {
  const krOS::TestFolder folder;
  Renaming service;
  service.finalName = folder.path(u"a");
  krOS::writeFile(service.finalName, "old");
  chmod(krOS::systemPath(service.finalName).asChar(), 0600);
  // An empty result is the hard case here: it must be told from the empty file that the service
  // made beforehand, and replace the old text.
  service.text = "";
  EXPECT_TRUE(service.writeFile(service.finalName, nullptr));
  EXPECT_EQ(service.mode, 0600);
  EXPECT_EQ(krOS::readFile(service.finalName), "");

  // A translator that writes over no file is only refused there.
  chmod(krOS::systemPath(service.finalName).asChar(), 0644);
  // "a" may be read by others now and "new" does not exist, so neither counts as private and no
  // file is made beforehand.
  for (const char16_t* name : {u"a", u"new"}) {
    service.finalName = folder.path(name);
    EXPECT_TRUE(service.writeFile(service.finalName, nullptr));
    EXPECT_FALSE(service.findsFile);
  }
}

}  // namespace
}  // namespace krModelDefn
