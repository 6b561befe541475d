#include "engine/scene/drawing/surface_effects.h"

#include <string>

#include "engine/render/scene_effects.h"

namespace {

// What an effect is for, beside the surface.
enum class EffectRole : uint8_t {
    Ambient,
    DaylightAndAmbient,
    Daylight,
    DaylightOneMap, // and one more each with soft edges
    DaylightOneMapSoft,
    Lamp,
    LampFourMaps,
    LampFourMapsSoft,
    Spot,
    SpotOneMap,
    SpotOneMapSoft,
    SpotMap,
    SpotMapOneMap,
    SpotMapOneMapSoft,
    ShadowMap,
    MarksOfOneMap,
    MarksOfFourMaps,
    MarksOfSpot,
    Count
};
constexpr size_t roleCount = static_cast<size_t>(EffectRole::Count);
constexpr size_t surfaceCount = static_cast<size_t>(SurfaceKind::BumpWater) + 1;

struct RoleNames {
    std::string_view ending; // of the surfaces' names
    std::shared_ptr<VertexBuffer> ShaderContexts::*context;
};
// By EffectRole, up to the last light.
constexpr RoleNames lightRoles[] = {{"_AMB", &ShaderContexts::ambient},
                                    {"_AMB", &ShaderContexts::lightAndAmbient},
                                    {"_BASIC", &ShaderContexts::daylight},
                                    {"_ONE", &ShaderContexts::lightShadowOne},
                                    {"_ONE_SOFT", &ShaderContexts::lightShadowOne},
                                    {"_BASIC", &ShaderContexts::light},
                                    {"_FOURTY", &ShaderContexts::lightShadowFourty},
                                    {"_FOURTY_SOFT", &ShaderContexts::lightShadowFourty},
                                    {"_BASIC", &ShaderContexts::light},
                                    {"_SPOT", &ShaderContexts::lightShadowSpotlight},
                                    {"_SPOT_SOFT", &ShaderContexts::lightShadowSpotlight},
                                    {"_SPM", &ShaderContexts::lightSpotMapping},
                                    {"_SPOTM", &ShaderContexts::lightShadowSpot},
                                    {"_SPOTM_SOFT", &ShaderContexts::lightShadowSpot}};

bool IsMorph(SurfaceKind kind) {
    return kind == SurfaceKind::AddedMorph || kind == SurfaceKind::ReflectingMorph ||
           kind == SurfaceKind::KeyedRoom || kind == SurfaceKind::KeyedSolid;
}

std::string NameOfLitEffect(SurfaceKind kind, EffectRole role) {
    const std::string ending(lightRoles[static_cast<size_t>(role)].ending);
    const bool isAmbient = role == EffectRole::Ambient;
    const bool isSun = !isAmbient && role < EffectRole::Lamp;
    const bool isOfLamp = role >= EffectRole::Lamp && role <= EffectRole::LampFourMapsSoft;
    const std::string prefix = "EFFECT_SCRIPT_";
    switch (kind) {
        case SurfaceKind::World:
        case SurfaceKind::Added:
        case SurfaceKind::AddedMorph: {
            const std::string morph = IsMorph(kind) ? "_MORPH" : "";
            if (isAmbient) {
                return prefix + "AMBIENT" + morph;
            }
            if (role == EffectRole::DaylightAndAmbient) {
                return prefix + "BUMPWO_D_AMB" + morph;
            }
            const bool isOwn = kind != SurfaceKind::World && isOfLamp;
            return prefix + "BUMPWO" + (isSun ? "_D" : isOwn ? "_A" : "") + morph + ending;
        }
        case SurfaceKind::Reflecting:
        case SurfaceKind::ReflectingMorph: {
            const std::string morph = IsMorph(kind) ? "_MORPH" : "";
            const bool isSunToo = role == EffectRole::DaylightAndAmbient;
            return prefix + "BUMP_ENVMAP" + morph + (isSunToo ? "_BASIC" : ending);
        }
        case SurfaceKind::Skinned:
            return prefix + "BUMP2" + ending;
        case SurfaceKind::KeyedRoom:
        case SurfaceKind::KeyedSolid: {
            const bool isRoom = kind == SurfaceKind::KeyedRoom;
            return prefix + (isAmbient ? "MORPH" : isRoom ? "MORPH_EMPTY" : "MORPH_PLAIN") + ending;
        }
        case SurfaceKind::BakedWorld:
            return prefix + "AMBIENT" + (isSun || isOfLamp ? ending : "");
        case SurfaceKind::Water:
        case SurfaceKind::BumpWater:
            return prefix + "WATER" + (ending == "_BASIC" ? "" : ending) +
                   (kind == SurfaceKind::Water ? "_BASIC" : "_BUMP");
    }
    return {};
}

std::string NameOfShadowEffect(SurfaceKind kind, EffectRole role) {
    const std::string ending = kind == SurfaceKind::Skinned ? "_TREE"
                               : IsMorph(kind)              ? "_MORPH"
                                                            : "";
    switch (role) {
        case EffectRole::ShadowMap:
            return "SHADOWZBUFFER" + ending;
        case EffectRole::MarksOfOneMap:
            return "SHADOWMAPPING1" + ending;
        case EffectRole::MarksOfFourMaps:
            return "SHADOWMAPPING4" + ending;
        default:
            return "SHADOWMAPPINGS" + ending;
    }
}

// Places in EffectSet::effects, by surface and role; the number of effects: there is none.
using EffectPlaces = std::array<std::array<size_t, roleCount>, surfaceCount>;

EffectPlaces FindEffectPlaces() {
    EffectPlaces places;
    for (size_t kind = 0; kind < surfaceCount; kind++) {
        for (size_t role = 0; role < roleCount; role++) {
            const auto nameOf = role < std::size(lightRoles) ? NameOfLitEffect : NameOfShadowEffect;
            const std::string name =
                nameOf(static_cast<SurfaceKind>(kind), static_cast<EffectRole>(role));
            places[kind][role] = std::ranges::find(SceneEffects(), name, &SceneEffect::name) -
                                 SceneEffects().begin();
        }
    }
    return places;
}

VertexBuffer* BuiltInEffect(const EffectSet& set, SurfaceKind kind, EffectRole role) {
    static const EffectPlaces places = FindEffectPlaces();
    const size_t place = places[static_cast<size_t>(kind)][static_cast<size_t>(role)];
    return place < set.effects.size() ? set.effects[place].get() : nullptr;
}

// The first of the roles of the light's kind: the one without shadow maps.
EffectRole PlainRoleOf(LightKind kind) {
    constexpr EffectRole roles[] = {EffectRole::Daylight, EffectRole::Lamp, EffectRole::Spot,
                                    EffectRole::SpotMap};
    return roles[static_cast<size_t>(kind)];
}

EffectRole RoleOf(const ScenePass& pass) {
    const PassLight* light = pass.light;
    switch (pass.purpose) {
        case DrawPurpose::Light: {
            const int maps = light->shadowTest == ShadowTest::Maps ? light->softShadows ? 2 : 1 : 0;
            return static_cast<EffectRole>(static_cast<int>(PlainRoleOf(light->kind)) + maps);
        }
        case DrawPurpose::ShadowMap:
            return EffectRole::ShadowMap;
        case DrawPurpose::ShadowMarks:
            return light->mapCount == 4                 ? EffectRole::MarksOfFourMaps
                   : light->kind == LightKind::Daylight ? EffectRole::MarksOfOneMap
                                                        : EffectRole::MarksOfSpot;
        default:
            return pass.daylightInAmbient ? EffectRole::DaylightAndAmbient : EffectRole::Ambient;
    }
}

VertexBuffer* OwnEffect(const ShaderContexts* contexts, SurfaceKind kind, EffectRole role) {
    if (contexts == nullptr) {
        return nullptr;
    }
    const auto place = static_cast<size_t>(role);
    if (place >= std::size(lightRoles)) {
        const bool isMap = role == EffectRole::ShadowMap;
        return isMap ? contexts->zBuffer.get() : contexts->zBufferMapping.get();
    }
    VertexBuffer* own = (contexts->*lightRoles[place].context).get();
    // These see the sun as a lamp.
    const bool mayBeOfLamps = IsReflecting(kind) || (own == nullptr && !HasSunInAmbient(kind));
    return role == EffectRole::Daylight && mayBeOfLamps ? contexts->light.get() : own;
}

} // namespace

VertexBuffer* EffectOfSurface(ScenePass& pass, SurfaceKind kind, const ShaderContexts* contexts) {
    if (pass.purpose == DrawPurpose::ShadowVolume) {
        return nullptr;
    }
    const EffectRole role = RoleOf(pass);
    if (VertexBuffer* own = OwnEffect(contexts, kind, role)) {
        return own;
    }
    if (kind == SurfaceKind::Water && pass.scene.bumpWaterOn) {
        kind = SurfaceKind::BumpWater;
    }
    const EffectSet& set = pass.scene.effectSet;
    VertexBuffer* effect = BuiltInEffect(set, kind, role);
    if (pass.purpose == DrawPurpose::Light) {
        // Not all have one with soft edges.
        const int plain = static_cast<int>(PlainRoleOf(pass.light->kind));
        for (int other = static_cast<int>(role) - 1; effect == nullptr && other >= plain; other--) {
            effect = BuiltInEffect(set, kind, static_cast<EffectRole>(other));
        }
    }
    return effect;
}
