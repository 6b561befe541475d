#pragma once

// What tests compare of models, whatever order their faces and vertices have.

#include <vector>

#include "engine/formats/model/model_files.h"

struct ModelMeasures {
    int faces = 0;
    double area = 0;
    double volume = 0; // of closed meshes; negative when their faces look inwards
    Vec3 min = {1e30f, 1e30f, 1e30f}, max = {-1e30f, -1e30f, -1e30f};
};

// Where the node's vertices stand in the model; with a key, in this pose of its skeleton.
std::vector<Vec3> PlacedVertices(const ModelNode& node, int key = -1);
// Of all nodes but the alternatives.
ModelMeasures MeasureModel(const ModelScene& scene, int key = -1);

// Areas and bounds agree but for this share of the expected ones' size.
void ExpectSameShape(const ModelMeasures& actual, const ModelMeasures& expected,
                     double tolerance = 1e-4);
void ExpectSamePoint(const Vec3& actual, const Vec3& expected, double distance = 1e-4);
