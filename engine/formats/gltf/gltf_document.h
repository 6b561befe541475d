#pragma once

// The tables of a glTF document, checked: every number in them names something that is there, or
// is -1 for none. An accessor that isn't given has no elements.

#include <deque>

#include "engine/formats/gltf/gltf_accessor.h"
#include "engine/formats/model/far_places.h"
#include "engine/formats/model/model_files.h"

enum class GltfMode { Triangles = 4, Strip = 5, Fan = 6 };

struct GltfPrimitive {
    GltfMode mode = GltfMode::Triangles;
    GltfAccessor positions, normals, maps, colours, indices;
    bool indexed = false;
    std::vector<std::pair<GltfAccessor, GltfAccessor>> jointsAndWeights; // four in each pair
    int material = -1;
};

struct GltfImage {
    std::string path;
    std::span<const uint8_t> embedded;
};

struct GltfMaterial {
    int image = -1;
    Vec3 colour = {1, 1, 1}; // in linear light; it tints the image
    int mapSet = 0;
    Mat4 mapTransform;
};

struct GltfNode {
    std::string name;
    int parent = -1, mesh = -1, skin = -1;
    MatrixParts transform;
    FarMatrix local; // the same, or the file's matrix
    bool inScene = false;
};

struct GltfSkin {
    std::vector<int> joints; // nodes
    GltfAccessor inverseBindMatrices;
};

enum class GltfPath { Translation, Rotation, Scale };
enum class GltfInterpolation { Linear, Step, Cubic };

// It has at least one time, and a value for each; a cubic one has three.
struct GltfChannel {
    int node = 0;
    GltfPath path = GltfPath::Translation;
    GltfInterpolation interpolation = GltfInterpolation::Linear;
    GltfAccessor times, values;
};

struct GltfAnimation {
    std::string name;
    std::vector<GltfChannel> channels;
};

// It borrows from the source.
struct GltfDocument {
    std::deque<std::vector<uint8_t>> storage; // what accessors and images point into
    std::string title;
    std::vector<std::vector<GltfPrimitive>> meshes;
    std::vector<GltfImage> images;
    std::vector<GltfMaterial> materials;
    std::vector<GltfNode> nodes;
    std::vector<int> nodeOrder; // each behind its parent
    std::vector<GltfSkin> skins;
    std::vector<GltfAnimation> animations;
};

// The result gets the remarks, and the reason when the document can't be used.
GltfDocument ReadGltfDocument(const ModelSource& source, ModelResult& result);
