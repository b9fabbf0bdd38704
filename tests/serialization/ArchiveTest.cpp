/*
 * Checks the archive format byte by byte and by round trips through memory. The sample types are
 * described to the library by specialisations of get_descriptor and serial_traits, which must be
 * declared before anything makes the compiler instantiate them. Written turns an object into
 * bytes, Read rebuilds one, and ErrorOf keeps only the message of a failed read, so malformed
 * input can be given as literal bytes.
 */
#include <gmock/gmock.h>

#include <sstream>

#include "serialization/MatrixSerializer.h"
#include "serialization/serializers.h"
#include "streams/StreamAdapter.h"
#include "support/ErrorOf.h"

using namespace vesk;
using testing::HasSubstr;

namespace {

enum class Colour : std::int32_t { Red = -1, Green = 7 };

struct Everything {
  bool flag = false;
  std::uint8_t byte = 0;
  std::int32_t number = 0;
  std::uint64_t large = 0;
  float single = 0;
  std::chrono::duration<double> duration{};
  std::string text;
  std::array<float, 3> triple{};
  std::map<std::string, std::string> table;
  Eigen::Matrix<double, 2, 1> point = Eigen::Vector2d::Zero();
  Colour colour = Colour::Red;
  double wide = 0;
  long double extended = 0;
  int reads = 0;

  // Adds 1 only if text has been read by then, so a sum of 1 proves that the hook ran once and
  // after that field.
  void CountRead() { reads += text == "text" ? 1 : 100; }
};

struct Nothing {};
struct Unsigned {
  std::uint32_t value = 0;
};
struct Signed {
  std::int32_t value = 0;
};
struct List {
  std::vector<Unsigned> items;
  std::vector<float> floats;
};

/// Refers to others of its kind, in a ring or not at all.
struct Node {
  std::int32_t value = 0;
  Node* next = nullptr;
  std::shared_ptr<Signed> shared;
};

}  // namespace

namespace vesk {

// Fields without a number are told apart by position alone, so their order is part of the format.
// Numbered ones carry a key, the number times 8 plus a wire type; for 40 that is at least 320,
// which no longer fits one byte.
template <>
const descriptor& get_descriptor<Everything>() {
  static const descriptor instance{
      field(&Everything::flag),
      field(&Everything::byte),
      field(&Everything::number),
      field(&Everything::large),
      field(&Everything::single),
      field(&Everything::duration),
      field(&Everything::text),
      field(&Everything::triple),
      field(&Everything::table),
      field(&Everything::point),
      hook<&Everything::CountRead>(),
      field(&Everything::colour, 3),
      field(&Everything::wide, 40, "wide"),
      field(&Everything::extended, 41),
  };
  return instance;
}

template <>
const descriptor& get_descriptor<Nothing>() {
  static const descriptor instance{};
  return instance;
}

template <>
const descriptor& get_descriptor<Unsigned>() {
  static const descriptor instance{field(&Unsigned::value, 1)};
  return instance;
}

template <>
const descriptor& get_descriptor<Signed>() {
  static const descriptor instance{field(&Signed::value, 2)};
  return instance;
}

template <>
const descriptor& get_descriptor<List>() {
  static const descriptor instance{field(&List::items), field(&List::floats)};
  return instance;
}

// A pointer is stored as a 4 byte object number, so sharing and rings survive. size has to agree
// with what write puts out, as lengths stand in front of the data.
template <>
struct serial_traits<Node*> : scalar_traits {
  static serial_kind kind() { return serial_kind::reference; }
  static std::uint64_t size(const Node*) { return 4; }
  static void write(OArchiveVeskSerial& archive, const Node* node) { archive.WriteReference(node); }
  static void read(IArchiveVeskSerial& archive, Node*& node, std::uint64_t) {
    node = archive.ReadReference<Node>();
  }
};

template <>
struct serial_traits<std::shared_ptr<Signed>> : scalar_traits {
  static serial_kind kind() { return serial_kind::reference; }
  static std::uint64_t size(const std::shared_ptr<Signed>&) { return 4; }
  static void write(OArchiveVeskSerial& archive, const std::shared_ptr<Signed>& value) {
    archive.WriteReference(value.get());
  }
  static void read(IArchiveVeskSerial& archive, std::shared_ptr<Signed>& value, std::uint64_t) {
    value = archive.ReadPointer<Signed>(false);
  }
};

// This has to follow the traits of both pointer types, which the fields next and shared
// instantiate.
template <>
const descriptor& get_descriptor<Node>() {
  static const descriptor instance{field(&Node::value), field(&Node::next), field(&Node::shared)};
  return instance;
}

}  // namespace vesk

namespace {

template <typename T>
std::string Written(const T& root) {
  std::ostringstream target;
  OutputStreamAdapter stream(target);
  OArchiveVeskSerial(stream).WriteObject(get_field_serializer<T>(), &root);
  return target.str();
}

// Objects behind raw pointers are made through allocations; reading them without it throws.
template <typename T>
T Read(const std::string& archive, Allocations* allocations = nullptr) {
  std::istringstream stream(archive);
  T root;
  IArchiveVeskSerial(stream).ReadObject(get_field_serializer<T>(), &root, allocations);
  return root;
}

template <typename T>
std::string ErrorOf(const std::string& archive) {
  return test::errorOf([&] { Read<T>(archive); });
}

// Takes int because values from 0x80 up would be a narrowing error where char is signed.
std::string Bytes(std::initializer_list<int> bytes) { return std::string(bytes.begin(), bytes.end()); }

}  // namespace

TEST(Archive, HasItsDocumentedBytes) {
  EXPECT_EQ(Written(Nothing{}), Bytes({0x0A, 0}));
  EXPECT_EQ(Written(Unsigned{5}), Bytes({0x0A, 3, 0x0A, 1, 5}));
  // Each byte carries seven bits: four bytes hold 28, and the last holds the remaining four, 0x0F.
  // So the inner length is 5 and the outer one 7.
  EXPECT_EQ(Written(Unsigned{0xFFFFFFFF}), Bytes({0x0A, 7, 0x0A, 5, 0xFF, 0xFF, 0xFF, 0xFF, 0x0F}));
  // A negative number is widened to 64 bits first, which takes ten bytes; the key makes it 11.
  EXPECT_EQ(Written(Signed{-1}),
            Bytes({0x0A, 11, 0x10, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 0xFF, 1}));
  // A count of 4 bytes, two items of 4, another count and one float make 20. The items have their
  // own lengths and the top bit of their count is set; the floats have neither.
  EXPECT_EQ(Written(List{{{1}, {2}}, {0.5f}}),
            Bytes({0x0A, 20, 2, 0, 0, 0x80, 3, 0x0A, 1, 1, 3, 0x0A, 1, 2, 1, 0, 0, 0, 0, 0, 0, 0x3F}));
}

TEST(Archive, ReturnsEveryKindOfField) {
  Everything written;
  written.flag = true;
  written.byte = 200;
  written.number = -5;
  written.large = UINT64_MAX;
  written.single = 1.5f;
  written.duration = std::chrono::duration<double>(0.25);
  written.text = "text";
  written.triple = {1, 2, 3};
  written.table = {{"a", "b"}, {"c", ""}};
  written.point = {4, 5};
  written.colour = Colour::Green;
  written.wide = -2.5;
  // This is the double 0.1 widened, so it comes back equal even if stored as a double.
  written.extended = 0.1;

  const auto read = Read<Everything>(Written(written));
  EXPECT_TRUE(read.flag);
  EXPECT_EQ(read.byte, 200);
  EXPECT_EQ(read.number, -5);
  EXPECT_EQ(read.large, UINT64_MAX);
  EXPECT_EQ(read.single, 1.5f);
  EXPECT_EQ(read.duration, written.duration);
  EXPECT_EQ(read.text, "text");
  EXPECT_EQ(read.triple, written.triple);
  EXPECT_EQ(read.table, written.table);
  EXPECT_EQ(read.point, written.point);
  EXPECT_EQ(read.colour, Colour::Green);
  EXPECT_EQ(read.wide, -2.5);
  EXPECT_EQ(read.extended, 0.1);
  EXPECT_EQ(read.reads, 1);

  const std::string archive = Written(written);
  for (std::size_t length = 0; length < archive.size(); ++length)
    EXPECT_EQ(ErrorOf<Everything>(archive.substr(0, length)), "End of file reached prematurely") << length;
}

TEST(Archive, PassesOverUnknownFields) {
  // Keys for fields 3 to 6 with different wire types: a varint, eight bytes, three bytes behind a
  // length, and four bytes. The reader has to know the size of each to reach field 1 behind them.
  const std::string unknown =
      Bytes({0x18, 0x80, 1}) + Bytes({0x21}) + "12345678" + Bytes({0x2A, 3}) + "123" + Bytes({0x35}) + "1234";
  const std::string body = unknown + Bytes({0x0A, 1, 5});
  const std::string archive = Bytes({0x0A, static_cast<int>(body.size())}) + body;
  EXPECT_EQ(Read<Unsigned>(archive + "what follows is left alone").value, 5u);
}

TEST(Archive, RefusesBadInput) {
  EXPECT_EQ(ErrorOf<Unsigned>(Bytes({0x0A, 2, 0x0A, 1, 5})),
            "Deserialization error, read 3 bytes and expected to read 2 bytes");
  // 0x0B is field 1 with wire type 3, which the reader refuses.
  EXPECT_EQ(ErrorOf<Unsigned>(Bytes({0x0A, 2, 0x0B, 1})), "Unexpected type field encountered");
  EXPECT_THAT(ErrorOf<Unsigned>(Bytes({0x0A, 3, 0x0A, 1}) + std::string(11, '\xFF')), HasSubstr("64 bits"));
  // Lengths that no file could hold cost no memory.
  EXPECT_EQ(ErrorOf<List>(Bytes({0x0A, 20, 0xFF, 0xFF, 0xFF, 0xFF, 3})), "End of file reached prematurely");
  // The ten bytes are the largest 64 bit number, given as the length of an unknown field. Added to
  // a position, it would wrap around.
  EXPECT_EQ(ErrorOf<Unsigned>(Bytes({0x0A, 20, 0x12}) + std::string(9, '\xFF') + "\x01"),
            "End of file reached prematurely");

  std::string wrong_count = Written(Everything{});
  // This finds the count in front of the three floats. Changed to 4, it no longer fits the fixed
  // array.
  const std::size_t at = wrong_count.find(Bytes({3, 0, 0, 0}));
  wrong_count[at] = 4;
  EXPECT_EQ(ErrorOf<Everything>(wrong_count),
            "Incorrect deserialization attempt into a non-fixed-size space");
}

TEST(Archive, KeepsReferencesTogether) {
  const auto shared = std::make_shared<Signed>(Signed{9});
  // The ring runs 1, 3, 2 and back to 1.
  Node first{1, nullptr, shared}, second{2, &first, shared}, third{3, &second, nullptr};
  first.next = &third;

  Allocations allocations;
  const Node read = Read<Node>(Written(first), &allocations);
  // Of the four objects, the root is the caller's and the number belongs to shared pointers, which
  // leaves the two other nodes.
  EXPECT_EQ(allocations.size(), 2u);
  EXPECT_EQ(read.next->value, 3);
  EXPECT_EQ(read.next->shared, nullptr);
  EXPECT_EQ(read.next->next->value, 2);
  EXPECT_EQ(read.next->next->next->value, 1);
  EXPECT_EQ(read.next->next->shared, read.shared);
  EXPECT_EQ(read.shared->value, 9);

  EXPECT_THAT(ErrorOf<Node>(Written(first)), HasSubstr("allocator-free"));
  // Object 2 first as a node, then as a number.
  EXPECT_THAT(ErrorOf<Node>(Bytes({0x0A, 9, 1, 2, 0, 0, 0, 2, 0, 0, 0})), HasSubstr("two different types"));
}

TEST(Descriptor, KnowsItsFields) {
  EXPECT_EQ(get_field_serializer<List>().kind(), serial_kind::positional_structure);
  EXPECT_STREQ(ToString(get_field_serializer<Unsigned>().kind()), "descr");
  EXPECT_STREQ(ToString(serial_kind::unknown), "[?]");
  EXPECT_THROW(ToString(static_cast<serial_kind>(18)), std::invalid_argument);
  EXPECT_TRUE(get_descriptor<List>().is_structured());
  EXPECT_FALSE(get_descriptor<Unsigned>().is_structured());

  // With a number used twice, only the first field counts: a key and the value 1 make 2 bytes,
  // while the large value alone would take ten.
  const descriptor twice{field(&Everything::number, 1), field(&Everything::large, 1)};
  Everything value;
  value.number = 1;
  value.large = UINT64_MAX;
  EXPECT_EQ(twice.size(&value), 2u);

  static const descriptor_entry entry(typeid(List), get_descriptor<List>);
  // Addresses are compared, which works because get_descriptor returns one static object.
  EXPECT_EQ(&descriptor_entry::first()->get(), &get_descriptor<List>());
}
