// Every mapper on every shape: no coordinate may be lost, and what shares a texture stays apart.

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <functional>

#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/mapping/axis_mapping.h"
#include "engine/modeller/mapping/chart_texels.h"
#include "engine/modeller/mapping/charts.h"
#include "engine/modeller/mapping/map_parts.h"
#include "engine/modeller/mapping/map_relaxation.h"
#include "engine/modeller/mapping/region_atlas.h"
#include "engine/modeller/mapping/region_mapping.h"
#include "engine/modeller/mapping/unwrapping.h"
#include "engine/modeller/mapping/view_baking.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

struct Shape {
    const char* name;
    std::function<void(Object3D&)> build;
};

// Two plates side by side, whose faces share nothing.
void BuildTwoPlates(Object3D& object) {
    Object3D plate;
    CreateGridMesh(plate, 2, 1, 2);
    object = std::move(*DuplicateObject3D(plate));
    const int vertexCount = VertexCount(plate);
    for (ObjectVertex vertex : plate.vertices) {
        vertex.x += 3;
        object.vertices.push_back(vertex);
    }
    for (ObjectFace face : plate.faces) {
        SetFaceIndices(face, face.n0 + vertexCount, face.n1 + vertexCount, face.n2 + vertexCount);
        object.faces.push_back(face);
    }
}

// Two leaves in one plane that meet at their tops.
void BuildTwoLeaves(Object3D& object) {
    object =
        MakeMesh({{}, {2, 0, -1}, {2, 0, 1}, {}, {-2, 0, 1}, {-2, 0, -1}}, {{0, 1, 2}, {3, 4, 5}});
    object.vertices[0].v = object.vertices[3].v = 1;
    ComputeVertexNormals(object);
}

const Shape shapes[] = {
    {"box", [](Object3D& object) { CreateBoxMesh(object, 2, 3, 1); }},
    {"cube", [](Object3D& object) { CreateBoxMeshShared(object, 1, 1, 1); }},
    {"ball", [](Object3D& object) { CreateSphereMesh(object, 2, 12); }},
    {"cylinder", [](Object3D& object) { CreateCylinderMesh(object, 5, 1, 16); }},
    {"plate", [](Object3D& object) { CreateGridMesh(object, 4, 2, 3); }},
    {"two plates", BuildTwoPlates},
    {"point-like face",
     [](Object3D& object) {
         CreateGridMesh(object, 1, 1, 1);
         object.faces[0].n1 = object.faces[0].n0;
     }},
    {"no faces", [](Object3D&) {}},
};

struct Mapper {
    const char* name;
    std::function<void(Object3D&)> map;
};

RandomGenerator colours;
RandomCursor cursor;

template <auto unwrap>
void Paint(Object3D& object) {
    const bool hadFaces = !object.faces.empty();
    EXPECT_EQ(unwrap(object).pixels.empty(), !hadFaces);
    EXPECT_TRUE(std::ranges::all_of(object.faces, [](const auto& face) { return face.nt == 7; }));
}

const Mapper mappers[] = {
    {"box", MapOrientedBox},
    {"normals", MapOrientedNormals},
    {"cylinder", [](Object3D& o) { MapOrientedCylindrical(o, false); }},
    {"cylinder with its u", [](Object3D& o) { MapOrientedCylindrical(o, true); }},
    {"two cylinders", [](Object3D& o) { MapOrientedCylindricalDepth(o, false, false); }},
    {"four cylinders", [](Object3D& o) { MapOrientedCylindricalDepth(o, true, false); }},
    {"sphere", [](Object3D& o) { SphericalMapCoord(o, 1, false); }},
    {"organic", [](Object3D& o) { SphericalMapCoord(o, 2, true); }},
    {"automatic", [](Object3D& o) { AutomaticMapper(o); }},
    {"planar", MapPlanar},
    {"organized", OrganizeMapping},
    {"painting", [](Object3D& o) { MapRegionsToAtlas(o, 0.01f); }},
    {"forms", [](Object3D& o) { MapSmoothRegionsToAtlas(o, colours); }},
    {"fur", [](Object3D& o) { PlanarCloseFur(o); }},
    {"dispatch", [](Object3D& o) { DispatchMappingCoordinates(o, {.threshold = 0}, cursor); }},
    {"clamp", AdaptMappingToClamp},
    {"rings", MapRingDistance},
    {"up", [](Object3D& o) { TurnPartsByMapUp(o, false); }},
    {"plain", [](Object3D& o) { MappingUnwarpPlain(o, {.threshold = 0.7f}); }},
    {"linear", Paint<[](Object3D& o) { return MappingUnwarp(o, {}, 7, colours); }>},
    {"charts", Paint<[](Object3D& o) {
         return MappingUnwarp(o, {0.7f, true}, 7, colours);
     }>},
    {"plane", Paint<[](Object3D& o) { return MappingDissociate(o, {}, 7, colours); }>},
    {"inner ball", Paint<[](Object3D& o) { return MappingDissociate(o, {true}, 7, colours); }>},
    {"butcher", Paint<[](Object3D& o) { return MappingButcher(o, 7); }>},
    {"six faces", Paint<[](Object3D& o) { return MappingButcherSixFaces(o, 7); }>},
    {"groups", Paint<[](Object3D& o) { return TextureGroupCheckers(o, 7, colours); }>},
};

Object3D Build(const Shape& shape) {
    Object3D object;
    shape.build(object);
    ComputeVertexNormals(object);
    return object;
}

} // namespace

TEST(Mappers, AllShapesKeepSoundMaps) {
    for (const Shape& shape : shapes) {
        for (const Mapper& mapper : mappers) {
            SCOPED_TRACE(std::string(shape.name) + ", " + mapper.name);
            Object3D object = Build(shape);
            const size_t faceCount = object.faces.size();
            mapper.map(object);
            EXPECT_FALSE(HasInvalidGeometry(object));
            EXPECT_EQ(object.faces.size(), faceCount);
            for (const ObjectVertex& vertex : object.vertices) {
                EXPECT_LE(std::fabs(vertex.u) + std::fabs(vertex.v), 10);
            }
        }
    }
}

// Balls stay smooth across the seams of old and new maps, and boxes keep their edges.
TEST(Mappers, SurfacesLookAsBefore) {
    const auto cornerNormals = [](const Object3D& object) {
        std::vector<Vec3> normals;
        for (const ObjectFace& face : object.faces) {
            for (const int vertex : {face.n0, face.n1, face.n2}) {
                normals.push_back(object.vertices[vertex].normal);
            }
        }
        return normals;
    };
    for (const char* name : {"box", "ball"}) {
        for (const Mapper& mapper : mappers) {
            SCOPED_TRACE(std::string(name) + ", " + mapper.name);
            Object3D object;
            std::ranges::find(shapes, std::string_view(name), &Shape::name)->build(object);
            for (ObjectFace& face : object.faces) {
                face.mark = 1;
            }
            const std::vector<Vec3> before = cornerNormals(object);
            mapper.map(object);
            if (std::string_view(mapper.name) != "up") { // which turns the parts
                EXPECT_TRUE(std::ranges::equal(
                    cornerNormals(object), before,
                    [](const Vec3& a, const Vec3& b) { return Vec3Length(a - b) < 0.01f; }));
            }
        }
    }
}

// Charts of solid shapes share no texels, and together they show the whole surface.
TEST(Mappers, UnwrappedFacesLieApart) {
    for (const char* name : {"box", "cube", "cylinder", "plate", "two plates"}) {
        SCOPED_TRACE(name);
        Object3D object = Build(*std::ranges::find(shapes, std::string_view(name),
                                                   [](const Shape& s) { return s.name; }));
        const ImageBuffer atlas = MappingUnwarp(object, {.threshold = 0.7f}, 0, colours);
        std::vector<uint8_t> drawn(static_cast<size_t>(atlas.width) * atlas.height);
        int doubles = 0;
        for (const ObjectFace& face : object.faces) {
            ForEachTexel(VertexMaps(object, face), atlas.width, atlas.height,
                         [&](int x, int y, const auto&) {
                             doubles += drawn[static_cast<size_t>(y) * atlas.width + x]++ > 0;
                             EXPECT_EQ(atlas.pixels[4 * (y * atlas.width + x) + 3], 255);
                         });
        }
        EXPECT_GT(std::ranges::count(drawn, 1), 1000);
        EXPECT_LE(doubles, 8); // by rounding, where two faces meet
    }
}

// Each side of a cube fills the map, upright: its upper edge, at -y, has the v 0.
TEST(Mappers, PlainUnwrapIsUpright) {
    Object3D cube = Build(shapes[1]);
    MappingUnwarpPlain(cube, {.threshold = 0.5f});
    for (const ObjectFace& face : cube.faces) {
        for (int corner = 0; corner < 3 && std::fabs(face.normal.y) < 0.5f; corner++) {
            const ObjectVertex& vertex = cube.vertices[Corner(face, corner)];
            EXPECT_NEAR(vertex.v, vertex.y + 0.5f, 1e-4f);
        }
    }
}

TEST(MapParts, DetachedFacesAreAlone) {
    Object3D plate = Build(shapes[4]);
    plate.faces[0].mark = 1;
    const int before = VertexCount(plate);
    DetachMarkedFaces(plate);
    EXPECT_EQ(VertexCount(plate), before + 3 - (plate.faces[0].n0 < before) -
                                      (plate.faces[0].n1 < before) - (plate.faces[0].n2 < before));
    for (int i = 1; i < FaceCount(plate); i++) {
        for (int corner = 0; corner < 3; corner++) {
            EXPECT_EQ(plate.vertices[Corner(plate.faces[i], corner)].keyFlag, 0);
        }
    }
}

// Parts that turn stay as smooth or as flat as they are, also where two meet in a point.
TEST(MapParts, TurnedPartsLookAsBefore) {
    // How far each corner's normal leans from its face.
    const auto leans = [](const Object3D& object) {
        std::vector<float> result;
        for (ObjectFace face : object.faces) {
            ComputeFaceNormal(face, object);
            for (const int vertex : {face.n0, face.n1, face.n2}) {
                result.push_back(Vec3Dot(object.vertices[vertex].normal, face.normal));
            }
        }
        return result;
    };
    for (const Shape& shape : {shapes[0], shapes[2], Shape{"two leaves", BuildTwoLeaves}}) {
        SCOPED_TRACE(shape.name);
        Object3D object;
        shape.build(object);
        for (ObjectFace& face : object.faces) {
            face.mark = 1;
        }
        const std::vector<float> before = leans(object);
        const Vec3 place = Position(object.vertices[1]);
        TurnPartsByMapUp(object, false);
        EXPECT_GT(Vec3Length(Position(object.vertices[1]) - place), 0.1f);
        EXPECT_TRUE(std::ranges::equal(leans(object), before,
                                       [](float a, float b) { return std::fabs(a - b) < 0.001f; }));
    }
}

// Two flat halves with a seam between them, which one of the keys folds.
TEST(MapParts, KeysKeepTheirEdges) {
    for (const auto& [name, map] :
         {std::pair{"turned", +[](Object3D& o) { TurnPartsByMapUp(o, false); }},
          {"mapped", MapPlanar}}) {
        SCOPED_TRACE(name);
        Object3D object =
            MakeMesh({{}, {0, 0, 1}, {-1, 0, 0}, {}, {0, 0, 1}, {1, 0, 0}}, {{0, 1, 2}, {3, 5, 4}});
        VertexKey folded;
        for (const ObjectVertex& vertex : object.vertices) {
            folded.vertices.push_back({{vertex.x, std::fabs(vertex.x), vertex.z}, {}});
        }
        object.keys.push_back(folded);
        ComputeVertexNormals(object);
        for (ObjectFace& face : object.faces) {
            face.mark = 1;
        }
        map(object);
        const std::vector<KeyVertex>& vertices = object.keys[0].vertices;
        EXPECT_NEAR(Vec3Dot(vertices[0].normal, vertices[3].normal), 0, 0.001f);
    }
}

TEST(MapParts, PointCloudsKeepTheirPoints) {
    Object3D cloud;
    AllocateVerticesAndFaces(cloud, 3, 0);
    EXPECT_EQ(VertexCount(*TessellateMapCoordinates(cloud)), 3);
}

// A box around a smaller one of two colours shows them, each side its own, the right way round.
TEST(ViewBaking, TargetShowsTheSource) {
    Object3D target = Build(shapes[1]), source = Build(shapes[1]);
    ImageBuffer picture;
    ASSERT_TRUE(CreateImage(picture, 64, 64));
    for (int i = 0; i < 64 * 64; i++) {
        picture.pixels[4 * i] = static_cast<uint8_t>(4 * (i % 64));
        picture.pixels[4 * i + 1] = static_cast<uint8_t>(4 * (i / 64));
        picture.pixels[4 * i + 3] = 255;
    }
    MappingUnwarpPlain(source, {.threshold = 0.5f});
    const ImageBuffer atlas = BakeProjectedTexture(
        target, source, [&](int texture) { return texture == 0 ? &picture : nullptr; }, {256}, 3);
    ASSERT_FALSE(atlas.pixels.empty());
    for (size_t i = 0; i < target.faces.size(); i++) {
        const auto colourAt = [](const ImageBuffer& image, const Object3D& object, size_t face) {
            const MapTriangle map = VertexMaps(object, object.faces[face]);
            const Vec2 middle = (map[0] + map[1] + map[2]) * (1 / 3.0f);
            const auto x = static_cast<int>(middle.x * static_cast<float>(image.width));
            const auto y = static_cast<int>(middle.y * static_cast<float>(image.height));
            return &image.pixels[4 * (y * image.width + x)];
        };
        const uint8_t* baked = colourAt(atlas, target, i);
        const uint8_t* wanted = colourAt(picture, source, i);
        for (int channel = 0; channel < 4; channel++) {
            EXPECT_NEAR(baked[channel], wanted[channel], 8) << "face " << i;
        }
    }
}

namespace {

const uint8_t* TexelInMiddle(const ImageBuffer& picture, const Object3D& object, int face) {
    const MapTriangle map = VertexMaps(object, object.faces[face]);
    const Vec2 middle = (map[0] + map[1] + map[2]) * (1 / 3.0f);
    const auto x = static_cast<size_t>(middle.x * static_cast<float>(picture.width));
    const auto y = static_cast<size_t>(middle.y * static_cast<float>(picture.height));
    return &picture.pixels[(y * picture.width + x) * (picture.grey ? 1 : 4)];
}

} // namespace

// A ball takes the colours of a finer ball around it, and the heights between them. Fine balls have
// no edges that part their charts, and in millimetres everything is far away.
TEST(ViewBaking, BallsTakeWhatIsAroundThem) {
    struct Case {
        const char* name;
        float radius;
        int segments;
    };
    for (const Case& c : {Case{"coarse", 2, 12}, Case{"fine", 2, 60}, Case{"large", 3000, 12}}) {
        SCOPED_TRACE(c.name);
        Object3D target, source;
        CreateSphereMesh(target, c.radius, c.segments);
        CreateSphereMesh(source, 1.025f * c.radius, 40);
        for (Object3D* ball : {&target, &source}) {
            ComputeVertexNormals(*ball);
            InvertFaceOrientationAndNormals(*ball); // outward
        }
        for (ObjectFace& face : source.faces) {
            face.nt = FaceCorners(source, face)[0].y < 0 ? 1 : 2;
        }
        std::array<ImageBuffer, 3> pictures;
        for (int i = 0; i < 3; i++) {
            ASSERT_TRUE(CreateImage(pictures[i], 8, 8));
            std::ranges::fill(pictures[i].pixels, static_cast<uint8_t>(100 * i + 50));
        }
        const auto pictureOf = [&](int texture) { return &pictures[texture]; };
        Object3D projected = std::move(*DuplicateObject3D(target));
        const ImageBuffer view =
            BakeProjectedTexture(projected, source, pictureOf, {.size = 256}, 5);
        const BakedSurface baked = BakeSurface(
            target, {.source = &source, .pictureOf = pictureOf, .size = 256, .withHeights = true},
            5);
        ASSERT_FALSE(view.pixels.empty());
        ASSERT_FALSE(baked.picture.pixels.empty());
        EXPECT_EQ(baked.heights.width, baked.picture.width);
        int wrong = 0, low = 0;
        for (int i = 0; i < FaceCount(target); i++) {
            const auto [first, second, third] = FaceCorners(target, target.faces[i]);
            const float y = (first.y + second.y + third.y) / 3;
            const int wanted = y < 0 ? 150 : 250;
            if (std::fabs(y) > 0.3f * c.radius) {
                wrong += *TexelInMiddle(baked.picture, target, i) != wanted ? 1 : 0;
                wrong += *TexelInMiddle(view, projected, i) != wanted ? 1 : 0;
            }
            low += *TexelInMiddle(baked.heights, target, i) <= 50 ? 1 : 0;
        }
        EXPECT_EQ(wrong, 0);
        EXPECT_EQ(low, 0);
    }
}
