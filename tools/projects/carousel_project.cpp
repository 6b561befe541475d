#include "tools/projects/carousel_project.h"

#include <cmath>

#include "engine/image/texture_slots.h"
#include "engine/mesh/face_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

constexpr int floorTexture = 0, wallTexture = 1, poleTexture = 2, firstThingTexture = 3;
constexpr int thingCount = 8;
constexpr float pi = 3.14159265f;
constexpr Vec3 roomSize = {34, 16, 34};
constexpr float floorLevel = 4; // below the room's place, which the eye looks at

// Fields of two colours, this many along each side.
void AddPicture(SceneRecord& scene, int slot, int columns, int rows, const Vec3& first,
                const Vec3& second) {
    constexpr int side = 384;
    ImageBuffer picture;
    if (!CreateImage(picture, side, side)) {
        return;
    }
    for (int i = 0; i < side * side; i++) {
        const int field = i % side * columns / side + i / side * rows / side;
        const Vec3& colour = field % 2 == 0 ? first : second;
        uint8_t* pixel = &picture.pixels[size_t{4} * i];
        pixel[0] = static_cast<uint8_t>(colour.x);
        pixel[1] = static_cast<uint8_t>(colour.y);
        pixel[2] = static_cast<uint8_t>(colour.z);
        pixel[3] = 255;
    }
    static_cast<void>(TextureImageSet(scene, slot, picture, {}));
}

void AddPictures(SceneRecord& scene) {
    AddPicture(scene, floorTexture, 12, 12, {196, 164, 120}, {150, 112, 76});
    AddPicture(scene, wallTexture, 16, 1, {214, 222, 216}, {186, 202, 200});
    AddPicture(scene, poleTexture, 1, 10, {230, 226, 210}, {176, 52, 44});
    for (int i = 0; i < thingCount; i++) {
        const float hue = static_cast<float>(i) * 2 * pi / thingCount;
        const Vec3 colour = {150 + 90 * std::cos(hue), 150 + 90 * std::cos(hue - 2),
                             150 + 90 * std::cos(hue + 2)};
        AddPicture(scene, firstThingTexture + i, 4, 4, colour, colour * 0.75f);
    }
}

// Its faces look inward.
void AddRoom(SceneRecord& scene) {
    auto room = std::make_unique<Object3D>();
    CreateCubeMesh(*room, roomSize.x, roomSize.y, roomSize.z);
    room->name = "ROOM";
    for (ObjectFace& face : room->faces) {
        const bool isLevel = room->vertices[face.n0].y == room->vertices[face.n1].y &&
                             room->vertices[face.n0].y == room->vertices[face.n2].y;
        const bool isFloor = isLevel && room->vertices[face.n0].y > 0; // up is -y
        face.nt = isFloor ? floorTexture : wallTexture;
        face.tag = 0;
    }
    for (ObjectVertex& vertex : room->vertices) {
        vertex.y += floorLevel - roomSize.y / 2;
    }
    AddWorldObject(scene, std::move(room));
}

void AddThing(SceneRecord& scene, int number) {
    auto thing = std::make_unique<Object3D>();
    switch (number % 4) {
        case 0:
            CreateBoxMesh(*thing, 1.4f, 1.4f, 1.4f);
            break;
        case 1:
            CreateSphereMeshClosed(*thing, 0.9f, 16);
            break;
        case 2:
            CreateSphereMeshClosed(*thing, 1.1f, 4); // a gem
            break;
        default:
            CreateBoxMesh(*thing, 0.8f, 2, 0.8f);
            break;
    }
    thing->name = "THING " + std::to_string(number);
    const float angle = static_cast<float>(number) * 2 * pi / thingCount;
    thing->x = 5 * std::sin(angle);
    thing->y = 2.2f;
    thing->z = 5 * std::cos(angle);
    SetAllFaceTextures(*thing, static_cast<int16_t>(firstThingTexture + number));
    AddAddedObject(scene, std::move(thing));
}

void AddPole(SceneRecord& scene) {
    auto pole = std::make_unique<Object3D>();
    CreateBoxMesh(*pole, 0.6f, 2 * floorLevel, 0.6f);
    pole->name = "POLE";
    // A whole picture squeezed onto a narrow side would be drawn from a small, blurred version.
    for (ObjectVertex& vertex : pole->vertices) {
        vertex.u *= 0.05f;
    }
    SetAllFaceTextures(*pole, poleTexture);
    AddAddedObject(scene, std::move(pole));
}

void AddLamp(SceneRecord& scene) {
    scene.lights[0].fixed = {.position = {2, -5.5f, 4},
                             .color = {0.27f, 0.25f, 0.22f},
                             .attenuation = 0.05f,
                             .range = 40,
                             .active = true};
    scene.lightCount = 1;
}

} // namespace

Project MakeCarouselProject(std::string script) {
    Project project;
    SceneRecord& scene = *project.scene;
    scene.description = "A carousel. Play Animation sets it going.";
    scene.scripts[0] = std::move(script);
    scene.superRender = true; // so its light is baked when it is opened
    AddPictures(scene);
    AddRoom(scene);
    for (int i = 0; i < thingCount; i++) {
        AddThing(scene, i);
    }
    AddPole(scene);
    AddLamp(scene);
    scene.ambient = scene.ambient2 = {0.22f, 0.22f, 0.25f, 1};
    scene.selectedObjectIndex = {0, -1};
    scene.orbitAngles = {512, -280, 11.5f};
    return project;
}
