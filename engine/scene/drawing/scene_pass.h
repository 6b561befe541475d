#pragma once

// What the passes that draw a scene share.
//
// A ScenePass says what is drawn at the moment: for which purpose and in which light. It goes down
// as the first argument, and a pass within a pass works on a copy, so that nothing has to be put
// back:
//
//     ScenePass lit = pass;
//     lit.purpose = DrawPurpose::Light;
//     lit.light = &lamp;
//     SetPassStates(lit);
//     DrawSceneContents(lit);
//
// What a pass changes on the device, a DeviceScope puts back on every way out.
//
// Scripts run in the middle of passes. They may delete objects and clones, and end scenes: so loop
// by number, look after each RunHook whether the number still exists, and keep no pointers.

#include <algorithm>
#include <array>
#include <memory>
#include <vector>

#include "engine/render/render_device.h"
#include "engine/scene/drawing/drawing_state.h"
#include "engine/scene/light_selection.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/secondary_scene.h"

struct ScriptFunction;

// ---- Light

enum class LightKind : uint8_t { Daylight, Point, Spot, SpotMap };

// How surfaces learn what lies in the light's shadow.
enum class ShadowTest : uint8_t {
    None,    // nothing does
    Stencil, // it is 0 where there is light
    Maps     // the effects read the maps
};

// A light as draws get it. Passes that need one which the device doesn't have (the sun as a lamp,
// one more lamp) just make it.
struct PassLight {
    int number = -1; // of the device's lights, or daylightNumber
    LightKind kind = LightKind::Point;
    Vec3 position;              // daylight has none
    Vec3 direction = {0, 1, 0}; // of the rays, of unit length; only daylight and spots have one
    Vec3 color;
    float attenuation = 1; // its power is 1 by this and by the distance
    float range = 0;       // it ends here, and fades from 0.7 of it on
    float penumbra = 0.042f;
    float penumbraOfScripts = -1; // in the effects of scripts; negative: the same
    Vec3 multi;                   // "MULTI", see multiConstant

    // The picture that a spot map throws.
    int texture = noTexture;
    float scale = 1;
    OtherView projector;

    // The only added object that throws shadows; null: all do. Scripts may have deleted it: it only
    // tells itself from others.
    const SceneRecord* casterScene = nullptr;
    const Object3D* caster = nullptr;

    // Filled by BuildShadows. Map i is texture mapTexture - i.
    ShadowTest shadowTest = ShadowTest::None;
    bool softShadows = false;
    int mapCount = 0; // 0, 1 or 4
    int mapTexture = 0;
    std::array<OtherView, 4> mapViews;
    Vec3 mapEye; // distances are those from here
    // The four maps in one picture, for effects of scripts; see fourtyProbeTarget.
    int probeTexture = noTexture;
};

// ---- The pass

struct CasterNotes;    // shadow_maps.h
struct GlassOrder;     // glass_order.h
class LightCandidates; // light_candidates.h

enum class DrawPurpose : uint8_t {
    Everything,  // the light that is everywhere, then the object's own lights, without shadows
    Ambient,     // the light that is everywhere; with daylight if daylightInAmbient is set
    Light,       // adds the pass's light
    ShadowMap,   // depth, for the light's shadow map
    ShadowMarks, // marks in the stencil what the light's maps hide
    ShadowVolume // counts in the stencil the volumes in the light's shadow
};

// Which faces of the objects are drawn. What has no transparent ones is left out with Transparent.
enum class FaceGroups : uint8_t { All, Opaque, Transparent };

// Which objects the light of the pass is for.
enum class LightReach : uint8_t {
    ChosenLights, // those that have it among their lights: lamps that belong to the scene
    Distance      // those near it: lamps that move
};

struct ScenePass {
    // The scene has a device.
    ScenePass(DrawingState& state, SceneRecord& scene)
        : state(state),
          scene(scene),
          device(*scene.device),
          textures(device.textures),
          lightmaps(device.lightmaps),
          isMirrored(scene.reflectionCull) {}

    DrawingState& state;
    // The scene that is drawn as a whole. Its view, rooms, lights, colours, shading method and
    // settings and built-in effects count for the whole picture, also for what stands in scenes
    // registered with it. Functions that get a second scene take objects and clones from that.
    SceneRecord& scene;
    RenderDevice& device;
    // The scene's, which the device has but for the draws of other scenes.
    std::shared_ptr<TextureManager> textures, lightmaps;

    DrawPurpose purpose = DrawPurpose::Everything;
    const PassLight* light = nullptr; // of all purposes but the first two
    LightReach reach = LightReach::ChosenLights;
    bool daylightInAmbient = false; // there are no shadows: the sun needs no pass of its own
    int method = 0;                 // of shading, see shading_methods.h
    FaceGroups faces = FaceGroups::All;
    // Of transparent faces: where they lie, and which layer is drawn. Null: they are drawn as they
    // come.
    const GlassOrder* glass = nullptr;
    int glassLayer = 0;

    // Faces turn round: the view is that of a mirror, and the device's reflectionMatrix is set.
    bool isMirrored = false;
    bool inMirrorStencil = false; // only where the stencil is 1

    const Clone* clone = nullptr;  // that is being drawn; its parameters replace its source's
    bool clonesRest = false;       // their scripts have run in this frame, and don't again
    bool drawsOnlyShadows = false; // also objects with onlyShadows, which are left to scripts

    CasterNotes* notes = nullptr;          // nothing is drawn, but noted here
    LightCandidates* candidates = nullptr; // null: loops look at all objects
};

// Whether it is what throws the light's shadows that is drawn.
inline bool DrawsCasters(const ScenePass& pass) {
    return pass.purpose == DrawPurpose::ShadowMap || pass.purpose == DrawPurpose::ShadowVolume;
}

// ---- Lights of the scene

// "MULTI" for lamps: see multiConstant. Their maps reach as far as their light.
Vec3 LampMulti(const ScenePass& pass, float range);
// For numbers in lists of lights; of a number without light the attenuation is negative.
PassLight LightOfScene(const ScenePass& pass, int number);
PassLight DaylightOfScene(const ScenePass& pass);

// How far from the middle of the picture the sun's shadow map looks at the scene, and the most that
// it covers. Both grow when the camera is far from there.
struct SunMapReach {
    float distance = 0, widest = 0;
};
SunMapReach ReachOfSunMap(const DrawingState& state, const SceneRecord& scene);

// Lamps of a script or of an object: number is what hooks get to know. The device learns of it.
PassLight MovingLight(const ScenePass& pass, int number, const Vec3& position, const Vec3& color,
                      float attenuation, float range);

// Whether the pass's light is for an object with these lights at this place. For casters of
// shadows, too.
bool IsReached(const ScenePass& pass, const ObjectLights& lights, const Vec3& place, float radius);

// ---- The device

// Depth, blending, stencil, alpha test and depth bias as the pass's purpose and light need them,
// and the light's maps on the texture stages. Draws may change them and call it again.
void SetPassStates(ScenePass& pass);
// Lets the pass go on with these faces. All other states stay, such as those that a script has set.
void ChooseFaces(ScenePass& pass, FaceGroups faces);
// Which side of faces is seen, also in mirrors. Rooms are seen from inside.
void SetWinding(ScenePass& pass, bool turnedRound = false);

// Puts back target, viewport, matrices, render states and texture stages at its end. No effect,
// buffer or hook is selected then.
class DeviceScope {
public:
    explicit DeviceScope(RenderDevice& device);
    ~DeviceScope();
    DeviceScope(const DeviceScope&) = delete;
    DeviceScope& operator=(const DeviceScope&) = delete;

private:
    struct Saved {
        std::array<int, 256> renderStateCache;
        DrawStates drawStates;
        int bumpTextureOffset, displaceTextureOffset, horizonTextureOffset;
        bool lightingEnabled, specularEnabled, alphaTestEnabled;
        int multiTextureModeA, multiTextureModeB;
        float alphaReference;

        int currentTargetId;
        GpuViewport viewport, activeViewport;
        GpuRect scissor, activeScissor;
        ScreenRect clipRect;

        Mat4 viewMatrix, worldMatrix, projectionMatrix, reflectionMatrix, viewportMatrix;
        Mat4 effectView, effectWorld, effectProjection, projection2D;
        int projectionWidth, projectionHeight;
        float projectionDistance;

        std::array<int, textureStageCount> textureStages;
        bool bufferRedirect;
        int textureBase;
    };
    RenderDevice& device;
    Saved saved; // passes open many scopes in a frame: nothing is allocated
};

// ---- Drawing a buffer

// What effects learn of the surface.
struct DrawnSurface {
    Mat4 world;
    Vec4 vsParams, psParams;
    Vec3 ambient;
    float interpolant = 0; // between the two keys of the buffer
    float leastAlpha = 0;  // of transparent faces; 0: the usual one
    bool isMirror = false; // it shows what lies before it, and hides what lies behind
};

// With the pass's clone, if there is one.
DrawnSurface SurfaceOf(const ScenePass& pass, const SceneObjectState& object, const Mat4& world);

// Also if only the version of lower detail has some.
inline bool HasTransparentFaces(const VertexBuffer& buffer) {
    return buffer.hasTransparentRanges ||
           (buffer.alternateBuffer != nullptr && buffer.alternateBuffer->hasTransparentRanges);
}
// Whether the pass may draw any of the buffer's faces.
inline bool HasDrawnFaces(const ScenePass& pass, const VertexBuffer& buffer) {
    return pass.faces != FaceGroups::Transparent || HasTransparentFaces(buffer);
}
// Draws the buffer with the effect, or with its own if that is null. The effect gets all that the
// pass, its light and the surface have to tell and it has a name for: nobody sets "WORLD",
// "VIEWPROJ", "Light", "REF1", "MULTI" and the like by hand.
void DrawSurface(ScenePass& pass, VertexBuffer& buffer, VertexBuffer* effect,
                 const DrawnSurface& surface);
// The same without the draw, for effects that scripts draw with.
void GiveConstants(ScenePass& pass, VertexBuffer& effect, const DrawnSurface& surface = {});

// ---- Scripts and other scenes

// Null: there is no hook. The scene is the one that the script works on.
void RunHook(ScenePass& pass, SceneRecord& scene, const ScriptFunction* hook);

// Lets one of the scenes drawn inside the pass's scene draw: with its textures and lightmaps, and
// with its objects and clones where they stand in the pass's scene.
class SecondarySceneScope {
public:
    SecondarySceneScope(ScenePass& pass, SecondaryScene& secondary, size_t likelyPlace = 0);
    ~SecondarySceneScope();
    SecondarySceneScope(const SecondarySceneScope&) = delete;
    SecondarySceneScope& operator=(const SecondarySceneScope&) = delete;

private:
    ScenePass& pass;
    SecondaryScene* secondary;
    size_t likelyPlace;                 // see IsRegistered
    std::shared_ptr<SceneRecord> scene; // a script may end it
    std::shared_ptr<TextureManager> textures, lightmaps;
};

// It is searched for only if it isn't at the likely place of registeredSecondaryScenes.
bool IsRegistered(const SceneRecord& scene, const SecondaryScene* secondary, size_t likelyPlace);

// Calls use(scene, secondary) for those of the scenes drawn inside the pass's scene that have this
// drawAfter. Scripts may register and end scenes meanwhile.
template <typename Use>
void ForEachSceneInside(ScenePass& pass, bool drawAfter, Use use) {
    if (pass.scene.isSecondaryScene) {
        return;
    }
    const std::vector<SecondaryScene*> registered = pass.scene.registeredSecondaryScenes;
    for (size_t place = 0; place < registered.size(); place++) {
        SecondaryScene* secondary = registered[place];
        if (IsRegistered(pass.scene, secondary, place) && secondary->drawAfter == drawAfter) {
            const SecondarySceneScope scope(pass, *secondary, place);
            use(*secondary->scene, secondary);
        }
    }
}

// The same for the pass's scene, with null, and then for all inside it.
template <typename Use>
void ForEachDrawnScene(ScenePass& pass, Use use) {
    use(pass.scene, static_cast<SecondaryScene*>(nullptr));
    ForEachSceneInside(pass, false, use);
    ForEachSceneInside(pass, true, use);
}
