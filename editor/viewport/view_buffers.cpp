#include "editor/viewport/view_buffers.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "editor/state/updated_scene.h"
#include "editor/viewport/highlight_effects.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/object_names.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"
#include "engine/scene/updating/scene_update.h"
#include "platform/basics/hash.h"

namespace {

constexpr int commonFlags =
    bufferPosition | bufferMap | bufferVertexMaps | bufferStatic | bufferSharedVertices;
constexpr int shadedFlags = commonFlags | bufferColor;
constexpr int instanceFlags = commonFlags | bufferNormal;
constexpr int reflectingFlags = instanceFlags | bufferSecondTexture;

// Edges of more faces are too close to be told apart, and the GPU draws them without a buffer.
constexpr int mostFacesWithSmoothEdges = 150000;

constexpr Vec3 boneEdgeColors[] = {
    {0, 0.75f, 0.35f}, {0, 0.9f, 0.65f}, {0.35f, 0, 1},      {0, 0.4f, 0.75f},  {0, 0, 0.5f},
    {1, 0.3f, 0},      {0.75f, 0, 0.4f}, {0.5f, 0, 0.2f},    {1, 0.5f, 0},      {0, 1, 0.3f},
    {0, 0.5f, 0.5f},   {0.3f, 0.75f, 0}, {1, 0, 1},          {1, 0.4f, 0.5f},   {1, 0.7f, 1},
    {1, 0.2f, 1},      {0.3f, 1, 0.5f},  {0.8f, 1, 0.5f},    {1, 0.5f, 0.5f},   {0.7f, 0.5f, 0.5f},
    {0.5f, 0.7f, 1},   {0.5f, 1, 0.7f},  {0.5f, 0.7f, 0.5f}, {0.3f, 0.8f, 0.8f}};

struct KeptBuffer {
    uint64_t madeFrom = 0;
    std::shared_ptr<VertexBuffer> buffer;
};

struct ObjectViewBuffers {
    KeptBuffer surface, instances, deformable, edges, boneEdges, previewEdges;
    uint64_t shadedFor = 0;
    uint64_t shapeStamp = 0; // of the mesh and its pose
    std::unique_ptr<Object3D> posed;
};

// A tab's share.
struct ViewBuffers {
    std::unordered_map<ObjectId, ObjectViewBuffers> objects;
    uint64_t tables = 0; // of the scene, when gone objects were last looked for
};

template <typename Plain>
uint64_t HashOf(const Plain& value) {
    return HashBytes({reinterpret_cast<const uint8_t*>(&value), sizeof(value)});
}

// ---- Shapes

// Physics has given the bones their matrices, which stand in the world.
bool IsPosedInWorld(const Skeleton& skeleton) {
    return skeleton.poseCursor >= 0 && !skeleton.boneMatrices.empty();
}

uint64_t HashOfPose(const Object3D& mesh, const Skeleton& skeleton) {
    uint64_t hash = HashNumbers(skeleton.root);
    if (IsPosedInWorld(skeleton)) {
        hash = HashNumbers(hash, HashOf(StandingPlacement(mesh)));
        for (const Mat4& matrix : skeleton.boneMatrices) {
            hash = HashNumbers(hash, HashOf(matrix));
        }
        return hash;
    }
    for (const Bone& bone : skeleton.bones) {
        hash = HashNumbers(hash, HashOf<BonePose>(bone), HashOf(bone.pivot),
                           HashOf(bone.alterationEuler), bone.children.size());
    }
    return hash;
}

std::unique_ptr<Object3D> PosedCopy(const Object3D& mesh, const Skeleton& skeleton) {
    auto posed = std::make_unique<Object3D>();
    posed->vertices = mesh.vertices;
    posed->faces = mesh.faces;
    if (IsPosedInWorld(skeleton)) {
        Mat4 toObject;
        Mat4Inverse(toObject, StandingPlacement(mesh));
        std::vector<Mat4> matrices = skeleton.boneMatrices;
        for (Mat4& matrix : matrices) {
            Mat4PostMultiply(matrix, toObject);
        }
        ApplyBoneMatrices(*posed, matrices);
    } else {
        Skeleton bones;
        static_cast<KeptSkeleton&>(bones) = skeleton;
        bones.boneMatrices = skeleton.boneMatrices;
        ApplySkeletonPoseToObject(*posed, bones);
    }
    for (ObjectVertex& vertex : posed->vertices) {
        SetPosition(vertex, vertex.calcPosition);
        vertex.normal = vertex.calcNormal;
    }
    for (ObjectFace& face : posed->faces) {
        face.normal = face.calcNormal;
    }
    return posed;
}

ObjectViewBuffers& StoredBuffersOf(EditorProgram& program, ObjectRef object) {
    const ObjectId id = StateOf(CurrentScene(program), object).id;
    return CurrentEditor(program).shares.Get<ViewBuffers>().objects[id];
}

// With its shape up to date.
ObjectViewBuffers& BuffersOf(EditorProgram& program, ObjectRef object) {
    SceneRecord& scene = CurrentScene(program);
    ObjectViewBuffers& buffers = StoredBuffersOf(program, object);
    const Skeleton* skeleton = BendingSkeleton(scene, object);
    const Object3D& mesh = ObjectOf(std::as_const(scene), object);
    const uint64_t stamp =
        HashNumbers(mesh.changed.Stamp(), skeleton != nullptr ? HashOfPose(mesh, *skeleton) : 0);
    if (std::exchange(buffers.shapeStamp, stamp) != stamp) {
        buffers.posed = skeleton != nullptr ? PosedCopy(mesh, *skeleton) : nullptr;
    }
    return buffers;
}

// ---- Surfaces

struct Shading {
    Vec3 towards; // normals that point this way are the brightest
    float red = 1, alpha = 1;
};

Shading ShadingOf(const SceneRecord& scene, ObjectRef object, bool isMarked) {
    const Object3D& mesh = ObjectOf(scene, object);
    const bool isInsideOut = IsStoredInsideOut(scene, object) && !IsNavigationMesh(mesh);
    Shading shading = {TowardsLight(scene, mesh) * (isInsideOut ? -1.0f : 1.0f)};
    if (IsNavigationMesh(mesh)) {
        shading.alpha = 0.5f;
    } else if (isMarked) {
        shading.red = 0;
    }
    return shading;
}

void Shade(VertexBuffer& buffer, const Object3D& shape, const Shading& shading) {
    VertexBufferLock(buffer);
    ParallelFor(VertexCount(shape), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const float light = ShadeOfNormal(shape.vertices[i].normal, shading.towards);
            VertexBufferSetColor(buffer, i, light * shading.red, light, light, shading.alpha);
        }
    });
    VertexBufferUnlock(buffer);
}

// Markers and navigation meshes are plain, whatever textures their faces name.
void MakePlain(VertexBuffer& buffer, bool isTranslucent) {
    for (DrawRange& range : buffer.drawRanges) {
        range.texture = range.texture2 = whiteTexture;
        range.blendGroup = isTranslucent ? 1 : 0;
    }
    buffer.hasTransparentRanges = isTranslucent;
}

bool IsPlain(ObjectRef object, const Object3D& mesh) {
    return object.added && (mesh.name == "TAG" || IsNavigationMesh(mesh));
}

void UpdateSurface(EditorProgram& program, ObjectRef object, KeptBuffer& kept, int flags) {
    const Object3D& mesh = ObjectOf(std::as_const(CurrentScene(program)), object);
    const bool isPlain = IsPlain(object, mesh);
    const uint64_t origin =
        HashNumbers(BuffersOf(program, object).shapeStamp, flags, isPlain, IsNavigationMesh(mesh));
    if (std::exchange(kept.madeFrom, origin) != origin) {
        kept.buffer =
            CreateVertexBufferFromObject(program.device, ShownShape(program, object), flags);
        if (kept.buffer != nullptr && isPlain) {
            MakePlain(*kept.buffer, IsNavigationMesh(mesh));
        }
    }
}

// ---- Edges

// Each edge once, or blending would draw the shared ones darker.
template <typename ColourOfFace>
std::shared_ptr<VertexBuffer> MakeEdges(RenderDevice& device, const Object3D& shape,
                                        ColourOfFace colourOf) {
    struct Edge {
        int low, high, face;
        auto operator<=>(const Edge&) const = default;
    };
    const PackedArray<FaceVertices> corners = DrawnCorners(shape);
    std::vector<Edge> edges;
    for (int face = 0; face < FaceCount(shape) && !shape.vertices.empty(); face++) {
        for (int i = 0; i < 3; i++) {
            const int a = corners[face][i], b = corners[face][(i + 1) % 3];
            edges.push_back({std::min(a, b), std::max(a, b), face});
        }
    }
    std::ranges::sort(edges);
    Lines lines;
    for (size_t i = 0; i < edges.size(); i++) {
        const auto [low, high, face] = edges[i];
        if (i == 0 || low != edges[i - 1].low || high != edges[i - 1].high) {
            lines.push_back({Position(shape.vertices[low]),
                             Position(shape.vertices[high]),
                             {.colour = colourOf(corners[face])}});
        }
    }
    return MakeLineBuffer(device, lines);
}

Vec3 White(const FaceVertices&) {
    return {1, 1, 1};
}

void DrawDenseWireframe(EditorProgram& program, VertexBuffer* buffer, const LineStyle& style,
                        LineDepth depth = LineDepth::Tested) {
    RenderDevice& device = program.device;
    const HighlightEffects& effects = *program.highlights;
    const bool hasNormals = buffer != nullptr && (buffer->flags & bufferNormal);
    VertexBuffer* effect = (hasNormals ? effects.effSelTsN : effects.effSelTs).get();
    SetEffectWorld(effect, "WORLD");
    SetEffectViewProj(effect, "VIEWPROJ");
    SetEffectConstant(effect, "Color", style.colour);
    DrawStates states = device.drawStates;
    states.pipeline.wireframe = true;
    states.pipeline.cull = GpuCull::None;
    states.pipeline.depthBiasSlope = -1;
    if (depth == LineDepth::Ignored) {
        states.pipeline.depthTest = false;
    }
    DrawVertexBuffer(device, buffer, effect, states);
}

template <typename ColourOfFace>
void DrawEdges(EditorProgram& program, KeptBuffer& edges, const Object3D& shape, uint64_t stamp,
               const LineStyle& style, ColourOfFace colourOf, LineDepth depth = LineDepth::Tested) {
    if (std::exchange(edges.madeFrom, stamp) != stamp) {
        edges.buffer = MakeEdges(program.device, shape, colourOf);
    }
    if (edges.buffer != nullptr) {
        DrawLineBuffer(program, *edges.buffer, style, depth);
    }
}

void ForgetGoneObjects(const SceneRecord& scene, ViewBuffers& buffers) {
    const uint64_t tables = HashNumbers(scene.updatedWorldTable, scene.updatedAddedTable);
    const size_t count = scene.worldObjects.size() + scene.addedObjects.size();
    if (std::exchange(buffers.tables, tables) == tables && buffers.objects.size() <= count) {
        return;
    }
    std::unordered_set<ObjectId> ids;
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
            ids.insert(StateOf(scene, object).id);
        }
    }
    std::erase_if(buffers.objects, [&](const auto& entry) { return !ids.contains(entry.first); });
}

} // namespace

bool IsNavigationMesh(const Object3D& mesh) {
    return mesh.name.starts_with("NAV");
}

float ShadeOfNormal(const Vec3& normal, const Vec3& towards) {
    constexpr float darkest = 0.3f;
    // Falls softly to the side turned away, which would have no shape else.
    const float turn = (1 + std::clamp(Vec3Dot(normal, towards), -1.0f, 1.0f)) / 2;
    return darkest + (1 - darkest) * turn * turn;
}

Vec3 TowardsLight(const SceneRecord& scene, const Object3D& mesh) {
    Mat4 turn, back;
    Mat4RotateEulerDegreesVec(turn, StandingRotation(mesh));
    Mat4Transpose(back, turn);
    return Transformed(-scene.lightDirection, back);
}

void SyncSceneObjectsAfterEdit(EditorProgram& program) {
    ViewBuffers& buffers = CurrentEditor(program).shares.Get<ViewBuffers>();
    if (IsGameShown(program)) {
        ForgetGoneObjects(CurrentScene(program), buffers);
        return; // its scripts say what is brought up to date
    }
    if (ViewOf(program).dragStart) {
        return; // rooms, boxes and lights follow at the drag's end, with its undo step
    }
    SceneRecord& scene = CurrentScene(program);
    for (const std::unique_ptr<Object3D>& mesh : scene.worldObjects) {
        SanitizeWorldObjectName(mesh->name);
    }
    for (const std::unique_ptr<Object3D>& mesh : scene.addedObjects) {
        SanitizeAddedObjectName(mesh->name);
    }
    if (CurrentEditor(program).modes.gizmoDragActive && !scene.superRender) {
        // The buffers of games and baked light aren't shown; they follow at the drag's end, too.
        UpdateSceneMeasures(scene);
        ComputeMissingGroupNormals(scene);
    } else {
        UpdateEditedScene(program);
    }
    ForgetGoneObjects(scene, buffers);
}

const Object3D& ShownShape(EditorProgram& program, ObjectRef object) {
    const Object3D* posed = BuffersOf(program, object).posed.get();
    return posed != nullptr ? *posed : ObjectOf(CurrentScene(program), object);
}

uint64_t StampOfShownShape(EditorProgram& program, ObjectRef object) {
    return BuffersOf(program, object).shapeStamp;
}

VertexBuffer* ViewBufferOf(EditorProgram& program, ObjectRef object) {
    const SceneRecord& scene = CurrentScene(program);
    const Object3D& mesh = ObjectOf(scene, object);
    ObjectViewBuffers& buffers = BuffersOf(program, object);
    const bool reflects = object.added && mesh.envMapped && !IsPlain(object, mesh);
    UpdateSurface(program, object, buffers.surface, reflects ? reflectingFlags : shadedFlags);
    const std::shared_ptr<VertexBuffer>& buffer = buffers.surface.buffer;
    if (buffer == nullptr || reflects) {
        return buffer.get();
    }
    const Shading shading = ShadingOf(scene, object, IsMarkedInView(program, object));
    const uint64_t light = HashNumbers(buffers.surface.madeFrom, HashOf(shading));
    if (std::exchange(buffers.shadedFor, light) != light) {
        Shade(*buffer, ShownShape(program, object), shading);
    }
    return buffer.get();
}

VertexBuffer* InstanceBufferOf(EditorProgram& program, int source) {
    KeptBuffer& kept = BuffersOf(program, {true, source}).instances;
    UpdateSurface(program, {true, source}, kept, instanceFlags);
    return kept.buffer.get();
}

VertexBuffer* DeformableViewBufferOf(EditorProgram& program, ObjectRef object) {
    SceneRecord& scene = CurrentScene(program);
    const Object3D& mesh = ObjectOf(scene, object);
    KeptBuffer& kept = StoredBuffersOf(program, object).deformable;
    if (std::exchange(kept.madeFrom, mesh.changed.Stamp()) != mesh.changed.Stamp()) {
        kept.buffer = CreateVertexBufferFromObject(
            program.device, mesh, (shadedFlags & ~bufferStatic) | bufferEveryFrame);
    }
    return kept.buffer.get();
}

std::shared_ptr<VertexBuffer> MakePreviewBuffer(EditorProgram& program, const Object3D& mesh,
                                                bool isGhost) {
    std::shared_ptr<VertexBuffer> buffer =
        CreateVertexBufferFromObject(program.device, mesh, shadedFlags);
    if (buffer != nullptr) {
        if (isGhost) {
            Shade(*buffer, mesh, {-CurrentScene(program).lightDirection, 0.5f, 0.5f});
        } else {
            LightPreview(*buffer, mesh, 0);
        }
        for (DrawRange& range : buffer->drawRanges) {
            range.blendGroup = isGhost ? 1 : range.blendGroup;
        }
        buffer->hasTransparentRanges |= isGhost;
    }
    return buffer;
}

void LightPreview(VertexBuffer& buffer, const Object3D& mesh, float turnDegrees) {
    constexpr Vec3 fromAboveFront = {0.2f, -0.9f, -0.65f};
    Mat4 back;
    Mat4RotateEulerDegrees(back, 0, -turnDegrees, 0);
    Shade(buffer, mesh, {Transformed(fromAboveFront, back)});
}

std::shared_ptr<VertexBuffer> MakeEdgeLines(RenderDevice& device, const Object3D& shape) {
    return MakeEdges(device, shape, White);
}

void DrawObjectWireframe(EditorProgram& program, ObjectRef object, const LineStyle& style) {
    const Object3D& shape = ShownShape(program, object);
    if (FaceCount(shape) > mostFacesWithSmoothEdges) {
        DrawDenseWireframe(program, ViewBufferOf(program, object), style);
        return;
    }
    ObjectViewBuffers& buffers = BuffersOf(program, object);
    DrawEdges(program, buffers.edges, shape, buffers.shapeStamp, style, White);
}

void DrawBoneColouredEdges(EditorProgram& program, int worldObject) {
    const Object3D& shape = ShownShape(program, {false, worldObject});
    ObjectViewBuffers& buffers = BuffersOf(program, {false, worldObject});
    DrawEdges(program, buffers.boneEdges, shape, buffers.shapeStamp, {},
              [&shape](const FaceVertices& corners) {
                  size_t sum = 0;
                  for (const int vertex : corners) {
                      sum += shape.vertices[vertex].bones[0];
                  }
                  return boneEdgeColors[sum / 3 % std::size(boneEdgeColors)];
              });
}

void DrawPreviewWireframe(EditorProgram& program, int worldObject) {
    const Object3D& mesh = ObjectOf(CurrentScene(program), {false, worldObject});
    if (mesh.derivedMode == 0 || mesh.derivedMesh == nullptr) {
        return;
    }
    // It lies inside the object.
    constexpr LineStyle style = {.colour = {}};
    constexpr LineDepth depth = LineDepth::Ignored;
    const Skeleton* skeleton = BendingSkeleton(CurrentScene(program), {false, worldObject});
    const uint64_t stamp = HashNumbers(mesh.derivedMesh->changed.Stamp(),
                                       skeleton != nullptr ? HashOfPose(mesh, *skeleton) : 0);
    KeptBuffer& edges = BuffersOf(program, {false, worldObject}).previewEdges;
    const std::unique_ptr<Object3D> posed = skeleton != nullptr && edges.madeFrom != stamp
                                                ? PosedCopy(*mesh.derivedMesh, *skeleton)
                                                : nullptr;
    const Object3D& shape = posed != nullptr ? *posed : *mesh.derivedMesh;
    if (FaceCount(shape) <= mostFacesWithSmoothEdges) {
        DrawEdges(program, edges, shape, stamp, style, White, depth);
        return;
    }
    if (std::exchange(edges.madeFrom, stamp) != stamp) {
        edges.buffer = CreateVertexBufferFromObject(program.device, shape, shadedFlags);
    }
    DrawDenseWireframe(program, edges.buffer.get(), style, depth);
}
