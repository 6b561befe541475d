#pragma once

// Grows the branches and leaves of a plant, level by level, from the origin upwards. The builders
// take their random numbers in the same order, so a plant branches alike with each of them.

#include <array>

#include "engine/mesh/mesh_merger.h"
#include "engine/runtime/volumes/metaball_field.h"
#include "engine/scene/vegetation_object.h"

constexpr int maximumLevelFaces = 50000; // a level that has them grows no further

struct PlantParts {
    std::array<MeshMerger, maximumVegetationLevels> levels;
    MetaballField wood;        // of BuildMetaballBranches
    bool isWoodCutOff = false; // the field had no room for all of it
};

// The depth of the parameters is below maximumVegetationLevels.
PlantParts BuildBranchesFine(const VegetalParams& params, int seed);
// With three sides to a branch, and without the wood that bears the leaves.
PlantParts BuildBranchesCoarse(const VegetalParams& params, int seed);
// The leaves of the fine one, and its wood as bundles of tubes.
PlantParts BuildMetaballBranches(const VegetalParams& params, int seed);
