#pragma once

// How the animations of model files become keys of a skeleton.

#include <functional>
#include <span>
#include <string>
#include <vector>

#include "engine/formats/model/model_files.h"

struct ModelTake {
    std::string name;
    int animation = 0; // its number in the file
    float start = 0, span = 0;
    int longestCurve = 0;   // the keys of that curve
    int keyCount = 0;       // that it gets
    int64_t poseEffort = 0; // the nodes and curves that give one pose
};

// Gives the matrices of all bones at a time of a take, as StoreSkinMatrices wants them.
using TakePoser =
    std::function<void(const ModelTake& take, float time, std::vector<Mat4>& matrices)>;

// Stores the takes one after the other, each in equal steps. False: they ask for too much work.
[[nodiscard]] bool StoreTakes(Skeleton& skeleton, std::span<const ModelTake> takes,
                              const TakePoser& pose, ModelBudget& budget, ModelResult& result);
