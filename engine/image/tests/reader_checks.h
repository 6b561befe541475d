#pragma once

// Tools for the tests of picture readers: pictures to compare with, files made by ImageMagick, and
// a run over damaged copies of a file.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdint>
#include <functional>
#include <span>
#include <string>
#include <vector>

#include "engine/image/image_buffer.h"

using Bytes = std::vector<uint8_t>;
using Decoder = std::function<bool(std::span<const uint8_t>, ImageBuffer&)>;

// A picture in which all pixels differ; opaque without alpha.
ImageBuffer MakeTestPicture(int width, int height, bool hasAlpha = false);

// The picture as a file of this ImageMagick format ("tga"), made with the given options.
Bytes ConvertPicture(const ImageBuffer& picture, const std::string& format,
                     const std::string& options = "");

// The largest difference between two bytes of the pictures; 256 if they differ in size.
int LargestDifference(const ImageBuffer& a, const ImageBuffer& b);

// Gives the decoder each shortened copy of a good file and thousands of changed ones. It may take
// what it likes of them, but must stay inside the file and the picture. A shortened copy gives the
// whole picture or none, and a refused file leaves the record as it was.
void CheckDamagedCopies(const Decoder& decode, const Bytes& file);
