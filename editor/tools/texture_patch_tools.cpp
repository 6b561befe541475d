#include "editor/tools/texture_patch_tools.h"

#include <algorithm>

#include "editor/history/run_edit.h"
#include "editor/state/command_ids.h"
#include "editor/state/impostor_modes.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/selection_glow.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_markers.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/shaping/surface_placing.h"
#include "engine/edit/textures/impostor_stamp.h"
#include "engine/mesh/corner_maps.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/cutting/texture_patches.h"
#include "engine/modeller/deforming/vertex_push.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/vertex_buffer.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"
#include "engine/shapes/spheres.h"

namespace {

// The program's share.
struct TexturePatchTools {
    float textureBrushSize = 1;
    float toolAngleY = 0; // degrees

    // The object that the pointer is on, as patches need it, until it changes.
    uint64_t madeFrom = 0; // StampOfShownShape
    Mat4 placement;
    Object3D surface;
    std::vector<int> parts; // filled when they are needed

    // The replicate as a stamp, and how it is shown.
    std::shared_ptr<const ImpostorStamp> stamp;
    uint64_t ghostOf = 0; // its mesh
    std::shared_ptr<VertexBuffer> ghost;
};

ImpostorMode ModeOf(const EditorModes& modes) {
    return static_cast<ImpostorMode>(modes.placingMode);
}

bool IsPatchModeOn(EditorProgram& program) {
    const EditorModes& modes = CurrentEditor(program).modes;
    const ImpostorMode mode = ModeOf(modes);
    const bool isStamp = mode == ImpostorMode::SillyImpostors &&
                         program.shares.Get<ImpostorModes>().patchMode != 0 &&
                         CurrentSession(program).workbench->banks->replicateObject != nullptr;
    return modes.poseAddedMode && !modes.poseVegetalMode &&
           (isStamp || mode == ImpostorMode::SpongeTexture || mode == ImpostorMode::FlatTexture ||
            mode == ImpostorMode::Inflate);
}

int16_t TextureOf(EditorProgram& program) {
    const int slot = CurrentEditor(program).modes.currentTexture;
    const bool isUsed = IsTextureSlot(slot) && CurrentScene(program).textureSlots[slot].used;
    return static_cast<int16_t>(isUsed ? slot : discTexture);
}

// Each frame makes a step of the keys that are held.
void TakePatchKeys(EditorProgram& program, TexturePatchTools& tools) {
    constexpr float sizeStep = 0.01f, smallest = 0.2f, largest = 32, degrees = 5;
    constexpr float longestFrame = 4;
    const auto direction = [&](int more, int less) {
        const KeyTable& keys = Keys(program);
        return static_cast<float>((keys.keyStates[more] != 0) - (keys.keyStates[less] != 0)) *
               std::clamp(program.input.frameStepFactor, 0.0f, longestFrame);
    };
    const float growth = direction(Key::PageUp, Key::PageDown);
    const float turn = direction(Key::Right, Key::Left);
    tools.textureBrushSize =
        std::clamp(tools.textureBrushSize + growth * sizeStep, smallest, largest);
    if (ModeOf(CurrentEditor(program).modes) != ImpostorMode::Inflate) {
        tools.toolAngleY += turn * degrees;
    }
    if (growth != 0 || turn != 0) {
        RequestFrame(program);
    }
}

std::optional<Picked> PickForPatch(EditorProgram& program, int16_t texture) {
    SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    const bool isInView =
        program.input.cursorRegion == CursorRegion::Viewport && !program.input.panelMouseCapture;
    if (!isInView || !object || (object->added && SourceOfInstance(scene, object->index) >= 0)) {
        return std::nullopt;
    }
    const PickRay ray = CursorRay(program);
    // The next square goes beside or under those that are there.
    const Picked picked = ModeOf(CurrentEditor(program).modes) == ImpostorMode::FlatTexture
                              ? PickPointUnderCursorExceptTexture(scene, ray, texture)
                              : PickPointUnderCursor(scene, ray);
    return picked.object == object->index && picked.pickedFaceIndex >= 0 ? std::optional(picked)
                                                                         : std::nullopt;
}

void RefreshSurface(EditorProgram& program, TexturePatchTools& tools) {
    SceneRecord& scene = CurrentScene(program);
    const ObjectRef object = *CurrentObject(scene);
    const Object3D& mesh = ObjectOf(std::as_const(scene), object);
    const Mat4 placement = StandingPlacement(mesh);
    const uint64_t stamp = StampOfShownShape(program, object);
    if (tools.madeFrom == stamp && tools.placement == placement) {
        return;
    }
    tools.madeFrom = stamp;
    tools.placement = placement;
    tools.parts.clear();
    DrawnCopy drawn = CopyAsDrawn(scene, object);
    tools.surface = std::move(*drawn.mesh);
    Object3D& surface = tools.surface;
    surface.x = surface.y = surface.z = surface.rx = surface.ry = surface.rz = 0;
    for (ObjectVertex& vertex : surface.vertices) {
        SetPosition(vertex, vertex.calcPosition);
        vertex.normal = vertex.calcNormal;
    }
    for (ObjectFace& face : surface.faces) {
        face.normal = face.calcNormal;
    }
    if (drawn.side < 0) {
        InvertFaceOrientationAndNormals(surface);
    }
}

std::unique_ptr<Object3D> MakePatch(EditorProgram& program, TexturePatchTools& tools,
                                    const Picked& picked, int16_t texture) {
    RefreshSurface(program, tools);
    const PatchSpot spot = {picked.pickedFaceIndex, picked.grabPoint};
    const PatchBrush brush = {tools.textureBrushSize, tools.toolAngleY, texture};
    if (ModeOf(CurrentEditor(program).modes) == ImpostorMode::SpongeTexture) {
        return MakeSpongePatch(tools.surface, spot, brush);
    }
    const HeldKeys held = HeldKeysOf(Keys(program));
    if (!held.shift && !held.ctrl) {
        return MakeFlatPatch(tools.surface, spot, brush);
    }
    if (tools.parts.empty()) {
        tools.parts = LabelSurfaceParts(tools.surface);
    }
    const Object3D& mesh = ObjectOf(CurrentScene(program), *CurrentObject(CurrentScene(program)));
    return MakeFlatPatch(tools.surface, spot, brush,
                         {.parts = tools.parts,
                          .continues = held.ctrl,
                          .middle = Transformed({}, StandingPlacement(mesh)),
                          .eye = CursorRay(program).eye});
}

// From where the surface is seen under the pointer to where it is without bones.
Mat4 UnposedAt(EditorProgram& program, const Picked& picked) {
    const SceneRecord& scene = CurrentScene(program);
    const ObjectRef object = *CurrentObject(scene);
    const Object3D& mesh = ObjectOf(scene, object);
    return WithoutPose(mesh, mesh.vertices[mesh.faces[picked.pickedFaceIndex].n0],
                       PoseInWorld(scene, object));
}

// ---- Previews

void DrawPatch(EditorProgram& program, const Object3D& patch, bool fades,
               const Vec3& colour = {1, 1, 1}, CullValue cull = cullBack) {
    constexpr int bias = 8;
    const std::shared_ptr<VertexBuffer> buffer = MakePreviewBuffer(program, patch, fades);
    if (buffer == nullptr) {
        return;
    }
    VertexBufferLock(*buffer);
    for (int i = 0; i < VertexCount(patch); i++) {
        const float alpha = fades ? VertexColour(patch.vertices[i]).w : 1;
        VertexBufferSetColor(*buffer, i, colour.x, colour.y, colour.z, alpha);
    }
    VertexBufferUnlock(*buffer);
    ResetViewStates(program.device);
    SetRenderState(program.device, renderBlend, blendAlpha);
    SetRenderState(program.device, renderDepthBias, bias);
    SetRenderState(program.device, renderCull, cull);
    DrawViewBuffer(program, buffer.get());
    ResetViewStates(program.device);
}

// Its far side is cyan, its near side white.
void DrawCursorSphere(EditorProgram& program, const Vec3& centre, float radius) {
    constexpr int segments = 16;
    constexpr float alpha = 0.5f;
    Object3D sphere;
    CreateSphereMeshClosed(sphere, radius, segments);
    for (ObjectFace& face : sphere.faces) {
        face.nt = whiteTexture;
    }
    for (ObjectVertex& vertex : sphere.vertices) {
        SetPosition(vertex, Position(vertex) + centre);
        SetVertexColour(vertex, {1, 1, 1, alpha});
    }
    DrawPatch(program, sphere, true, {0, 1, 1}, cullFront);
    DrawPatch(program, sphere, true);
}

// ---- The replicate as a stamp

// As Silly Impostors would place it, or farther away from the surface.
Mat4 StampPlacement(EditorProgram& program, TexturePatchTools& tools, const Picked& picked,
                    float distance) {
    RefreshSurface(program, tools);
    const Vec3 normal = tools.surface.faces[picked.pickedFaceIndex].normal;
    const SurfaceSpot spot = {picked.grabPoint, normal, picked.pickedFaceIndex};
    Edit edit = CurrentEdit(program);
    Mat4 placement = SurfacePlacement(edit, spot, HeldKeysOf(Keys(program)).shift);
    Mat4TranslateVec(placement, normal * distance);
    return placement;
}

void DrawStampGhost(EditorProgram& program, TexturePatchTools& tools, const Picked& picked) {
    constexpr int bias = 8;
    const Edit edit = CurrentEdit(program);
    const Object3D& replicate = *ShapeOfReplicate(edit);
    if (tools.ghostOf != replicate.changed.Stamp()) {
        tools.ghostOf = replicate.changed.Stamp();
        tools.ghost = MakePreviewBuffer(program, replicate, true);
    }
    ResetViewStates(program.device);
    SetWorldMatrix(program.device, StampPlacement(program, tools, picked, 0));
    SetRenderState(program.device, renderBlend, blendAlpha);
    SetRenderState(program.device, renderDepthBias, bias);
    DrawViewBuffer(program, tools.ghost.get());
    ResetViewStates(program.device);
}

void PressStamp(EditorProgram& program, TexturePatchTools& tools, const Picked& picked) {
    constexpr int side = 1024, onlyHeights = 2, onlyTexture = 3;
    const Edit current = CurrentEdit(program);
    const Object3D& replicate = *ShapeOfReplicate(current);
    if (tools.stamp == nullptr || tools.stamp->madeFrom != replicate.changed.Stamp()) {
        tools.stamp = std::make_shared<const ImpostorStamp>(
            RenderImpostorImage(CurrentScene(program), replicate, side, side));
    }
    const int mode = program.shares.Get<ImpostorModes>().patchMode;
    Mat4 placement = StampPlacement(program, tools, picked, 1);
    Mat4PostMultiply(placement, UnposedAt(program, picked));
    const StampOptions options = {
        .placement = placement, .colours = mode != onlyHeights, .relief = mode != onlyTexture};
    RunEdit(program, CommandId::PanelStep, [options, stamp = tools.stamp](Edit& edit) {
        return ApplyImpostorStamp(edit, *stamp, options);
    });
}

// ---- Clicks

void Inflate(EditorProgram& program, const Vec3& point, float radius, float amount) {
    const auto inflate = [=](Edit& edit) {
        bool isMoved = false;
        const auto push = [&](Object3D& mesh) {
            isMoved = PushVerticesAlongNormals(mesh, BeginPushStroke(mesh), point, radius, amount);
        };
        Outcome outcome = ChangeMeshes(edit, CurrentTarget(edit.scene), push, "INFLATE");
        return isMoved || !IsDone(outcome) ? outcome : Refused(noVerticesInReach);
    };
    RunEdit(program, CommandId::CreateFaces, inflate, {.refusalAsTip = true});
}

} // namespace

bool IsTexturePatchClick(const MousePass& pass) {
    return IsClick(pass) && IsPatchModeOn(pass.program);
}

PassGoes ApplyTexturePatchClick(MousePass& pass) {
    EditorProgram& program = pass.program;
    TexturePatchTools& tools = program.shares.Get<TexturePatchTools>();
    const int16_t texture = TextureOf(program);
    const ImpostorMode mode = ModeOf(pass.modes);
    if (const std::optional<Picked> picked = PickForPatch(program, texture)) {
        if (mode == ImpostorMode::Inflate) {
            const ObjectRef object = *CurrentObject(pass.scene);
            const bool isSeenFromBehind = IsStoredInsideOut(pass.scene, object);
            const bool pushesIn = HeldKeysOf(Keys(program)).shift;
            Inflate(program, Transformed(picked->grabPoint, UnposedAt(program, *picked)),
                    tools.textureBrushSize, isSeenFromBehind != pushesIn ? -1.0f : 1.0f);
        } else if (mode == ImpostorMode::SillyImpostors) {
            PressStamp(program, tools, *picked);
        } else if (const std::shared_ptr<const Object3D> patch =
                       MakePatch(program, tools, *picked, texture)) {
            const bool isFlat = mode == ImpostorMode::FlatTexture;
            const PatchPlacing placing = {picked->pickedFaceIndex, !isFlat, isFlat};
            RunEdit(program, CommandId::CreateFaces,
                    [=](Edit& edit) { return PlaceTexturePatch(edit, *patch, placing); });
        } else {
            RunEdit(program, CommandId::CreateFaces,
                    [](Edit&) { return Refused(noVerticesInReach); }, {.refusalAsTip = true});
        }
    }
    ConsumeClick(pass);
    return PassGoes::NoFurther;
}

void DrawTexturePatchPreview(EditorProgram& program) {
    TexturePatchTools& tools = program.shares.Get<TexturePatchTools>();
    const EditorModes& modes = CurrentEditor(program).modes;
    if (!modes.poseAddedMode) {
        // The mode begins with a plain brush each time.
        tools.textureBrushSize = 1;
        tools.toolAngleY = 0;
    }
    if (!IsPatchModeOn(program)) {
        tools.madeFrom = 0;
        tools.surface = {};
        tools.stamp = nullptr;
        return;
    }
    constexpr float ringRadius = 64;                     // points
    if (ModeOf(modes) != ImpostorMode::SillyImpostors) { // that tool takes its keys itself
        TakePatchKeys(program, tools);
    }
    const int16_t texture = TextureOf(program);
    const std::optional<Picked> picked = PickForPatch(program, texture);
    if (!picked) {
        return;
    }
    if (ModeOf(modes) == ImpostorMode::Inflate) {
        DrawCursorSphere(program, picked->grabPoint, tools.textureBrushSize);
        DrawCursorRing(program, picked->grabPoint, ringRadius * tools.textureBrushSize);
        return;
    }
    if (ModeOf(modes) == ImpostorMode::SillyImpostors) {
        DrawStampGhost(program, tools, *picked);
    } else if (const auto patch = MakePatch(program, tools, *picked, texture)) {
        DrawPatch(program, *patch, ModeOf(modes) == ImpostorMode::SpongeTexture);
    }
    DrawCursorRing(program, picked->grabPoint, ringRadius);
}
