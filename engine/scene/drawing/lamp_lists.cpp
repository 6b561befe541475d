#include "engine/scene/drawing/lamp_lists.h"

#include "engine/scene/drawing/light_candidates.h"
#include "engine/scene/drawing/light_passes.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/script_shaders.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/view_culling.h"

namespace {

constexpr int seenFromAfar = 8; // of AttachedLight::detail, for first lamps
constexpr int spotMapKind = 666;

// Copied before any script runs: that may delete the owner.
struct CarriedLamp {
    const SceneRecord* scene = nullptr;
    const Object3D* owner = nullptr;
    AttachedLight lamp;
    Vec3 position, direction;
    float distance = 0; // from the camera
    bool isDistant = false;
    bool isFirst = false; // of its owner's two
    bool ownerThrowsShadows = true;
};

CarriedLamp FindLamp(const ScenePass& pass, const SceneRecord& scene, int owner, int slot) {
    const AddedObjectState& state = scene.addedStates[owner];
    CarriedLamp found = {.scene = &scene,
                         .owner = scene.addedObjects[owner].get(),
                         .lamp = state.attachedLights[slot]};
    found.isFirst = slot == 0;
    found.isDistant = found.isFirst && (found.lamp.detail & seenFromAfar) != 0;
    found.ownerThrowsShadows = (scene.addedObjects[owner]->status2 & 8) == 0;
    found.position = Transformed(found.lamp.position, state.matrix);
    found.distance = Vec3Length(found.position - pass.scene.camera);
    Mat4 rotation;
    Mat4RotationPart(state.matrix, rotation);
    found.direction = Transformed({0, found.lamp.kind < 0 ? -1.0f : 1.0f, 0}, rotation);
    Vec3Normalize(found.direction);
    return found;
}

// Whether its light can be seen, also in a mirror.
bool IsInView(const ScenePass& pass, const CarriedLamp& lamp) {
    const Vec3 place = Transformed(lamp.position, pass.device.reflectionMatrix);
    return TestSphereOcclusion(pass.scene, place, lamp.lamp.range);
}

template <typename Use>
void ForEachLamp(const ScenePass& pass, const SceneRecord& scene, int owner, Use use) {
    for (int slot = 0; slot < 2; slot++) {
        if (scene.addedStates[owner].attachedLights[slot].attenuation > 0) {
            use(FindLamp(pass, scene, owner, slot));
        }
    }
}

bool CarriesLamp(const AddedObjectState& state) {
    return state.attachedLights[0].attenuation > 0 || state.attachedLights[1].attenuation > 0;
}

// ---- Rooms

bool AreBoxesJoined(const std::array<float, 6>& a, const std::array<float, 6>& b) {
    return a[1] > b[0] && a[0] < b[1] && a[3] > b[2] && a[2] < b[3] && a[5] > b[4] && a[4] < b[5];
}

// Marks the rooms near the camera, and those that reach into them. False: all rooms count.
bool MarkRoomsOfLamps(SceneRecord& scene) {
    if (scene.fullDrawDynamicLight || scene.worldObjects.empty()) {
        return false;
    }
    const std::array<int, 2> starts = {FindWorldObjectInsider(scene, scene.camera),
                                       FindWorldObjectInsider(scene, scene.target)};
    for (const int start : starts) {
        if (start < 0 || scene.worldObjects[start]->status == exteriorStatus) {
            return false;
        }
    }
    ClearConnectedMarks(scene);
    for (const int start : starts) {
        MarkConnectedWorldObjects(scene, start, scene.dynamicLightIterations);
    }
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (!scene.worldStates[i].connectedMark) {
            continue;
        }
        const std::array<float, 6>& box = scene.worldObjects[i]->calcBox;
        const auto mark = [&](int other) {
            if (AreBoxesJoined(box, scene.worldObjects[other]->calcBox)) {
                scene.worldStates[other].connectedMark = true;
            }
        };
        if (scene.worldBoxes != nullptr) {
            const PositionBox bounds = {{box[0], box[2], box[4]}, {box[1], box[3], box[5]}};
            ForEachFaceInBounds(*scene.worldBoxes, bounds, mark);
        } else {
            for (int other = 0; other < WorldObjectCount(scene); other++) {
                mark(other);
            }
        }
    }
    return true;
}

// ---- Which lamps there are

void FindLampsOfScene(const ScenePass& pass, std::vector<CarriedLamp>& lamps) {
    SceneRecord& scene = pass.scene;
    if (std::ranges::none_of(scene.addedStates, CarriesLamp)) {
        return;
    }
    const bool isByRoom = MarkRoomsOfLamps(scene);
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        AddedObjectState& state = scene.addedStates[i];
        if (!CarriesLamp(state)) {
            continue;
        }
        if (!state.inView) {
            PlaceAddedObject(scene, i);
        }
        const bool isRoomNear = !isByRoom || !IsWorldObject(scene, state.room) ||
                                scene.worldStates[state.room].connectedMark;
        ForEachLamp(pass, scene, i, [&](const CarriedLamp& lamp) {
            const bool isNear = lamp.distance < scene.zfar && isRoomNear && IsInView(pass, lamp);
            if (isNear || lamp.isDistant) {
                lamps.push_back(lamp);
            }
        });
    }
}

void FindLampsInside(const ScenePass& pass, const SecondaryScene& secondary,
                     std::vector<CarriedLamp>& lamps) {
    const SceneRecord& scene = *secondary.scene;
    if (!secondary.lightsOn) {
        return;
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (scene.addedStates[i].visible || secondary.forceDynamicLights) {
            ForEachLamp(pass, scene, i, [&](const CarriedLamp& lamp) {
                const bool isNear = lamp.distance < pass.scene.zfar && IsInView(pass, lamp);
                if (isNear || lamp.isDistant) {
                    lamps.push_back(lamp);
                }
            });
        }
    }
}

// In their order, as many as there is room for on the device.
void KeepNearestLamps(std::vector<CarriedLamp>& lamps, int room) {
    const size_t count = std::max(room, 0);
    if (lamps.size() <= count) {
        return;
    }
    std::vector<std::pair<float, size_t>> places; // the first ones of equally distant lamps stay
    for (const CarriedLamp& lamp : lamps) {
        places.emplace_back(lamp.distance, places.size());
    }
    std::ranges::nth_element(places, places.begin() + count);
    places.resize(count);
    std::ranges::sort(places, {}, &std::pair<float, size_t>::second);
    std::vector<CarriedLamp> nearest;
    for (const auto& [distance, place] : places) {
        nearest.push_back(lamps[place]);
    }
    lamps = std::move(nearest);
}

// ---- Drawing

PassLight LightOf(const ScenePass& pass, const CarriedLamp& lamp, int number) {
    const Vec4& color = lamp.lamp.color;
    PassLight light = MovingLight(pass, number, lamp.position, {color.x, color.y, color.z},
                                  lamp.lamp.attenuation, lamp.lamp.range);
    light.kind = lamp.lamp.kind == 0                       ? LightKind::Point
                 : std::abs(lamp.lamp.kind) == spotMapKind ? LightKind::SpotMap
                                                           : LightKind::Spot;
    light.direction = lamp.direction;
    light.penumbra = lamp.lamp.penumbra;
    light.penumbraOfScripts = -1;
    light.texture = lamp.lamp.spotMapTexture;
    light.scale = lamp.lamp.scale;
    return light;
}

// Scripts may draw lamps of their own meanwhile: these take the next number.
void RunHookOfLamp(ScenePass& pass, const SceneRecord::PreShaderInfo& info,
                   const ScriptFunction* hook) {
    int& count = pass.device.lightCount;
    const int before = std::exchange(count, info.light + 1);
    pass.scene.preShaderInfo = info;
    RunHook(pass, pass.scene, hook);
    count = std::min(count, before); // they may have deleted lights
}

constexpr int withoutShadows = -666; // scripts know the number

// Among the added objects of its scene, as scripts have left them.
int NumberOfOwner(ScenePass& pass, const CarriedLamp& lamp) {
    int number = withoutShadows;
    ForEachDrawnScene(pass, [&](const SceneRecord& scene, const SecondaryScene*) {
        for (int i = 0; &scene == lamp.scene && i < AddedObjectCount(scene); i++) {
            number = scene.addedObjects[i].get() == lamp.owner ? i : number;
        }
    });
    return number;
}

DrawnLamp DrawLamp(ScenePass& pass, CarriedLamp lamp, int number, bool castShadows) {
    const bool isOwnersAlone = !lamp.lamp.notSelf;
    const int mapClass = lamp.lamp.detail & 3;
    const SceneRecord::PreShaderInfo info = {.light = number,
                                             .shadowing = isOwnersAlone ? NumberOfOwner(pass, lamp)
                                                          : lamp.ownerThrowsShadows
                                                              ? -1
                                                              : withoutShadows,
                                             .details = lamp.isFirst ? mapClass : lamp.lamp.detail,
                                             .type = lamp.lamp.kind == 0                       ? 2
                                                     : std::abs(lamp.lamp.kind) == spotMapKind ? 4
                                                                                               : 3};
    const bool isInside = lamp.scene != &pass.scene;
    pass.state.drawingStage =
        isInside ? DrawingStage::DynamicLightSecondary : DrawingStage::DynamicLight;

    PassLight light = LightOf(pass, lamp, number);
    ScenePass lit = pass;
    lit.purpose = DrawPurpose::Light;
    lit.light = &light;
    UpdateScriptShaders(lit);
    RunHookOfLamp(pass, info, pass.scene.preShaderDynamic);

    // The script may have changed the lamp.
    const DeviceLight& changed = pass.device.lights[number];
    lamp.position = changed.position;
    lamp.lamp.color = {changed.color.x, changed.color.y, changed.color.z, 1};
    lamp.lamp.attenuation = changed.attenuation;
    lamp.lamp.range = changed.range;
    light = LightOf(pass, lamp, number);
    if (isOwnersAlone) {
        light.casterScene = lamp.scene;
        light.caster = lamp.owner;
    }
    const bool hasShadows = castShadows && lamp.lamp.castsShadows &&
                            info.shadowing != withoutShadows &&
                            lamp.distance < pass.scene.zfarShadows;
    const LightPassOptions options = {.castShadows = hasShadows, .mapClass = mapClass};
    DrawLightPass(pass, light, options);
    RunHookOfLamp(pass, info, pass.scene.afterShaderDynamic);
    return {light, options};
}

} // namespace

std::vector<DrawnLamp> DrawSceneLightList(DrawingState& state, SceneRecord& scene, bool castShadows,
                                          FaceGroups faces) {
    std::vector<DrawnLamp> drawn;
    if (!scene.dynamicLightsOn || scene.device == nullptr) {
        return drawn;
    }
    state.lightPassCount = state.lightShadowPassCount = 0;
    const DeviceScope scope(*scene.device);
    ScenePass pass(state, scene);
    pass.faces = faces;
    std::vector<CarriedLamp> lamps;
    ForEachDrawnScene(pass, [&](const SceneRecord&, const SecondaryScene* secondary) {
        if (secondary == nullptr) {
            FindLampsOfScene(pass, lamps);
        } else {
            FindLampsInside(pass, *secondary, lamps);
        }
    });
    int number = pass.device.lightCount;
    KeepNearestLamps(lamps, deviceLightCount - number);
    LightCandidates candidates(pass);
    for (const CarriedLamp& lamp : lamps) {
        drawn.push_back(DrawLamp(pass, lamp, number++, castShadows));
    }
    return drawn;
}

int DrawMirrorLightList(ScenePass& pass) {
    SceneRecord& scene = pass.scene;
    const float reach = pass.device.projectionDistance / 30;
    std::vector<CarriedLamp> lamps;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const AddedObjectState& state = scene.addedStates[i];
        if (!CarriesLamp(state) ||
            !(Vec3Length(TranslationOf(state.matrix) - scene.camera) < reach)) {
            continue;
        }
        if (!state.inView) {
            PlaceAddedObject(scene, i);
        }
        const bool isRoomNear =
            IsWorldObject(scene, state.room) && scene.worldStates[state.room].connectedMark;
        ForEachLamp(pass, scene, i, [&](const CarriedLamp& lamp) {
            const bool isNear = lamp.distance < scene.zfarShadows && isRoomNear &&
                                (lamp.isFirst || state.inRange) && IsInView(pass, lamp);
            if (isNear || lamp.isDistant) {
                lamps.push_back(lamp);
            }
        });
    }
    int number = pass.device.lightCount;
    KeepNearestLamps(lamps, deviceLightCount - number);
    LightCandidates candidates(pass);
    for (const CarriedLamp& lamp : lamps) {
        PassLight light = LightOf(pass, lamp, number++);
        if (light.kind == LightKind::Spot) {
            light.kind = LightKind::Point;
        }
        DrawLightPass(pass, light,
                      {.castShadows = false,
                       .clones = scene.reflectionSetup[1],
                       .secondaryScenes = scene.reflectionSetup[0],
                       .connectedOnly = true});
    }
    return number;
}

void SetDynamicLightFalloff(DrawingState& state, SceneRecord& scene, float fall) {
    constexpr int softShadows = 3; // of shadersMethod
    if (scene.shadersMethod[2] == softShadows) {
        state.penumbraOfScripts = std::max(fall, 0.0f);
    }
}
