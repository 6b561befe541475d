#pragma once

// Point clouds: objects of coloured vertices without faces, and XYZUV files of points on pictures.
//
//   one picture        i32 count | count x (x, y, z, u, v)
//   several pictures   i32 below 0 | i32 pictures | i32 count | count x (x, y, z, u, v, i32
//   picture)

#include <array>
#include <optional>
#include <span>
#include <string_view>

#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_files.h"

// Scans of land count from a point far away, where floats are metres apart. Their points are kept
// relative to a nearer one, in whole numbers of the file's unit, at which the object then stands.
struct ScanOrigin {
    std::optional<Vec3> place; // the first point decides
    double far = 10'000;       // on an axis; those of meshes, which keep their pivot, are farther
};
Vec3 RelativeToOrigin(ScanOrigin& origin, const ExactPoint& point);
// Takes the point's three numbers off the front of the line.
std::optional<ExactPoint> TakeExactPoint(std::string_view& line);
std::optional<Vec3> TakeRelativePoint(ScanOrigin& origin, std::string_view& line);
// The file's, unless the object that begins with this point lies very far from it.
ScanOrigin OriginOfObject(const ScanOrigin& ofFile, const ExactPoint& firstPoint);
// Where the object of the points stands.
Vec3 PlaceOfScan(const ScanOrigin& origin, FileAxes axes);

// For meshes, which don't show the colours of their vertices. Many programs write white for all.
void RemarkOnColours(std::span<const Vec3> colours, ModelResult& result);

ObjectVertex& AddCloudPoint(Object3D& cloud, const Vec3& position, const Vec4& colour);

// Makes a small triangle with two sides of each point that is not at the origin. The pictures of
// "scan.xyzuv" are "scan.png", or "scan0.tga" and so on.
ModelResult ImportPointCloud(const ModelSource& source);
