/*
 * Converts between `Value` trees and JSON text. Reading is a recursive descent that looks one
 * character ahead: `JsonReader` picks a method by the first character of a value and throws at the
 * first error, which `ReadJson` swallows for `Value::parse` and `ReadJsonFile`. Writing goes
 * through `ValueWriter`, which visits what a value holds and calls itself for members; `WriteJson`
 * and `Value::ToString` share it. Time points have a reader of their own on the same character
 * source.
 */
#include "utility/Json.h"

#include <fmt/format.h>

#include <charconv>
#include <cmath>
#include <ctime>
#include <iterator>
#include <sstream>
#include <stdexcept>

namespace vesk {
namespace {

constexpr int kEnd = std::char_traits<char>::eof();
constexpr int kDeepestLevel = 128;
constexpr size_t kLongestText = 4 << 20;  // values take twenty times as much memory as their text

// Takes an int so that `kEnd` can be passed in; it counts as neither blank nor digit, which ends
// the loops that skip or collect characters.
bool IsBlank(int character) {
  return character == ' ' || character == '\t' || character == '\n' || character == '\f' || character == '\r';
}

bool IsDigit(int character) { return character >= '0' && character <= '9'; }

/// Takes characters from a stream without asking its locale.
class CharacterReader {
 public:
  explicit CharacterReader(std::istream& stream) : stream_(stream) {}

  // Once the stream is at its end or has failed, this keeps answering `kEnd`, so callers can look
  // ahead without a check of their own.
  int peek() { return stream_.good() ? stream_.peek() : kEnd; }

  char take() {
    const int character = stream_.get();
    if (character == kEnd) throw std::runtime_error("The text ends early");
    // Counts every character taken, white space included: number 4,194,304 still passes and the
    // next one throws.
    if (++taken_ > kLongestText) throw std::runtime_error("The JSON text is too long");
    return static_cast<char>(character);
  }

  void expect(std::string_view text) {
    for (const char expected : text) {
      // Nothing is put back on a mismatch: the characters up to and including the wrong one are
      // gone from the stream.
      if (take() != expected) throw std::runtime_error(fmt::format("Expected \"{}\"", text));
    }
  }

 private:
  std::istream& stream_;
  size_t taken_ = 0;
};

class JsonReader : CharacterReader {
 public:
  using CharacterReader::CharacterReader;

  Value readValue() {
    switch (peekToken()) {
      case '"':
        return readString();
      case '[':
        return nested([this] { return readArray(); });
      case '{':
        return nested([this] { return readHash(); });
      case 't':
        return expect("true"), Value(true);
      case 'f':
        return expect("false"), Value(false);
      case 'n':
        return expect("null"), Value();
      default:
        // Anything else lands here, the end of the text included, and `readNumber` throws when it
        // finds no digit.
        return readNumber();
    }
  }

 private:
  /// The next character that is no white space, left in the stream.
  int peekToken() {
    for (;;) {
      const int next = peek();
      if (!IsBlank(next)) return next;
      take();
    }
  }

  template <typename Read>
  Value nested(Read read) {
    // 128 containers inside each other pass and the 129th throws, which bounds the recursion and
    // so the stack. An exception skips the decrement below, but `ReadValue` makes a new reader for
    // each call.
    if (++level_ > kDeepestLevel) throw std::runtime_error("The JSON text nests too deeply");
    Value value = read();
    --level_;
    return value;
  }

  /// Passes over commas, which may be repeated or left out, but not before the first member. False at the
  /// end.
  bool nextMember(bool isFirst, char closing) {
    // `[1,,2]` and `[1 2]` both give two members and `[1,]` gives one. In `[,1]` the comma stays
    // in the stream, so the reading of the first member fails on it.
    int next = peekToken();
    for (; next == ',' && !isFirst; next = peekToken()) take();
    if (next != closing) return true;
    take();
    return false;
  }

  Value::Array readArray() {
    expect("[");
    Value::Array array;
    while (nextMember(array.empty(), ']')) array.push_back(readValue());
    return array;
  }

  Value::Hash readHash() {
    expect("{");
    Value::Hash hash;
    while (nextMember(hash.empty(), '}')) {
      std::string key = readString();
      // Called only to pass over white space before the colon; the character it returns is not
      // needed.
      peekToken();
      expect(":");
      // A repeated key replaces the earlier value: `{"a":1,"a":2}` leaves 2.
      hash.insert_or_assign(std::move(key), readValue());
    }
    return hash;
  }

  std::string readString() {
    expect("\"");
    std::string text;
    // An escaped quote is consumed inside `readEscape`, so only a bare one ends the loop. Other
    // bytes, raw line breaks among them, are kept unchanged.
    for (char character = take(); character != '"'; character = take()) {
      if (character == '\\') {
        readEscape(text);
      } else {
        text += character;
      }
    }
    return text;
  }

  void readEscape(std::string& text) {
    switch (const char character = take()) {
      case '"':
      case '\'':
      case '/':
      case '\\':
        text += character;
        break;
      case 'b':
        text += '\b';
        break;
      case 'f':
        text += '\f';
        break;
      case 'n':
        text += '\n';
        break;
      case 'r':
        text += '\r';
        break;
      case 't':
        text += '\t';
        break;
      case 'x':
        text += static_cast<char>(readHex(2));
        break;
      case 'u':
        appendUtf8(text, readCodePoint());
        break;
      default:
        throw std::runtime_error("Unknown escape in a JSON string");
    }
  }

  uint32_t readHex(int digits) {
    uint32_t number = 0;
    for (int i = 0; i < digits; ++i) {
      const char character = take();
      uint32_t digit = 0;
      // Converting one character at a time makes a sign or a blank among the digits an error. Both
      // cases of A to F are accepted.
      if (std::from_chars(&character, &character + 1, digit, 16).ec != std::errc()) {
        throw std::runtime_error("Failed to read a hex escape code");
      }
      number = number * 16 + digit;
    }
    return number;
  }

  uint32_t readCodePoint() {
    const uint32_t first = readHex(4);
    if (first < 0xD800 || first > 0xDBFF) return first;
    expect("\\u");
    const uint32_t second = readHex(4);
    if (second < 0xDC00 || second > 0xDFFF)
      throw std::runtime_error("Half a surrogate pair in a JSON string");
    return 0x10000 + (first - 0xD800) * 0x400 + (second - 0xDC00);
  }

  static void appendUtf8(std::string& text, uint32_t codePoint) {
    // Appends one continuation byte with the six bits that start at `shift`. U+20AC takes the
    // three-byte branch: E2 from the top four bits, then 82 and AC.
    const auto tail = [&](int shift) { text += static_cast<char>(0x80 | ((codePoint >> shift) & 0x3F)); };
    if (codePoint < 0x80) {
      text += static_cast<char>(codePoint);
    } else if (codePoint < 0x800) {
      text += static_cast<char>(0xC0 | codePoint >> 6);
      tail(0);
    } else if (codePoint < 0x10000) {
      text += static_cast<char>(0xE0 | codePoint >> 12);
      tail(6), tail(0);
    } else {
      text += static_cast<char>(0xF0 | codePoint >> 18);
      tail(12), tail(6), tail(0);
    }
  }

  Value readNumber() {
    // The number's characters are collected and checked here first, because the stream's own
    // number parsing would follow its locale.
    std::string text;
    const auto takeDigits = [&] {
      if (!IsDigit(peek())) throw std::runtime_error("Expected a JSON value");
      while (IsDigit(peek())) text += take();
    };

    if (peek() == '-') text += take();
    // A leading 0 is the whole integer part: of `012` only the 0 is read, and `12` stays in the
    // stream.
    if (peek() == '0') {
      text += take();
    } else {
      takeDigits();
    }
    bool isInteger = true;
    if (peek() == '.') {
      isInteger = false;
      text += take();
      takeDigits();
    }
    if (peek() == 'e' || peek() == 'E') {
      isInteger = false;
      text += take();
      if (peek() == '+' || peek() == '-') text += take();
      takeDigits();
    }
    // The spelling decides the kind: `3` becomes an integer, `3.0` and `3e0` become doubles.
    return isInteger ? integerValue(text) : parseDouble(text);
  }

  /// The smallest kind that holds the number; what 64 bits can't hold becomes a double.
  static Value integerValue(const std::string& text) {
    // Negative numbers become int32 or int64, others int32, uint32 or uint64. So 3000000000 is a
    // uint32, -3000000000 an int64, 5000000000 a uint64, and 18446744073709551616, one more than
    // 64 bits hold, a double.
    if (text.front() == '-') {
      const auto number = parse<int64_t>(text);
      if (!number) return parseDouble(text);
      if (*number >= INT32_MIN) return static_cast<int32_t>(*number);
      return *number;
    }
    const auto number = parse<uint64_t>(text);
    if (!number) return parseDouble(text);
    if (*number <= INT32_MAX) return static_cast<int32_t>(*number);
    if (*number <= UINT32_MAX) return static_cast<uint32_t>(*number);
    return *number;
  }

  template <typename T>
  static std::optional<T> parse(const std::string& text) {
    T number{};
    const auto result = std::from_chars(text.data(), text.data() + text.size(), number);
    // `readNumber` has already checked the form of the text, so the error to expect here is a
    // number out of range, which the callers answer with a wider kind or a limit.
    return result.ec == std::errc() ? std::optional<T>(number) : std::nullopt;
  }

  /// 0 or the largest double for a number beyond their range: one such number must not cost the whole text.
  static double parseDouble(const std::string& text) {
    if (const auto number = parse<double>(text)) return *number;
    // Only numbers that `from_chars` rejects get here: `1e-400` becomes 0, `1e400` the largest
    // double and `-1e400` its negative. The character behind the exponent sign exists, because
    // `readNumber` insists on a digit there.
    const size_t exponent = text.find_first_of("eE");
    const bool tiny =
        exponent == std::string::npos ? text.find('.') != std::string::npos : text[exponent + 1] == '-';
    const double size = tiny ? 0 : std::numeric_limits<double>::max();
    return text.front() == '-' ? -size : size;
  }

  int level_ = 0;
};

/// Writes JSON, or the raw text of `Value::ToString` in which strings stand as they are.
class ValueWriter {
 public:
  ValueWriter(std::string& out, bool json, JsonFormat format) : out_(out), json_(json), format_(format) {}

  /// An even indent asks for the indented form. Its sign says where the value begins: on a new line when it
  /// is positive, behind the key on the current line when it is negative.
  void write(const Value& value, int indent) {
    // Each level adds 2 and may flip the sign, so an odd start stays odd all the way down and the
    // whole text compact.
    const bool indented = json_ && indent % 2 == 0;
    if (indented && indent > 0) newLine(indent);
    // From here on `indent` is the column of the closing bracket.
    if (indented && indent < 0) indent = -indent;

    // A variant can lose its content when an assignment throws; this gives a clear error before
    // `std::visit` would throw its own.
    if (value.data().valueless_by_exception()) {
      throw std::runtime_error("Unrecognized value type, failed to serialize.");
    }
    std::visit(
        [&](const auto& held) {
          using Held = std::decay_t<decltype(held)>;
          if constexpr (std::is_same_v<Held, Value::Array> || std::is_same_v<Held, Value::Hash>) {
            writeMembers(held, indent, indented);
          } else {
            writeScalar(held);
          }
        },
        value.data());
  }

 private:
  void newLine(int indent) { out_.append("\n").append(indent, ' '); }

  template <typename Container>
  void writeMembers(const Container& members, int indent, bool indented) {
    constexpr bool isArray = std::is_same_v<Container, Value::Array>;
    out_ += isArray ? '[' : '{';
    bool isFirst = true;
    for (const auto& member : members) {
      if (!isFirst) out_ += ',';
      isFirst = false;
      if constexpr (isArray) {
        // An array member starts its own line, so it gets a positive indent. A hash member's line
        // is started by its key, so its value gets a negative one.
        write(member, indent + 2);
      } else {
        if (indented) newLine(indent + 2);
        writeScalar(member.first);
        out_ += indented ? ": " : ":";
        write(member.second, -(indent + 2));
      }
    }
    // Also runs without members, so an empty container in the indented form closes on a new line.
    if (indented) newLine(indent);
    out_ += isArray ? ']' : '}';
  }

  void writeScalar(std::monostate) { out_ += "null"; }
  void writeScalar(bool truth) { out_ += truth ? "true" : "false"; }

  void writeScalar(const std::string& text) {
    // The raw form has neither quotes nor escapes, and this goes for hash keys too.
    if (!json_) {
      out_ += text;
      return;
    }
    out_ += '"';
    for (const char character : text) {
      switch (character) {
        case '\b':
          out_ += "\\b";
          break;
        case '\t':
          out_ += "\\t";
          break;
        case '\n':
          out_ += "\\n";
          break;
        case '\f':
          out_ += "\\f";
          break;
        case '\r':
          out_ += "\\r";
          break;
        case '"':
          out_ += "\\\"";
          break;
        case '\\':
          out_ += "\\\\";
          break;
        case '/':
          out_ += format_.escapeSlash ? "\\/" : "/";
          break;
        case '\0':
          if (!format_.lossless) {
            out_ += '"';
            return;
          }
          [[fallthrough]];
        default:
          // Where char is signed, the bytes of multi-byte UTF-8 characters are negative. Without
          // the test for `>= 0` they would be taken for control characters.
          if (format_.lossless && character >= 0 && character < ' ')
            fmt::format_to(std::back_inserter(out_), "\\u{:04x}", static_cast<int>(character));
          else
            out_ += character;
      }
    }
    out_ += '"';
  }

  void writeScalar(Value::TimePoint time) {
    // Fractions of a second are dropped, as the text has no place for them.
    const time_t seconds = time.time_since_epoch().count() / Value::Ticks::period::den;
    tm utc{};
    gmtime_r(&seconds, &utc);
    fmt::format_to(std::back_inserter(out_), "\"{}-{:02}-{:02}T{:02}:{:02}:{:02}Z\"", utc.tm_year + 1900,
                   utc.tm_mon + 1, utc.tm_mday, utc.tm_hour, utc.tm_min, utc.tm_sec);
  }

  // Serves the numeric kinds. A bool does not come here, because a plain overload wins over an
  // equally good template.
  template <typename Number>
  void writeScalar(Number number) {
    if constexpr (std::is_integral_v<Number>) {
      fmt::format_to(std::back_inserter(out_), "{}", number);
    } else if (std::isnan(number) || std::isinf(number)) {
      // JSON has no notation for NaN or infinity.
      out_ += "null";
    } else {
      // The `#` keeps trailing zeros, so a float of 0.5 is written as `0.500000`.
      constexpr auto* form = std::is_same_v<Number, double>  ? "{:.6f}"
                             : std::is_same_v<Number, float> ? "{:#.6g}"
                                                             : "{:.6g}";
      const size_t start = out_.size();
      fmt::format_to(std::back_inserter(out_), fmt::runtime(form), number);
      // Reads the text just written back as the kind of `zero`, whose value is unused, and
      // compares it with the number at that precision.
      const auto loses = [&](auto zero) {
        using Kind = decltype(zero);
        return Value(out_.substr(start)).as<Kind>() != static_cast<Kind>(number);
      };
      // Here `{}` gives the shortest text that reads back as the same number. The short form above
      // is kept when it loses nothing.
      if (format_.lossless && loses(0.0)) {
        out_.resize(start);
        fmt::format_to(std::back_inserter(out_), "{}", number);
      } else if (format_.exact && loses(0.0F)) {
        // Drops the first attempt before writing again. As a float, 0.1234567 differs from its
        // six-decimal text `0.123457`, so it is rewritten; 0.5 stays `0.500000`. Nine significant
        // digits are enough to tell any two floats apart.
        out_.resize(start);
        fmt::format_to(std::back_inserter(out_), "{:.9g}", number);
      }
    }
  }

  std::string& out_;
  bool json_;
  JsonFormat format_;
};

}  // namespace

std::string WriteJson(const Value& value, JsonFormat format) {
  std::string text;
  // 0 is even and not positive, so the indented form begins without an empty line; 1 is odd and
  // selects the compact form.
  ValueWriter(text, true, format).write(value, format.indented ? 0 : 1);
  return text;
}

Value ReadValue(std::istream& stream) { return JsonReader(stream).readValue(); }

std::istream& ReadJson(std::istream& stream, Value& value) {
  try {
    // The assignment happens only after the whole value has been read, so a failure halfway leaves
    // `value` untouched.
    value = ReadValue(stream);
  } catch (...) {  // whatever failed, the caller keeps what it had
  }
  return stream;
}

Value ReadJsonFile(std::ifstream file) {
  Value value;
  // A file that could not be opened tests false and leaves the value null.
  if (file) ReadJson(file, value);
  return value;
}

Value ReadTimePoint(std::istream& stream) {
  CharacterReader reader(stream);
  const auto readField = [&](std::string_view separator) {
    while (IsBlank(reader.peek())) reader.take();
    const int sign = reader.peek() == '-' ? -1 : 1;
    if (reader.peek() == '-' || reader.peek() == '+') reader.take();
    if (!IsDigit(reader.peek())) throw std::runtime_error("Expected a time such as 2020-01-31T12:00:00Z");
    int field = 0;
    while (IsDigit(reader.peek())) {
      field = field * 10 + (reader.take() - '0');
      // Checked after each digit, so `field` never goes beyond 999,999 and can't overflow an int.
      if (field > 99'999) throw std::runtime_error("A field of the time is too large");
    }
    reader.expect(separator);
    return sign * field;
  };

  tm utc{};
  // Each call consumes its part of the stream, so the order of these lines is the order of the
  // text. `tm` counts years from 1900 and months from 0: 2020-01 becomes 120 and 0.
  utc.tm_year = readField("-") - 1900;
  utc.tm_mon = readField("-") - 1;
  utc.tm_mday = readField("T");
  utc.tm_hour = readField(":");
  utc.tm_min = readField(":");
  utc.tm_sec = readField("Z");
  // For instance, 2021-02-30 becomes March 2.
  const int64_t seconds = timegm(&utc);  // carries fields beyond their range into the next larger one
  // Keeps the multiplication below within 64 bits.
  if (std::abs(seconds) > INT64_MAX / Value::Ticks::period::den)
    throw std::runtime_error("The time is too far away");
  return Value::TimePoint(Value::Ticks(seconds * Value::Ticks::period::den));
}

// Never reports an error: text that can't be read gives null. What follows the first value is
// ignored, so `1 x` gives 1.
Value Value::parse(std::string_view text) {
  std::istringstream stream{std::string(text)};
  Value value;
  ReadJson(stream, value);
  return value;
}

std::string Value::ToString() const {
  if (const auto* text = std::get_if<std::string>(&data_)) return *text;
  std::string text;
  // With `json` false the indent has no effect. An array of the strings a and b comes out as
  // `[a,b]`.
  ValueWriter(text, false, {}).write(*this, -1);
  return text;
}

}  // namespace vesk
