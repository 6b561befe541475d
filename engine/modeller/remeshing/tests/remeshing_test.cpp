#include <gtest/gtest.h>

#include <chrono>
#include <cmath>
#include <map>
#include <random>
#include <thread>

#include "engine/geometry/surface.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/face_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/remeshing/axis_voxels.h"
#include "engine/modeller/remeshing/cloud_volume.h"
#include "engine/modeller/remeshing/regrouped_textures.h"
#include "engine/modeller/remeshing/texture_transfer.h"
#include "engine/modeller/remeshing/voxel_surface.h"
#include "engine/shapes/primitives.h"

namespace {

void AddBox(Object3D& object, const Vec3& min, const Vec3& max) {
    Object3D box;
    const Vec3 size = max - min, middle = (min + max) * 0.5f;
    CreateBoxMesh(box, size.x, size.y, size.z);
    if (EnclosedVolume(box) < 0) {
        InvertFaceOrientationAndNormals(box);
    }
    Vec3 centre;
    ObjectBoundsCenter(box, centre);
    for (ObjectVertex& vertex : box.vertices) {
        SetPosition(vertex, Position(vertex) - centre + middle);
    }
    MergeObjectInto(object, &box);
}

// This place becomes the origin.
void MoveOriginTo(Object3D& object, const Vec3& place) {
    for (ObjectVertex& vertex : object.vertices) {
        SetPosition(vertex, Position(vertex) - place);
    }
}

// By the numbers of the vertices.
bool IsWatertight(const Object3D& object) {
    std::map<std::pair<int, int>, int> balance;
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int from = Corner(face, edge), to = Corner(face, (edge + 1) % 3);
            balance[std::minmax(from, to)] += from < to ? 1 : -1;
        }
    }
    return !object.faces.empty() &&
           std::ranges::all_of(balance, [](const auto& edge) { return edge.second == 0; });
}

// 100 x 100 points that were seen from above.
Object3D MakeFlatScan() {
    Object3D cloud;
    for (int i = 0; i < 100 * 100; i++) {
        ObjectVertex& vertex = cloud.vertices.emplace_back();
        SetPosition(vertex, {static_cast<float>(i % 100), 0, static_cast<float>(i / 100)});
        vertex.normal = {0, -1, 0};
    }
    return cloud;
}

// Points on a sphere with outward normals, that colours follow.
Object3D MakeSphereCloud(int count, float radius, const Vec3& centre, float noise = 0) {
    std::mt19937 random(5);
    std::normal_distribution<float> spread;
    Object3D cloud;
    for (int i = 0; i < count; i++) {
        Vec3 direction = {spread(random), spread(random), spread(random)};
        Vec3Normalize(direction);
        ObjectVertex& vertex = cloud.vertices.emplace_back();
        SetPosition(vertex, centre + direction * (radius * (1 + noise * spread(random))));
        vertex.normal = direction;
        SetVertexColour(vertex, {direction.x > 0 ? 1.0f : 0.0f, 0.5f, 0, 1});
    }
    return cloud;
}

double FilledVolume(const std::vector<uint8_t>& inside) {
    double sum = 0;
    for (const uint8_t cell : inside) {
        sum += cell / 255.0;
    }
    return sum;
}

} // namespace

TEST(AxisVoxels, CoverWhatTheMeshEncloses) {
    struct Case {
        const char* name;
        void (*build)(Object3D&);
        double volume;
        bool outward = true;
        VoxelVote vote = VoxelVote::TwoAxes;
    };
    const VoxelGrid grid = {11, {0, 0, 0}, {1, 1, 1}};
    for (const Case& c : {
             Case{"a box",
                  [](Object3D& o) {
                      AddBox(o, {1.5f, 1.5f, 1.5f}, {7.5f, 7.5f, 7.5f});
                  },
                  216},
             Case{"inside out",
                  [](Object3D& o) {
                      AddBox(o, {1.5f, 1.5f, 1.5f}, {7.5f, 7.5f, 7.5f});
                      InvertFaceOrientationAndNormals(o);
                  },
                  216, false},
             Case{"two that overlap",
                  [](Object3D& o) {
                      AddBox(o, {1.5f, 1.5f, 1.5f}, {5.5f, 5.5f, 5.5f});
                      AddBox(o, {3.5f, 1.5f, 1.5f}, {8.5f, 5.5f, 5.5f});
                  },
                  7 * 16},
             Case{"a side is missing",
                  [](Object3D& o) {
                      AddBox(o, {1.5f, 1.5f, 1.5f}, {7.5f, 7.5f, 7.5f});
                      std::erase_if(o.faces, [&](const ObjectFace& face) {
                          const auto [a, b, c] = FaceCorners(o, face);
                          return a.y > 7 && b.y > 7 && c.y > 7;
                      });
                  },
                  216},
             Case{"nothing hangs from an open box onto another",
                  [](Object3D& o) {
                      AddBox(o, {1.5f, 1.5f, 1.5f}, {7.5f, 3.5f, 7.5f});
                      std::erase_if(o.faces, [&](const ObjectFace& face) {
                          const auto [a, b, c] = FaceCorners(o, face);
                          return a.y > 3 && b.y > 3 && c.y > 3;
                      });
                      AddBox(o, {1.5f, 6.5f, 1.5f}, {7.5f, 8.5f, 7.5f});
                  },
                  144, true, VoxelVote::TwoAxesOrHanging},
             Case{"a leaf with two sides hangs from a box",
                  [](Object3D& o) {
                      AddBox(o, {1.5f, 1.5f, 1.5f}, {7.5f, 3.5f, 7.5f});
                      AddBox(o, {1.5f, 3.5f, 4}, {7.5f, 8.5f, 4});
                  },
                  72 + 30, true, VoxelVote::TwoAxesOrHanging},
         }) {
        SCOPED_TRACE(c.name);
        Object3D mesh;
        c.build(mesh);
        const VoxelisedMesh voxels = VoxeliseByAxisRays(mesh, grid);
        EXPECT_EQ(voxels.facesOutward, c.outward);
        EXPECT_NEAR(FilledVolume(CountInside(voxels, grid, c.vote)), c.volume, 1e-3);
    }
}

TEST(VoxelSurface, OfLandIsWholeAndSeenFromAbove) {
    for (const float height : {1.5f, -1.5f, 0.0f}) {
        SCOPED_TRACE(height);
        Object3D land;
        CreateGridMesh(land, 10, 10, 20);
        for (ObjectVertex& vertex : land.vertices) {
            const float wave = std::cos(0.4f * vertex.x) * std::cos(0.4f * vertex.z);
            vertex.y = -height * std::max(wave, 0.0f); // parts of it are level
        }
        ComputeVertexNormals(land);
        if (land.faces[0].normal.y > 0) {
            InvertFaceOrientationAndNormals(land);
        }
        const auto surface = BuildVoxelSurface(*BodyOfSheet(land, 60),
                                               {.n = 60, .vote = VoxelVote::TwoAxesOrHanging});
        ASSERT_NE(surface, nullptr);
        EXPECT_GT(EnclosedVolume(*surface), 0);
        for (const ObjectVertex& vertex : land.vertices) {
            float nearest = 10;
            for (const ObjectVertex& other : surface->vertices) {
                nearest = std::min(nearest, Vec3Length(Position(vertex) - Position(other)));
            }
            EXPECT_LT(nearest, 0.4f); // a cell is half as wide
        }
    }
}

TEST(VoxelSurface, IsClosedAndLiesOnTheOldOne) {
    struct Case {
        const char* name;
        void (*build)(Object3D&);
        float volume;
    };
    for (const Case& c : {
             Case{"a box",
                  [](Object3D& o) {
                      AddBox(o, {-2, -1, -1}, {2, 1, 1});
                  },
                  16},
             Case{"tiny, far away",
                  [](Object3D& o) {
                      AddBox(o, {10, 10, 10}, {10.02f, 10.01f, 10.01f});
                  },
                  2e-6f},
             Case{"inside out",
                  [](Object3D& o) {
                      AddBox(o, {-2, -1, -1}, {2, 1, 1});
                      InvertFaceOrientationAndNormals(o);
                  },
                  -16},
             Case{"one through another",
                  [](Object3D& o) {
                      AddBox(o, {-2, -1, -1}, {2, 1, 1});
                      AddBox(o, {-0.5f, -2, -0.5f}, {0.5f, 2, 0.5f});
                  },
                  18},
             Case{"a box with two-sided faces",
                  [](Object3D& o) {
                      AddBox(o, {-2, -1, -1}, {2, 1, 1});
                      const std::unique_ptr<Object3D> inside = DuplicateObject3D(o);
                      InvertFaceOrientationAndNormals(*inside);
                      MergeObjectInto(o, inside.get());
                  },
                  16},
             Case{"a plate",
                  [](Object3D& o) {
                      AddBox(o, {-2, -0.05f, -2}, {2, 0.05f, 2});
                  },
                  1.6f},
         }) {
        SCOPED_TRACE(c.name);
        Object3D mesh;
        c.build(mesh);
        const auto surface = BuildVoxelSurface(mesh, {.n = 50});
        ASSERT_NE(surface, nullptr);
        EXPECT_TRUE(MakeSurface(*surface).isClosed);
        const float cell = Vec3Length(GridAround(mesh, 50, 0.2f).step);
        for (const ObjectVertex& corner : mesh.vertices) { // the edges between them are straight
            float nearest = cell;
            for (const ObjectVertex& vertex : surface->vertices) {
                nearest = std::min(nearest, Vec3Length(Position(vertex) - Position(corner)));
            }
            EXPECT_LT(nearest, 0.05f * cell);
        }
        const ObjectBounds was = VertexBounds(mesh);
        MoveOriginTo(*surface, (was.min + was.max) * 0.5f);
        EXPECT_NEAR(EnclosedVolume(*surface) / c.volume, 1, 0.02);
    }
    EXPECT_EQ(BuildVoxelSurface(MakeGrid(3), {.n = 20}), nullptr); // encloses nothing
}

TEST(VoxelSurface, TurnedBoxesKeepStraightEdges) {
    Object3D mesh;
    AddBox(mesh, {-1, -1, -1}, {1, 1, 1});
    Mat4 turn, back;
    Mat4RotateEulerDegreesVec(turn, {20, 0, 20});
    Mat4InverseTo(turn, back);
    for (ObjectVertex& vertex : mesh.vertices) {
        SetPosition(vertex, Transformed(Position(vertex), turn));
    }
    ComputeVertexNormals(mesh);
    const auto surface = BuildVoxelSurface(mesh, {.n = 50});
    ASSERT_NE(surface, nullptr);
    std::vector<char> used(surface->vertices.size());
    for (const ObjectFace& face : surface->faces) {
        used[face.n0] = used[face.n1] = used[face.n2] = 1;
    }
    EXPECT_EQ(std::ranges::count(used, 0), 0);
    for (const ObjectVertex& vertex : surface->vertices) {
        const Vec3 place = Transformed(Position(vertex), back);
        EXPECT_NEAR(std::max({std::abs(place.x), std::abs(place.y), std::abs(place.z)}), 1, 1e-3);
    }
}

TEST(CloudVolume, RunsThroughThePoints) {
    struct Case {
        const char* name;
        int points;
        float radius;
        Vec3 centre;
        float noise;
        int quality;
    };
    for (const Case& c : {Case{"low", 20000, 1, {}, 0, 0}, Case{"ultra", 200000, 1, {}, 0, 3},
                          Case{"noisy", 200000, 1, {}, 0.01f, 1},
                          Case{"small and far away", 20000, 0.01f, {5, 5, 5}, 0, 1},
                          Case{"few points", 500, 100, {}, 0, 3}}) {
        SCOPED_TRACE(c.name);
        const Object3D cloud = MakeSphereCloud(c.points, c.radius, c.centre, c.noise);
        const auto surface = RemeshByVolume(cloud, c.quality);
        ASSERT_NE(surface, nullptr);
        EXPECT_TRUE(IsWatertight(*surface));
        MoveOriginTo(*surface, c.centre);
        EXPECT_GT(EnclosedVolume(*surface), 0);
        float farthest = 0;
        for (const ObjectVertex& vertex : surface->vertices) {
            const float distance = Vec3Length(Position(vertex)) - c.radius;
            farthest = std::max(farthest, std::fabs(distance) / c.radius);
        }
        EXPECT_LT(farthest, c.points < 1000 ? 0.1f : 0.02f);
    }
}

TEST(CloudVolume, NoisyScansLeaveNoSpecks) {
    const auto surface = RemeshByVolume(MakeSphereCloud(20000, 1, {}, 0.03f), 1);
    ASSERT_NE(surface, nullptr);
    EXPECT_EQ(TagConnectedParts(*surface), 2); // the next free number
}

TEST(CloudVolume, ScanOfOneSideStaysOneSheet) {
    const auto surface = RemeshByVolume(MakeFlatScan(), 1);
    ASSERT_NE(surface, nullptr);
    double area = 0;
    for (const ObjectFace& face : surface->faces) {
        EXPECT_LT(face.normal.y, -0.5f);
        const auto [a, b, c] = FaceCorners(*surface, face);
        area += Vec3Length(Cross(b - a, c - a)) / 2;
        EXPECT_LT(std::fabs(a.y), 0.5f);
    }
    EXPECT_NEAR(area, 99 * 99, 700);
}

// Its points lie farther apart than those of the scan beside it.
TEST(CloudVolume, CoarseBallBesideAScanHasNoHoles) {
    Object3D cloud = MakeFlatScan();
    const Object3D ball = MakeSphereCloud(800, 20, {50, -40, 50});
    cloud.vertices.insert(cloud.vertices.end(), ball.vertices.begin(), ball.vertices.end());
    const auto surface = RemeshByVolume(cloud, 1);
    ASSERT_NE(surface, nullptr);
    std::erase_if(surface->faces,
                  [&](const ObjectFace& face) { return FaceCorners(*surface, face)[0].y > -10; });
    EXPECT_TRUE(IsWatertight(*surface));
}

// Stopped work gives nothing, never half a mesh.
TEST(Remeshing, StopsAtAnyMoment) {
    Object3D mesh;
    AddBox(mesh, {-2, -1, -1}, {2, 1, 1});
    const Object3D cloud = MakeSphereCloud(50000, 1, {});
    std::mt19937 random(3);
    for (int i = 0; i < 20; i++) {
        std::unique_ptr<Object3D> result;
        BakedSurface baked;
        Job job = StartThread([&, i](JobControl& control) {
            result = i % 2 == 0 ? BuildVoxelSurface(mesh, {.n = 100}, &control)
                                : RemeshByVolume(cloud, 1, &control);
            if (result != nullptr) {
                baked = TransferTexturesAfterRemesh(
                    *result, {.source = &cloud, .fromPoints = true, .control = &control}, 1);
            }
        });
        std::this_thread::sleep_for(std::chrono::milliseconds(random() % 200));
        job.Cancel();
        job.Join();
        EXPECT_TRUE(result == nullptr || MakeSurface(*result).isClosed);
        EXPECT_TRUE(baked.picture.pixels.empty() ||
                    std::ranges::count(result->faces, 1, &ObjectFace::nt) == FaceCount(*result));
    }
}

TEST(TextureTransfer, GivesACloudsMeshItsColours) {
    const Object3D cloud = MakeSphereCloud(20000, 1, {});
    const auto mesh = RemeshByVolume(cloud, 0);
    const BakedSurface baked =
        TransferTexturesAfterRemesh(*mesh, {.source = &cloud, .fromPoints = true}, 7);
    ASSERT_FALSE(baked.picture.pixels.empty());
    int wrong = 0;
    for (const ObjectFace& face : mesh->faces) {
        EXPECT_EQ(face.nt, 7);
        const auto [a, b, c] = FaceCorners(*mesh, face);
        const Vec3 middle = (a + b + c) * (1 / 3.0f);
        const TexelColour colour = SampleFaceTexel(*mesh, face, middle, &baked.picture).colour;
        wrong += std::fabs(middle.x) > 0.1f && (colour[0] > 127) != (middle.x > 0) ? 1 : 0;
    }
    EXPECT_EQ(wrong, 0);
}

TEST(SurfaceColours, PicturesAroundAnObject) {
    // Taken from (0, 0, -4), its faces stand at z = -3.
    ImageBuffer red;
    ASSERT_TRUE(CreateImage(red, 1, 1));
    red.pixels = {200, 0, 0, 255};
    Object3D quad = MakeMesh({{0, 0, -4}, {-3, -3, -3}, {3, -3, -3}, {0, 3, -3}}, {{1, 2, 3}});
    quad.faces[0].normal = {0, 0, 1};
    for (ObjectVertex& vertex : quad.vertices) {
        vertex.u = vertex.v = 0.5f;
    }
    const std::vector<const Object3D*> objects = {&quad};
    const auto pictures = FindTakenPictures(objects, [&](int) { return &red; });
    const auto seen = SampleTakenPictures(pictures, {0, 0, 0}, {0, 0, -1});
    ASSERT_TRUE(seen.has_value());
    EXPECT_EQ((*seen)[0], 200);
    EXPECT_FALSE(SampleTakenPictures(pictures, {0, 0, 0}, {0, 0, 1}).has_value()); // its back
    EXPECT_FALSE(SampleTakenPictures(pictures, {50, 0, 0}, {0, 0, -1}).has_value());
}

TEST(SurfaceColours, TexelsRepeat) {
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 100, 1));
    for (int i = 0; i < 100; i++) {
        picture.pixels[4 * i] = static_cast<uint8_t>(i);
    }
    EXPECT_EQ(SampleTexel(&picture, {-0.25f, 0})[0], 75);
    EXPECT_EQ(SampleTexel(&picture, {1.505f, 0})[0], 50);
    EXPECT_EQ(SampleTexel(nullptr, {}), (TexelColour{255, 255, 255, 255}));
}

TEST(RegroupedTextures, EachTextureHasItsOwnVertices) {
    Object3D grid = MakeGrid(1); // two faces that share an edge
    grid.faces[0].nt = 3;
    grid.faces[1].nt = 1;
    const auto regrouped = RegroupFacesByTexture(grid);
    ASSERT_EQ(FaceCount(*regrouped), 2);
    EXPECT_EQ(regrouped->faces[0].nt, 1);
    EXPECT_EQ(VertexCount(*regrouped), 6);
    EXPECT_EQ(FaceCorners(*regrouped, regrouped->faces[1])[2], FaceCorners(grid, grid.faces[0])[2]);
}
