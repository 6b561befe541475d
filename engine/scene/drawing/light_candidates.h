#pragma once

// Each lamp draws the scene several times, and reaches little of it. While many lamps are drawn,
// this tells the loops over objects and clones which ones are worth a look.

#include <array>
#include <optional>
#include <vector>

#include "engine/scene/drawing/scene_pass.h"

enum class SceneTable : uint8_t { World, Added, Clones };

// Serves the pass and its copies while it lives. Meanwhile only scripts may change the scene, or
// what is seen of it. Scenes that are drawn inside the pass's scene are left to the loops.
class LightCandidates {
public:
    explicit LightCandidates(ScenePass& pass) : ofPass(pass.candidates, this) {}

    // Before the loops of a pass.
    void ChooseFor(const ScenePass& pass);
    // See NextCandidate.
    int Next(const ScenePass& pass, SceneTable table, int previous) const;

private:
    // What is seen or throws shadows, side by side.
    struct Thing {
        Vec3 place;
        float radius;
        ObjectLights lights;
        int number;
    };
    struct Table {
        std::vector<Thing> things;
        std::vector<int> chosen; // their numbers, ascending
    };
    struct Lamp {
        LightReach reach;
        int number;
        Vec3 position;
        float range;

        bool operator==(const Lamp&) const = default;
    };

    void ListThings(const SceneRecord& scene);

    ScopedValue<LightCandidates*> ofPass;
    std::array<Table, 3> tables;
    std::vector<int> pointClouds;     // world objects that any lamp may reach
    std::optional<uint64_t> listedAt; // the scriptRunCount that the things are true for
    std::optional<Lamp> chosenFor;
};

// The next number in the table that the pass's light may reach; begin with -1. It may lie beyond
// the table's end. Without LightCandidates, and after a script has run, it is simply the next one.
inline int NextCandidate(const ScenePass& pass, const SceneRecord& scene, SceneTable table,
                         int previous) {
    const bool hasCandidates = pass.candidates != nullptr && &scene == &pass.scene;
    return hasCandidates ? pass.candidates->Next(pass, table, previous) : previous + 1;
}
