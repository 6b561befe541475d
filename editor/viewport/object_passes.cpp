#include "editor/viewport/object_passes.h"

#include <algorithm>

#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/face_overlays.h"
#include "editor/viewport/highlight_effects.h"
#include "editor/viewport/hovering.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_guides.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/view_visibility.h"
#include "engine/edit/core/shown_boxes.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/core/workbench.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/transforms.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/object_buffers.h"
#include "engine/runtime/physics/environments.h"
#include "engine/scene/drawing/pass_helpers.h"
#include "engine/scene/drawing/shading_methods.h"
#include "engine/scene/drawing/surface_effects.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/view_culling.h"

namespace {

constexpr LineStyle markedWireStyle = {.colour = {0, 1, 1}};

bool IsRightShiftDown(EditorProgram& program) {
    return Keys(program).keyStates[Key::RightShift] != 0;
}

// What bends, or shows another shape than its own, may reach beyond its radius. So may whatever the
// script of a game has changed.
bool MayBeSeen(EditorProgram& program, ObjectRef object) {
    const SceneRecord& scene = CurrentScene(program);
    const Object3D& mesh = MeshOf(scene, object);
    const bool bends = IsGameShown(program) || !mesh.keys.empty() || mesh.derivedMode != 0 ||
                       ObjectOf(scene, object).placedByMatrix ||
                       (!object.added && (scene.worldSkeletons[object.index] != nullptr ||
                                          scene.worldStates[object.index].boneList != nullptr));
    const float radius = std::max(mesh.radius, ObjectOf(scene, object).radius); // of its handle
    return bends || radius < 0 ||
           TestSphereOcclusionNoFar(scene, StandingPosition(ObjectOf(scene, object)), radius);
}

// The farthest first.
std::vector<ObjectRef> ShownObjects(EditorProgram& program, bool added) {
    const SceneRecord& scene = CurrentScene(program);
    const Vec3 eye = CurrentEditor(program).camera.cameraEye;
    std::vector<DrawOrderKey> keys;
    for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
        if (IsShownInView(program, object) && MayBeSeen(program, object)) {
            const Vec3 place = StandingPosition(ObjectOf(scene, object));
            keys.push_back({Vec3Length(place - eye) + MeshOf(scene, object).radius, object.index});
        }
    }
    SortDescendingByKey(keys);
    std::vector<ObjectRef> objects;
    for (const DrawOrderKey& key : keys) {
        objects.push_back({added, key.item});
    }
    return objects;
}

// ---- Surfaces

// The current and the second world object stay solid, so that their faces can be worked on.
bool IsDrawnAsWire(EditorProgram& program, ObjectRef object) {
    const SceneRecord& scene = CurrentScene(program);
    const bool staysSolid =
        !object.added && (IsCurrentInView(scene, object) ||
                          (SecondObject(scene) == object && !scene.vegetalEditMode));
    return CurrentEditor(program).viewOptions.wireframeMode && !staysSolid;
}

void DrawPointObject(EditorProgram& program, int index) {
    constexpr float sizeOfRadius = 0.01f * 0.03f * 2.7648f;
    RenderDevice& device = program.device;
    SceneRecord& scene = CurrentScene(program);
    std::shared_ptr<VertexBuffer>& buffer = scene.worldStates[index].pointCloudBuffer;
    if (buffer == nullptr) {
        buffer = CreatePointSpriteBuffer(device, ObjectOf(scene, {false, index}));
    }
    const float size =
        sizeOfRadius * static_cast<float>(CurrentEditor(program).viewOptions.pointCloudRadius);
    const GpuViewport& view = device.activeViewport;
    SetRenderState(device, renderCull, cullNone);
    PreparePointSpriteEffect(device, pointTexture, {size * view.height / view.width, size, 0});
    // Points that are smaller than a pixel would mostly not be seen.
    constexpr float leastPixels = 2;
    SetEffectConstant(device.selection.currentEffectBuffer, "LEAST",
                      {2 * leastPixels / view.width, 2 * leastPixels / view.height, 0});
    SetCurrentVertexBuffer(device, buffer.get());
    DrawVertexBuffer(device);
    SetCurrentEffectBuffer(device, nullptr);
}

void DrawWorldObject(EditorProgram& program, int index) {
    VertexBuffer* buffer = ViewBufferOf(program, {false, index});
    if (buffer == nullptr) {
        DrawPointObject(program, index);
    } else if (!IsDrawnAsWire(program, {false, index})) {
        DrawViewBuffer(program, buffer);
    }
}

void DrawInstanceSource(EditorProgram& program, ObjectRef instance, int source) {
    const SceneRecord& scene = CurrentScene(program);
    const Object3D& mesh = *scene.addedObjects[source];
    const bool isMarked = IsMarkedInView(program, instance);
    if (IsNavigationMesh(mesh) || (mesh.envMapped && !isMarked)) {
        DrawAddedSurface(program, source);
        return;
    }
    VertexBuffer* effect = program.highlights->effSelAddedN.get();
    SetEffectConstant(effect, "COLOR", {isMarked ? 0.0f : 1.0f, 1, 1});
    SetEffectConstant(effect, "LIGHT", TowardsLight(scene, ObjectOf(scene, instance)));
    DrawViewBuffer(program, InstanceBufferOf(program, source), effect);
}

void DrawAddedObject(EditorProgram& program, int index) {
    const int source = SourceOfInstance(CurrentScene(program), index);
    if (source >= 0 && !CurrentEditor(program).viewOptions.hideImpostors) {
        DrawInstanceSource(program, {true, index}, source);
        if (IsGameShown(program)) {
            return; // its own mesh is only a handle for the editor's user
        }
    }
    if (!IsDrawnAsWire(program, {true, index})) {
        DrawAddedSurface(program, index);
    }
}

// Of the object that is edited.
bool ShowsEdges(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    const EditorModes& modes = CurrentEditor(program).modes;
    return scene.faceSelectMode || scene.vertexSelectMode || modes.faceCreationMode ||
           modes.mapperEditMode;
}

bool HasTransparentFaces(EditorProgram& program, ObjectRef object) {
    const int source = object.added ? SourceOfInstance(CurrentScene(program), object.index) : -1;
    const VertexBuffer* buffer =
        ViewBufferOf(program, source >= 0 ? ObjectRef{true, source} : object);
    return buffer != nullptr && std::ranges::any_of(buffer->drawRanges, [](const DrawRange& range) {
               return range.blendGroup != 0;
           });
}

// Takes those with transparent faces out of the tables, the farthest first: when all others are
// drawn, they are seen through them.
std::vector<ObjectRef> TakeTransparent(EditorProgram& program,
                                       std::span<std::vector<ObjectRef>> tables) {
    std::vector<ObjectRef> transparent;
    for (std::vector<ObjectRef>& objects : tables) {
        std::erase_if(objects, [&](ObjectRef object) {
            const bool isTaken = HasTransparentFaces(program, object);
            if (isTaken) {
                transparent.push_back(object);
            }
            return isTaken;
        });
    }
    const SceneRecord& scene = CurrentScene(program);
    const Vec3 eye = CurrentEditor(program).camera.cameraEye;
    std::ranges::stable_sort(transparent, std::ranges::greater(), [&](ObjectRef object) {
        return Vec3Length(StandingPosition(ObjectOf(scene, object)) - eye);
    });
    return transparent;
}

void DrawSurfaces(EditorProgram& program, const std::vector<ObjectRef>& objects) {
    RenderDevice& device = program.device;
    const SceneRecord& scene = CurrentScene(program);
    const EditorModes& modes = CurrentEditor(program).modes;
    const bool showsTrueShade = modes.brushingMode || modes.sprayMode; // for sculptors and painters
    if (scene.multiSelectMode) {
        std::vector<ObjectRef> selected = objects;
        std::erase_if(selected, [&](ObjectRef object) { return !IsSelectedInView(scene, object); });
        DrawSelectionGlow(program, selected);
    }
    for (const ObjectRef object : objects) {
        const bool isSelected = IsSelectedInView(scene, object) && !IsDrawnAsWire(program, object);
        if (isSelected && !scene.multiSelectMode) {
            DrawSelectionGlow(program, {&object, 1});
        }
        SetWorldMatrix(device, StandingPlacement(ObjectOf(scene, object)));
        SetRenderState(device, renderCull, CullingOf(scene, object));
        SetRenderState(device, renderBlend, blendAlpha);
        SetRenderState(device, renderDepth,
                       IsNavigationMesh(ObjectOf(scene, object)) ? depthNoWrite : depthOn);
        // Edges would be hidden by such a surface where it is seen from the side.
        const bool isOverCopies =
            isSelected && IsCurrentInView(scene, object) && !ShowsEdges(program);
        SetRenderState(device, renderDepthBias, isOverCopies ? currentSurfaceBias : 0);
        (object.added ? DrawAddedObject : DrawWorldObject)(program, object.index);
        if (isSelected && !showsTrueShade) {
            DrawSelectionHighlight(program, object);
        }
        SetRenderState(device, renderDepthBias, 0);
    }
    ResetViewStates(device);
}

// ---- Over the surfaces

void DrawPointNormals(EditorProgram& program, const Object3D& mesh) {
    constexpr size_t everySoMany = 16;
    Lines lines;
    for (size_t i = 0; i < mesh.vertices.size(); i += everySoMany) {
        const ObjectVertex& vertex = mesh.vertices[i];
        lines.push_back({Position(vertex), Position(vertex) + vertex.normal, {{0, 0.6f, 0.6f}}});
    }
    DrawSceneLines(program, lines);
}

// On the side that it shines to.
void DrawEmitterIcon(EditorProgram& program, const Object3D& mesh) {
    Vec3 direction;
    for (const ObjectFace& face : mesh.faces) {
        direction -= face.normal;
    }
    Vec3Normalize(direction);
    DrawViewIcon(program.device,
                 FindScreenPoint(program.device, direction, StandingPlacement(mesh)),
                 {.texture = discTexture,
                  .side = 30 * program.layout.pixelsPerPoint,
                  .colour = {1, 0, 0},
                  .isAlwaysSeen = true});
    ResetViewStates(program.device);
}

void DrawEditedObjectHelpers(EditorProgram& program, ObjectRef object) {
    const SceneRecord& scene = CurrentScene(program);
    const EditorModes& modes = CurrentEditor(program).modes;
    const bool showsFaces = !modes.sprayMode && !modes.mapperEditMode;
    const bool hasBoneList = !object.added && scene.worldStates[object.index].boneList != nullptr;
    if (showsFaces) {
        DrawSelectedFacesOverlay(program, object);
    }
    if (hasBoneList) {
        DrawBoneInfluenceFaces(program, object.index);
    }
    SetWorldMatrix(program.device, StandingPlacement(ObjectOf(scene, object)));
    if (hasBoneList && showsFaces) {
        DrawBoneColouredEdges(program, object.index);
    } else if (ShowsEdges(program)) {
        DrawObjectWireframe(program, object, {.colour = {}, .alpha = 0.8f});
    }
    if (scene.vertexSelectMode) {
        DrawSelectedVertices(program, object, {0, 0, 1});
    }
    if (!object.added && !modes.brushingMode && IsRightShiftDown(program)) {
        DrawObjectBoundingBox(program, ObjectOf(scene, object));
        DrawObjectPyramid(program, ObjectOf(scene, object));
    }
}

void DrawBones(EditorProgram& program, int worldObject) {
    const SceneRecord& scene = CurrentScene(program);
    if (IsCurrentInView(scene, {false, worldObject})) {
        DrawBonesOverlay(program, worldObject, BoneDisplay::Full);
        DrawTemporaryNodes(program, worldObject);
    } else if (SecondObject(scene) == ObjectRef{false, worldObject}) {
        DrawBonesOverlay(program, worldObject, BoneDisplay::Secondary);
    }
}

void DrawObjectHelpers(EditorProgram& program, ObjectRef object) {
    const SceneRecord& scene = CurrentScene(program);
    const Object3D& mesh = ObjectOf(scene, object);
    SetWorldMatrix(program.device, StandingPlacement(mesh));
    if (IsDrawnAsWire(program, object)) {
        DrawObjectWireframe(program, object,
                            IsMarkedInView(program, object) ? markedWireStyle : wireStyle);
    }
    if (!object.added) {
        if (mesh.derivedMode != 0) {
            DrawPreviewWireframe(program, object.index);
        }
        if (mesh.faces.empty() && IsRightShiftDown(program)) {
            DrawPointNormals(program, mesh);
        }
        if (mesh.status == emitterStatus) {
            DrawEmitterIcon(program, mesh);
        }
    }
    if (IsGameShown(program)) {
        return; // it has no selection
    }
    if (IsCurrentInView(scene, object)) {
        DrawEditedObjectHelpers(program, object);
    } else if (scene.vertexSelectMode && SecondObject(scene) == object) {
        DrawSelectedVertices(program, object, {1, 0, 1});
    }
    const Picked& hover = ViewOf(program).hover;
    if (object == ObjectRef{hover.pickedTableAdded, hover.object}) {
        DrawHoverOutline(program, object);
    }
    // Over the edges in the bones' colours.
    if (!object.added && !scene.multiSelectMode) {
        DrawBones(program, object.index);
    }
}

void DrawShownBoxes(EditorProgram& program) {
    const ShownBoxes& shown = CurrentSession(program).workbench->shares.Get<ShownBoxes>();
    if (IsGameShown(program) || CurrentObject(CurrentScene(program)) != shown.object) {
        return;
    }
    for (const BoundingTreeNode& box : shown.boxes) {
        const Vec4 colour =
            &box == &shown.boxes.front() ? Vec4{1, 0, 0, 0.5f} : Vec4{0, 1, 1, 0.5f};
        DrawBoxOverlay(program, shown.object, box, colour);
    }
}

void DrawLinkAnchors(EditorProgram& program, const PhysicsWorld& world) {
    const ViewIcon square = {.texture = whiteTexture,
                             .side = 5 * program.layout.pixelsPerPoint,
                             .colour = {0, 0, 1},
                             .isAlwaysSeen = true};
    for (const std::unique_ptr<LinkChain>& chain : world.links) {
        for (const std::unique_ptr<PhysicsLink>& link : chain->links) {
            // A running step leaves this matrix alone.
            const Mat4& body = link->propA->displayMatrix;
            DrawViewIcon(program.device, FindScreenPoint(program.device, link->anchorA, body),
                         square);
        }
    }
}

} // namespace

void DrawAddedSurface(EditorProgram& program, int index) {
    constexpr Vec3 ambient = {0.4f, 0.4f, 0.4f}, sunColour = {0.6f, 0.6f, 0.6f};
    VertexBuffer* buffer = ViewBufferOf(program, {true, index});
    if (buffer == nullptr || (buffer->flags & bufferNormal) == 0) {
        DrawViewBuffer(program, buffer);
        return;
    }
    // It reflects its surroundings, as in games.
    ScenePass pass(*CurrentSession(program).drawing, CurrentScene(program));
    PassLight sun = DaylightOfScene(pass);
    sun.color = sunColour;
    pass.purpose = DrawPurpose::Ambient;
    pass.daylightInAmbient = true;
    pass.light = &sun;
    EnsureEffects(pass);
    VertexBuffer* effect = EffectOfSurface(pass, SurfaceKind::Reflecting, nullptr);
    DrawSurface(pass, *buffer, effect, {.world = program.device.worldMatrix, .ambient = ambient});
}

void DrawObjectPasses(EditorProgram& program) {
    constexpr int allBlendGroups = 0x41;
    RenderDevice& device = program.device;
    std::vector<ObjectRef> tables[] = {
        ShownObjects(program, false), ShownObjects(program, true), {}};
    tables[2] = TakeTransparent(program, tables);
    SetRenderState(device, renderBlendGroups, allBlendGroups);
    for (const std::vector<ObjectRef>& objects : tables) {
        DrawSurfaces(program, objects);
    }
    for (const std::vector<ObjectRef>& objects : tables) {
        for (const ObjectRef object : objects) {
            DrawObjectHelpers(program, object);
        }
    }
    if (CurrentEditor(program).modes.faceCreationMode) {
        DrawFaceCreationMarkers(program);
    }
    DrawShownBoxes(program);
    for (const auto& [number, environment] :
         SceneRunShare<ScenePhysics>(CurrentScene(program)).environments) {
        DrawLinkAnchors(program, environment->world);
    }
    ResetViewStates(device);
}

void DrawWorldObjectEdges(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    for (const ObjectRef object : ShownObjects(program, false)) {
        SetWorldMatrix(program.device, StandingPlacement(ObjectOf(scene, object)));
        DrawObjectWireframe(program, object, {.alpha = 0.6f});
    }
    ResetViewStates(program.device);
}
