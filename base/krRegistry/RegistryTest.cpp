#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdlib>
#include <thread>
#include <vector>

#include "krOS/Filename.h"
#include "krOS/TestFolder.h"
#include "krOS/descriptor.h"
#include "krRegistry/Registry.h"
#include "krUtil/Error.h"

namespace {

using krString::IString;

class RegistryTest : public testing::Test {
 protected:
  RegistryTest() { setenv("XDG_CONFIG_HOME", folder.path().asMultibyte(), 1); }
  ~RegistryTest() override { unsetenv("XDG_CONFIG_HOME"); }

  IString store() const { return folder.path(u"qdBase/registry/HKEY_CURRENT_USER"); }

  const krOS::TestFolder folder;
};

// The code and message of what it throws.
template <class Work>
std::string failure(const Work& work) {
  try {
    work();
  } catch (const krUtil::Error& error) {
    return std::to_string(error.num()) + ' ' + error.message();
  }
  return "";
}

TEST_F(RegistryTest, KeepsValuesOfEveryType) {
  const IString text = u"tab\t\\ line\n \u00E4 ";
  {
    krRegistry key(u"HKEY_CURRENT_USER");
    key.createKey(u"Soft\\Viewer", false, u"class");
    krRegistryValue number(u"", krRegistryValue::kDWord, 4000000000u);
    key.setValue(u"number", number);
    EXPECT_EQ(number.getName(), u"number");
    krRegistryValue string(u"", krRegistryValue::kString, text);
    key.setValue(u"t\\ext", string);
    krRegistryValue bytes(u"", krRegistryValue::kBinary,
                          reinterpret_cast<const unsigned char*>("\0\xFF"), 2);
    key.setValue(u"", bytes);
    EXPECT_EQ(key.getValueCount(), 3u);
  }
  krRegistry key(u"\\HKEY_CURRENT_USER\\\\soft\\VIEWER\\", true);
  EXPECT_EQ(key.getKeyPath(), u"\\HKEY_CURRENT_USER\\\\soft\\VIEWER\\");
  EXPECT_EQ(key.getClassName(), u"class");
  krRegistryValue value;
  unsigned number;
  key.getValue(u"NUMBER", value);
  value.getData(number);
  EXPECT_EQ(number, 4000000000u);
  EXPECT_EQ(value.getType(), krRegistryValue::kDWordLittleEndian);
  IString string;
  key.getValue(u"t\\ext", value);
  value.getData(string);
  EXPECT_EQ(string, text);
  kr::vector<krRegistryValue> values;
  key.getValues(values);
  ASSERT_EQ(values.size(), 3);
  EXPECT_EQ(values[0].getDataSize(), 2u);
  EXPECT_EQ(values[1].getType(), krRegistryValue::kDWord);

  key.deleteValue(u"number");  // ignored, as it is read-only
  key.getValue(u"number", value);
}

TEST_F(RegistryTest, MovesBetweenKeys) {
  krRegistry key(u"HKEY_CURRENT_USER");
  for (const char16_t* name : {u"a\\b", u"a-", u"a\\c\\d"})
    krRegistry(key).createKey(name, false, IString());
  kr::vector<IString> names;
  key.openKey(u"a", false);
  key.getSubkeys(names);
  EXPECT_EQ(names, (kr::vector<IString>{u"b", u"c"}));
  EXPECT_EQ(key.getSubkeyCount(), 2u);
  EXPECT_EQ(failure([&] { key.deleteKey(u"c"); }),
            "1 Error deleting subkey c of parent key HKEY_CURRENT_USER\\a due to Windows error 5");
  key.deleteKey(u"b");
  EXPECT_EQ(failure([&] { key.openKey(u"b", false); }),
            "1 Error opening key path b relative to HKEY_CURRENT_USER\\a due to Windows error 2");
  key.openParentKey();
  EXPECT_EQ(key.getKeyPath(), u"HKEY_CURRENT_USER");
  EXPECT_EQ(failure([&] { key.openParentKey(); }),
            "3 Already at the hive level, cannot go up a level");
  EXPECT_EQ(failure([] { krRegistry(u"\\"); }), "1 Key path is empty");
  EXPECT_EQ(failure([] { krRegistry(u"hkey_users"); }), "1 Hive name in key path is invalid");
}

TEST_F(RegistryTest, ValuesRefuseWhatDoesNotFit) {
  krRegistryValue text(u"", krRegistryValue::kString, u"x");
  unsigned number;
  EXPECT_EQ(failure([&] { text.getData(number); }),
            "1 Data of type 9 cannot be converted to unsigned int");
  EXPECT_EQ(failure([&] { text.setData(3u); }),
            "1 Unsigned int cannot be converted to data of type 9");
  text.setData(reinterpret_cast<const unsigned char*>("ab"), 2);  // no terminator
  IString out;
  text.getData(out);
  EXPECT_EQ(out, u"ab");
  text.setType(krRegistryValue::kDWord);
  text.getData(number);
  EXPECT_EQ(number, 0x6261u);
}

TEST_F(RegistryTest, LosesNothingBetweenWriters) {
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([t] {
      krRegistry key(u"HKEY_CURRENT_USER");
      for (int i = 0; i < 5; ++i) {
        IString name;
        name.format("%d.%d", t, i);
        krRegistryValue value(name, krRegistryValue::kDWord, 1u);
        key.setValue(name, value);
      }
    });
  for (auto& thread : threads) thread.join();
  EXPECT_EQ(krRegistry(u"HKEY_CURRENT_USER").getValueCount(), 20u);
}

TEST_F(RegistryTest, AWriterThatWasStoppedHoldsNobodyUpForLong) {
  krRegistry key(u"HKEY_CURRENT_USER");
  krRegistryValue value(u"", krRegistryValue::kString, u"text");
  key.setValue(u"name", value);
  krOS::Descriptor stopped(store() + u".lock", O_RDWR);
  ASSERT_EQ(flock(stopped.get(), LOCK_EX), 0);
  EXPECT_NE(failure([&] { key.setValue(u"other", value); }).find("Windows error 5"),
            std::string::npos);
  stopped.close();
  key.setValue(u"other", value);
  EXPECT_EQ(key.getValueCount(), 2u);
}

TEST_F(RegistryTest, WritesNothingWhenReadingOrForNamesThatItWouldChange) {
  krRegistry key(u"HKEY_CURRENT_USER");
  EXPECT_FALSE(krOS::doesFileExist(folder.path(u"qdBase")));
  for (const char16_t odd : {char16_t(0xdce9), char16_t(0)}) {
    IString path = u"HKEY_CURRENT_USER\\a";
    path += odd;
    EXPECT_NE(failure([&] { key.createKey(path + u"b", true, u""); }), "");
    EXPECT_FALSE(krOS::doesFileExist(store()));
  }
}

TEST_F(RegistryTest, OpensAKeyThatIsThereAlsoOnAFullDisk) {
  const IString path = u"HKEY_CURRENT_USER\\a";
  krRegistry(u"HKEY_CURRENT_USER").createKey(path, true, u"");
  krOS::Descriptor full(store() + u".lock", O_RDWR);  // whoever wants to write fails
  ASSERT_EQ(flock(full.get(), LOCK_EX), 0);
  EXPECT_EQ(failure([&] { krRegistry(u"HKEY_CURRENT_USER").createKey(path, true, u""); }), "");
}

TEST_F(RegistryTest, LeavesADamagedStoreAlone) {
  krRegistry key(u"HKEY_CURRENT_USER");
  krRegistryValue value(u"", krRegistryValue::kString, u"text");
  key.setValue(u"name", value);
  const std::string whole = krOS::readFile(store());
  for (std::size_t length = 0; length < whole.size(); ++length) {
    const std::string cut = whole.substr(0, length);
    krOS::writeFile(store(), cut);
    EXPECT_NE(failure([&] { key.setValue(u"name", value); }).find("Windows error 13"),
              std::string::npos)
        << length;
    EXPECT_EQ(krOS::readFile(store()), cut);
  }
}

TEST_F(RegistryTest, RefusesKeysThatLieTooDeep) {
  IString path = u"HKEY_CURRENT_USER";
  for (int i = 0; i < 512; ++i) path += u"\\a";
  krRegistry(u"HKEY_CURRENT_USER").createKey(path, true, u"");
  EXPECT_EQ(krRegistry(path).getSubkeyCount(), 0u);
  EXPECT_NE(failure([&] { krRegistry(path).createKey(u"a", false, u""); }), "");

  std::string steps = "a";
  for (int i = 0; i < 20'000; ++i) steps += "\\\\a";
  krOS::writeFile(store(), "kr registry 1\nK\t" + steps + "\nE\n");
  EXPECT_NE(failure([] { krRegistry(u"HKEY_CURRENT_USER"); }).find("Windows error 13"),
            std::string::npos);
}

// Nothing may land in the current folder, which this user can't write.
TEST_F(RegistryTest, KeepsTheSettingsOfAUserWithoutAHomeForAWhile) {
  if (geteuid() != 0) GTEST_SKIP() << "only root can become somebody else";
  EXPECT_EXIT(
      {
        unsetenv("XDG_CONFIG_HOME");
        unsetenv("HOME");
        krOS::Filename(folder.path()).setCwd();
        if (setuid(54321) != 0) std::exit(1);
        krRegistryValue value(u"", krRegistryValue::kDWord, 7u);
        krRegistry(u"HKEY_CURRENT_USER").setValue(u"name", value);
        std::exit(krRegistry(u"HKEY_CURRENT_USER").getValueCount() == 1 ? 0 : 2);
      },
      testing::ExitedWithCode(0), "");
}

}  // namespace
