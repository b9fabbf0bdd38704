/*
 * Reads the samples of an MP4 file track by track. The constructor walks the boxes at the top
 * level to the "moov" box, loads it whole and builds a `Track` with its tables from each "trak" in
 * it. After that only `read_next` touches the file: it moves the track's own cursor on and reads
 * the sample found there. Tracks can therefore be read in any mixture, each of them only forwards.
 */
#include "recording/Mp4Reader.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <numeric>
#include <stdexcept>

#include "platform/RegularFile.h"
#include "recording/BigEndian.h"

namespace qm {
namespace {

/// No more than that is taken into memory at once. It is the index of two million frames.
constexpr uint64_t kLargestPiece = 64 << 20;

/// A stretch of the index. Reading beyond its end throws.
class Bytes {
 public:
  Bytes(const uint8_t* data, uint64_t size) : data_(data), size_(size) {}

  bool empty() const { return size_ == 0; }

  // The one place that moves through the data. Numbers and boxes are read through it, so this
  // check covers them as well.
  Bytes take(uint64_t size) {
    if (size > size_) throw std::runtime_error("The index of the recording is damaged");
    const Bytes taken(data_, size);
    data_ += size;
    size_ -= size;
    return taken;
  }

  template <typename T>
  T number() {
    return ReadBigEndian<T>(take(sizeof(T)).data_);
  }

  /// The content of the first box of this type, empty when there is none.
  Bytes find(const char* type) const {
    // Searches a copy, so this stretch stays where it is and boxes can be looked up in any order.
    for (Bytes rest = *this; !rest.empty();) {
      if (const auto [found, content] = rest.box(); found == type) return content;
    }
    // A missing box causes no error here, and neither does a search inside it. The first `take`
    // from the empty result throws.
    return {nullptr, 0};
  }

  /// The type and the content of the next box.
  std::pair<std::string, Bytes> box() {
    // The size includes the header: 24 means 16 bytes of content. 1 means that the real size
    // follows the type in 64 bits, 0 that the box fills the rest.
    uint64_t size = number<uint32_t>();
    const Bytes type = take(4);
    uint64_t header = 8;
    if (size == 1) {
      size = number<uint64_t>();
      header = 16;
    }
    const uint64_t content = size == 0 ? size_ : size - header;  // a size below the header's wraps: refused
    return {std::string(type.data_, type.data_ + 4), take(content)};
  }

 private:
  const uint8_t* data_;
  uint64_t size_;
};

}  // namespace

/// Where the samples of a track are, found one after the other.
struct Mp4Reader::Track {
  struct Run {
    uint32_t first_chunk;  ///< from 1
    uint32_t samples_per_chunk;
  };

  explicit Track(const Bytes& box);

  /// Moves on to the next sample; false when there is none.
  bool next();

  std::string type;
  uint32_t sample_count;
  uint32_t common_size;  ///< of all samples; 0 when each has its own
  std::vector<uint32_t> sizes;
  std::vector<uint64_t> chunks;  ///< positions in the file
  std::vector<Run> runs;         ///< each up to the first chunk of the next

  // The current sample.
  uint64_t position = 0;
  uint32_t size = 0;

  // The next one.
  uint32_t sample = 0;
  size_t chunk = 0;
  uint32_t sample_in_chunk = 0;
  size_t run = 0;
};

Mp4Reader::Track::Track(const Bytes& box) {
  const Bytes media = box.find("mdia");
  const Bytes table = media.find("minf").find("stbl");

  Bytes handler = media.find("hdlr");
  // Version, flags and a reserved field come before the four letters of the type.
  handler.take(8);
  for (int i = 0; i < 4; ++i) type.push_back(static_cast<char>(handler.number<uint8_t>()));

  Bytes sample_sizes = table.find("stsz");
  sample_sizes.take(4);
  common_size = sample_sizes.number<uint32_t>();
  sample_count = sample_sizes.number<uint32_t>();
  if (common_size == 0) {
    // Multiplied in 64 bits, since a count of 2^30 would wrap to 0 in 32 and pass the check in
    // `take`.
    for (Bytes entries = sample_sizes.take(uint64_t{sample_count} * 4); !entries.empty();)
      sizes.push_back(entries.number<uint32_t>());
  }

  Bytes positions = table.find("stco");
  // Positions have 32 bits in "stco" and 64 bits in "co64"; a file has one or the other.
  const bool wide = positions.empty();
  if (wide) positions = table.find("co64");
  positions.take(4);
  const uint64_t chunk_count = positions.number<uint32_t>();
  for (Bytes entries = positions.take(chunk_count * (wide ? 8 : 4)); !entries.empty();)
    chunks.push_back(wide ? entries.number<uint64_t>() : entries.number<uint32_t>());

  Bytes chunk_runs = table.find("stsc");
  chunk_runs.take(4);
  const uint64_t run_count = chunk_runs.number<uint32_t>();
  // An entry has three numbers. The body reads two, and the step skips the third, the index of the
  // sample description.
  for (Bytes entries = chunk_runs.take(run_count * 12); !entries.empty(); entries.take(4)) {
    const auto first_chunk = entries.number<uint32_t>();
    runs.push_back({first_chunk, entries.number<uint32_t>()});
  }
}

// With chunks at 100, 500 and 900, runs {1, 3} and {3, 1} and samples of 10 bytes, the positions
// are 100, 110, 120, 500, 510, 520 and 900. Runs count chunks from 1 and `chunk` counts from 0,
// hence the + 1 in the search for the run.
bool Mp4Reader::Track::next() {
  if (sample == sample_count || chunk == chunks.size() || runs.empty()) return false;
  while (run + 1 < runs.size() && runs[run + 1].first_chunk <= chunk + 1) ++run;

  // Here `size` is still that of the sample before, so this must come ahead of the next line.
  position = sample_in_chunk == 0 ? chunks[chunk] : position + size;
  size = common_size > 0 ? common_size : sizes[sample];
  ++sample;
  if (++sample_in_chunk >= runs[run].samples_per_chunk) {
    sample_in_chunk = 0;
    ++chunk;
  }
  return true;
}

Mp4Reader::Mp4Reader(const std::string& path) : file_(vesk::platform::OpenRegularFile(path)) {
  file_.seekg(0, std::ios::end);
  if (!file_) throw std::runtime_error("Failed to load file: " + path);
  file_size_ = static_cast<uint64_t>(file_.tellg());

  // Without a usable "moov" box this is empty. There are no tracks then, `total_size` gives 0 and
  // `read_next` false.
  const std::vector<uint8_t> index = read_index();
  for (Bytes rest(index.data(), index.size()); !rest.empty();) {
    if (const auto [type, content] = rest.box(); type == "trak") tracks_.emplace_back(content);
  }
}

Mp4Reader::~Mp4Reader() = default;

std::vector<uint8_t> Mp4Reader::read_index() {
  uint64_t position = 0;
  while (position < file_size_) {
    std::array<uint8_t, 16> header{};
    file_.seekg(static_cast<std::streamoff>(position));
    file_.read(reinterpret_cast<char*>(header.data()), header.size());
    file_.clear();  // the last box may be shorter
    uint64_t size = ReadBigEndian<uint32_t>(header.data());
    uint64_t header_size = 8;
    if (size == 1) {
      size = ReadBigEndian<uint64_t>(&header[8]);
      header_size = 16;
    }
    if (size == 0) size = file_size_ - position;
    // A size below the header's could keep the loop from advancing, and one beyond the end would
    // lead out of the file.
    if (size < header_size || size > file_size_ - position) break;

    if (std::memcmp(&header[4], "moov", 4) == 0) {
      if (size > kLargestPiece) throw std::runtime_error("The index of the recording is too large");
      std::vector<uint8_t> index(size - header_size);
      file_.seekg(static_cast<std::streamoff>(position + header_size));
      file_.read(reinterpret_cast<char*>(index.data()), static_cast<std::streamsize>(index.size()));
      if (!file_) break;
      return index;
    }
    position += size;
  }
  return {};
}

Mp4Reader::Track* Mp4Reader::find_track(const char* type) {
  const auto track = std::find_if(tracks_.begin(), tracks_.end(), [&](const Track& candidate) {
    return std::strncmp(candidate.type.data(), type, 4) == 0;
  });
  return track == tracks_.end() ? nullptr : &*track;
}

uint64_t Mp4Reader::total_size(const char* type) {
  const Track* const track = find_track(type);
  if (!track) return 0;
  // Only one part counts: `sizes` is empty when there is a common size, and otherwise the product
  // is 0. The 64-bit start value makes the whole sum 64 bits wide.
  return std::accumulate(track->sizes.begin(), track->sizes.end(),
                         uint64_t{track->common_size} * track->sample_count);
}

bool Mp4Reader::read_next(const char* type, std::vector<uint8_t>& sample) {
  Track* const track = find_track(type);
  // The size is compared first, so that the subtraction after it can't wrap. The cursor has moved
  // on even when the sample is refused.
  if (!track || !track->next() || track->size > std::min(file_size_, kLargestPiece) ||
      track->position > file_size_ - track->size)
    return false;
  sample.resize(track->size);
  file_.seekg(static_cast<std::streamoff>(track->position));
  file_.read(reinterpret_cast<char*>(sample.data()), track->size);
  // An empty sample also gives false, just like the end of the track.
  return track->size > 0 && file_.good();
}

}  // namespace qm
