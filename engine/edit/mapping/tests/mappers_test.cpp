#include "engine/edit/mapping/mappers.h"

#include <algorithm>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/mapping/part_fitting.h"
#include "engine/modeller/mapping/region_atlas.h"
#include "engine/scene/object_tables.h"
#include "engine/shapes/spheres.h"

class MappedObjects : public EditTest {};

// Their maps have seams, which nobody sees.
TEST_F(MappedObjects, BallsStaySmooth) {
    struct Case {
        const char* name;
        std::function<Outcome(Edit&)> run;
    };
    for (const Case& c : {Case{"maps of the faces", SetVertexMaps},
                          Case{"fitted parts", FitFaceGroupsByTextureEdges}}) {
        SCOPED_TRACE(c.name);
        auto mesh = std::make_unique<Object3D>();
        CreateSphereMeshClosed(*mesh, 2, 12);
        MapRegionsToAtlas(*mesh, 0.01f);
        const std::optional<ObjectRef> ball = AddNewObject(scene, false, std::move(mesh));
        ASSERT_TRUE(ball);
        MakeCurrent(scene, *ball);
        ASSERT_TRUE(IsDone(SetFaceMaps(edit)));
        const std::vector<ObjectVertex> before = Mesh(*ball).vertices;
        ASSERT_TRUE(IsDone(RunToEnd(edit, c.run)));
        EXPECT_TRUE(std::ranges::equal(
            Mesh(*ball).vertices, before,
            [](const auto& a, const auto& b) { return Vec3Length(a.normal - b.normal) < 0.01f; }));
    }
}

TEST_F(MappedObjects, InstancesRefuseProjections) {
    FillSampleScene(scene);
    MakeCurrent(scene, Sample::follower);
    MakeCurrent(scene, Sample::instance);
    EXPECT_EQ(ProjectMapping(edit).kind, OutcomeKind::Refused);
}
