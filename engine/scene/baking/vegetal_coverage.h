#pragma once

// What a plant covers: a square picture of its shadow.

#include <cstdint>
#include <vector>

struct SceneRecord;

// 0 where light passes, 255 where the plant is. As the sun sees it while vegetalSunShadows is on,
// else its leaves from above. Nothing: there is no such plant, or it has no mesh.
std::vector<uint8_t> RasteriseVegetalShadow(const SceneRecord& scene, int vegetal, int size);
