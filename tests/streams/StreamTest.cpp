/*
 * Checks the edges of two streams: how much a read or skip really moves near the end, when the end
 * is reported, and what a full memory block does with a write that doesn't fit.
 */
#include <gtest/gtest.h>

#include <fstream>
#include <sstream>

#include "streams/BufferedStream.h"
#include "streams/StreamAdapter.h"

using namespace vesk;

TEST(InputStreamAdapter, ReadsAndSkipsNoMoreThanThereIs) {
  InputStreamAdapter stream(std::make_unique<std::istringstream>("0123456789"));
  char buffer[8] = {};
  EXPECT_EQ(stream.Read(buffer, 4), 4);
  EXPECT_EQ(stream.Length(), 10);
  EXPECT_EQ(stream.Skip(2), 2);
  EXPECT_EQ(stream.Tell(), std::streampos(6));
  EXPECT_EQ(stream.Skip(UINT64_MAX), 4);
  EXPECT_TRUE(stream.IsEof());
  EXPECT_EQ(stream.Read(buffer, 4), 0);

  stream.ClearEof();
  stream.Seek(8);
  EXPECT_EQ(stream.Read(buffer, 4), 2);
  EXPECT_EQ(std::string(buffer, 2), "89");

  InputStreamAdapter missing(std::make_unique<std::ifstream>("/nonexistent"));
  EXPECT_EQ(missing.Read(buffer, 4), -1);
  EXPECT_EQ(missing.Skip(4), -1);
}

TEST(BufferedStream, AppendsUntilTheBlockIsFull) {
  char block[8] = {'a', 'b', 'c'};
  BufferedStream stream(block, sizeof block, 3);
  EXPECT_TRUE(stream.Write("de", 2));
  // 5 of 8 bytes are taken, so 4 more would need 9; the write is refused whole and the length
  // stays 5.
  EXPECT_FALSE(stream.Write("fghi", 4));
  EXPECT_EQ(stream.Length(), 5);

  char buffer[8] = {};
  EXPECT_EQ(stream.Read(buffer, 5), 5);
  EXPECT_STREQ(buffer, "abcde");
  EXPECT_FALSE(stream.IsEof());
  EXPECT_EQ(stream.Read(buffer, 1), 0);
  EXPECT_TRUE(stream.IsEof());

  stream.Seek(4);
  EXPECT_FALSE(stream.IsEof());
  // Counted from the position, 5 - 4, whereas the adapter above still gives its full 10 after
  // reading 4.
  EXPECT_EQ(stream.Length(), 1);
  stream.Seek(9);
  EXPECT_TRUE(stream.IsEof());
}
