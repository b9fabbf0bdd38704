#include <algorithm>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <memory>
#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "Firmware/KvnFirmwareImage.h"
#include "Firmware/Packing.h"
#include "resource_bundle/Sha1.h"
#include "resource_bundle/VeskResource.h"

/// Writes one firmware bundle for each camera family into a folder. Their images are made up: they have the
/// form that cameras demand, but only simulated cameras run with them.
namespace {

using Bytes = std::vector<uint8_t>;

Bytes madeUpCode(size_t size, uint32_t seed) {
  std::mt19937 random(seed);
  Bytes code(size);
  std::generate(code.begin(), code.end(), [&] { return static_cast<uint8_t>(random() >> 24); });
  return code;
}

void append(Bytes& bytes, uint32_t word) {
  for (int shift = 0; shift < 32; shift += 8) bytes.push_back(static_cast<uint8_t>(word >> shift));
}

void append(Bytes& bytes, const Bytes& more) { bytes.insert(bytes.end(), more.begin(), more.end()); }

/// A flash image for the cameras on the OV580 bridge.
Bytes makeFlashImage(size_t size, uint32_t seed) {
  Bytes image = madeUpCode(size, seed);
  const std::string magic = "OVTI";
  std::copy(magic.begin(), magic.end(), image.begin());
  return image;
}

/// A packed boot image for the first model.
Bytes makePackedBootImage() {
  Bytes code = madeUpCode(64 * 1024, 170);
  constexpr uint8_t marker[] = {0xDE, 0xAD, 0xBE, 0xEF};
  constexpr size_t identity = 512;
  std::fill_n(code.begin() + identity, 128, 0);
  for (size_t i = 0; i < 14; ++i) code[identity + i] = marker[i % 4];

  Bytes image{'C', 'Y', 0, 0xB0};
  append(image, static_cast<uint32_t>(code.size() / 4));
  append(image, 0x40003000);  // load address
  append(image, code);
  append(image, 0);
  append(image, 0x40003000);  // entry address
  append(image, 0);
  vesk::KvnFirmwareImage boot(image);
  const auto checksum = boot.computeChecksum();
  image.resize(checksum.end + 8);
  append(image, checksum.sum);

  using namespace vesk::firmware;
  Bytes compressed;
  if (!compress(image, compressed)) throw std::runtime_error("The first model's firmware doesn't compress");
  Bytes payload;
  append(payload, static_cast<uint32_t>(image.size()));
  append(payload, static_cast<uint32_t>(compressed.size()));
  append(payload, xor_with_key(compressed, make_keystream(kPayloadSeed, kPayloadKeyLength)));
  return payload;
}

void writeBundle(const std::filesystem::path& path, const std::string& version, const Bytes& image) {
  vesk::VeskResource resource;
  resource.name = path.stem();
  resource.type = "firmware";
  resource.version = vesk::SemVersion(version);
  resource.source_stream = std::make_shared<std::istringstream>(std::string(image.begin(), image.end()));
  vesk::VeskResourceFile list;
  list.resources = {resource};
  list.UpdateSizes();

  std::ofstream file(path, std::ios::binary);
  vesk::write_resource_file(file, list);
  file.close();
  if (!file) throw std::runtime_error("Can't write " + path.string());
}

void writeDigest(const std::filesystem::path& path, const Bytes& image) {
  std::ofstream file(path);
  file << "#pragma once\n\n"
          "namespace vesk::firmware {\n\n"
          "/// SHA-1 of the firmware for the first camera model.\n"
          "constexpr char kKvnDigest[] = \""
       << vesk::sha1(image.data(), image.size()).ToHex()
       << "\";\n\n"
          "}  // namespace vesk::firmware\n";
  file.close();
  if (!file) throw std::runtime_error("Can't write " + path.string());
}

}  // namespace

int main(int count, char** arguments) try {
  if (count != 3) {
    std::cerr << "usage: make_firmware_bundles FOLDER DIGEST_HEADER\n";
    return 2;
  }
  const std::filesystem::path folder = arguments[1];
  const std::filesystem::path digest = arguments[2];
  create_directories(folder);
  create_directories(digest.parent_path());

  const Bytes first = makePackedBootImage();
  writeBundle(folder / "CyAlder-1.7.0.qdat", "1.7.0", first);
  writeBundle(folder / "vesk2_v3.8.7.qdat", "3.8.7", makeFlashImage(70'001, 387));
  writeBundle(folder / "TQ880_v3.8.6.qdat", "3.8.6", makeFlashImage(65'536, 386));
  writeDigest(digest, first);
  return 0;
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}
