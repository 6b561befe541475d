#include "engine/scene/vegetation_object.h"

#include <bit>

VegetationShape ShapeOf(const VegetalParams& params) {
    const auto bits = [](auto value) { return std::bit_cast<uint32_t>(value); };
    return {bits(params.depth),    bits(params.height),   bits(params.scale),
            bits(params.strength), bits(params.leaf),     bits(params.sizeLeaf),
            bits(params.lod),      bits(params.distort),  bits(params.noding),
            bits(params.size),     bits(params.leafLevel)};
}

void ShareVegetationMeshes(VegetationObject& plant, const VegetationObject& source) {
    plant.levelMeshes = source.levelMeshes;
    plant.levelBuffers = source.levelBuffers;
    plant.leafBoxMin = source.leafBoxMin;
    plant.leafBoxMax = source.leafBoxMax;
    plant.boxMin = source.boxMin;
    plant.boxMax = source.boxMax;
    plant.worldBoxValid = false;
    plant.shared = true;
}
