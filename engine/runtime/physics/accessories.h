#pragma once

// Hats, weapons and clothes: objects of their own that move with the bones of a figure.

struct ObjectPlace;
struct SceneRecord;

struct AccessoryOptions {
    bool allVertices =
        false;              // of the figure may lend their bones; else those in the accessory's box
    bool bothSides = false; // also those in front of the accessory's surface
    const ObjectPlace* place = nullptr; // where the accessory is worn; null: where it is
};

// World objects, both with bones. Each vertex of the accessory takes the bones of the nearest
// vertex of the figure. False: the accessory has not exactly one bone, and stays as it is.
[[nodiscard]] bool BindPropToBonesTree(SceneRecord& scene, int accessory, int figure,
                                       const AccessoryOptions& options = {});
// The whole accessory takes this bone; negative: the one with the nearest pivot.
[[nodiscard]] bool BindPropToBone(SceneRecord& scene, int accessory, int figure, int bone,
                                  const ObjectPlace* place = nullptr);
