// Operations treat an instance as they treat a copy of its source in its place.

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/objects/alignment.h"
#include "engine/edit/objects/arrangement.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/merging.h"
#include "engine/edit/objects/positioning.h"
#include "engine/edit/objects/scene_scaling.h"
#include "engine/edit/objects/transforming.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/shown_shapes.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

struct TwinCase {
    const char* name;
    Outcome (*run)(Edit& edit);
    ObjectRef current = Sample::follower, second = Sample::instance;
    bool marksBoth = false;
};

void PrintTo(const TwinCase& row, std::ostream* out) {
    *out << row.name;
}

constexpr TwinCase twinCases[] = {
    {"Align", [](Edit& edit) { return AlignSecondObject(edit, {.axis = 1, .largest = true}); }},
    {"AlignToInstance",
     [](Edit& edit) { return AlignSecondObject(edit, {.axis = 1, .largest = true}); },
     Sample::instance, Sample::follower},
    {"Turn",
     [](Edit& edit) {
         return RotateSelection(edit, {0, 0, 90}, {});
     },
     Sample::follower, Sample::instance, true},
    {"Spread",
     [](Edit& edit) {
         return GrowSelection(edit, {1, 1, 1}, {.enter = true});
     },
     Sample::follower, Sample::instance, true},
    {"Grid", ArrangeOnGrid, Sample::follower, Sample::instance, true},
    {"NewObjectOnGround",
     [](Edit& edit) {
         edit.bench.generateParameters.placement = Placement::Ground;
         return CreatePrimitive(edit, PrimitiveOfMenu(edit, Primitive::Cube));
     },
     Sample::instance},
    {"AddToSelected", [](Edit& edit) { return AddSecondToCurrent(edit, false); }},
    {"Interpolate", InterpolateObjects, Sample::instance, Sample::crate},
    {"CentreScene", [](Edit& edit) { return CentreScene(edit, true); }},
    {"PlaceBeside",
     [](Edit& edit) {
         const Vec3 place = PlaceOf(ObjectOf(edit.scene, Sample::instance)).position;
         return PlaceReplicate(edit, place + Vec3{-1.5f, 0, 0}, {.snapsX = true});
     }},
};

// What is seen of all objects.
std::string ListShapes(SceneRecord& scene) {
    std::string list;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            const ObjectBounds box = BoundsInWorld(scene, object);
            list += Joined(added ? "added " : "world ", object.index, ": ",
                           FaceCount(MeshOf(scene, object)), " faces");
            for (const float side :
                 {box.min.x, box.min.y, box.min.z, box.max.x, box.max.y, box.max.z}) {
                list += " " + FormatFixed(side + 0.0005f, 2);
            }
            list += "\n";
        }
    }
    return list;
}

class InstanceTwins : public testing::TestWithParam<TwinCase> {};

std::string ShapesAfter(const TwinCase& row, bool isInstance) {
    SceneRecord scene;
    Workbench bench;
    FillSampleScene(scene);
    FillSampleWorkbench(bench);
    ObjectOf(scene, Sample::crate).vertices[0].y -= 1; // no longer the same from all sides
    ObjectOf(scene, Sample::instance).rx = 40;
    if (!isInstance) {
        GiveOwnShape(scene, Sample::instance);
    }
    ComputeAddedObjectBounds(scene);
    MakeCurrent(scene, row.second);
    MakeCurrent(scene, row.current);
    scene.multiSelectMode = row.marksBoth;
    StateOf(scene, row.current).selected = StateOf(scene, row.second).selected = row.marksBoth;
    Edit edit = {scene, bench};
    EXPECT_TRUE(IsDone(row.run(edit)));
    return ListShapes(scene);
}

TEST_P(InstanceTwins, LookAlikeAfterwards) {
    EXPECT_EQ(ShapesAfter(GetParam(), true), ShapesAfter(GetParam(), false));
}

INSTANTIATE_TEST_SUITE_P(Objects, InstanceTwins, testing::ValuesIn(twinCases),
                         [](const auto& info) { return std::string(info.param.name); });

} // namespace
