/*
 * Tests resource bundles, from their exact bytes to the lookup in a loader. The helpers make
 * resources in memory, Bundle turns them into the bytes of one file, and DataOf drains the stream
 * that a found resource opens. Tests which need files share a fixture with a temporary folder and
 * a finder; the others hand the loader memory that outlives it. Expected failures are compared by
 * message through test::errorOf.
 */
#include <gmock/gmock.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/FileFinder.h"
#include "resource_bundle/Sha1.h"
#include "resource_bundle/VeskResourceLoader.h"
#include "streams/CompressionStream.h"
#include "streams/StreamAdapter.h"
#include "support/ErrorOf.h"
#include "support/TemporaryFolder.h"

using namespace vesk;
using testing::HasSubstr;
namespace fs = std::filesystem;

namespace {

// The compressor is a temporary, so it is destroyed, and its stream finished, before target is
// read. In a named variable it would still be open at the return.
std::string Compressed(const std::string& data) {
  std::ostringstream target;
  CompressionStream<Zlib>(std::make_unique<OutputStreamAdapter>(target), 9).Write(data.data(), data.size());
  return target.str();
}

VeskResource Resource(const std::string& type, const std::string& name, const std::string& version,
                      const std::string& data) {
  VeskResource resource;
  resource.type = type;
  resource.name = name;
  resource.version = SemVersion(version);
  resource.source_stream = std::make_shared<std::istringstream>(data);
  return resource;
}

// No helper sets a resource's size, so UpdateSizes has to run once the resources are in the list
// and before it is written.
std::string Bundle(std::vector<VeskResource> resources) {
  VeskResourceFile list;
  list.resources = std::move(resources);
  list.UpdateSizes();
  std::ostringstream bundle;
  write_resource_file(bundle, list);
  return bundle.str();
}

// Read gives a count, 0 at the end or a negative value on failure, which becomes an exception here
// for test::errorOf to see. The 5000 byte resource takes at least eight rounds.
std::string DataOf(IInputStream& stream) {
  std::string data, buffer(700, '\0');
  std::int64_t read;
  while ((read = stream.Read(buffer.data(), buffer.size())) > 0)
    data.append(buffer, 0, static_cast<std::size_t>(read));
  if (read < 0) throw std::runtime_error("damaged");
  return data;
}

const AES256Key kKey = sha1_key("open sesame");

/// A plain, a compressed and an encrypted resource.
std::vector<VeskResource> Mixed() {
  auto compressed = Resource("model", "net", "2.0.0-rc1", Compressed(std::string(5000, 'x')));
  compressed.compression = VeskResource::CompressionType::Zlib;
  auto encrypted = Resource("model", "secret", "1.0.0.7", Compressed("a secret"));
  encrypted.compression = VeskResource::CompressionType::Zlib;
  encrypted.encryption = VeskResource::EncryptionType::Aes256Cfc;
  // Compression is done by the caller, encryption by the bundle writer: the data above is not
  // encrypted yet, and the writer needs this key.
  encrypted.encryption_key = kKey;
  auto plain = Resource("firmware", "camera", "1.2.3", "0123456789");
  plain.metadata = {{"build", "7"}, {"product", "camera"}};
  return {plain, compressed, encrypted};
}

/// A directory for one test.
class Bundles : public testing::Test {
 protected:
  std::string Save(const std::string& name, const std::string& bundle) {
    std::ofstream(directory / name, std::ios::binary) << bundle;
    return directory / name;
  }

  const test::TemporaryFolder directory;
  const std::shared_ptr<ResourceFinder> finder = std::make_shared<ResourceFinder>();
};

}  // namespace

TEST(ResourceBundle, HasItsDocumentedBytes) {
  // The explicit length 18 keeps the zero bytes, at the first of which a plain literal would end.
  // The second byte, 0x10, counts the 16 bytes after it.
  EXPECT_EQ(Bundle({}), std::string("\x0A\x10\x0F\x07\0\0\0\x89QRD\r\n\x1A\0\0\0\x80", 18));
}

TEST_F(Bundles, ReturnTheirResources) {
  VeskResourceLoader loader(finder);
  loader.AddFile(Save("mixed.qdat", Bundle(Mixed())));

  const auto firmware = loader.FindResource("firmware/camera");
  EXPECT_EQ(firmware->Key(), "firmware/camera/1.2.3");
  EXPECT_THAT(firmware->metadata,
              testing::ElementsAre(std::pair("build", "7"), std::pair("product", "camera")));
  EXPECT_EQ(firmware->size, 10u);
  EXPECT_EQ(DataOf(*firmware->OpenStream()), "0123456789");
  EXPECT_EQ(DataOf(*loader.FindResource("model/net")->OpenStream()), std::string(5000, 'x'));

  const auto secret = loader.FindResource("model/secret");
  EXPECT_EQ(secret->version.build, 7);
  EXPECT_EQ(DataOf(*secret->OpenStream(kKey)), "a secret");
  EXPECT_EQ(test::errorOf([&] { secret->OpenStream(); }),
            "Cannot construct an input stream on an encrypted resource without the key");
  // This changes the resource behind the pointer, so it comes after the checks that need it
  // intact. The right key is passed, which leaves only the compression to refuse.
  secret->compression = static_cast<VeskResource::CompressionType>(2);
  EXPECT_EQ(test::errorOf([&] { secret->OpenStream(kKey); }), "Unrecognized compression type");
}

TEST(ResourceBundle, SurvivesEveryDamage) {
  const std::string bundle = Bundle(Mixed());
  const auto open_all = [](const std::string& damaged) {
    VeskResourceLoader loader(std::make_shared<ResourceFinder>());
    loader.AddMemory(damaged.data(), damaged.size());
    for (const auto& resource : loader.FindResources("*")) DataOf(*resource->OpenStream(kKey));
  };
  EXPECT_EQ(test::errorOf([&] { open_all(bundle); }), "");
  // Each shorter prefix, the empty one included, must fail for missing bytes and not with the
  // "damaged" of DataOf.
  for (std::size_t length = 0; length < bundle.size(); ++length)
    EXPECT_EQ(test::errorOf([&] { open_all(bundle.substr(0, length)); }), "End of file reached prematurely")
        << length;
  for (std::size_t bit = 0; bit < 8 * bundle.size(); ++bit) {
    std::string damaged = bundle;
    // The shift binds tighter than ^: bit 10, say, flips 1 << 2 in byte 1.
    damaged[bit / 8] = static_cast<char>(damaged[bit / 8] ^ 1 << bit % 8);
    test::errorOf([&] { open_all(damaged); });  // an error or other data, never a crash
  }
}

TEST_F(Bundles, AreIndexedByTypeNameAndVersion) {
  // Though saved later, a.qdat is read before b.qdat. Both hold model/net 1.2.0, as the build
  // number 7 makes no difference, and the one read first stays.
  Save("b.qdat",
       Bundle({Resource("model", "net", "1.2.0", "second"), Resource("model", "net", "1.10.0", "new")}));
  Save("a.qdat",
       Bundle({Resource("model", "net", "1.2.0.7", "first"), Resource("model", "net", "1.0.0", "old"),
               Resource("firmware", "camera", "3.0.0", "")}));
  Save("c.QDAT", "not read");
  Save("d.qdat.old", "not read");
  finder->directories = {directory};
  VeskResourceLoader loader(finder);

  const auto keys = [&loader](const std::string& text) {
    std::vector<std::string> found;
    for (const auto& resource : loader.FindResources(text)) found.push_back(resource->Key());
    return found;
  };
  using testing::ElementsAre;
  // Types ascend while versions descend, and as numbers: by text, 1.2.0 would come before 1.10.0.
  EXPECT_THAT(keys("*"), ElementsAre("firmware/camera/3.0.0", "model/net/1.10.0", "model/net/1.2.0+7",
                                     "model/net/1.0.0"));
  EXPECT_THAT(keys("model/net/1.1*"), ElementsAre("model/net/1.10.0"));
  // Without a wildcard, FindResources wants the full key, while FindResource accepts type and name
  // alone and picks the highest version.
  EXPECT_THAT(keys("model/net"), ElementsAre());
  EXPECT_EQ(loader.FindResource("model/net")->Key(), "model/net/1.10.0");
  EXPECT_EQ(DataOf(*loader.FindResource("model/net/1.2.0")->OpenStream()), "first");
  EXPECT_EQ(loader.FindResource("model/other"), nullptr);
  EXPECT_THAT(test::errorOf([&] { loader.FindResource("model/*/1"); }), HasSubstr("wildcards at the end"));

  loader.RemoveMatching("model/*");
  EXPECT_THAT(keys("*"), ElementsAre("firmware/camera/3.0.0"));
  // With the copy from a.qdat removed, the same version from b.qdat gets in. The bare name is
  // resolved through the finder's directories.
  loader.AddFile("b.qdat");
  EXPECT_EQ(DataOf(*loader.FindResource("model/net/1.2.0")->OpenStream()), "second");
  EXPECT_EQ(test::errorOf([&] { loader.AddFile("e.qdat"); }),
            "Could not find resource file: e.qdat at resolvedPath: ");
  // A newline is 0x0A, the byte a bundle starts with, so reading gets past it and runs out where
  // the length should be.
  const std::string cut = Save("cut.qdat", "\n");
  EXPECT_EQ(test::errorOf([&] { loader.AddFile(cut); }),
            cut + " can't be read: End of file reached prematurely");
}

TEST_F(Bundles, AreFoundByPatternAndDirectory) {
  for (const char* name : {"b.qdat", "a.qdat", "c.txt"}) Save(name, "");
  platform::FileFinder files;
  std::string first, second, third;
  EXPECT_TRUE(files.Open(directory / "*.qdat"));
  EXPECT_TRUE(files.Next(first) && files.Next(second));
  EXPECT_EQ(first + second, "a.qdatb.qdat");
  EXPECT_FALSE(files.Next(third));
  EXPECT_FALSE(files.Open(directory / "*.zip"));

  fs::create_directory(directory / "newer");
  Save("newer/a.qdat", "");
  // The later directory wins when both hold a file, and the earlier one serves what the later
  // lacks.
  finder->directories = {directory, directory / "newer"};
  EXPECT_EQ(finder->FindFile("a.qdat"), directory / "newer/a.qdat");
  EXPECT_EQ(finder->FindFile("b.qdat"), directory / "b.qdat");
  EXPECT_EQ(finder->FindFile("d.qdat"), "");
  EXPECT_EQ(ResourceFinder(ResourceFinder::CurrentDirectory).directories.front(), fs::current_path());
  EXPECT_EQ(make_absolute_path("a", "/b"), "/b/a");
  EXPECT_EQ(make_absolute_path("/a", "/b"), "/a");
}

TEST(VeskResourceLoader, OffersResourcesUntilOneIsAccepted) {
  const std::string old_bundle = Bundle({Resource("model", "net", "1.0.0", "")});
  const std::string new_bundle =
      Bundle({Resource("model", "net", "2.0.0", ""), Resource("model", "net", "3.0.0", "")});
  VeskResourceLoader loader(std::make_shared<ResourceFinder>());
  loader.AddMemory(old_bundle.data(), old_bundle.size());
  std::string offered;
  // The listener is offered what is already loaded, then what a later bundle adds, until it
  // returns true. It refuses 1.0.0 and takes 2.0.0, so 3.0.0 is not offered although it is newer.
  loader.AddResourceListener("model/*", [&offered](const auto& resource) {
    offered += resource->version.ToString() + " ";
    return resource->version.major == 2;
  });
  loader.AddMemory(new_bundle.data(), new_bundle.size());
  EXPECT_EQ(offered, "1.0.0 2.0.0 ");
}

TEST(Sha1, AgreesWithThePublishedDigest) {
  EXPECT_EQ(sha1("abc", 3).ToHex(), "a9993e364706816aba3e25717850c26c9cd0d89d");
  // The digest fills bytes 0 to 19 of the key, and zeros follow.
  EXPECT_EQ(sha1_key("abc")[19], 0x9d);
  EXPECT_EQ(sha1_key("abc")[20], 0);
}
