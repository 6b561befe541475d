// At the coordinates of a map numbers are rounded to half a unit. What commands build there must be
// the same as near 0 0 0.

#include "editor/commands/tests/command_fixture.h"
#include "engine/mesh/measures.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/shown_shapes.h"
#include "engine/scene/updating/scene_update.h"

namespace {

constexpr Vec3 mapPlace = {457812, 0, 5428340};
constexpr ObjectRef ball = {false, 0}, block = {false, 1};

class FarPlaces : public CommandTest {
protected:
    // A ball, the current object, and a block that cuts it. Both are turned.
    void StartAt(const Vec3& place) {
        StartWithSample();
        std::vector<ObjectRef> others = AllObjects(Scene(), true);
        std::ranges::copy_if(
            AllObjects(Scene(), false), std::back_inserter(others),
            [](ObjectRef object) { return object != Sample::ball && object != Sample::block; });
        DeleteObjects(Scene(), others);
        PutObject(Mesh(ball), {place, {17, 35, -12}});
        PutObject(Mesh(block), {place + Vec3{0.5f, 0, 1}, {-20, 5, 40}});
        MakeCurrent(Scene(), block);
        MakeCurrent(Scene(), ball);
        UpdateScene(Scene());
    }

    // The length of all edges, and the way to all vertices.
    std::array<double, 2> MeasureFrom(const Vec3& place) {
        std::array<double, 2> sums = {};
        for (const bool added : {false, true}) {
            for (const ObjectRef object : AllObjects(Scene(), added)) {
                const std::vector<Vec3> points = PointsInWorld(Scene(), object, place);
                for (const ObjectFace& face : MeshOf(Scene(), object).faces) {
                    sums[0] += Vec3Length(points[face.n1] - points[face.n0]) +
                               Vec3Length(points[face.n2] - points[face.n1]);
                }
                for (const Vec3& point : points) {
                    sums[1] += Vec3Length(point);
                }
            }
        }
        return sums;
    }
};

} // namespace

TEST_F(FarPlaces, CommandsBuildTheSame) {
    struct Case {
        const char* name;
        int command;
        bool takesBoth = false;
    };
    constexpr Case cases[] = {
        {"added to selected", 285},
        {"fitted", 16243},
        {"shifted to fit", 16292},
        {"broken", 57024},
        {"broken over another", 57217},
        {"scattered", 57161},
        {"overdose", 15723},
        {"populated", 57101},
        {"grass", 57150},
        {"fur", 57133},
        {"voxels", 15661},
        {"impostor texture", 16338, true},
        {"flattened", 629},
        {"flattened parts", 16450},
        {"replicates", 15670},
        {"grid", 549},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        std::array<double, 2> near = {};
        for (const Vec3& place : {Vec3(), mapPlace}) {
            StartAt(place);
            Scene().multiSelectMode = c.takesBoth;
            for (const ObjectRef object : {ball, block}) {
                StateOf(Scene(), object).selected = true;
            }
            const std::array<double, 2> before = MeasureFrom(place);
            RunToItsEnd(*FindCommand(c.command), LeaveBy::Ok);
            const std::array<double, 2> sums = MeasureFrom(place);
            EXPECT_NE(sums, before);
            near = place == Vec3() ? sums : near;
            for (int i = 0; i < 2; i++) {
                EXPECT_NEAR(sums[i] / near[i], 1, 1e-3);
            }
            TakeMessages();
        }
    }
}
