#pragma once

// Texts that list a scene as it is stored, for people and for their own programs.

#include <cstdint>
#include <vector>

struct SceneRecord;

// The sides and angles of each face of the world objects.
std::vector<uint8_t> WriteFaceMeasures(SceneRecord& scene);

// All objects with their baked copies and keys, the lights, and the number of lightmap tiles.
std::vector<uint8_t> WriteSceneText(SceneRecord& scene);
// Its companion. Of each tile: i32 cells a side | RGBA pixels
std::vector<uint8_t> WriteLightmapTiles(const SceneRecord& scene);

// Arrays in the language C.
std::vector<uint8_t> WriteCHeaderScene(SceneRecord& scene);
