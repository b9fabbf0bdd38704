/*
 * Converts protobuf text format to wire bytes and back through a message type built at run time
 * from the descriptor set at VESK_WIRE_SCHEMA, so no generated class takes part. Each conversion
 * parses into a fresh message made from the one prototype that the constructor looks up.
 */
#pragma once

#include <google/protobuf/descriptor.pb.h>
#include <google/protobuf/dynamic_message.h>
#include <google/protobuf/text_format.h>

#include <fstream>
#include <memory>
#include <stdexcept>
#include <string>
#include <string_view>

namespace vesk::test {

/// Wire messages as text, by their schema and not by our code.
class WireText {
 public:
  WireText() {
    std::ifstream file(VESK_WIRE_SCHEMA, std::ios::binary);
    google::protobuf::FileDescriptorSet schema;
    schema.ParseFromIstream(&file);
    prototype_ = factory_.GetPrototype(pool_.BuildFile(schema.file(0))->FindMessageTypeByName("Message"));
  }

  std::string Encode(const std::string& text) const {
    const std::unique_ptr<google::protobuf::Message> message(prototype_->New());
    if (!google::protobuf::TextFormat::ParseFromString(text, message.get()))
      throw std::invalid_argument("no wire message: " + text);
    return message->SerializeAsString();
  }

  /// On one line.
  std::string Decode(std::string_view bytes) const {
    const std::unique_ptr<google::protobuf::Message> message(prototype_->New());
    if (!message->ParseFromArray(bytes.data(), static_cast<int>(bytes.size()))) return "damaged";
    return message->ShortDebugString();
  }

 private:
  // The order of these three matters: the factory is built on the pool and owns the prototype, and
  // destruction runs backwards.
  google::protobuf::DescriptorPool pool_;
  google::protobuf::DynamicMessageFactory factory_{&pool_};
  const google::protobuf::Message* prototype_;
};

}  // namespace vesk::test
