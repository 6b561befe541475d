#pragma once

// JPEG 2000 pictures: files, the copies of textures in projects, and the frames of recordings.
//
// A stored frame is a little-endian u32 byte count and as many bytes of a JP2 file.

#include <cstdint>
#include <span>
#include <vector>

#include "engine/image/image_buffer.h"
#include "platform/files/file_streams.h"

// The readers take JP2 files and bare codestreams. Pictures of one component stay grey; those with
// alpha get hasAlpha. For the others the mode chooses the A byte: 1: 0 where R + G + B is below 10;
// 3: 128; 4: 70; 5: 150; 7: 0 where the pixel is black; 255 in all other cases. False: damaged or
// of no known kind, and the picture stays as it was.
[[nodiscard]] bool LoadJp2Memory(std::span<const uint8_t> bytes, ImageBuffer& picture,
                                 int mode = 0);
// Pictures without alpha get this A byte.
[[nodiscard]] bool LoadJp2Stored(std::span<const uint8_t> bytes, ImageBuffer& picture,
                                 uint8_t alpha);
// Reads the stored frame at the start of the bytes.
[[nodiscard]] bool LoadJp2VideoFrame(std::span<const uint8_t> frame, ImageBuffer& picture,
                                     int mode = 0);

// A JP2 file with about quality percent of the picture's plain size. Empty: it could not be made.
std::vector<uint8_t> EncodeJp2Memory(const ImageBuffer& picture, int quality);
// Appends a stored frame. False: nothing was written; whether the disk took it, the file's Commit
// tells.
[[nodiscard]] bool SaveJp2(FileWriter& file, const ImageBuffer& picture, int quality);
