#include "engine/scene/link_points.h"

#include <gtest/gtest.h>

#include <set>

#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/shapes/primitives.h"
#include "platform/basics/text_numbers.h"

// A part has its text from an object that is gone, and other numbers for its vertices.
TEST(LinkPoints, PartsHangWhereTheWholeDid) {
    SceneRecord scene;
    auto whole = std::make_unique<Object3D>();
    CreateBoxMesh(*whole, 1, 1, 1);
    whole->objectText = "[1] DSPRING (2.5) ( 23)\nSSPRING (3.5) ( 23) DLINK\nDRAWLAST";
    const Vec3 place = Position(whole->vertices[23]);
    for (ObjectFace& face : whole->faces) {
        face.tag = std::max({face.n0, face.n1, face.n2}) == 23 ? 1 : 0;
    }
    std::unique_ptr<Object3D> part = ExtractTaggedFaces(*whole, 1);
    AddAddedObject(scene, std::move(whole));
    const LinkPoints points = NoteLinkPoints(scene);
    AddAddedObject(scene, std::move(part));
    DeleteAddedObject(scene, 0);
    KeepLinkPoints(scene, points);

    const Object3D& left = *scene.addedObjects[0];
    int vertex = -1, ofSecond = -1;
    ASSERT_EQ(std::sscanf(left.objectText.c_str(),
                          "[%*d] DSPRING (2.5) ( %d)\nSSPRING (3.5) ( %d) DLINK\nDRAWLAST", &vertex,
                          &ofSecond),
              2);
    EXPECT_EQ(Position(left.vertices.at(vertex)), place);
    EXPECT_EQ(ofSecond, vertex);
}

// The edit cuts the body at one side and extends it at another.
TEST(LinkPoints, EditsLeavePlacesWhereTheyAre) {
    SceneRecord scene;
    const auto setPoints = [](Object3D& body, const std::vector<Vec3>& points) {
        body.vertices.assign(points.size(), {});
        for (size_t i = 0; i < points.size(); i++) {
            SetPosition(body.vertices[i], points[i]);
        }
    };
    AddAddedObject(scene, std::make_unique<Object3D>());
    Object3D& body = *scene.addedObjects[0];
    body.objectText = "SPIVOTY ( 1)";
    setPoints(body, {{0, 0, 0}, {0.5f, 0.5f, 0}, {1, 1, 0}});
    const LinkPoints points = NoteLinkPoints(scene);
    setPoints(body, {{0, 0, 0}, {0.4f, 0.6f, 0}, {0.5f, 0.5f, 0}, {0.8f, 1.2f, 0}});
    KeepLinkPoints(scene, points);
    EXPECT_EQ(body.objectText, "SPIVOTY ( 2)");
}

// Its shape may have another origin and size, and the turn of the old one. It may stand elsewhere.
TEST(LinkPoints, NewerBodiesHangAtTheSameEnd) {
    struct Case {
        const char* name;
        bool standsThere; // as in a file that was made of the scene
        float shift, scale;
    };
    for (const Case& c : {Case{"in its place", true, 0, 1},
                          {"another origin", false, -0.9f, 1},
                          {"another origin, larger", false, -0.9f, 100},
                          {"around the old place, in feet", false, -0.3f, 3.28f},
                          {"smaller", false, 0, 0.01f}}) {
        for (const float angle : {0.0f, 90.0f, 180.0f}) {
            SCOPED_TRACE(std::string(c.name) + ", " + std::to_string(angle));
            SceneRecord scene;
            auto door = std::make_unique<Object3D>();
            CreateBoxMeshShared(*door, 1, 2, 0.1f);
            const int last = VertexCount(*door) - 1;
            std::set<int> expected;
            std::string list;
            for (int i = 0; i <= last; i++) {
                if (door->vertices[i].x < 0) {
                    list += " " + std::to_string(i);
                    expected.insert(last - i);
                }
            }
            door->objectText = "SPIVOTY (" + list + ")";
            PutObject(*door, {{7, 0, 3}, {0, angle, 0}});

            std::unique_ptr<Object3D> newer = DuplicateObject3D(*door);
            if (c.standsThere) {
                BakeObjectTransform(*newer);
            }
            PutObject(*newer, {});
            for (ObjectVertex& vertex : newer->vertices) {
                SetPosition(vertex, (Position(vertex) + Vec3{c.shift, 0, 0}) * c.scale);
            }
            std::ranges::reverse(newer->vertices);
            for (ObjectFace& face : newer->faces) {
                std::tie(face.n0, face.n1, face.n2) =
                    std::tuple(last - face.n0, last - face.n1, last - face.n2);
            }
            AddAddedObject(scene, std::move(door));
            const LinkPoints points = NoteLinkPoints(scene);
            ReplaceAddedObject(scene, 0, std::move(newer));
            KeepLinkPoints(scene, points);

            std::string_view numbers = scene.addedObjects[0]->objectText;
            numbers.remove_prefix(numbers.find('(') + 1);
            std::set<int> vertices;
            while (const std::optional<int> number = TakeInt(numbers)) {
                vertices.insert(*number);
            }
            EXPECT_EQ(vertices, expected);
        }
    }
}
