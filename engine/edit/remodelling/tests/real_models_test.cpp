// Every operation on meshes that others have made: open, closed, tiny, huge, with seams and with
// faces that share edges in threes. BRACKFEN_MODEL_RESULTS=FOLDER saves the results as OBJ files.

#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>

#include "engine/edit/files/model_reading.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/vertex_places.h"
#include "engine/modeller/deforming/cylindrical_warp.h"
#include "engine/modeller/deforming/orienting.h"
#include "engine/modeller/deforming/tile_borders.h"
#include "engine/modeller/modelling/border_flattening.h"
#include "engine/modeller/modelling/extrusion.h"
#include "engine/modeller/modelling/mesh_cleaning.h"
#include "engine/modeller/modelling/quick_nurbs.h"
#include "engine/modeller/modelling/reducing.h"
#include "engine/modeller/modelling/thickness.h"
#include "engine/modeller/modelling/unseen_faces.h"
#include "engine/modeller/remeshing/voxel_surface.h"
#include "engine/modeller/surfacing/remeshed_surfaces.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

struct MeshOperation {
    const char* name;
    Mesh (*run)(const Object3D& source); // null: there was nothing to do
    bool keepsClosed = true;
};

template <int percent, ReduceProfile profile>
Mesh Reduce(const Object3D& source) {
    return ReduceFaces(source, percent, profile);
}

template <NurbsDivision division>
Mesh Smooth(const Object3D& source) {
    return QuickNurbsSmooth(source, division);
}

Mesh Extrude(const Object3D& source) {
    Mesh copy = DuplicateObject3D(source);
    for (int i = 0; i < FaceCount(*copy) / 3; i++) {
        copy->faces[i].mark = 1;
    }
    ExtrudeFaces(*copy);
    return copy;
}

Mesh Thicken(const Object3D& source) {
    return AddThickness(source, 1);
}

Mesh RoundBack(const Object3D& source) {
    Mesh copy = DuplicateObject3D(source);
    return VolumThickness(*copy, {.axis = 1}) ? std::move(copy) : nullptr;
}

Mesh FromVoxels(const Object3D& source) {
    return BuildVoxelSurface(source, {.n = 100});
}

Mesh Optimize(const Object3D& source) {
    return OptimizeObject(source);
}

Mesh CleanLarge(const Object3D& source) {
    return CleanFacesAtScale(source, 15);
}

template <bool thorough>
Mesh DropBadFaces(const Object3D& source) {
    return RemoveBadFaces(source, thorough);
}

Mesh DropDoubles(const Object3D& source) {
    Mesh copy = DuplicateObject3D(source);
    return RemoveDoubleFaceArtefacts(*copy) ? std::move(copy) : nullptr;
}

Mesh MakeLens(const Object3D& source) {
    return CompleteThickness(source, 1, false);
}

template <bool oriented>
Mesh Flatten(const Object3D& source) {
    Mesh copy = DuplicateObject3D(source);
    return (oriented ? FlattenEdgesOriented : FlattenEdges)(*copy, {}) ? std::move(copy) : nullptr;
}

Mesh DropUnseen(const Object3D& source) {
    Mesh copy = DuplicateObject3D(source);
    const std::vector<Mat4> views = ViewsFromSide(0, 0, 0);
    return DeleteUnseenFaces(*copy, std::span(views).first(5), 0) ? std::move(copy) : nullptr;
}

Mesh KeepExterior(const Object3D& source) {
    Mesh copy = DuplicateObject3D(source);
    MarkExteriorFaces(*copy, 1);
    for (ObjectFace& face : copy->faces) {
        face.tag = face.mark;
    }
    return ExtractTaggedFaces(*copy, 1);
}

Mesh Bend(const Object3D& source) {
    Mesh copy = DuplicateObject3D(source);
    return CylindricalWarp(*copy, {.angleDegrees = 180}) ? std::move(copy) : nullptr;
}

template <void (*change)(Object3D&)>
Mesh Changed(const Object3D& source) {
    Mesh copy = DuplicateObject3D(source);
    change(*copy);
    return copy;
}

void FitBorders(Object3D& mesh) {
    FitBordersToBounds(mesh, false);
}

// As it is seen where it hides itself least.
void TurnIntoLeastOverlap(Object3D& mesh) {
    const Mat4 turn = FindLeastOverlapTurn(mesh);
    BakeMatricesIntoObject(mesh, turn, turn);
}

constexpr MeshOperation operations[] = {
    {"bend", Bend},
    {"borders_fit", Changed<MakeBordersFit>, false},
    {"borders_straight", Changed<FitBorders>, false},
    {"groups_level", Changed<InsideOrientationVertical>, false},
    {"least_overlap", Changed<TurnIntoLeastOverlap>},
    {"lens", MakeLens},
    {"flatten", Flatten<false>},
    {"flatten_oriented", Flatten<true>},
    {"unseen", DropUnseen, false},
    {"exterior", KeepExterior, false},
    {"optimize", Optimize},
    {"oef", CleanLarge},
    {"def", DropBadFaces<true>},
    {"degen", DropBadFaces<false>},
    {"buggy", CleanBuggyFaces},
    {"doubles", DropDoubles},
    {"reduce", Reduce<50, ReduceProfile::KeepBorders>},
    {"reduce_edges", Reduce<20, ReduceProfile::WithBorders>},
    {"nurbs", Smooth<NurbsDivision::Nine>},
    {"nurbs_low", Smooth<NurbsDivision::Four>},
    {"extrude", Extrude},
    {"thickness", Thicken},
    {"round_back", RoundBack, false},
    {"voxels", FromVoxels},
};

// Edges with more faces on one side than on the other.
int CountOpenEdges(const Object3D& object) {
    const std::vector<int> places = FindVertexPlaces(object);
    std::map<std::pair<int, int>, int> balance;
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int from = places[Corner(face, edge)], to = places[Corner(face, (edge + 1) % 3)];
            balance[std::minmax(from, to)] += from < to ? 1 : from > to ? -1 : 0;
        }
    }
    return static_cast<int>(
        std::ranges::count_if(balance, [](const auto& edge) { return edge.second != 0; }));
}

void Save(const Object3D& object, const std::string& name) {
    if (const char* folder = std::getenv("BRACKFEN_MODEL_RESULTS")) {
        std::ofstream file(std::filesystem::path(folder) / (name + ".obj"));
        for (const ObjectVertex& vertex : object.vertices) {
            file << "v " << vertex.x << ' ' << -vertex.y << ' ' << vertex.z << '\n';
        }
        for (const ObjectFace& face : object.faces) {
            file << "f " << face.n0 + 1 << ' ' << face.n1 + 1 << ' ' << face.n2 + 1 << '\n';
        }
    }
}

Mesh ReadWholeModel(const std::string& path) {
    const ModelImport model = ReadModelOrProject(path);
    auto whole = std::make_unique<Object3D>();
    for (const ModelNode& node : model.scene.nodes) {
        MergeObjectInto(*whole, node.object.get());
    }
    ComputeVertexNormals(*whole);
    return whole;
}

class RealModels : public testing::TestWithParam<const char*> {};

} // namespace

TEST_P(RealModels, ComeOutSound) {
    const std::string path = std::string("/usr/share/assimp/models/") + GetParam();
    if (!std::filesystem::exists(path)) {
        GTEST_SKIP() << "The package assimp-testmodels is not installed.";
    }
    const Mesh model = ReadWholeModel(path);
    ASSERT_GT(FaceCount(*model), 0) << ReadModelOrProject(path).error;
    for (const float size : {1.0f, 0.001f, 1000.0f}) {
        const Mesh source = DuplicateObject3D(*model);
        ScaleVertexPositions(*source, size / ObjectRadius(*model));
        const int openBefore = CountOpenEdges(*source);
        for (const MeshOperation& operation : operations) {
            SCOPED_TRACE(testing::Message() << operation.name << " at the size " << size);
            const Mesh result = operation.run(*source);
            if (result == nullptr) {
                continue;
            }
            EXPECT_GT(FaceCount(*result), 0);
            for (const ObjectVertex& vertex : result->vertices) {
                ASSERT_TRUE(std::isfinite(vertex.x + vertex.y + vertex.z + vertex.u + vertex.v));
                ASSERT_LT(Vec3Length(Position(vertex)), 4 * size);
            }
            for (const ObjectFace& face : result->faces) {
                ASSERT_GE(std::min({face.n0, face.n1, face.n2}), 0);
                ASSERT_LT(std::max({face.n0, face.n1, face.n2}), VertexCount(*result));
            }
            if (openBefore == 0 && operation.keepsClosed) {
                EXPECT_EQ(CountOpenEdges(*result), 0);
            }
            if (size == 1) {
                Save(*result,
                     std::filesystem::path(GetParam()).stem().string() + "_" + operation.name);
            }
        }
    }
}

// Parts of the surface that look inward would take from the volume.
TEST(RealModelSurfaces, PivotedSurfacesLookOutwardEverywhere) {
    const std::string path = "/usr/share/assimp/models/OBJ/spider.obj";
    if (!std::filesystem::exists(path)) {
        GTEST_SKIP() << "The package assimp-testmodels is not installed.";
    }
    const Mesh model = ReadWholeModel(path);
    for (const int cells : {15, 25, 40, 60}) {
        const Mesh pivoted = ReconstructPointCloudSurface(
            *model, {.cells = cells, .growth = SurfaceGrowth::BallPivoting});
        ASSERT_NE(pivoted, nullptr);
        EXPECT_GT(EnclosedVolume(*pivoted), 0.9 * EnclosedVolume(*model)) << cells << " cells";
    }
}

INSTANTIATE_TEST_SUITE_P(Assimp, RealModels,
                         testing::Values("OBJ/spider.obj", "STL/Wuson.stl",
                                         "STL/sphereWithHole.stl", "PLY/cube_uv.ply",
                                         "MD2/faerie.md2", "3DS/fels.3ds", "OBJ/box.obj"));
