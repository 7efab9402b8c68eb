#include <gtest/gtest.h>

#include <memory>
#include <string>

#include "cadclient/FileType.h"
#include "krOS/TestFolder.h"

namespace tovraAPI {
namespace {

using krString::CString;
using krString::IString;

// The names of the types that accept a file, separated by blanks.
std::string accepting(const IString& file, const std::string& header) {
  std::string names;
  for (FileType* type : getFileTypes()) {
    const std::unique_ptr<FileType> owner(type);
    if (type->testFile(file, header.data(), static_cast<int>(header.size())))
      names += (names.empty() ? "" : " ") + std::string(type->name().asChar());
  }
  EXPECT_EQ(testFile(file, header.data(), static_cast<int>(header.size())), !names.empty());
  return names;
}

TEST(FileType, LooksAtSuffixAndFirstBytes) {
  const std::string packet = "TovraPacketFile\neliFtekcaParvoT\n";
  const struct {
    const char16_t* file;
    std::string header;
    const char* types;
  } cases[] = {
      {u"a.x", "\x8f" + packet, "TPF"},
      {u"a.tpf", packet, ""},
      {u"a.cai", "ISO-10303-21", ""},
      {u"a.cai", "ISO-10303-21;", "CAI"},
      {u"dir.stp/a.JT", "", "JT"},
      {u"a.prt.3", "#UGC:2 PART", "PTC"},
      {u"a.3", "#UGC:2 ASSEMBL", ""},
      {u"a.3", "#UGC:2 ASSEMBLY", "PTC"},
      {u"a.wire", "?KanvasPacketFile\neliFtekcaPsavnaK\n", "KPF"},
      {u"a.STEP", "ISO-10303-21", "STEP"},
      {u"a.stp", "ISO-10303-2", ""},
      {u"a.txt", "ISO-10303-21;", ""},
      {u"a.txt", "solid", "STL"},
      {u"a.txt", "Solid", ""},
      {u"a.stlb", "", "STL"},
      {u"a.SldPrt", "", "SW"},
      {u"a.x", "??UGII", "UG"},
      {u"a.prt", "", "UG"},
      {u"a.iv", "#Fabrikon V", "IV"},
      {u"a.iv", "#Fabrikon ", ""},
      {u"a.csb", "", "CSB"},
      {u"a.igs", "", "IGES"},
      {u"a.dwg", "", "DWG"},
      {u"a.dxf", "", "DXF"},
      {u"a.dlv4", "", "CATIAV4"},
      {u"a.cgr", "", "CATIAV5"},
      {u"a.fka", "", "FKP"},
      {u"a.fk", "", ""},
      {u"a.", "", ""},
      {u"jt", "", ""},
  };
  for (const auto& c : cases) EXPECT_EQ(accepting(c.file, c.header), c.types) << c.header;
  EXPECT_TRUE(testFile(IString(u"a.jt"), nullptr, 5));
  EXPECT_FALSE(testFile(IString(u"a.x"), "solid", -1));
}

TEST(FileType, KnowsBinaryStlByItsSize) {
  const krOS::TestFolder folder;
  const IString file = folder.path(u"a.bin");
  std::string content(84 + 50 * 12, '\0');
  content[80] = 12;
  krOS::writeFile(file, content);
  EXPECT_EQ(accepting(file, content.substr(0, 84)), "STL");
  EXPECT_EQ(accepting(file, content.substr(0, 83)), "");
  content[83] = '\x80';  // 50 times as many triangles do not fit into 32 bits
  EXPECT_EQ(accepting(file, content), "");
  content[83] = 0;
  EXPECT_EQ(accepting(folder.path(u"b.bin"), content), "");
}

TEST(FileType, ListsNamesAndSuffixes) {
  getFileTypeNames();
  const auto& names = getFileTypeNames();
  ASSERT_EQ(names.size(), 17);
  EXPECT_EQ(names[0], CString("TPF"));
  EXPECT_EQ(names[16], CString("FKP"));
  const CString name("STEP");
  const auto& step = getFileTypeSuffixes(name);
  ASSERT_EQ(step.size(), 2);
  EXPECT_EQ(step[1], IString(u"step"));
  EXPECT_EQ(&step, &getFileTypeSuffixes("STEP"));
  EXPECT_EQ(getFileTypeSuffixes("CATIAV4").size(), 7);
  EXPECT_TRUE(getFileTypeSuffixes("step").isEmpty());

  JTFileType type;
  const JTFileType copy = type;
  EXPECT_TRUE(copy.testFile(IString(u"a.jt"), nullptr, 0));
}

}  // namespace
}  // namespace tovraAPI
