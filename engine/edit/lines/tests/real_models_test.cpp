// The operations of modelling on models that others made: open, with many parts, skinned, tiny and
// huge. They may refuse, but must not damage anything.

#include <gmock/gmock.h>

#include <filesystem>

#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/edit/files/model_placing.h"
#include "engine/edit/lines/operation_lines.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/edit/textures/painting_preparation.h"
#include "engine/geometry/surface.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/scene/object_tables.h"
#include "engine/shapes/primitives.h"

namespace {

const std::string modelsFolder = "/usr/share/assimp/models/";

struct Solid {
    bool isClosed = false;
    double volume = 0, area = 0;
};

Solid Measure(const std::vector<const Object3D*>& meshes) {
    Object3D all;
    for (const Object3D* mesh : meshes) {
        const auto shape = DuplicateObject3D(*mesh);
        BakeObjectTransform(*shape);
        if (mesh->status != roomStatus) {
            InvertFaceOrientationAndNormals(*shape); // stored inside out
        }
        MergeObjectInto(all, shape.get());
    }
    Solid solid;
    for (const ObjectFace& face : all.faces) {
        const auto [a, b, c] = FaceCorners(all, face);
        solid.area += Vec3Length(Cross(b - a, c - a)) / 2;
    }
    const Surface surface = MakeSurface(all);
    solid.isClosed = surface.isClosed;
    solid.volume = EnclosedVolume(surface);
    return solid;
}

// Of open meshes, too: the volume is that of pyramids over the faces.
Solid MeasureFromOrigin(const Object3D& mesh) {
    Solid solid;
    for (const ObjectFace& face : mesh.faces) {
        const auto [a, b, c] = FaceCorners(mesh, face);
        const Vec3 normal = Cross(b - a, c - a);
        solid.area += Vec3Length(normal) / 2;
        solid.volume += Vec3Dot(a, normal) / 6;
    }
    return solid;
}

} // namespace

class RealModels : public EditTest {
protected:
    void SetUp() override {
        if (!std::filesystem::exists(modelsFolder)) {
            GTEST_SKIP() << "The package assimp-testmodels is not installed.";
        }
    }

    // The whole model as one world object, and a solid box of its size around one of its corners.
    void Start(const std::string& file) {
        DeleteAllWorldObjects(scene);
        DeleteAllAddedObjects(scene);
        scene.editTargetAdded = scene.multiSelectMode = false;
        const ModelImportOptions options = {.importTextures = false, .importMergeAll = true};
        ASSERT_TRUE(IsDone(RunToEnd(edit, [&](Edit& run) {
            return ImportWholeModels(run, {modelsFolder + file}, options);
        })));
        const Object3D& model = Mesh({false, 0});
        const auto [low, high] = VertexBounds(model);
        const Vec3 size = high - low;
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, size.x, size.y, size.z);
        ComputeVertexNormals(*box);
        InvertFaceOrientationAndNormals(*box);
        box->status = solidStatus;
        PutObject(*box, {Transformed(low + size * 0.11f, StandingPlacement(model)), {}});
        AddWorldObject(scene, std::move(box));
        scene.selectedObjectIndex = {0, 1};
    }

    Solid MeasureObjects(const std::vector<int>& objects) {
        std::vector<const Object3D*> meshes;
        for (const int object : objects) {
            meshes.push_back(&Mesh({false, object}));
            EXPECT_FALSE(HasInvalidGeometry(*meshes.back()));
        }
        EXPECT_EQ(FindSceneFaults(scene), "");
        return Measure(meshes);
    }

    Outcome Run(VolumeBoolean kind) {
        return RunToEnd(edit, [&](Edit& run) { return BooleanOperation(run, {.kind = kind}); });
    }
};

TEST_F(RealModels, Booleans) {
    struct Case {
        const char* file;
        bool isClosed;
    };
    for (const Case& c :
         {Case{"OBJ/spider.obj", false}, Case{"FBX/spider.fbx", false},
          Case{"X/Testwuson.X", false}, Case{"OBJ/regr01.obj", false}, Case{"3DS/fels.3ds", true},
          Case{"STL/3DSMaxExport.STL", true}, Case{"PLY/cube.ply", true}}) {
        SCOPED_TRACE(c.file);
        Start(c.file);
        const Solid model = MeasureObjects({0}), box = MeasureObjects({1});
        EXPECT_EQ(model.isClosed, c.isClosed);
        ASSERT_TRUE(IsDone(Run(VolumeBoolean::Split)));
        const Solid split = MeasureObjects({0, 2});
        EXPECT_EQ(split.isClosed, c.isClosed);
        EXPECT_NEAR(split.area, model.area, 1e-3 * model.area);

        Start(c.file);
        ASSERT_TRUE(IsDone(Run(VolumeBoolean::Add)));
        const Solid sum = MeasureObjects({0, 1});
        Start(c.file);
        ASSERT_TRUE(IsDone(Run(VolumeBoolean::Sub)));
        const Solid difference = MeasureObjects({0, 1});
        // Open models may come out closed, when their holes lie in the box.
        EXPECT_TRUE(!c.isClosed || (sum.isClosed && difference.isClosed));
        if (sum.isClosed && difference.isClosed) { // a + b = (a without b) + b
            EXPECT_NEAR(sum.volume, difference.volume + box.volume, 1e-3 * sum.volume);
            EXPECT_LT(difference.volume, model.volume);
        }
    }
}

// Its details are small next to it, and tiny on a small copy.
TEST_F(RealModels, SmallOnesKeepTheirShapeWhenTheyAreCleaned) {
    const auto line = [&](const char* text) {
        EXPECT_THAT(RunOperationLines(edit, std::vector<std::string>{text}), testing::IsEmpty());
    };
    for (const char* operation : {"COPLANARS", "REMESH", "OPTIMIZE", "painting"}) {
        for (const float size : {0.01f, 0.1f, 1.0f}) {
            SCOPED_TRACE(testing::Message() << operation << " at the size " << size);
            Start("Collada/COLLADA.dae");
            Object3D& mesh = Mesh({false, 0});
            const auto [low, high] = VertexBounds(mesh);
            ScaleVertexPositions(mesh, size / Vec3Length(high - low));
            ComputeVertexNormals(mesh);
            const int faces = FaceCount(mesh);
            const Solid before = MeasureFromOrigin(mesh);
            if (operation == std::string_view("painting")) {
                ASSERT_TRUE(IsDone(RunToEnd(edit, [](Edit& run) {
                    return PrepareObjectForPainting(run, {.mapping = true});
                })));
            } else {
                line(operation);
            }
            const Solid after = MeasureFromOrigin(Mesh({false, 0}));
            EXPECT_LT(FaceCount(Mesh({false, 0})), faces);
            EXPECT_NEAR(after.area / before.area, 1, 1e-3);
            EXPECT_NEAR(after.volume / before.volume, 1, 1e-3);
        }
    }
}

// Each line begins with the first tenth of the faces or vertices selected.
TEST_F(RealModels, SelectionsAndEditsOfParts) {
    constexpr const char* ofFaces[] = {"COOXPOS WHOLE SHIFT", "NORMYNEG",
                                       "SETTAG110 5",         "SETTAGNORMALRADIUS",
                                       "SETTAGALPHA",         "VERTICES CLOSE FACES",
                                       "SORTING RECURS",      "SORTING ALEA",
                                       "SELECT CONTOURS",     "DOUBLE",
                                       "FACES DEL",           "ALPHATESS"};
    constexpr const char* ofVertices[] = {"VERTICES MERGE SINGLE", "VERTICES SPLIT",
                                          "VERTICES DUPLICATE", "DISPATCHVERTICES"};
    const auto run = [&](const char* file, const char* line, bool selectsFaces) {
        SCOPED_TRACE(std::string(file) + ": " + line);
        Start(file);
        scene.faceSelectMode = selectsFaces;
        scene.vertexSelectMode = !selectsFaces;
        Object3D& mesh = Mesh({false, 0});
        for (int i = 0; i < FaceCount(mesh); i++) {
            mesh.faces[i].mark = 10 * i < FaceCount(mesh) ? 1 : 0;
        }
        for (int i = 0; i < VertexCount(mesh); i++) {
            mesh.vertices[i].keyFlag = 10 * i < VertexCount(mesh) ? 1 : 0;
        }
        EXPECT_THAT(RunOperationLines(edit, std::vector<std::string>{line}), testing::IsEmpty());
        MeasureObjects({0});
    };
    for (const char* file : {"OBJ/spider.obj", "X/Testwuson.X", "3DS/fels.3ds", "PLY/cube.ply"}) {
        for (const char* line : ofFaces) {
            run(file, line, true);
        }
        for (const char* line : ofVertices) {
            run(file, line, false);
        }
    }
}
