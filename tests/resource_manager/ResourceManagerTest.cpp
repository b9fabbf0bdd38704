/*
 * Tests how a name and a location become a path, and what the resource manager opens, lists or
 * refuses there. Files go into a temporary folder, which is reached by full path, through an
 * environment variable or through the constructor of a separate manager. The variables and the
 * first user directory outlast a test, so tests that choose such a directory need a process each.
 */
#include <gmock/gmock.h>
#include <stdlib.h>

#include <iterator>

#include "platform/Module.h"
#include "resource_manager/ResourceManager.h"
#include "support/TemporaryFolder.h"

namespace vesk {
namespace {

using namespace std::string_literals;
using testing::ElementsAre;
using testing::IsEmpty;

// "hand model", written by the bzip2 and zstd programs
const std::string kBzip2 =
    "\x42\x5a\x68\x39\x31\x41\x59\x26\x53\x59\x0b\x6c\xd8\x6d\x00\x00\x02\x91\x00\x40\x00\x26\x47\xa0\x00"
    "\x31\x06\x4c\x41\x00\xd3\xd2\x5e\x8f\x03\x87\xe2\xee\x48\xa7\x0a\x12\x01\x6d\x9b\x0d\xa0"s;
// The s suffix, on both strings, keeps what follows the zero bytes; from a plain literal this one
// would end after seven.
const std::string kZstd =
    "\x28\xb5\x2f\xfd\x24\x0a\x51\x00\x00\x68\x61\x6e\x64\x20\x6d\x6f\x64\x65\x6c\x40\x86\x52\x33"s;

class ResourceManagerTest : public testing::Test {
 protected:
  ResourceManagerTest() {}

  // If the folder doesn't exist, nothing is written and no error shows, so it has to be made
  // first.
  void write(const std::string& name, const std::string& content) const {
    std::ofstream(folder / name, std::ios::binary) << content;
  }
  // The iterator takes bytes straight from the stream's buffer, so white space stays and an
  // exception from the buffer reaches the test instead of becoming a stream state.
  static std::string read(const std::string& name, ResourceLocation location) {
    const auto stream = ResourceManager::Get().OpenStream(name, location);
    return {std::istreambuf_iterator<char>(*stream), {}};
  }

  const vesk::test::TemporaryFolder folder;
};

TEST_F(ResourceManagerTest, OpensPlainAndCompressedFiles) {
  setenv("OSTREL_QDAT_DIR", folder.c_str(), 1);
  write("plain", "hand model");
  write("packed.bz2", kBzip2);
  write("packed.zst", kZstd);
  write("packed.ZST", kZstd);
  write("empty", "");
  EXPECT_EQ(read("plain", ResourceLocation::DataBundle), "hand model");
  EXPECT_EQ(read("packed.bz2", ResourceLocation::DataBundle), "hand model");
  EXPECT_EQ(read(folder / "packed.zst", ResourceLocation::Root), "hand model");
  // Extensions are matched with case, so this file comes back still packed.
  EXPECT_EQ(read("packed.ZST", ResourceLocation::DataBundle), kZstd);
  EXPECT_EQ(read("empty", ResourceLocation::DataBundle), "");
}

TEST_F(ResourceManagerTest, RefusesMissingAndDamagedFiles) {
  write("empty.zst", "");
  write("cut.zst", kZstd.substr(0, kZstd.size() - 1));
  write("cut.bz2", kBzip2.substr(0, kBzip2.size() - 1));
  // The empty name leaves the folder itself, which can't be read as a file. An empty .zst is an
  // error, although an empty plain file isn't.
  for (const char* name : {"missing", "", "empty.zst", "cut.zst", "cut.bz2"}) {
    EXPECT_THROW(read(folder / name, ResourceLocation::Root), std::runtime_error) << name;
  }
}

TEST_F(ResourceManagerTest, ListsFilesByExtensionInOrder) {
  for (const char* name : {"b.qdat", "a.qdat", "a.qdat.bak", "A.QDAT", ".qdat", "plain"}) write(name, "");
  std::filesystem::create_directory(folder / "c.qdat");
  const ResourceManager manager(folder);
  // A folder is listed like a file, and a name that is only ".qdat" has no extension. An empty
  // extension takes all seven entries: six files and the folder.
  EXPECT_THAT(manager.ListFiles("", "qdat", ResourceLocation::System),
              ElementsAre("a.qdat", "b.qdat", "c.qdat"));
  EXPECT_EQ(manager.ListFiles("", "", ResourceLocation::System).size(), 7);
  EXPECT_THAT(manager.ListFiles("missing", "", ResourceLocation::System), IsEmpty());
  EXPECT_ANY_THROW(manager.ListFiles("", "", ResourceLocation::Root));
  EXPECT_ANY_THROW(manager.ListFiles("/tmp", "", ResourceLocation::System));
}

TEST_F(ResourceManagerTest, ResolvesLocations) {
  setenv("OSTREL_QDAT_DIR", "", 1);
  const ResourceManager manager("/resources");
  EXPECT_EQ(manager.ResolvePath("name", ResourceLocation::System), "/resources/name");
  EXPECT_EQ(manager.ResolvePath("/name", ResourceLocation::System), "/name");
  EXPECT_EQ(manager.ResolvePath("name", ResourceLocation::Root), "name");
  EXPECT_EQ(manager.Directory(ResourceLocation::DataBundle), "");
  EXPECT_EQ(manager.Directory(ResourceLocation::Firmware), "/firmware");
  EXPECT_ANY_THROW(manager.Directory(ResourceLocation{5}));
  EXPECT_TRUE(manager.Exists(folder, ResourceLocation::Root));
  EXPECT_FALSE(manager.Exists("missing", ResourceLocation::System));
  // The shared instance takes the executable's folder as its system directory. The program must be
  // called resource_manager_test for this to hold.
  EXPECT_EQ(ResourceManager::Get().Directory(ResourceLocation::System) + "/resource_manager_test",
            platform::ProcessImagePath());
}

TEST_F(ResourceManagerTest, KeepsTheFirstUserDirectory) {
  // Neither new nor new/user exists, so both levels have to be made. After that the choice is
  // fixed: the changed variable has no effect, and setting another directory throws.
  setenv("OSTREL_CONFIG_DIR", (folder / "new/user").c_str(), 1);
  EXPECT_TRUE(ResourceManager::CreateUserAccessibleDirectory());
  setenv("OSTREL_CONFIG_DIR", "/elsewhere", 1);
  EXPECT_EQ(ResourceManager::ConfigFilePath(), folder / "new/user/config.json");
  EXPECT_THROW(ResourceManager::SetUserAccessibleDirectory(folder), std::runtime_error);

  write("new/user/crashes", "a file in the way");
  EXPECT_FALSE(ResourceManager::CreateCrashDumpDirectory());
}

/// As for a user who may not enter it, which a test can't be.
TEST_F(ResourceManagerTest, DoesWithoutAFolderThatIsClosed) {
  // The link points at itself, so a lookup below it ends in a loop error instead of "not found",
  // even for root. That must come back as false, not as an exception.
  std::filesystem::create_symlink("closed", folder / "closed");
  setenv("OSTREL_CONFIG_DIR", (folder / "closed/user").c_str(), 1);
  EXPECT_FALSE(ResourceManager::CreateUserAccessibleDirectory());
  EXPECT_FALSE(ResourceManager::Get().Exists("config.json", ResourceLocation::User));
}

TEST_F(ResourceManagerTest, SharesTheSettingsOfTheService) {
  setenv("OSTREL_IS_SERVICE", "1", 1);
  // An empty value counts as unset, which makes the service fall back to the folder in
  // programdata.
  setenv("OSTREL_CONFIG_DIR", "", 1);
  setenv("programdata", folder.c_str(), 1);
  EXPECT_EQ(ResourceManager::UserAccessibleDirectory(), folder / "Zorvalith/HandTracker");
  EXPECT_FALSE(ResourceManager::OpenServiceHandTrackerConfig().good());
  ASSERT_TRUE(ResourceManager::CreateUserAccessibleDirectory());
  ResourceManager::WriteHandTrackerConfig("{}");
  EXPECT_TRUE(ResourceManager::OpenServiceHandTrackerConfig().good());

  // The service's config is looked up anew, so the variable takes effect here although the user
  // directory was already chosen.
  setenv("OSTREL_CONFIG_DIR", folder.c_str(), 1);
  EXPECT_FALSE(ResourceManager::OpenServiceHandTrackerConfig().good());
  write("hand_tracker_config.json", "{}");
  EXPECT_TRUE(ResourceManager::OpenServiceHandTrackerConfig().good());
}

}  // namespace
}  // namespace vesk
