/*
 * Lays out an MP4 file as a type box, 16 reserved bytes, the samples in the order they arrive, and
 * the index at the end. While samples come in, each track only notes their sizes and positions, in
 * two lists that stay in step. `finish` turns these lists into nested boxes, appends them, and
 * last of all writes the header of the sample box into the reserved bytes. A track has to be added
 * before its samples, and is known by its place in `tracks_`.
 */
#include "recording/Mp4Writer.h"

#include <algorithm>
#include <functional>
#include <limits>
#include <utility>

#include "recording/BigEndian.h"

namespace qm {
namespace {

constexpr uint32_t kMovieTimeScale = 1000;  // units of a second
constexpr uint32_t kVideoTimeScale = 90;    // a picture lasts one unit
constexpr uint32_t kDataTimeScale = 1000;

constexpr uint64_t kHighest32 = std::numeric_limits<uint32_t>::max();

/// Room before the samples for a size of 64 bits, should they need it.
constexpr size_t kDataHeader = 16;

/// Puts boxes together: a size, a type of four letters, the content.
class Boxes {
 public:
  template <typename Content>
  void box(const char* type, Content&& content) {
    // Kept as an offset, since the buffer may move as the content grows. The size is filled in
    // afterwards and includes the 8 bytes of size and type: a full box without content states 12.
    const size_t start = bytes.size();
    number<uint32_t>(0);
    text(type, 4);
    content();
    std::vector<uint8_t> size;
    AppendBigEndian(size, static_cast<uint32_t>(bytes.size() - start));
    std::copy(size.begin(), size.end(), bytes.begin() + static_cast<std::ptrdiff_t>(start));
  }

  /// A box that starts with version 0 and flags.
  template <typename Content>
  void full_box(const char* type, uint32_t flags, Content&& content) {
    box(type, [&] {
      number(flags);
      content();
    });
  }

  template <typename T>
  void number(T value) {
    AppendBigEndian(bytes, value);
  }
  void zeros(size_t count) { bytes.insert(bytes.end(), count, 0); }
  void text(const char* characters, size_t count) {
    bytes.insert(bytes.end(), characters, characters + count);
  }

  /// No rotation, no scale.
  void identity_matrix() {
    for (uint32_t element : {0x10000, 0, 0, 0, 0x10000, 0, 0, 0, 0x40000000}) number(element);
  }

  std::vector<uint8_t> bytes;
};

/// Tag and length of an MPEG-4 descriptor.
void descriptor(Boxes& boxes, uint8_t tag, uint8_t length) {
  boxes.number(tag);
  // The length in its four-byte form: 7 bits in each byte, with the high bit set in all but the
  // last. This holds for lengths below 128, and makes each head 5 bytes long with its tag.
  boxes.number(uint32_t{0x80808000} | length);
}

/// What the samples of a track are.
void describe_stream(Boxes& boxes, uint8_t object_type, uint8_t stream_type) {
  boxes.full_box("esds", 0, [&] {
    // 3 bytes of its own, then two descriptors with heads of 5 bytes: 5 + 13 and 5 + 1, so 27 in
    // all.
    descriptor(boxes, 3, 3 + 5 + 13 + 5 + 1);
    boxes.zeros(3);  // stream id and flags
    descriptor(boxes, 4, 13);
    boxes.number(object_type);
    boxes.number(static_cast<uint8_t>(stream_type << 2 | 1));
    boxes.zeros(11);  // buffer size and bit rates: not told
    descriptor(boxes, 6, 1);
    boxes.number<uint8_t>(2);  // timed by the file
  });
}

}  // namespace

struct Mp4Writer::Track {
  std::string type;  ///< four bytes
  uint32_t time_scale;
  uint16_t width;
  uint16_t height;
  std::vector<uint32_t> sizes{};      ///< of the samples
  std::vector<uint64_t> positions{};  ///< of the samples, in the file

  bool is_video() const { return type == "vide"; }
  uint32_t duration() const { return static_cast<uint32_t>(sizes.size()); }
  uint32_t movie_duration() const {
    // 180 pictures at 90 a second give 2000. Multiplied first, so that the division loses less
    // than one unit.
    return static_cast<uint32_t>(sizes.size() * kMovieTimeScale / time_scale);
  }

  void describe(Boxes& boxes, uint32_t id) const;
  void describe_media(Boxes& boxes) const;
  void describe_format(Boxes& boxes) const;
  void locate_samples(Boxes& boxes) const;
};

void Mp4Writer::Track::describe(Boxes& boxes, uint32_t id) const {
  boxes.box("trak", [&] {
    boxes.full_box("tkhd", 1, [&] {  // enabled
      boxes.zeros(8);                // created and modified: not told
      boxes.number(id);
      boxes.zeros(4);
      boxes.number(movie_duration());
      boxes.zeros(16);
      boxes.identity_matrix();
      // Fixed point with 16 bits of fraction: 640 becomes 0x02800000. Widened first, as the shift
      // would overflow an int from 32768 on.
      boxes.number(uint32_t{width} << 16);
      boxes.number(uint32_t{height} << 16);
    });
    boxes.box("mdia", [&] { describe_media(boxes); });
  });
}

void Mp4Writer::Track::describe_media(Boxes& boxes) const {
  boxes.full_box("mdhd", 0, [&] {
    boxes.zeros(8);
    boxes.number(time_scale);
    boxes.number(duration());
    boxes.number<uint32_t>(0x55C40000);  // no language
  });
  boxes.full_box("hdlr", 0, [&] {
    boxes.zeros(4);
    boxes.text(type.data(), 4);
    boxes.zeros(13);
  });
  boxes.box("minf", [&] {
    if (is_video()) {
      boxes.full_box("vmhd", 1, [&] { boxes.zeros(8); });
    } else {
      boxes.full_box("nmhd", 0, [] {});
    }
    boxes.box("dinf", [&] {
      boxes.full_box("dref", 0, [&] {
        boxes.number<uint32_t>(1);
        boxes.full_box("url ", 1, [] {});  // this file
      });
    });
    boxes.box("stbl", [&] {
      boxes.full_box("stsd", 0, [&] {
        boxes.number<uint32_t>(1);
        describe_format(boxes);
      });
      locate_samples(boxes);
    });
  });
}

void Mp4Writer::Track::describe_format(Boxes& boxes) const {
  boxes.box(is_video() ? "mp4v" : "mp4s", [&] {
    boxes.zeros(6);
    boxes.number<uint16_t>(1);  // data reference
    if (!is_video()) return describe_stream(boxes, 1, 0x20);

    boxes.zeros(16);
    boxes.number(width);
    boxes.number(height);
    boxes.number<uint32_t>(72 << 16);  // dots per inch
    boxes.number<uint32_t>(72 << 16);
    boxes.zeros(4);
    boxes.number<uint16_t>(1);  // pictures in a sample
    boxes.zeros(32);
    boxes.number<uint16_t>(24);
    boxes.number<uint16_t>(0xFFFF);
    describe_stream(boxes, 0x6C, 4);  // JPEG, visual
  });
}

void Mp4Writer::Track::locate_samples(Boxes& boxes) const {
  const uint32_t count = duration();
  const uint32_t runs = count > 0 ? 1 : 0;
  boxes.full_box("stts", 0, [&] {
    boxes.number(runs);
    // Two fields of 32 bits in one number: the count, then the duration 1.
    if (count > 0) boxes.number(uint64_t{count} << 32 | 1);  // each lasts one unit
  });

  const bool one_size = std::adjacent_find(sizes.begin(), sizes.end(), std::not_equal_to<>()) == sizes.end();
  boxes.full_box("stsz", 0, [&] {
    // A size given here stands for all samples, and no list follows: 7, 7, 7 is written as 7, 3,
    // but 7, 9 as 0, 2, 7, 9.
    boxes.number<uint32_t>(one_size && count > 0 ? sizes[0] : 0);
    boxes.number(count);
    if (one_size) return;
    for (uint32_t size : sizes) boxes.number(size);
  });

  // Each sample is a chunk of its own.
  boxes.full_box("stsc", 0, [&] {
    boxes.number(runs);
    // One run that starts at chunk 1, with one sample in each chunk and description 1.
    for (uint32_t i = 0; i < 3 * runs; ++i) boxes.number<uint32_t>(1);
  });
  // Positions only grow, so the last one decides for all.
  const bool far = count > 0 && positions.back() > kHighest32;
  boxes.full_box(far ? "co64" : "stco", 0, [&] {
    boxes.number(count);
    for (uint64_t position : positions) {
      if (far) {
        boxes.number(position);
      } else {
        boxes.number(static_cast<uint32_t>(position));
      }
    }
  });
}

Mp4Writer::Mp4Writer(RecordingFile file) : file_(std::move(file)) {
  Boxes boxes;
  boxes.box("ftyp", [&] {
    boxes.text("mp42", 4);
    boxes.number<uint32_t>(0);
    boxes.text("mp42isom", 8);
  });
  // 24 bytes, so the first sample lies at 40. This holds only if the file starts out at position
  // 0.
  data_position_ = boxes.bytes.size();
  boxes.zeros(kDataHeader);
  file_.append(boxes.bytes.data(), boxes.bytes.size());
}

// Defined here, because the vector needs the complete `Track` to destroy its elements.
Mp4Writer::~Mp4Writer() = default;

size_t Mp4Writer::add_video_track(uint16_t width, uint16_t height) {
  tracks_.push_back({"vide", kVideoTimeScale, width, height});
  return tracks_.size() - 1;
}

size_t Mp4Writer::add_data_track(const char (&type)[4]) {
  // The fourth byte is the zero that ends the literal; a box type needs four.
  tracks_.push_back({std::string(type, 4), kDataTimeScale, 0, 0});
  return tracks_.size() - 1;
}

void Mp4Writer::add_sample(size_t track, const std::vector<uint8_t>& sample) {
  const uint64_t position = file_.size();
  file_.append(sample.data(), sample.size());
  // Noted only after the append: when that throws, the track doesn't know the sample, and `cut`
  // can drop what was written of it.
  tracks_[track].sizes.push_back(static_cast<uint32_t>(sample.size()));
  tracks_[track].positions.push_back(position);
}

void Mp4Writer::restore_sample(size_t track, uint32_t size) {
  tracks_[track].sizes.push_back(size);
  // Nothing is read or checked. The position is the sum of what came before, so samples must be
  // restored in their order in the file, across all tracks.
  tracks_[track].positions.push_back(file_.size());
  file_.skip(size);
}

std::string Mp4Writer::read_sample(size_t track, size_t sample) const {
  return file_.read(tracks_[track].positions[sample], tracks_[track].sizes[sample]);
}

void Mp4Writer::cut(size_t track, size_t sample) {
  const std::vector<uint64_t>& positions = tracks_[track].positions;
  // With maps at 40 and 1040 and pictures at 90 and 1100, cutting at map 1 drops 1040 and 1100. A
  // number past the last sample only drops what a failed write left behind the known end.
  const uint64_t end = sample < positions.size() ? positions[sample] : file_.size();
  for (Track& other : tracks_) {
    while (!other.positions.empty() && other.positions.back() >= end) {
      other.positions.pop_back();
      other.sizes.pop_back();
    }
  }
  file_.cut(end);
}

void Mp4Writer::finish() {
  // Taken before the index is appended, and with the reserved bytes: 1000 bytes of samples make
  // 1016.
  const uint64_t data_size = file_.size() - data_position_;
  std::vector<uint8_t> data_header;
  // A size of 1 sends the reader to the 64 bits behind the type.
  AppendBigEndian<uint32_t>(data_header, data_size > kHighest32 ? 1 : static_cast<uint32_t>(data_size));
  for (char letter : {'m', 'd', 'a', 't'}) data_header.push_back(static_cast<uint8_t>(letter));
  if (data_size > kHighest32) AppendBigEndian(data_header, data_size);

  Boxes boxes;
  boxes.box("moov", [&] {
    boxes.full_box("mvhd", 0, [&] {
      uint32_t duration = 0;
      for (const Track& track : tracks_) duration = std::max(duration, track.movie_duration());
      boxes.zeros(8);
      boxes.number(kMovieTimeScale);
      boxes.number(duration);
      boxes.number<uint32_t>(1 << 16);  // normal speed
      boxes.number<uint16_t>(1 << 8);   // full volume
      boxes.zeros(10);
      boxes.identity_matrix();
      boxes.zeros(24);
      boxes.number(static_cast<uint32_t>(tracks_.size() + 1));  // next id
    });
    boxes.full_box("iods", 0, [&] {
      descriptor(boxes, 0x10, 7);
      boxes.number<uint16_t>(0x4F);
      boxes.text("\xFF\xFF\xFF\xFF\xFF", 5);  // needs no profile
    });
    for (size_t i = 0; i < tracks_.size(); ++i) tracks_[i].describe(boxes, static_cast<uint32_t>(i + 1));
  });
  file_.append(boxes.bytes.data(), boxes.bytes.size());
  // Comes last: a size of 0, as in the reserved bytes, means a box that reaches to the end of the
  // file, which hides the index until then.
  file_.overwrite(data_position_, data_header.data(), data_header.size());
}

}  // namespace qm
