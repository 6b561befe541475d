#include "engine/edit/meshes/border_joins.h"

#include <cmath>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/meshes/fusion_merge.h"
#include "engine/geometry/surface.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

class BorderJoins : public EditTest {
protected:
    // Solids are stored inside out.
    int AddSolid(std::unique_ptr<Object3D> mesh, const Vec3& place) {
        ComputeVertexNormals(*mesh);
        InvertFaceOrientationAndNormals(*mesh);
        mesh->status = solidStatus;
        PutObject(*mesh, {place, {}});
        return AddWorldObject(scene, std::move(mesh));
    }

    void Select(int current, int second) {
        scene.editTargetAdded = scene.multiSelectMode = false;
        scene.selectedObjectIndex = {current, second};
    }

    // Of the solids as one surface; 0: it is open.
    double VolumeOf(const std::vector<int>& objects) {
        Object3D all;
        for (const int object : objects) {
            const auto shape = DuplicateObject3D(Mesh({false, object}));
            BakeObjectTransform(*shape);
            MergeObjectInto(all, shape.get());
        }
        const Surface surface = MakeSurface(all);
        return surface.isClosed ? -EnclosedVolume(surface) : 0;
    }
};

// The upper side of a cube gives way to a box that is open below.
TEST_F(BorderJoins, ABankObjectTakesThePlaceOfFaces) {
    for (const JunctionSource source : {JunctionSource::Bank2, JunctionSource::SecondObject}) {
        auto cube = std::make_unique<Object3D>(), box = std::make_unique<Object3D>();
        CreateBoxMeshShared(*cube, 4, 4, 4);
        for (ObjectFace& face : cube->faces) {
            const auto corners = FaceCorners(*cube, face);
            face.mark = corners[0].y < 0 && corners[1].y < 0 && corners[2].y < 0 ? 1 : 0;
        }
        CreateBoxMeshShared(*box, 2, 2, 2);
        std::erase_if(box->faces, [&](const ObjectFace& face) {
            const auto corners = FaceCorners(*box, face);
            return corners[0].y > 0 && corners[1].y > 0 && corners[2].y > 0;
        });
        ComputeVertexNormals(*box);
        bench.banks->bankObjects[1] = DuplicateObject3D(*box);
        const int body = AddSolid(std::move(cube), {100, 0, 0});
        const int top = AddSolid(std::move(box), {100, -5, 0});
        Mesh({false, body}).booleanSource = DuplicateObject3D(Mesh({false, body}));
        Select(body, top);
        scene.faceSelectMode = true;
        const int count = WorldObjectCount(scene);
        ASSERT_TRUE(IsDone(JunctionFaces(edit, source)));
        ASSERT_EQ(WorldObjectCount(scene), count + 1);
        EXPECT_EQ(Mesh({false, body}).booleanSource, nullptr); // it has the upper side
        if (source == JunctionSource::SecondObject) {
            EXPECT_NEAR(VolumeOf({body, top, count}), 64 + 8 + 2 * (16 + 4 + 8) / 3.0, 1);
        } else {
            EXPECT_NEAR(VolumeOf({body, count}), 64 + 8 + 0.2 * (16 + 4 + 8) / 3, 1);
            EXPECT_LT(Mesh({false, count}).y, -2);
        }
    }
}

TEST_F(BorderJoins, FusedBallsEncloseOneVolume) {
    auto a = std::make_unique<Object3D>(), b = std::make_unique<Object3D>();
    CreateSphereMesh(*a, 2, 16);
    CreateSphereMesh(*b, 2, 16);
    const int first = AddSolid(std::move(a), {100, 0, 0});
    const int second = AddSolid(std::move(b), {102.7f, 0.4f, 0});
    Select(first, second);
    for (const int ball : {first, second}) {
        Mesh({false, ball}).booleanSource = DuplicateObject3D(Mesh({false, ball}));
    }
    const int junction = WorldObjectCount(scene);
    const Outcome outcome = RunToEnd(edit, [](Edit& run) { return FusionMerge(run, false); });
    ASSERT_EQ(outcome.message, "");
    for (const int ball : {first, second}) {
        EXPECT_EQ(Mesh({false, ball}).booleanSource, nullptr); // it has what the balls share
    }
    EXPECT_NEAR(std::abs(VolumeOf({first, second, junction})), 61, 3);
    EXPECT_EQ(CurrentObject(scene), (ObjectRef{false, first}));
}
