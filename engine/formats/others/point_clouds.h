#pragma once

// Point clouds: objects of coloured vertices without faces, and XYZUV files of points on pictures.
//
//   one picture        i32 count | count x (x, y, z, u, v)
//   several pictures   i32 below 0 | i32 pictures | i32 count | count x (x, y, z, u, v, i32
//   picture)

#include "engine/formats/model/model_files.h"

ObjectVertex& AddCloudPoint(Object3D& cloud, const Vec3& position, const Vec4& colour);

// Makes a small triangle with two sides of each point that is not at the origin. The pictures of
// "scan.xyzuv" are "scan.png", or "scan0.tga" and so on.
ModelResult ImportPointCloud(const ModelSource& source);
