#pragma once

// For tests of operations: a small scene that has everything, and an Edit of it.

#include <gtest/gtest.h>

#include <span>

#include "engine/edit/core/edit.h"
#include "engine/edit/core/workbench.h"
#include "engine/scene/scene_record.h"

// Every mesh has selected faces and vertices. All have texture 0, which has a bump map, but the
// ball, which has texture 1 with transparent pixels.
namespace Sample {
constexpr ObjectRef room = {false, 0};   // around all others; looks inward
constexpr ObjectRef ball = {false, 1};   // solid, and current
constexpr ObjectRef block = {false, 2};  // solid; cuts the ball, and is the second object
constexpr ObjectRef ground = {false, 3}; // an open grid; exterior
constexpr ObjectRef morph = {false, 4};  // has two vertex keys
constexpr ObjectRef figure = {false, 5}; // has three bones and a pose
constexpr ObjectRef cloud = {false, 6};  // points without faces

constexpr ObjectRef crate = {true, 0};    // has a level of detail
constexpr ObjectRef instance = {true, 1}; // of the crate
constexpr ObjectRef follower = {true, 2}; // linked to the crate
constexpr ObjectRef flag = {true, 3};     // has two vertex keys
constexpr ObjectRef tag = {true, 4};      // a marker
} // namespace Sample

// Three in a row from y = 1 to -1, the first of which is the root.
std::unique_ptr<Skeleton> MakeUprightBones();

// Of an empty scene; it also gets two lamps and two keyframes.
void FillSampleScene(SceneRecord& scene);
// All banks, the replicate and a shape path.
void FillSampleWorkbench(Workbench& bench);

// What a user may have selected in the sample scene when he gives a command.
struct SampleSelection {
    const char* name;
    void (*select)(SceneRecord& scene);
};
std::span<const SampleSelection> SampleSelections();

// A line for each thing that no operation may leave: corners beyond the vertices, keys of another
// length, places that are no numbers, bones and objects that don't exist.
std::string FindSceneFaults(const SceneRecord& scene);

// No device shows its scene.
class EditTest : public testing::Test {
protected:
    EditTest();
    void TearDown() override;

    Object3D& Mesh(ObjectRef object) { return ObjectOf(scene, object); }

    SceneRecord scene;
    Workbench bench;
    OperationJournal journal;
    Edit edit = {scene, bench, &journal};
};
