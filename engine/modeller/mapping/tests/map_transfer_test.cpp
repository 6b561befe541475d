#include "engine/modeller/mapping/map_transfer.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <set>

#include "engine/mesh/mapping.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/mapping/group_pictures.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

// A roof of two plates, side by side; each is a chart and has a texture of its own.
std::unique_ptr<Object3D> TwoCharts(float size) {
    auto mesh = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*mesh, 8, 4);
    for (int i = 0; i < 8; i++) {
        const int column = i % 2 + i / 4, row = i / 2 % 2;
        ObjectVertex& vertex = mesh->vertices[i];
        SetPosition(vertex, {size * static_cast<float>(column - 1), 0, size * (row - 0.5f)});
        vertex.normal = {0, -1, 0};
        vertex.u = static_cast<float>(i % 2);
        vertex.v = static_cast<float>(row);
    }
    for (int i = 0; i < 2; i++) {
        SetFaceIndices(mesh->faces[2 * i], 4 * i, 4 * i + 1, 4 * i + 3);
        SetFaceIndices(mesh->faces[2 * i + 1], 4 * i, 4 * i + 3, 4 * i + 2);
        mesh->faces[2 * i].nt = mesh->faces[2 * i + 1].nt = static_cast<int16_t>(i + 5);
    }
    return mesh;
}

} // namespace

// Glass stays glass also where the faces get a picture of their own.
TEST(MapTransfer, FacesLookLikeThoseUnderThem) {
    const auto source = TwoCharts(1);
    source->faces[2].ref = source->faces[3].ref = 1;
    source->faces[2].nt2 = source->faces[3].nt2 = 9;
    const auto mesh = Tesselate(*Tesselate(*TwoCharts(1)));
    for (ObjectFace& face : mesh->faces) {
        face.nt = 3;
        face.nt2 = 0;
        face.ref = 0;
    }
    TransferLooks(*source, *mesh);
    for (const ObjectFace& face : mesh->faces) {
        const bool isGlass =
            mesh->vertices[face.n0].x + mesh->vertices[face.n1].x + mesh->vertices[face.n2].x > 0;
        EXPECT_EQ(face.ref, isGlass ? 1 : 0);
        EXPECT_EQ(face.nt2, isGlass ? 9 : 0);
        EXPECT_EQ(face.nt, 3);
    }
}

// Whatever the size, each face of another mesh over the plates shows what lies under it.
TEST(MapTransfer, FacesShowWhatLiesUnderThem) {
    for (const float size : {0.01f, 1.0f, 1000.0f}) {
        SCOPED_TRACE(size);
        const auto source = Tesselate(*Tesselate(*Tesselate(*TwoCharts(size))));
        auto other = std::make_unique<Object3D>();
        AllocateVerticesAndFaces(*other, 4, 2); // one quad over both charts, a little above them
        for (int i = 0; i < 4; i++) {
            SetPosition(other->vertices[i], {size * static_cast<float>(i % 2 == 0 ? -1 : 1),
                                             -0.01f * size, size * (i / 2 - 0.5f)});
            other->vertices[i].normal = {0, -1, 0};
        }
        SetFaceIndices(other->faces[0], 0, 1, 3);
        SetFaceIndices(other->faces[1], 0, 3, 2);
        for (int i = 0; i < 3; i++) {
            other = Tesselate(*other);
        }
        const std::unique_ptr<Object3D> mapped = TransferMaps(*source, *other);
        EXPECT_EQ(FaceCount(*mapped), FaceCount(*other)) << "None lies over the seam.";
        int wrong = 0;
        for (const ObjectFace& face : mapped->faces) {
            const auto corners = FaceCorners(*mapped, face);
            const float middle = (corners[0].x + corners[1].x + corners[2].x) / 3;
            const int chart = middle < 0 ? 0 : 1;
            for (int i = 0; i < 3; i++) {
                const float u = corners[i].x / size + (chart == 0 ? 1.0f : 0.0f);
                const float v = corners[i].z / size + 0.5f;
                wrong +=
                    std::abs(face.map[i].x - u) > 0.001f || std::abs(face.map[i].y - v) > 0.001f
                        ? 1
                        : 0;
            }
            wrong += face.nt == 5 + chart ? 0 : 1;
        }
        EXPECT_EQ(wrong, 0) << mapped->faces.size();
    }
    Object3D empty;
    EXPECT_TRUE(TransferMaps(empty, empty)->faces.empty());
    EXPECT_EQ(TransferMaps(empty, *TwoCharts(1))->faces.size(), 4);
}

// Such as an eye in a face, when the other mesh is coarse. Larger ones, as a beak, don't spread.
TEST(MapTransfer, ASmallChartStays) {
    struct Case {
        float width, least, most;
    };
    for (const auto& [width, least, most] : {Case{0.05f, 0.05f, 0.15f}, Case{0.5f, 0.4f, 0.5f}}) {
        SCOPED_TRACE(width);
        const auto source = TwoCharts(1);
        for (int i = 4; i < 8; i++) {
            source->vertices[i].x *= width;
        }
        Object3D other = MakeGrid(8);
        for (ObjectVertex& vertex : other.vertices) {
            SetPosition(vertex, {vertex.x / 8 * (1 + width) - 1, 0, vertex.z / 8 - 0.5f});
            vertex.normal = {0, -1, 0};
        }
        const std::unique_ptr<Object3D> mapped = TransferMaps(*source, other);
        float area = 0;
        for (const ObjectFace& face : mapped->faces) {
            const auto [a, b, c] = FaceCorners(*mapped, face);
            area += face.nt == 6 ? Vec3Length(Cross(b - a, c - a)) / 2 : 0;
        }
        EXPECT_GE(area, 0.99f * least);
        EXPECT_LE(area, 1.01f * most);
    }
}

// Those of thick letters have the rim of the picture, which may be clear.
TEST(MapTransfer, ASmallWallStaysOffTheTop) {
    constexpr float height = 0.05f;
    const auto source = TwoCharts(1);
    for (int i = 4; i < 8; i++) {
        ObjectVertex& vertex = source->vertices[i];
        SetPosition(vertex, {0, height * vertex.x, vertex.z});
        vertex.normal = {1, 0, 0};
    }
    Object3D other = MakeGrid(8); // its last column is bent down
    for (ObjectVertex& vertex : other.vertices) {
        const bool isLast = vertex.x == 8;
        SetPosition(vertex,
                    {isLast ? 0.01f : vertex.x / 8 - 1, isLast ? height : 0, vertex.z / 8 - 0.5f});
        vertex.normal = {0, -1, 0};
    }
    float area = 0;
    const std::unique_ptr<Object3D> mapped = TransferMaps(*source, other);
    for (const ObjectFace& face : mapped->faces) {
        const auto [a, b, c] = FaceCorners(*mapped, face);
        area += face.nt == 6 ? Vec3Length(Cross(b - a, c - a)) / 2 : 0;
    }
    EXPECT_EQ(area, 0);
}

// Models often take each colour from a single place of a palette.
TEST(MapTransfer, APaletteHasNoSeams) {
    Object3D ball, other;
    CreateSphereMeshClosed(ball, 1, 24);
    for (ObjectVertex& vertex : ball.vertices) {
        vertex.u = 0.37f;
        vertex.v = 0.62f;
    }
    CreateSphereMeshClosed(other, 1, 17);
    EXPECT_EQ(FaceCount(*TransferMaps(ball, other)), FaceCount(other));
}

// The map of a ball begins anew within its only chart, and another mesh has vertices elsewhere.
TEST(MapTransfer, NoFaceStretchesOverTheSeam) {
    Object3D ball, other;
    CreateSphereMeshClosed(ball, 1, 24);
    MapSpherical(ball);
    CreateSphereMeshClosed(other, 1, 17);
    for (const bool keepsFaces : {false, true}) {
        const std::unique_ptr<Object3D> mapped =
            keepsFaces ? ProjectMaps(ball, other, ProjectedLook::MapOnly)
                       : TransferMaps(ball, other);
        int atSeam = 0;
        for (const ObjectFace& face : mapped->faces) {
            const auto [a, b, c] = FaceCorners(*mapped, face);
            const Vec3 middle = (a + b + c) * (1.0f / 3);
            if (std::hypot(middle.x, middle.z) < 0.3f) {
                continue; // at the poles all turns lie close together
            }
            const auto [least, most] = std::minmax({face.map[0].x, face.map[1].x, face.map[2].x});
            EXPECT_LT(most - least, 0.2f);
            atSeam += middle.z > 0 && std::fabs(middle.x) < 0.1f ? 1 : 0;
        }
        EXPECT_GT(atSeam, 0);
    }
}

TEST(GroupPictures, CutOutAndFoundAgainOnTheFaces) {
    const std::unique_ptr<Object3D> mesh = TwoCharts(1);
    for (int i = 0; i < 4; i++) {
        mesh->faces[i].tag = i / 2 + 1;
    }
    for (ObjectVertex& vertex : mesh->vertices) {
        vertex.u = 0.25f + vertex.u / 2;
        vertex.v = vertex.v / 2;
    }
    ImageBuffer texture;
    ASSERT_TRUE(CreateImage(texture, 64, 64));
    texture.pixels[4 * 16] = 99; // column 16
    const ImageBuffer none;
    const auto textureOf = [&](int number) -> const ImageBuffer& {
        return number == 6 ? texture : none;
    };
    EXPECT_FALSE(ExtractFaceGroupTexture(*mesh, 1, textureOf)) << "It shows no picture.";
    EXPECT_FALSE(ExtractFaceGroupTexture(*mesh, 9, textureOf)) << "It has no faces.";
    const auto group = ExtractFaceGroupTexture(*mesh, 2, textureOf);
    ASSERT_TRUE(group);
    EXPECT_EQ(group->picture.width, 32);
    EXPECT_EQ(group->picture.height, 32);
    EXPECT_EQ(group->picture.pixels[0], 99);

    std::vector<uint8_t> mask(32 * 32); // the left half
    for (int i = 0; i < 32 * 32; i++) {
        mask[i] = i % 32 < 16 ? 255 : 0;
    }
    const std::vector<Vec3> points = SampleMaskedGroupPoints(*mesh, 2, *group, mask);
    EXPECT_FALSE(points.empty());
    for (const Vec3& point : points) {
        EXPECT_LE(point.x, 0.52f);
        EXPECT_GE(point.x, 0);
    }
}

// The mask is one line of pixels across a large face, beside very many small and narrow ones.
TEST(GroupPictures, ThinLinesAreFoundWhateverElseIsInTheGroup) {
    constexpr int size = 256, line = 100;
    Object3D mesh;
    for (const Vec2 place : {Vec2{0, 0}, {1, 0}, {0, 1}, {0.999f, 1}, {1, 0.999f}, {1, 1}}) {
        ObjectVertex& vertex = mesh.vertices.emplace_back();
        vertex.x = vertex.u = place.x;
        vertex.y = vertex.v = place.y;
    }
    const auto addFaces = [&](int count, int n0, int n1, int n2) {
        ObjectFace face;
        face.n0 = n0;
        face.n1 = n1;
        face.n2 = n2;
        mesh.faces.insert(mesh.faces.end(), count, face);
    };
    addFaces(1, 0, 1, 2);
    addFaces(100'000, 3, 4, 5);
    addFaces(10'000, 1, 4, 5);
    GroupPicture group = {.mapSize = {1, 1}};
    ASSERT_TRUE(CreateImage(group.picture, size, size));
    std::vector<uint8_t> mask(size_t{size} * size);
    for (int y = 0; y < size; y++) {
        mask[y * size + line] = 255;
    }
    std::set<int> rows;
    for (const Vec3& point : SampleMaskedGroupPoints(mesh, mesh.faces[0].tag, group, mask)) {
        rows.insert(static_cast<int>(point.y * (size - 1)));
    }
    EXPECT_GE(rows.size(), size - line - 2);
}

// Denser meshes look as round as the first ones, whose flat faces they have.
TEST(MapTransfer, DenseMeshesStaySmooth) {
    const auto outward = [](const ObjectVertex& vertex) {
        Vec3 normal = Position(vertex);
        Vec3Normalize(normal);
        return normal;
    };
    Object3D ball, box;
    CreateSphereMeshClosed(ball, 1, 16);
    CreateBoxMesh(box, 1, 1, 1);
    for (Object3D* object : {&ball, &box}) {
        for (ObjectVertex& vertex : object->vertices) {
            vertex.normal = outward(vertex);
        }
        const auto dense = Tesselate(*Tesselate(*object));
        ComputeVertexNormals(*dense);
        const auto roughness = [&] {
            float most = 0;
            for (const ObjectVertex& vertex : dense->vertices) {
                most = std::max(most, 1 - std::abs(Vec3Dot(outward(vertex), vertex.normal)));
            }
            return most;
        };
        EXPECT_GT(roughness(), 0.005f);
        TransferNormals(*object, *dense);
        EXPECT_LT(roughness(), 0.001f);
    }
}

// Some files have the normals of another pose.
TEST(MapTransfer, LeaningNormalsComeAlongAndMissingOnesDoNot) {
    const auto lean = [](const Vec3& normal) {
        Vec3 leaning = Vec3{normal.y, normal.z, normal.x} - normal * 0.1f;
        Vec3Normalize(leaning);
        return leaning;
    };
    for (const bool isMissing : {false, true}) {
        Object3D box;
        CreateBoxMesh(box, 1, 1, 1);
        ComputeVertexNormals(box);
        const auto dense = Tesselate(box);
        ComputeVertexNormals(*dense);
        const auto before = dense->vertices;
        for (ObjectVertex& vertex : box.vertices) {
            vertex.normal = isMissing ? Vec3() : lean(vertex.normal);
        }
        TransferNormals(box, *dense);
        for (size_t i = 0; i < before.size(); i++) {
            const Vec3 expected = isMissing ? before[i].normal : lean(before[i].normal);
            EXPECT_GT(Vec3Dot(dense->vertices[i].normal, expected), 0.999f);
        }
    }
}
