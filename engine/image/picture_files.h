#pragma once

// Picture files of every format. The readers leave the picture as it was when they return false:
// the file is missing, damaged or of no known kind. The mode chooses the A bytes of PNG and JPEG
// 2000 pictures without alpha; the other readers take it so that all have one shape.

#include <cstdint>
#include <span>
#include <string>
#include <string_view>

#include "engine/image/image_buffer.h"

[[nodiscard]] bool LoadBmpImage(std::string_view path, ImageBuffer& picture, int mode = 0);
[[nodiscard]] bool LoadDdsImage(std::string_view path, ImageBuffer& picture, int mode = 0);
// The first frame; with hasAlpha if some of it is transparent.
[[nodiscard]] bool LoadGifImage(std::string_view path, ImageBuffer& picture, int mode = 0);
[[nodiscard]] bool LoadIffImage(std::string_view path, ImageBuffer& picture, int mode = 0);
[[nodiscard]] bool LoadJp2File(std::string_view path, ImageBuffer& picture, int mode = 0);
[[nodiscard]] bool LoadPcxImage(std::string_view path, ImageBuffer& picture, int mode = 0);
[[nodiscard]] bool LoadTgaImage(std::string_view path, ImageBuffer& picture, int mode = 0);
[[nodiscard]] bool LoadTiffImage(std::string_view path, ImageBuffer& picture, int mode = 0);
[[nodiscard]] bool ReadJpegFile(std::string_view path, ImageBuffer& picture, int mode = 0);

// Tells the format by the content. Only a picture that begins like no other is taken for TGA, which
// has no mark.
[[nodiscard]] bool DecodeAnyPicture(std::span<const uint8_t> bytes, ImageBuffer& picture);

// True when the path has this extension, in any letter case. Without one it has "XXX".
bool FileExtensionIs(std::string_view path, const std::string& name);

// True when the extension names a picture format.
bool IsPictureExtension(std::string_view path);

// Reads the file in the format that its extension names or, if it is none, that it has.
[[nodiscard]] bool LoadImageByExtension(std::string_view path, ImageBuffer& picture, int mode = 0);

// The same for pictures that are taken for heights: maps in metres are stretched from their lowest
// to their highest place, also where their numbers could be dark shades.
[[nodiscard]] bool LoadHeightsByExtension(std::string_view path, ImageBuffer& picture);

// Reads the first file that exists with the path's name and one of the known extensions, PNG first.
// The path's own extension does not count: models often name a picture that was converted since.
[[nodiscard]] bool LoadImageAnyFormat(std::string_view path, ImageBuffer& picture, int mode = 0);
