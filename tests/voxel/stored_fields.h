// Converts fields to their stored bytes and back.

#pragma once

#include <gtest/gtest.h>

#include <sstream>
#include <string>

// Uses EXPECT because ASSERT cannot be used in a function that returns a value.
template <typename Field>
std::string stored(Field const& field) {
  std::stringstream stream;
  unsigned int crc = 0;
  EXPECT_TRUE(field.serialize(crc, stream));
  return stream.str();
}

// Passes on the result, since some tests expect the read to fail.
template <typename Field>
bool restore(Field& field, std::string const& bytes) {
  std::stringstream stream(bytes);
  unsigned int crc = 0;
  return field.deserialize(crc, stream);
}
