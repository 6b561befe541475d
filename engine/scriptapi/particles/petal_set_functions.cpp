// Large sets of petals that rest: clouds, grass and fur. They are drawn from a buffer that is made
// once.

#include <cmath>

#include "engine/image/picture_files.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/daylight_tests.h"
#include "engine/scene/scene_record.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/particles/petal_slots.h"
#include "platform/basics/random_table.h"

namespace {

// The slot's old buffer stays if the system is empty.
void MakeStatic(const ScriptCall& call, ScriptPetals& petals) {
    PetalCards cards = MakePetalCards(DeviceOf(call), petals.system);
    if (cards.buffer != nullptr) {
        petals.cards = std::move(cards);
    }
}

int32_t SetStatic(ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return -1;
    }
    MakeStatic(call, *petals);
    return 0;
}

int32_t UnsetStatic(ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return -1;
    }
    petals->cards = {};
    return 0;
}

// ---- Clouds

int BrightnessAt(const ImageBuffer& picture, float u, float v) {
    const int x = static_cast<int>(u * static_cast<float>(picture.width));
    const int y = static_cast<int>(v * static_cast<float>(picture.height));
    const size_t pixel = static_cast<size_t>(y) * picture.width + x;
    if (picture.grey) {
        return picture.pixels[pixel];
    }
    const uint8_t* bytes = &picture.pixels[4 * pixel];
    return (bytes[0] + bytes[1] + bytes[2]) / 3;
}

// Where the picture is bright. Without a bright place there are none.
void AddClouds(const ScriptCall& call, PetalSystem& system, const ImageBuffer& picture) {
    constexpr int brightest = 230;
    RandomCursor& random = RunShare<RandomCursor>(call);
    const auto share = [&random] {
        return static_cast<float>(NextTableRandom(random) % 10000) * 0.0001f;
    };
    const float reach = 8 * call.Float(3);
    // After this many the random numbers begin again.
    for (int tries = 0; tries < randomTableSize / 2; tries++) {
        const float u = share(), v = share();
        const int brightness = BrightnessAt(picture, u, v);
        if (brightness <= brightest) {
            continue;
        }
        const float grey = static_cast<float>(brightness) / 256;
        EmitPetal(system, {.kind = PetalKind::Cloud,
                           .position = {reach * (1 - 2 * u), call.Float(4), reach * (1 - 2 * v)},
                           .colour = {grey, grey, grey},
                           .radius = 35,
                           .texture = call.Int(2)});
        if (std::ssize(system.petals) == system.capacity) {
            return;
        }
        tries = 0;
    }
}

int32_t CreateClouds(ScriptCall& call) {
    constexpr int cloudCount = 4096;
    if (!CheckIndex(call, 0, petalSlotCount)) {
        return -1;
    }
    ImageBuffer picture;
    if (!ReadScriptPicture(ScriptPath(call, 1), picture, LoadImageAnyFormat)) {
        return call.Fail("Error file " + std::string(call.Text(1)) + " not found.");
    }
    const auto petals = MakePetals(call, cloudCount);
    petals->system.isCloud = true;
    AddClouds(call, petals->system, picture);
    MakeStatic(call, *petals);
    *PetalSlotAt(call, 0) = petals;
    return 0;
}

// ---- Grass and fur

// Whether another surface lies there, on which nothing grows.
bool PointCoveredByOtherObject(SceneRecord& scene, int skip, const Vec3& point, int texture) {
    constexpr Vec3 reach = {0, 2, 0};
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const std::array<float, 6>& box = scene.worldObjects[i]->calcBox;
        const bool isOver =
            point.x > box[0] && point.x < box[1] && point.z > box[4] && point.z < box[5];
        if (i == skip || !isOver) {
            continue;
        }
        const Object3D& object = ObjectOf(scene, {false, i});
        const Vec3 from = point - reach;
        const auto hit = RayHitsObject(object, from, point + reach, from);
        if (hit && point.y > hit->point.y && object.faces[hit->face].nt != texture) {
            return true;
        }
    }
    return false;
}

Vec3 AnySpotOn(const Object3D& object, const ObjectFace& face, RandomCursor& random) {
    const auto share = [&random] {
        return static_cast<float>(NextTableRandom(random) % 80 + 10) * 0.01f;
    };
    const auto [corner, first, second] = FaceCalcCorners(object, face);
    const float between = share(), alongFirst = share(), alongSecond = share();
    return corner + (first - corner) * (between * alongFirst) +
           (second - corner) * ((1 - between) * alongSecond);
}

int32_t CreateFurOrGrass(ScriptCall& call) {
    constexpr float bladesOnUnit = 0.048828125f; // of the object's ground, on each face
    constexpr float shade = 0.15f;
    constexpr int triesForSpot = 6;
    SceneRecord& scene = CurrentScene(call);
    const int index = call.Int(1), texture = call.Int(2);
    if (!CheckIndex(call, 0, petalSlotCount)) {
        return -1;
    }
    if (!IsWorldObject(scene, index)) {
        return 0;
    }
    Object3D& object = ObjectOf(scene, ObjectRef{false, index});
    TransformObjectVertices(object);
    const float ground =
        (object.calcBox[1] - object.calcBox[0]) * (object.calcBox[5] - object.calcBox[4]);
    const int bladesOnFace = std::clamp(TruncateToInt(ground * bladesOnUnit), 0, maximumPetals);

    const auto petals = MakePetals(call, maximumPetals);
    RandomCursor& random = RunShare<RandomCursor>(call);
    for (const ObjectFace& face : object.faces) {
        for (int blade = 0; face.nt == texture && blade < bladesOnFace; blade++) {
            if (!ScriptGoesOn(call.context) ||
                std::ssize(petals->system.petals) == petals->system.capacity) {
                break;
            }
            Vec3 spot = AnySpotOn(object, face, random);
            int tries = 1;
            while (tries < triesForSpot && PointCoveredByOtherObject(scene, index, spot, texture)) {
                spot = AnySpotOn(object, face, random);
                tries++;
            }
            if (tries == triesForSpot && PointCoveredByOtherObject(scene, index, spot, texture)) {
                break;
            }
            const bool isLit = IsPointInOpenSpace(scene, spot);
            EmitPetal(petals->system, {.kind = PetalKind::Impostor,
                                       .position = spot,
                                       .colour = scene.lightColor * (isLit ? 1 : shade),
                                       .texture = call.Int(3)});
        }
    }
    petals->system.capacity = static_cast<int>(petals->system.petals.size());
    MakeStatic(call, *petals);
    *PetalSlotAt(call, 0) = petals;
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"petalsCreateClouds", CreateClouds},
    {"petalsCreateFurOrGrass", CreateFurOrGrass},
    {"petalsSetStatic", SetStatic},
    {"petalsUnsetStatic", UnsetStatic},
};

} // namespace

void BindParticlesPetalSetFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
