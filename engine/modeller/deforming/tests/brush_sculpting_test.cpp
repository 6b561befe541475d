#include "engine/modeller/deforming/brush_sculpting.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_places.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

constexpr std::array<uint8_t, 1> black = {0};

struct Sculpting : testing::Test {
    void SetUp() override {
        CreateSphereMeshClosed(ball, 4, 32);
        ComputeVertexNormals(ball);
        before = ball.vertices;
        touch.point = Position(ball.vertices[ball.faces[faceAside].n0]);
        touch.normal = ball.faces[faceAside].normal;
    }
    std::unique_ptr<Object3D> Step(SculptSelection selection = SculptSelection::Any) {
        SculptSurface surface = MakeSculptSurface(ball, brush, selection);
        const SculptFootprint footprint = FindFootprint(surface, ball, brush, touch);
        return SculptNodes(surface, ball, footprint, brush, touch, surface.meanPerimeter);
    }
    // How far each vertex has moved away from the middle of the ball.
    std::vector<float> Heights() {
        std::vector<float> heights;
        for (size_t i = 0; i < before.size(); i++) {
            heights.push_back(Vec3Length(Position(ball.vertices[i])) -
                              Vec3Length(Position(before[i])));
        }
        return heights;
    }

    static constexpr int faceAside = 500;
    Object3D ball;
    std::vector<ObjectVertex> before;
    SculptBrushState brush{.force = 0.1f, .noNewFaces = true};
    BrushTouch touch{.shape = {black, 1, 1}};
};

} // namespace

TEST_F(Sculpting, MovesOnlyWhatIsUnderTheBrush) {
    const bool isOutwards = Vec3Dot(touch.normal, touch.point) > 0;
    EXPECT_EQ(Step(), nullptr);
    const std::vector<float> heights = Heights();
    int moved = 0;
    for (size_t i = 0; i < before.size(); i++) {
        const bool isNear = Vec3Length(Position(before[i]) - touch.point) <= 1.6f;
        EXPECT_NEAR(heights[i], !isNear ? 0 : isOutwards ? 0.1f : -0.1f, 0.002f);
        moved += isNear ? 1 : 0;
    }
    EXPECT_GT(moved, 10);

    // The normals are those of the whole mesh.
    const std::vector<ObjectVertex> sculpted = ball.vertices;
    ComputeVertexNormals(ball);
    for (size_t i = 0; i < sculpted.size(); i++) {
        EXPECT_NEAR(Vec3Length(sculpted[i].normal - ball.vertices[i].normal), 0, 0.001f);
    }
}

// Else the animation would undo the stroke.
TEST_F(Sculpting, MovesTheKeysOfAMorphAlong) {
    VertexKey& key = ball.keys.emplace_back();
    for (const ObjectVertex& vertex : ball.vertices) {
        key.vertices.push_back({Position(vertex) + Vec3{1, 0, 0}, vertex.normal});
    }
    Step();
    EXPECT_GT(std::ranges::max(Heights()) - std::ranges::min(Heights()), 0.05f);
    for (int i = 0; i < VertexCount(ball); i++) {
        const Vec3 way = key.vertices[i].position - Position(ball.vertices[i]);
        EXPECT_NEAR(Vec3Length(way - Vec3{1, 0, 0}), 0, 0.0001f);
    }
}

// The vertices leave the cells of the grid in which they were found.
TEST_F(Sculpting, FollowsTheSurfaceThroughALongStroke) {
    SculptSurface surface = MakeSculptSurface(ball, brush, SculptSelection::Any);
    for (int i = 0; i < 60; i++) {
        const SculptFootprint found = FindFootprint(surface, ball, brush, touch);
        const auto isNear = [&](const ObjectVertex& vertex) {
            return Vec3Length(touch.point - Position(vertex)) <= found.radius;
        };
        ASSERT_EQ(std::ssize(found.nodes), std::ranges::count_if(ball.vertices, isNear));
        SculptNodes(surface, ball, found, brush, touch, surface.meanPerimeter);
        touch.point = Position(ball.vertices[ball.faces[faceAside].n0]);
    }
}

TEST_F(Sculpting, SelectionSymmetryAndShape) {
    const auto movedCount = [this] {
        return std::ranges::count_if(Heights(), [](float way) { return way != 0; });
    };
    EXPECT_EQ((Step(SculptSelection::Faces), movedCount()), 0);
    EXPECT_EQ((Step(SculptSelection::Vertices), movedCount()), 0);
    constexpr std::array<uint8_t, 1> white = {255};
    touch.shape.grey = white;
    EXPECT_EQ((Step(), movedCount()), 0);

    touch.shape.grey = black;
    brush.symmetry = 2;
    Step();
    float above = 0, below = 0;
    for (const ObjectVertex& vertex : ball.vertices) {
        above = std::max(above, vertex.y);
        below = std::min(below, vertex.y);
    }
    EXPECT_NEAR(above, -below, 0.001f);
    EXPECT_GT(movedCount(), 0);
}

TEST_F(Sculpting, DividesWhatItStretches) {
    brush.noNewFaces = false;
    brush.force = 0.2f;
    touch.frames = 4;
    const auto farthest = std::ranges::min_element(ball.vertices, {}, [&](const ObjectVertex& v) {
        return Vec3Dot(Position(v), touch.point);
    });
    const Vec3 ownNormal = farthest->normal = {0, 0.6f, 0.8f};
    const auto number = farthest - ball.vertices.begin();
    std::unique_ptr<Object3D> divided;
    for (int i = 0; i < 10 && divided == nullptr; i++) {
        divided = Step();
    }
    ASSERT_NE(divided, nullptr);
    EXPECT_GT(FaceCount(*divided), FaceCount(ball));
    EXPECT_EQ(divided->vertices[number].normal, ownNormal) << "shading far from the brush";
}

// Two sheets, one close above the other: the brush is on the upper one.
TEST_F(Sculpting, FormsKeepTheBrushOnOnePart) {
    for (const bool forms : {false, true}) {
        Object3D sheet;
        CreateGridMesh(sheet, 4, 4, 40);
        DuplicateObjectInto(sheet, ball);
        const int count = VertexCount(sheet);
        for (ObjectVertex vertex : sheet.vertices) {
            vertex.y += 0.5f;
            ball.vertices.push_back(vertex);
        }
        for (ObjectFace face : sheet.faces) {
            SetFaceIndices(face, face.n0 + count, face.n1 + count, face.n2 + count);
            ball.faces.push_back(face);
        }
        ComputeVertexNormals(ball);
        before = ball.vertices;
        brush.forms = forms;
        touch.face = FaceCount(sheet) + FaceCount(sheet) / 2 + 20;
        touch.point = Position(ball.vertices[ball.faces[touch.face].n0]);
        touch.normal = ball.faces[touch.face].normal;
        Step();
        const auto moved = [&](int first) {
            int sum = 0;
            for (int i = first; i < first + count; i++) {
                sum += Position(ball.vertices[i]) != Position(before[i]) ? 1 : 0;
            }
            return sum;
        };
        EXPECT_GT(moved(count), 0);
        EXPECT_EQ(moved(0) > 0, !forms);
    }
}

// Three vertices stand in each corner of a box.
TEST_F(Sculpting, JoinedFacesStayTogether) {
    for (const bool isJoined : {false, true}) {
        ball = {};
        CreateBoxMesh(ball, 2, 2, 2);
        ComputeVertexNormals(ball);
        brush.joinedFaces = isJoined;
        touch.point = {1, 1, 1};
        Step();
        std::vector<Vec3> corners;
        for (const ObjectVertex& vertex : ball.vertices) {
            if (vertex.x > 0.5f && vertex.y > 0.5f && vertex.z > 0.5f) {
                corners.push_back(Position(vertex));
            }
        }
        ASSERT_EQ(corners.size(), 3u);
        EXPECT_EQ(corners[0] == corners[1] && corners[1] == corners[2], isJoined);
        EXPECT_NE(corners[0], (Vec3{1, 1, 1}));
    }
}

TEST_F(Sculpting, AVertexMayBeInfinitelyFarAway) {
    ball.vertices[40].x = -std::numeric_limits<float>::infinity();
    const SculptSurface surface = MakeSculptSurface(ball, brush, SculptSelection::Any);
    EXPECT_FALSE(FindFootprint(surface, ball, brush, touch).nodes.empty());
}

// The same ball, stored with its faces turned round.
TEST_F(Sculpting, TheAverageDirectionPointsOutwards) {
    brush.averageNormal = true;
    for (const float side : {1.0f, -1.0f}) {
        ball.vertices = before;
        touch.side = side;
        Step();
        EXPECT_NEAR(std::ranges::max(Heights()), 0.1f, 0.001f);
        EXPECT_GT(std::ranges::min(Heights()), -0.001f);
    }
}

// A picture that is dark only in one quarter shows which way round the mirrored brush lies.
TEST_F(Sculpting, BothSidesOfASymmetricStrokeAreEqual) {
    constexpr std::array<uint8_t, 16> quarter = {0,   0,   255, 255, 0,   0,   255, 255,
                                                 255, 255, 255, 255, 255, 255, 255, 255};
    struct Case {
        const char* name;
        void (*set)(SculptBrushState& brush);
    };
    for (const Case& c : {Case{"plain", [](SculptBrushState&) {}},
                          Case{"average", [](SculptBrushState& b) { b.averageNormal = true; }},
                          Case{"slide", [](SculptBrushState& b) { b.slideMode = true; }},
                          Case{"twist", [](SculptBrushState& b) { b.twist = true; }},
                          Case{"collapse", [](SculptBrushState& b) { b.collapse = true; }},
                          Case{"forms", [](SculptBrushState& b) { b.forms = true; }}}) {
        for (const float across : {0.6f, 3.0f}) { // the brushes overlap, or don't
            SCOPED_TRACE(c.name);
            ball.vertices = before;
            ComputeVertexNormals(ball);
            brush = {.force = 0.1f, .symmetry = 1, .noNewFaces = true};
            c.set(brush);
            Vec3 normal = {across, 1.5f, 1};
            Vec3Normalize(normal);
            const auto nearest = std::ranges::max_element(ball.faces, {}, [&](const auto& face) {
                return std::abs(Vec3Dot(face.normal, normal)) *
                       (FaceCorners(ball, face)[0].x * across > 0 ? 1.0f : 0.0f);
            });
            touch.face = static_cast<int>(nearest - ball.faces.begin());
            touch.point = normal * 4;
            touch.normal = normal;
            touch.shape = {quarter, 4, 4};
            Step();
            int moved = 0;
            for (size_t i = 0; i < before.size(); i++) {
                const Vec3 place = Position(before[i]);
                const auto other = std::ranges::min_element(before, {}, [&](const auto& vertex) {
                    return Vec3Length(Position(vertex) - Vec3{-place.x, place.y, place.z});
                });
                const Vec3 after = Position(ball.vertices[i]);
                const Vec3 opposite = Position(ball.vertices[other - before.begin()]);
                ASSERT_LT(Vec3Length(after - Vec3{-opposite.x, opposite.y, opposite.z}), 0.01f)
                    << i;
                moved += after != place ? 1 : 0;
            }
            EXPECT_GT(moved, 4);
        }
    }
}

// Also where rounding has left the vertices on both sides a little apart.
TEST_F(Sculpting, KeepsSeamsClosed) {
    ball = {};
    CreateSphereMesh(ball, 2, 24);
    ComputeVertexNormals(ball);
    const std::vector<int> places = FindVertexPlaces(ball);
    for (int i = 0; i < VertexCount(ball); i++) {
        ball.vertices[i].y += places[i] != i ? 1e-7f : 0;
    }
    touch.point = {0, 0, 2};
    touch.normal = {0, 0, 1};
    Step();
    for (int i = 0; i < VertexCount(ball); i++) {
        const Vec3 place = Position(ball.vertices[i]);
        EXPECT_LT(Vec3Length(place - Position(ball.vertices[places[i]])), 1e-5f) << i;
    }
    EXPECT_GT(std::abs(ball.vertices[1].z - 2), 0.05f) << "the pole under the brush moves";
}

TEST_F(Sculpting, SeamsStaySmoothWhereFacesAreDivided) {
    ball = {};
    CreateSphereMesh(ball, 2, 24);
    ComputeSmoothVertexNormals(ball);
    brush.noNewFaces = false;
    brush.force = 0.2f;
    touch.frames = 4;
    const std::vector<int> joined = FindVertexPlaces(ball);
    const auto isOnSeam = [&](const ObjectVertex& vertex) {
        return joined[&vertex - ball.vertices.data()] != &vertex - ball.vertices.data() &&
               std::abs(vertex.y) < 0.5f;
    };
    const auto onSeam = std::ranges::find_if(ball.vertices, isOnSeam);
    ASSERT_NE(onSeam, ball.vertices.end());
    touch.point = Position(*onSeam);
    touch.normal = onSeam->normal;
    std::unique_ptr<Object3D> divided;
    for (int i = 0; i < 10 && divided == nullptr; i++) {
        divided = Step();
    }
    ASSERT_NE(divided, nullptr);
    const std::vector<int> places = FindVertexPlaces(*divided);
    for (int i = 0; i < VertexCount(*divided); i++) {
        const Vec3 &normal = divided->vertices[i].normal,
                   &beside = divided->vertices[places[i]].normal;
        EXPECT_GT(Vec3Dot(normal, beside), 0.999f) << i;
    }
}
