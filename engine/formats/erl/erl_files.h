#pragma once

// ERL files hold a scene as a volume, in the system's axes: N x N columns along z, each with the
// places where it enters and leaves solids.
//
//   "ERLv1.2(c)GUX" | i32 N | smallest x, y, z | largest x, y, z | columns, y running fastest
//   column: u16 count | count x (u16 z from 0 to N - 1, u16 colour 0xRGB)
//
// Version 1.1 has no colours. Version 1.0 has unused words in their place, and a byte more behind
// a column's first crossing.

#include <optional>
#include <span>
#include <vector>

#include "engine/formats/model/model_files.h"

constexpr std::string_view erlMark = "ERLv1.2(c)GUX";
constexpr int maximumErlResolution = 512;

struct ErlSettings {
    int erlResolution = 96; // N of files that are written
    int erlDivision = 250;  // size of the cells of a surface that is read, in 100ths of a voxel
};

// One smooth object around its centroid. Colours become a small texture, which lies around it as
// around a sphere.
ModelResult ReadErlFile(const ModelSource& source, int erlDivision = ErlSettings().erlDivision);

// The volume itself. Files with another mark are read as version 1.1. No value: it is damaged.
struct ErlVolume {
    int n = 0;
    Vec3 min, max;
    std::vector<uint8_t> filled; // n * n * n, 0 or 255; x runs fastest, then y
};
std::optional<ErlVolume> ReadErlVolume(std::span<const uint8_t> bytes);

// The faces name textures with pixels by their ids. The resolution is kept within its limits.
std::vector<uint8_t> WriteErlFile(const ModelScene& scene, int resolution);
// The longest way between two of the file's columns or layers, if that loses objects which are
// thinner than such a way; else 0.
float LossyErlStep(const ModelScene& scene, int resolution);
