// Fills systems of petals: one by one, over a picture, or over all that the scene shows.

#include <cmath>
#include <optional>
#include <utility>

#include "engine/game/geometry_generation.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/runtime/particles/petal_faces.h"
#include "engine/scene/clone_places.h"
#include "engine/scene/scene_record.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/particles/petal_slots.h"
#include "platform/basics/random_table.h"

namespace {

// ---- One by one

// The arguments are the system, x, y, z, then what the flags name in this order, and the texture.
enum Takes : int {
    takesVelocity = 1, // before the colour
    takesLapse = 2,
    takesJitter = 4,
    takesRadius = 8,
    pulsesDeeply = 16
};

struct Emitter {
    const char* function;
    PetalKind kind;
    int takes;
    const char* reportedName = nullptr; // in errors; null: the same
};

constexpr Emitter emitters[] = {
    {"petalsAddClouds", PetalKind::Cloud, takesRadius},
    {"petalsAddImpostors", PetalKind::Impostor, 0},
    {"petalsAddFire", PetalKind::Fire, 0},
    {"petalsAddFireLapse", PetalKind::FireLapse, takesLapse},
    {"petalsAddFireChaos", PetalKind::FireChaos, takesLapse},
    {"petalsAddFireBlend", PetalKind::FireBlend, takesLapse},
    {"petalsAddFixed", PetalKind::Fixed, takesRadius},
    {"petalsAddFixedBlend", PetalKind::FixedBlend, takesRadius},
    {"petalsAddGroove", PetalKind::Groove, takesRadius, "petalsAddGroovy"},
    {"petalsAddGrooveRand", PetalKind::GrooveRand, takesRadius, "petalsAddGroovyRand"},
    {"petalsAddGrooveLapse", PetalKind::GrooveLapse, takesRadius, "petalsAddGroovyLapse"},
    {"petalsAddGrooveGravity", PetalKind::GrooveGravity, takesVelocity | takesRadius,
     "petalsAddGroovyGravity"},
    {"petalsAddGrooveGravityScale", PetalKind::GrooveGravity,
     takesVelocity | takesRadius | pulsesDeeply, "petalsAddGroovyGravityScale"},
    {"petalsAddParticule", PetalKind::Particule, takesVelocity | takesRadius},
    {"petalsAddParticuleBlend", PetalKind::ParticuleBlend, takesVelocity | takesRadius},
    {"petalsAddParticuleRandom", PetalKind::ParticuleRandom,
     takesVelocity | takesJitter | takesRadius},
};

template <size_t index>
int32_t AddPetal(ScriptCall& call) {
    constexpr Emitter emitter = emitters[index];
    const auto petals = PetalsAt(call, 0);
    if (petals == nullptr) {
        const std::string_view name =
            emitter.reportedName != nullptr ? emitter.reportedName : emitter.function;
        ReportScriptError(call.context, std::string(notInitialized), name);
        return -1;
    }
    int next = 4;
    const auto take = [&](int what, float usual) {
        return (emitter.takes & what) != 0 ? call.Float(next++) : usual;
    };
    NewPetal petal = {.kind = emitter.kind, .position = VectorFrom(call, 1)};
    if (emitter.takes & takesVelocity) {
        petal.velocity = VectorFrom(call, next);
        next += 3;
    }
    petal.colour = VectorFrom(call, next);
    next += 3;
    petal.lapse = take(takesLapse, 1);
    petal.jitter = take(takesJitter, 0);
    petal.radius = take(takesRadius, 0);
    petal.pulsesDeeply = (emitter.takes & pulsesDeeply) != 0;
    petal.texture = call.Int(next);
    EmitPetal(petals->system, petal);
    return 0;
}

template <size_t... indices>
constexpr auto EmitterHandlers(std::index_sequence<indices...>) {
    return std::array{ScriptHandler(emitters[indices].function, AddPetal<indices>)...};
}
constexpr auto emitterHandlers = EmitterHandlers(std::make_index_sequence<std::size(emitters)>());

// ---- Over a picture

// It lies flat around the origin. What a pixel has left over, the next one gets.
template <PetalKind kind>
int32_t AddFromTexture(ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return -1;
    }
    const CopyOnWrite<ImageBuffer> picture = TexturePixels(CurrentScene(call), call.Int(1));
    if (picture->pixels.empty()) {
        return 0;
    }
    const float distance = call.Float(2), radius = call.Float(3);
    const float density = call.Float(4), height = call.Float(5);
    RandomCursor& random = RunShare<RandomCursor>(call);
    const auto shift = [&random] {
        return static_cast<float>(NextTableRandom(random)) / 32768 - 0.5f;
    };
    float sum = 0;
    for (int j = 0; j < picture->height; j++) {
        for (int k = 0; k < picture->width && ScriptGoesOn(call.context); k++) {
            const uint8_t* pixel = &picture->pixels[size_t{4} * (j * picture->width + k)];
            sum += static_cast<float>(pixel[3]) * density;
            const int count = std::min(TruncateToInt(sum), maximumPetals);
            if (HasNoRoom(petals->system, {.kind = kind})) {
                return 0;
            }
            sum -= std::trunc(sum);
            // More would only replace each other.
            for (int i = 0; i < std::min(count, petals->system.capacity); i++) {
                const float x = shift(), y = shift(), z = shift();
                EmitPetal(
                    petals->system,
                    {.kind = kind,
                     .position = {2 * distance * x +
                                      static_cast<float>(k - picture->width / 2) * distance,
                                  2 * radius * static_cast<float>(count) * height * y,
                                  2 * distance * z +
                                      static_cast<float>(j - picture->height / 2) * distance},
                     .colour = Vec3{static_cast<float>(pixel[0]), static_cast<float>(pixel[1]),
                                    static_cast<float>(pixel[2])} *
                               (1.0f / 255),
                     .radius = radius,
                     .texture = call.Int(6)});
            }
        }
    }
    return 0;
}

// ---- Over all that is shown

Vec3 TexelAt(SceneRecord& scene, int texture, Vec2 place) {
    const CopyOnWrite<ImageBuffer> picture = TexturePixels(scene, texture);
    if (picture->pixels.empty()) {
        return {1, 1, 1};
    }
    const auto pixelAlong = [](float share, int size) {
        const int pixel = TruncateToInt((share - std::floor(share)) * static_cast<float>(size));
        return std::clamp(pixel, 0, size - 1);
    };
    const size_t pixel = size_t(pixelAlong(place.y, picture->height)) * picture->width +
                         pixelAlong(place.x, picture->width);
    const uint8_t* bytes = &picture->pixels[4 * pixel];
    return Vec3{static_cast<float>(bytes[0]), static_cast<float>(bytes[1]),
                static_cast<float>(bytes[2])} *
           (1.0f / 255);
}

// No value: options beyond these add nothing.
std::optional<PetalCover> CoverOf(ScriptCall& call) {
    constexpr float lapse = 1.5f;
    const int option = call.Int(5);
    PetalCover cover = {.density = call.Float(4),
                        .petal = {.colour = VectorFrom(call, 1), .texture = call.Int(6)},
                        .goesOn = [&call] { return ScriptGoesOn(call.context); }};
    switch (option) {
        case -1:
        case 0:
        case 1:
            break;
        case -2:
        case 2:
            cover.petal.kind = PetalKind::FireBlend;
            cover.petal.lapse = lapse;
            break;
        case -3:
        case 3:
            cover.petal.kind = PetalKind::FireLapse;
            cover.petal.lapse = lapse;
            break;
        default:
            return {};
    }
    if (option > 0) {
        cover.colourOf = [&call](int texture, Vec2 place) {
            return TexelAt(CurrentScene(call), texture, place);
        };
    }
    return cover;
}

struct ShownKeys {
    int a = 0, b = 0;
    float t = 0;
};

// Where its vertices are in the world.
std::vector<Vec3> PlacedVertices(const Object3D& mesh, const Mat4& place, const ShownKeys& keys) {
    std::vector<Vec3> positions(mesh.vertices.size());
    for (size_t i = 0; i < positions.size(); i++) {
        positions[i] = Position(mesh.vertices[i]);
        if (!mesh.keys.empty()) {
            const auto of = [&](int key) {
                const VertexKey& found =
                    mesh.keys[std::clamp(key, 0, static_cast<int>(mesh.keys.size()) - 1)];
                return i < found.vertices.size() ? found.vertices[i].position : positions[i];
            };
            const Vec3 from = of(keys.a), to = of(keys.b);
            positions[i] = from + (to - from) * keys.t;
        }
        positions[i] = Transformed(positions[i], place);
    }
    return positions;
}

void CoverObjects(ScriptCall& call, PetalSystem& system, const PetalCover& cover, bool added) {
    SceneRecord& scene = CurrentScene(call);
    for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
        const Object3D& placed = ObjectOf(std::as_const(scene), object);
        const SceneObjectState& state = StateOf(scene, object);
        if (state.visible && !placed.name.starts_with("NAV")) {
            const Object3D& mesh = MeshOf(scene, object); // woken if it sleeps
            SamplePetalsOnFaces(
                system, mesh,
                PlacedVertices(mesh, StandingPlacement(placed),
                               {state.morphKey1, state.morphKey2, state.morphBlend}),
                {}, cover);
        }
    }
}

// Scripts say which vertices of the clones that they generate count. They may change the scene.
void CoverClone(ScriptCall& call, ScriptPetals& petals, const PetalCover& cover, int number) {
    SceneRecord& scene = CurrentScene(call);
    const Clone clone = scene.clones[number];
    const ObjectRef source = {ShowsAddedObject(clone.kind), clone.source};
    if (clone.source < 0 || clone.kind == CloneKind::SkinnedWorldObject ||
        !ObjectExists(scene, source)) {
        return;
    }
    const bool isGenerated =
        clone.kind == CloneKind::AddedObject && clone.generateFunction != nullptr;
    if (isGenerated && RunCallback(*call.session, clone.generateFunction, {number}) == 0) {
        return;
    }
    if (&scene != &CurrentScene(call) || !ObjectExists(scene, source)) { // the script took it away
        return;
    }
    const Object3D& mesh = MeshOf(scene, source);
    if (clone.kind != CloneKind::AddedObject && mesh.keys.empty()) {
        return;
    }
    Mat4 place;
    Mat4Scale(place, clone.scale.x, clone.scale.y, clone.scale.z);
    const ObjectPlace stands = PlaceOf(clone);
    Mat4RotateEulerDegreesVec(place, stands.rotation);
    Mat4TranslateVec(place, stands.position);
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(mesh); // scripts run from here on
    const Object3D& kept = *copy;
    std::vector<Vec3> positions = PlacedVertices(kept, place, {clone.keyA, clone.keyB, clone.t});
    std::vector<uint8_t> marks;
    const ScriptCallback filter = SessionShare<GeometryGeneration>(call).vertexFilterFunction;
    if (isGenerated && filter) {
        for (int i = 0; i < std::ssize(positions); i++) {
            Vec3 own = Position(kept.vertices[i]);
            marks.push_back(
                RunCallback(*call.session, filter, {i, {&own.x, 3}, {&positions[i].x, 3}}) != 0);
        }
    }
    WaitPetals(petals); // the scripts may have asked for a step
    SamplePetalsOnFaces(petals.system, kept, positions, marks, cover);
}

int32_t Generate(ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return -1;
    }
    ResetPetals(petals->system);
    petals->animationFunction = {};
    if (const std::optional<PetalCover> cover = CoverOf(call)) {
        CoverObjects(call, petals->system, *cover, false);
        CoverObjects(call, petals->system, *cover, true);
        for (int i = 0; i < std::ssize(CurrentScene(call).clones) && ScriptGoesOn(call.context);
             i++) {
            CoverClone(call, *petals, *cover, i);
        }
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"petalsAddParticulesFromTexture", AddFromTexture<PetalKind::Fixed>},
    {"petalsAddParticulesGrooveFromTexture", AddFromTexture<PetalKind::Groove>},
    {"petalsGenerate", Generate},
};

} // namespace

void BindParticlesEmissionFunctions(Session& session) {
    BindHandlers(session, emitterHandlers);
    BindHandlers(session, handlers);
}
