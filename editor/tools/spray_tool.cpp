#include "editor/tools/spray_tool.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "editor/history/paint_strokes.h"
#include "editor/state/command_ids.h"
#include "editor/state/requests.h"
#include "editor/viewport/picking.h"
#include "editor/viewport/smooth_lines.h"
#include "editor/viewport/view_overlays.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/textures/painting_preparation.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/image/picture_mapping.h"
#include "engine/image/slot_pictures.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/painting/paint_dabs.h"
#include "engine/modeller/painting/spray_colours.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "platform/basics/hash.h"

namespace {

constexpr float dabDistance = 3; // pixels of the screen

// A tab's share: another one can be shown in the middle of a stroke.
struct SprayStroke {
    PaintSurface surface;
    uint64_t preparedShape = 0; // the stamp of the mesh that was made ready to be painted
    uint64_t othersStamp = 0;   // of all objects, when the others were looked at
    bool knowsOthers = false;
    bool isOn = false;
    Vec2 last;            // where the pointer was
    float restFrames = 0; // since the last dab, while the pointer rests
};

SprayStroke& StrokeOf(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<SprayStroke>();
}

struct PaintHit {
    const Object3D* mesh = nullptr; // null: nothing is met
    PaintCentre centre;
    Vec3 point;
    int slot = -1; // the texture there
};

PaintHit FindHit(MousePass& pass, ObjectRef object, Vec2 place) {
    const Picked picked = PickPointUnderCursor(pass.scene, RayThroughPixel(pass.program, place));
    if (picked.object != object.index || picked.pickedFaceIndex < 0) {
        return {};
    }
    return {&MeshOf(pass.scene, object),
            {picked.pickedFaceIndex, picked.pickedMap},
            picked.grabPoint,
            picked.pickedTexture};
}

PaintBrush BrushOfKeys(const MousePass& pass, const SpraySettings& spray) {
    PaintBrush brush = {.paintColour = spray.sprayColor,
                        .paintStrength = spray.sprayOpacity,
                        .brushRadius = spray.spraySize};
    if (IsKeyDown(pass, 'X')) {
        brush.effect = IsKeyDown(pass, 'W') ? PaintEffect::SoftTint : PaintEffect::Tint;
    } else if (IsKeyDown(pass, 'W')) {
        brush.effect = PaintEffect::Colorize;
    } else if (IsKeyDown(pass, Key::Ctrl)) {
        brush.effect = PaintEffect::Alpha;
    }
    return brush;
}

// The flat relief that textures get from mappers, baking and saving is too small to be painted: one
// of its texels can be as wide as a face.
void MakeRoomForHeights(SceneRecord& scene, int slot) {
    constexpr int flatSide = 16;
    const PictureShape texture = *scene.textureSlots[slot].picture;
    SceneTextureSlot& bump = scene.bumpSlots[slot];
    if (!scene.textureSlots[slot].used || texture.width <= flatSide) {
        return;
    }
    if (!bump.used) {
        CreateEmptyBumpMap(scene, slot, texture.width, texture.height);
    } else if (bump.picture->width <= flatSide &&
               ResizeImageBuffer(EditSlotPixels(bump), texture.width, texture.height)) {
        ShowPicture(scene, {slot, true});
    }
}

PaintSurface& SurfaceOf(EditorProgram& program, const Object3D& mesh) {
    PaintSurface& surface = StrokeOf(program).surface;
    if (!IsSurfaceOf(surface, mesh)) {
        ShownParts others = std::move(surface.others); // until the next stroke begins
        surface = MakePaintSurface(mesh);
        surface.others = std::move(others);
    }
    return surface;
}

// The objects that the surface must leave their texels. They are looked at when a stroke begins: in
// a game they may change in every frame.
void FindOtherObjects(MousePass& pass, const Object3D& mesh) {
    std::vector<const Object3D*> others;
    uint64_t stamp = mesh.changed.Stamp();
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(pass.scene, added)) {
            const Object3D& other = ObjectOf(pass.scene, object);
            if (&other != &mesh) {
                others.push_back(&other);
                stamp = HashNumbers(stamp, other.changed.Stamp());
            }
        }
    }
    SprayStroke& stroke = StrokeOf(pass.program);
    if (std::exchange(stroke.othersStamp, stamp) != stamp) {
        PaintSurface& surface = SurfaceOf(pass.program, mesh);
        surface.others = FindShownParts(surface, others);
    }
}

void SayWhatTakesNoPaint(MousePass& pass, const PaintHit& hit) {
    if (!IsSlotUsed(pass.scene, {hit.slot})) {
        ShowStatusText(pass.program, "This face has no texture that could be painted.");
    } else if (HasSelectedFaces(*hit.mesh) && hit.mesh->faces[hit.centre.face].mark == 0) {
        ShowStatusText(pass.program, "Only the selected faces take paint.");
    }
}

void SprayDabAt(MousePass& pass, ObjectRef object, Vec2 place) {
    EditorProgram& program = pass.program;
    SpraySettings& spray = program.shares.Get<SpraySettings>();
    const PaintHit hit = FindHit(pass, object, place);
    if (hit.mesh != nullptr && IsPress(pass)) {
        SayWhatTakesNoPaint(pass, hit);
    }
    const int slot = hit.slot;
    if (!IsTextureSlot(slot)) {
        return;
    }
    if (!std::exchange(StrokeOf(program).knowsOthers, true)) {
        FindOtherObjects(pass, *hit.mesh);
    }
    const PaintSurface& surface = SurfaceOf(program, *hit.mesh);
    const PaintedPicture picture = {slot, spray.paintOnBumpMap};
    if (picture.isBump) {
        MakeRoomForHeights(pass.scene, slot);
        spray.lastPaintedBumpSlot = slot;
    }
    if (!IsSlotUsed(pass.scene, {slot, picture.isBump})) {
        return;
    }
    const SceneTextureSlot& painted =
        (picture.isBump ? pass.scene.bumpSlots : pass.scene.textureSlots)[slot];
    const bool fills = IsKeyDown(pass, Key::Space) && !picture.isBump;
    std::vector<PaintMask> masks;
    if (fills) {
        masks.push_back(MaskOfFaces(surface, *hit.mesh,
                                    FindCoplanarFaces(surface, *hit.mesh, hit.centre.face),
                                    *painted.picture));
    } else {
        masks = FindPaintMasks(surface, *hit.mesh, hit.centre, *painted.picture, spray.spraySize,
                               IsKeyDown(pass, Key::Shift));
    }
    const PaintBrush brush = BrushOfKeys(pass, spray);
    for (const PaintMask& mask : masks) {
        ImageBuffer* pixels =
            mask.isOpen.empty() ? nullptr : EditPaintedPixels(program, picture, mask.area);
        if (pixels == nullptr) {
            continue;
        }
        const Texel middle = TexelOfMap(hit.centre.map, pixels->width, pixels->height);
        if (picture.isBump) {
            PaintBumpDab(*pixels, mask, middle, brush);
        } else if (fills) {
            PaintMaskedTexels(*pixels, mask, brush);
        } else {
            PaintColourDab(*pixels, mask, middle, brush);
        }
        ShowPaintedRect(program, picture, mask.area);
    }
}

void PickPaintColour(MousePass& pass, ObjectRef object, Vec2 place) {
    const PaintHit hit = FindHit(pass, object, place);
    if (!IsSlotUsed(pass.scene, {hit.slot})) {
        return;
    }
    const CopyOnWrite<ImageBuffer> shared = TexturePixels(pass.scene, hit.slot);
    const ImageBuffer& picture = *shared;
    if (picture.pixels.empty()) {
        return;
    }
    const Texel texel = TexelOfMap(hit.centre.map, picture.width, picture.height);
    const uint8_t* bytes = &picture.pixels[4 * (size_t{1} * texel.y * picture.width + texel.x)];
    SetPaintColorFromRGB(pass.program.shares.Get<SpraySettings>(),
                         Vec3{static_cast<float>(bytes[0]), static_cast<float>(bytes[1]),
                              static_cast<float>(bytes[2])} *
                             (1.0f / 255));
}

// Dabs lie close together however quickly the mouse moves.
void Spray(MousePass& pass, ObjectRef object, SprayStroke& stroke, Vec2 pointer) {
    if (!std::exchange(stroke.isOn, true)) {
        stroke.last = pointer;
        stroke.knowsOthers = false;
        SprayDabAt(pass, object, pointer);
        return;
    }
    const Vec2 way = pointer - stroke.last;
    const float length = std::max(std::abs(way.x), std::abs(way.y));
    if (length == 0) {
        stroke.restFrames += std::min(pass.program.input.frameStepFactor, 1.0f);
        if (stroke.restFrames >= 1 && !IsKeyDown(pass, Key::Space)) {
            stroke.restFrames -= 1;
            SprayDabAt(pass, object, pointer);
        }
        return;
    }
    const int count = std::max(static_cast<int>(length / dabDistance), 1);
    for (int i = 1; i <= count; i++) {
        SprayDabAt(pass, object,
                   stroke.last + way * (static_cast<float>(i) / static_cast<float>(count)));
    }
    stroke.last = pointer;
}

// The rim of the brush where it lies, as large as the texture is there.
void DrawFootprint(MousePass& pass, ObjectRef object, const SpraySettings& spray, Vec2 pointer) {
    constexpr int pieces = 48;
    const PaintHit hit = FindHit(pass, object, pointer);
    if (!IsSlotUsed(pass.scene, {hit.slot})) {
        return;
    }
    const std::optional<BrushWays> ways =
        FindBrushWays(SurfaceOf(pass.program, *hit.mesh), *hit.mesh, hit.centre.face,
                      *pass.scene.textureSlots[hit.slot].picture);
    if (!ways) {
        return;
    }
    Mat4 turn;
    Mat4RotationPart(StandingPlacement(ObjectOf(pass.scene, object)), turn);
    const Vec3 right = Transformed(ways->right, turn), down = Transformed(ways->down, turn);
    Lines lines;
    const auto pointAt = [&](int i) {
        const float angle =
            static_cast<float>(i) * 2 * std::numbers::pi_v<float> / static_cast<float>(pieces);
        return hit.point + (right * std::cos(angle) + down * std::sin(angle)) *
                               static_cast<float>(spray.spraySize);
    };
    for (int i = 0; i < pieces; i++) {
        lines.push_back({pointAt(i), pointAt(i + 1), {.colour = {1, 1, 1}, .width = 1.5f}});
    }
    ResetViewStates(pass.program.device);
    DrawSceneLines(pass.program, Outlined(lines), LineDepth::Ignored);
}

// While the spray can is out, another object may be selected, something joined to this one, or its
// preparation undone.
bool HasOwnPicture(const MousePass& pass, ObjectRef object, SprayStroke& stroke) {
    const Object3D& mesh = MeshOf(pass.scene, object);
    const uint64_t shape = mesh.changed.Stamp();
    return std::exchange(stroke.preparedShape, shape) == shape ||
           IsReadyForPainting(pass.scene, mesh);
}

void FinishStroke(EditorProgram& program) {
    SprayStroke& stroke = StrokeOf(program);
    if (std::exchange(stroke.isOn, false)) {
        EndStroke(program, stroke.surface);
    }
}

} // namespace

bool IsSpraying(const MousePass& pass) {
    return pass.modes.sprayMode;
}

PassGoes ApplySprayTool(MousePass& pass) {
    EditorProgram& program = pass.program;
    SprayStroke& stroke = StrokeOf(program);
    const std::optional<ObjectRef> object = CurrentObject(pass.scene);
    if (!object) {
        pass.modes.sprayMode = false;
        return PassGoes::NoFurther;
    }
    const Vec2 pointer = {static_cast<float>(program.input.mouseX),
                          static_cast<float>(program.input.mouseY)};
    const bool isInView =
        program.input.cursorRegion == CursorRegion::Viewport && !program.input.panelMouseCapture;
    if (stroke.isOn && !IsStrokeOn(program)) { // taken back, for example
        stroke.isOn = false;
        pass.mouse.buttonHeld = false; // until the next press
    }
    if (stroke.preparedShape == 0) { // the command that took out the spray can has seen to it
        stroke.preparedShape = MeshOf(pass.scene, *object).changed.Stamp();
    }
    if (IsPress(pass) && isInView && !HasOwnPicture(pass, *object, stroke)) {
        pass.modes.sprayMode = false;
        pass.mouse.toolConsumed = true;
        PostCommand(program, CommandId::Spray); // asks, and goes on
        return PassGoes::NoFurther;
    }
    // A short click is one dab. What the pointer went since the last frame belongs to the stroke.
    const bool isLastWay = stroke.isOn && pass.mouse.leftReleaseEdge && pointer != stroke.last;
    const bool isPainting = pass.mouse.buttonHeld || IsPress(pass) || isLastWay;
    if (isPainting && isInView && IsKeyDown(pass, 'C')) {
        PickPaintColour(pass, *object, pointer);
    } else if (isPainting && isInView && (stroke.isOn || BeginStroke(program))) {
        Spray(pass, *object, stroke, pointer);
    }
    if (!pass.mouse.buttonHeld) {
        FinishStroke(program);
    }
    if (isPainting) { // it sprays on while the pointer rests
        pass.mouse.toolConsumed = true;
        RequestFrame(program);
    }
    if (isInView) {
        DrawFootprint(pass, *object, program.shares.Get<SpraySettings>(), pointer);
    }
    return PassGoes::NoFurther;
}

void FinishSpraying(EditorProgram& program) {
    FinishStroke(program);
    FinishPainting(program);
    StrokeOf(program) = {}; // the surface of a large object takes much memory
}
