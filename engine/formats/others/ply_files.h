#pragma once

// PLY files: meshes and point clouds, mostly from scanners. Up is +y.

#include "engine/formats/model/model_files.h"

// The node for the OBJ file of the same name that lies beside a point cloud; it has no vertices.
constexpr std::string_view associatedObjName = "Veva Zari .OBJ Associated with .PLY";

// Text and both byte orders. The picture of "scan.ply" is "scan_0.jpg" unless a comment names one.
ModelResult ReadPlyFile(const ModelSource& source);

enum class PlyForm { Mesh, PointCloud };

// Binary, with the object where it stands. One without faces is always a point cloud.
std::vector<uint8_t> WritePlyFile(const Object3D& object, PlyForm form);
