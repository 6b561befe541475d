#pragma once

// The objects of a scene: world objects (rooms, solid masses, exterior ground, figures) and added
// objects, which stand in the world and carry lights and tags.
//
// Each kind has a table without gaps. Deleting an object moves the last one into its place, so
// numbers of objects change; everything that keeps one is listed in object_tables.cpp. The lists of
// one kind below are parallel: only object_tables.h adds to them and takes from them. What belongs
// to a single object and is not part of its mesh goes into WorldObjectState or AddedObjectState,
// and follows the object by itself. Undo keeps what stands in their bases named Kept..., and
// leaves the rest to be calculated anew.
//
// An Object3D also holds what the scene computes for it:
//     impostorIndex     added object whose buffers and measures this instance shares; -1: its own
//     worldIndex        room that contains an added object or a figure; -1: none
//     shadowed          throws shadows
//     status            world: roomStatus to emitterStatus; added: bit 2 glass
//     status2           bits 0 and 1 hold 2: lit by daylight; bit 3: throws no shadow; bit 4: has
//                       normals for each group of textures
//     radius, boxMin, boxMax, boxCentre   of its vertices, in object space
//     calcBox           its box in the world; see scene_bounds.h
//     lightSlots        0 to 5: lights of its room, the best first; 10 to 12: flags of these for
//                       baked light
//     secondLightSlots  0 to 5: an added object's own nearest lights
//     planes            reflection planes, which also clip
// A stored light number is that of a device light, daylightNumber or -1. Compare it with the
// scene's lightCount before reading a light: see IsSceneLight.

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/animation/skeleton.h"
#include "engine/geometry/box_tree.h"
#include "engine/mesh/object_swap.h"
#include "engine/scene/object_ref.h"

struct Object3D;
struct Prop;
struct RoomMap;        // room_lookups.cpp
struct SpringBody;     // dynamic_objects.h
struct ScriptFunction; // engine/script
struct VertexBuffer;   // engine/render

constexpr int maximumSceneObjects = 8192; // of each kind
constexpr int daylightNumber = -666;      // in lists of lights
constexpr float largeRadius = 32;         // added objects beyond it stand for ground or buildings

// The status of world objects.
constexpr int roomStatus = 0;
constexpr int solidStatus = 1;
constexpr int exteriorStatus = 2;
constexpr int dynamicStatus = 3;
constexpr int emitterStatus = 55;

// Effects that a script put in the place of the built-in ones, by what the draw is for.
struct ShaderContexts {
    std::shared_ptr<VertexBuffer> ambient, light, lightSpotMapping, daylight, lightAndAmbient;
    std::shared_ptr<VertexBuffer> lightShadowOne, lightShadowFourty, lightShadowSpotlight,
        lightShadowSpot;
    std::shared_ptr<VertexBuffer> zBuffer, zBufferMapping, edgesDG;
};

// A box that the clones of an object share for their visibility tests.
struct CloneOcclusionBox {
    bool computed = false;
    float size = 0;
    Vec3 centre;
};

// How an object is drawn in the current frame; see drawing/object_visibility.h. Nothing else may
// use these as marks. Of an object whose scene is drawn inside another one, the matrix, the room
// and the lights belong to that world.
struct ObjectFrame {
    Mat4 matrix;
    int room = -1;                            // world object that it stands in; -1: none
    std::array<int, 3> lights = {-1, -1, -1}; // it is drawn with: see light_selection.h
    bool inView = false;                      // it is drawn
    bool inRange = false;                     // it is near enough to throw shadows and to be lit
    bool connectedMark = false;               // its room can be reached from the camera's
};

struct KeptObjectState {
    ObjectId id = 0;
    bool selected = false; // one of the editor's multiple selection
    bool visible = true;
    bool operator==(const KeptObjectState&) const = default;
};

// Hashes of what UpdateScene saw of an object the last time.
struct UpdatedFor {
    uint64_t mesh = 0, place = 0, tags = 0;
};

// What both kinds of objects have.
struct SceneObjectState : KeptObjectState, ObjectFrame {
    UpdatedFor updatedFor;
    bool onlyShadows = false; // drawn into shadows, and left out by the normal object passes
    bool leftOut = false;     // by the editor's view, which decides anew before each draw
    int tag = 0;              // for scripts
    const ScriptFunction* method = nullptr;
    CloneOcclusionBox cloneOcclusion;
    float drawRadius = -1; // that draws use; see CopyObjectRadii

    std::unique_ptr<ShaderContexts> shaderContexts; // null: the built-in effects
    bool ambientPass = true;
    Vec4 vsParams, psParams; // "VSParams" and "PSParams"
    int morphKey1 = 0, morphKey2 = 0;
    float morphBlend = 0;

    // An instance shares those of its source, which so outlive it.
    std::shared_ptr<VertexBuffer> buffer;       // the main one
    std::shared_ptr<VertexBuffer> shadowBuffer; // shadow volume; of a lit world object, see below
    uint64_t buffersMadeFrom = 0;               // tells CreateObjectBuffers what has changed since
};

// The baked light of a patch: eight tiles with successive numbers. The first one and the last six
// hold the light of each combination of its first three lamps, the second one its direction.
struct LightmapSet {
    int cells = 4;                                  // a side of each tile: 1, 2 or 4
    std::array<std::vector<uint8_t>, 8> tiles = {}; // RGBA pixels
};
constexpr int lightDirectionTile = 1;
// By the lamps' bits 1, 2 and 4. Without any light there is no tile.
constexpr std::array<int, 8> tileOfLights = {-1, 0, 2, 3, 4, 5, 6, 7};

struct KeptWorldState {
    // 0: sharp, with lightmaps; 1: smooth across connected faces, without lightmaps; others: smooth
    // within lightmap patches, lit.
    uint8_t smoothing = 1;
    bool groupFlag = false;

    // Of an object with bones.
    int envMappingFactor = 0;         // how much it reflects, up to 255
    int secondTexture = 0;            // of all faces
    bool textureGroupNormals = false; // normals are smooth only within faces of one texture

    bool operator==(const KeptWorldState&) const = default;
};

// What baking light keeps for an object (patches, tiles that wait for their upload) belongs here,
// too: it then goes with the object.
struct WorldObjectState : SceneObjectState, KeptWorldState {
    // ---- Kept, too

    // Baked light: copies that are drawn and stored with the project.
    std::unique_ptr<Object3D> precalculated;
    std::unique_ptr<Object3D> precalculatedBump; // while the scene's bumpMode is on
    // For the editor's bone tools: bones that don't pose the object, or null.
    std::unique_ptr<Skeleton> boneList;

    // ---- Calculated, or of the running game

    // World objects that touch it, as the graph of rooms, found with its box. Any number; an object
    // may be its own neighbour.
    std::vector<int> neighbours;
    std::vector<ObjectId> touching; // those of them that don't just contain it or stand in it

    std::vector<std::shared_ptr<VertexBuffer>> keyBuffers; // of a keyed object, one for each key

    // Lit objects: shadowBuffer is cut along the planes, or the same as buffer.
    std::shared_ptr<VertexBuffer> plainBuffer; // without baked light, for lights that move
    std::shared_ptr<VertexBuffer> furtherBuffer;
    std::shared_ptr<VertexBuffer> pointCloudBuffer;
    std::shared_ptr<VertexBuffer> vegetalShadowBuffer; // shadows of plants on it, or null
    std::shared_ptr<VertexBuffer> emittanceBuffer;     // light of emitters on it, or null

    std::vector<LightmapSet> pendingLightmaps; // see UploadPendingLightmapTiles

    // How the object was when the game began; see SaveWorldStartTransforms.
    struct VertexBones {
        std::array<uint16_t, 4> bones;
        std::array<float, 4> weights;
    };
    struct Start {
        Vec3 position, rotation;
        std::unique_ptr<Skeleton> skeleton; // that a script replaced; null: it is still in use
        std::vector<VertexBones> vertices;  // as they were bound to it
    };
    std::unique_ptr<Start> start; // null: no game runs, or the object has no bones

    std::shared_ptr<SpringBody> springs; // of a dynamic object
};

// A light that an added object carries, as its tags describe it.
struct AttachedLight {
    Vec3 position; // in the object's space
    Vec4 color = {1, 1, 1, 1};
    float attenuation = -1; // negative: there is no light
    float range = 12;
    int kind = 0;        // 0 point light, 1 spot light, 666 spot map; negative: it shines upwards
    bool notSelf = true; // false: only its owner throws shadows
    int detail = 1;      // of its shadow map: 0 high, 1 medium, 2 low; 8 more: seen from afar
    float penumbra = 0.042f;
    int penumbraClass = 0;
    float scale = 1;           // of a spot map
    int spotMapTexture = 1023; // 1023: none
    // Apart from the owner's own `shadowed`: a lamp without shadows can stand on a post that has
    // one.
    bool castsShadows = true;
    int anchor = 0; // 0 none, 1 top, 2 centre, 3 bottom
};

// A further place of an added object.
struct AddedTransformSlot {
    Vec3 position;
    Vec3 rotation; // Euler degrees
    Vec3 scaling = {1, 1, 1};
    bool operator==(const AddedTransformSlot&) const = default;
};

// What frames remember of an object while it rests.
struct FoundRoom {
    uint32_t roomsVersion = 0;             // of the scene; with another one none of this holds
    std::optional<Vec3> place, shadePlace; // that the answers are for
    int room = -1;                         // world object; -1: none
    bool inShade = false;                  // of the world, from the sun
};

struct KeptAddedState {
    std::array<std::optional<AddedTransformSlot>, 4> transformSlots; // that scripts ask for
    uint8_t scriptTag = 6;                                           // apart from `tag`
    bool operator==(const KeptAddedState&) const = default;
};

// What the tags of an object say, until scripts change it.
struct TaggedAddedState {
    int drawOrder = 0; // -1 first, 1 last
    bool drawFlat = false;
    bool noCollide = false;
    bool onlyShadow = false; // apart from onlyShadows, which scripts set
    bool notThis = false;    // the first light doesn't light it
    bool lodOff = false;
    float lodFactor = 1; // of the distances of its levels of detail
    std::array<AttachedLight, 2> attachedLights;
};

struct AddedObjectState : SceneObjectState, KeptAddedState, TaggedAddedState {
    int linkDepth = 0; // links above it; see AssignLinkDepths
    FoundRoom foundRoom;
    int reflectionKind = 0;    // -1 glass or environment map, 1 some faces reflect
    bool createdInRun = false; // by the running game; goes when it ends

    std::shared_ptr<VertexBuffer> deformableBuffer;
    std::shared_ptr<VertexBuffer> diffuseBuffer; // with a colour for each vertex

    std::shared_ptr<Prop> impostor; // a body that scripts put it on
    std::unique_ptr<Object3D> collisionMesh;
    int environment = -1; // physics world that it takes part in; -1: none
};

// The scene's share.
struct SceneObjects {
    // An entry for each world object.
    std::vector<std::unique_ptr<Object3D>> worldObjects;   // never null
    std::vector<std::unique_ptr<Skeleton>> worldSkeletons; // null: it has no bones
    std::vector<uint8_t> worldAnimated;                    // 0: the keyframe track leaves it alone
    std::vector<WorldObjectState> worldStates;
    // Over their calcBox, for whoever looks for rooms. Null: the table changed since, and all
    // objects are looked at until the next frame.
    std::unique_ptr<BoxTree> worldBoxes;
    uint32_t roomsVersion = 0;        // counts the calls of ForgetRooms
    std::shared_ptr<RoomMap> roomMap; // what ManyRoomLookups keeps from one time to the next

    // An entry for each added object.
    std::vector<std::unique_ptr<Object3D>> addedObjects; // never null
    std::vector<uint8_t> addedAnimated;                  // also animatedWithoutRotation
    std::vector<Prop*> addedProps; // the physics body that moves it, or null; not owned
    std::vector<AddedObjectState> addedStates;

    // Hashes of the ids in the two tables, as UpdateScene saw them the last time.
    uint64_t updatedWorldTable = 0, updatedAddedTable = 0;
};

inline int WorldObjectCount(const SceneObjects& scene) {
    return static_cast<int>(scene.worldObjects.size());
}
inline int AddedObjectCount(const SceneObjects& scene) {
    return static_cast<int>(scene.addedObjects.size());
}

// The object whose buffers and measures an instance shares; -1: it has its own.
int SourceOfInstance(const SceneObjects& scene, int object);

// For numbers from files, scripts and panels.
inline bool IsWorldObject(const SceneObjects& scene, int object) {
    return object >= 0 && object < WorldObjectCount(scene);
}
inline bool IsAddedObject(const SceneObjects& scene, int object) {
    return object >= 0 && object < AddedObjectCount(scene);
}
inline bool ObjectExists(const SceneObjects& scene, ObjectRef object) {
    return object.added ? IsAddedObject(scene, object.index) : IsWorldObject(scene, object.index);
}

// The object itself, which exists: its name, text, place and state. The mesh that an instance has
// here is a small box that nobody sees, for those who store or list it; all others ask MeshOf. The
// geometry of a sleeping object is brought back, unless the scene is constant.
inline const Object3D& ObjectOf(const SceneObjects& scene, ObjectRef object) {
    return *(object.added ? scene.addedObjects : scene.worldObjects)[object.index];
}
inline Object3D& ObjectOf(SceneObjects& scene, ObjectRef object) {
    Object3D& mesh = *(object.added ? scene.addedObjects : scene.worldObjects)[object.index];
    EnsureObjectLoaded(mesh);
    return mesh;
}

// The object whose mesh is seen: of an instance its source, of all others the object itself.
ObjectRef ShownObject(const SceneObjects& scene, ObjectRef object);

// What is seen of an object: its vertices, faces, textures, keys, sizes and boxes in its own space.
// The place is the object's own: StandingPlacement(ObjectOf(scene, object)).
inline const Object3D& MeshOf(const SceneObjects& scene, ObjectRef object) {
    return ObjectOf(scene, ShownObject(scene, object));
}
inline Object3D& MeshOf(SceneObjects& scene, ObjectRef object) {
    return ObjectOf(scene, ShownObject(scene, object));
}
inline const SceneObjectState& StateOf(const SceneObjects& scene, ObjectRef object) {
    if (object.added) {
        return scene.addedStates[object.index];
    }
    return scene.worldStates[object.index];
}
inline SceneObjectState& StateOf(SceneObjects& scene, ObjectRef object) {
    if (object.added) {
        return scene.addedStates[object.index];
    }
    return scene.worldStates[object.index];
}
// Null: it has none.
inline const Skeleton* SkeletonOf(const SceneObjects& scene, ObjectRef object) {
    return object.added ? nullptr : scene.worldSkeletons[object.index].get();
}
inline Skeleton* SkeletonOf(SceneObjects& scene, ObjectRef object) {
    return object.added ? nullptr : scene.worldSkeletons[object.index].get();
}

// Faces run as they are seen in added objects and rooms. World objects that are no rooms, or have
// bones, are stored inside out.
inline bool IsStoredInsideOut(int status, bool hasBones) { // of a world object
    return status != roomStatus || hasBones;
}
bool IsStoredInsideOut(const SceneObjects& scene, ObjectRef object);
