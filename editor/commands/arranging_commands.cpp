// Conversions and merging of objects, and the loose items and accessories of the popup
// "Miscellaneous".

#include <algorithm>
#include <utility>

#include "editor/commands/selecting.h"
#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/meshes/face_selections.h"
#include "engine/edit/objects/arrangement.h"
#include "engine/edit/objects/deletion.h"
#include "engine/edit/objects/evening_out.h"
#include "engine/edit/objects/face_references.h"
#include "engine/edit/objects/junctions.h"
#include "engine/edit/objects/membership.h"
#include "engine/edit/objects/merging.h"
#include "engine/edit/objects/scene_scaling.h"
#include "engine/mesh/mapping.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/modeller/selecting/face_groups.h"
#include "engine/scene/bump_maps.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"

namespace {

template <Outcome (*operation)(Edit&, bool)>
Outcome WithFlag(Edit& edit, const CommandCall& call) {
    return operation(edit, call.level == 1);
}

Outcome ToAdded(Edit& edit, const CommandCall& call) {
    // Nobody would see them any more. Lines of older journals do it.
    if (std::ranges::any_of(Targets(edit.scene), [&](ObjectRef object) {
            return HasOnlyPoints(ObjectOf(edit.scene, object));
        })) {
        return Refused("Only world objects can be point clouds.");
    }
    return ConvertToAdded(edit, call.level == 1, true);
}

// With Shift up to twice as large ones.
Outcome SelectIsolatedFaces(Edit& edit, const CommandCall& call) {
    return ChangeMeshes(
        edit, SingleTarget(edit.scene),
        [&](Object3D& mesh) {
            SelectSmallFaceParts(mesh, call.keys.shift ? 2 * call.level : call.level);
        },
        "ISOLATED FACES SELECTION");
}

Outcome Flatten(Edit& edit, const CommandCall& call) {
    return FlattenToBounds(edit, call.keys.shift);
}

void MakeDirty(EditorProgram& program, const CommandCall& call) {
    const int texture = CurrentEditor(program).modes.currentTexture;
    RunEdit(program, call.id,
            [texture](Edit& edit) { return MakeDirtyWithTexture(edit, texture); });
}

void FixDecalage(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id, [&program](Edit& edit) {
        const Vec3 offset = std::exchange(CurrentEditor(program).camera.cameraFocusOffset, Vec3());
        return FixPlacementOffset(edit, offset);
    });
}

// With Shift the selected faces are parted from the others first.
Outcome InvertV(Edit& edit, const CommandCall& call) {
    const bool parts = call.keys.shift && !edit.scene.multiSelectMode;
    return ChangeMeshes(edit, Targets(edit.scene), [&](Object3D& mesh) {
        if (parts && CopyFaceMarksToTags(mesh) > 0) {
            for (ObjectFace& face : mesh.faces) {
                face.tag = face.tag != 0 ? 1 : 0;
            }
            SeparateTaggedFaces(mesh);
        }
        MapInvertV(mesh);
    });
}

DialogFlow AskForTransparentTexture(EditorProgram& program, int id) {
    const SceneRecord& scene = CurrentScene(program);
    if (WorldObjectCount(scene) + AddedObjectCount(scene) == 0) {
        ShowMessageText(program, nothingToDoMessage);
        co_return;
    }
    int texture = 0;
    Form form = {
        .title = "Set Selected Texture to transparency",
        .rows = {WholeField("Texture number :", texture).Range(0, textureSlotCount - 1).Focused()},
        .buttons = {"Set"}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [texture](Edit& edit) { return SetTextureReferences(edit, texture); });
    }
}

void SetTextureTransparency(EditorProgram& program, const CommandCall& call) {
    AskForTransparentTexture(program, call.id);
}

void ToggleBumpMaps(EditorProgram& program, const CommandCall&) {
    SceneRecord& scene = CurrentScene(program);
    for (int slot = 0; slot < textureSlotCount && scene.bumpMapping; slot++) {
        if (scene.bumpSlots[slot].used) {
            SetBumpMapFromHeights(scene, slot, {}); // frees the device's
        }
    }
    scene.bumpMapping = !scene.bumpMapping;
    RebuildAllBumpMaps(scene);
    RequestFrame(program);
}

constexpr unsigned partsOfOne = Needs::Object | Needs::SingleSelection;

constexpr Command rows[] = {
    {261, "To Last Added", Needs::WorldObject | Needs::NoModule | Does::ChangeObjects, ToAdded, 0,
     "convert to added"},
    {378, "To First Added", Needs::WorldObject | Needs::NoModule | Does::ChangeObjects, ToAdded, 1,
     "convert to added first"},
    {40119, "Merge", Needs::WorldObject | Needs::NoModule | Does::ChangeObjects, MergeWorldObjects,
     0, "merge"},
    {15669, "Merge", Needs::AddedObject | Needs::NoModule | Does::ChangeObjects, MergeAddedObjects,
     0, "merge added"},
    {514, "Join", Needs::WorldObject | Needs::NoModule | Does::ChangeObjects, JoinToRoom},

    {46012, "Set Texture Transparency", Needs::NoModule | Needs::Textures, SetTextureTransparency},
    {40156, "Reset Ref Face Tag of Object", Needs::Object | Needs::NoModule, ResetFaceReferences},
    {40166, "Reset Reflexion Planes", Needs::WorldObject | Needs::NoModule, ResetReflectionPlanes},
    {15658, "Create Grid of Partials", Needs::Object, SplitIntoQuarters},
    {15767, "Junction Edges Closing", Needs::Nothing, JunctionEdgesClosing},
    {57140, "Recenter Scene", Needs::NoModule | Does::ChangeObjects, WithFlag<CentreScene>, 0},
    {667, "Bounding Scene", Needs::NoModule | Does::MoveObjects, WithFlag<CentreScene>, 1,
     "bounding scene"},
    {15641, "Re-organize to grid", Needs::AddedObject, ArrangeOnGrid},
    {15640, "Re-organize to grid", Needs::WorldObject, ArrangeOnGrid},

    {16470, "Select Isolated Faces", Needs::Object, Selects<SelectIsolatedFaces>, 1},
    {16471, "Select Isolated Faces (x2)", Needs::Object, Selects<SelectIsolatedFaces>, 4},
    {16472, "Select Isolated Faces (x4)", Needs::Object, Selects<SelectIsolatedFaces>, 12},
    {16018, "Interpolate two Objects", Needs::Object | Needs::NoModule | Does::ChangeObjects,
     InterpolateObjects, 0, "add interpolated"},
    {16035, "Booby Flatten", Needs::Object | Needs::NoModule, Flatten, 0, "booby flatten"},
    {16412, "Make Dirty with Texture", Needs::Object, MakeDirty},
    {16365, "Select Disciminate Doubles", partsOfOne, SelectsForClicks<SelectDiscriminateDoubles>},
    {16535, "Select Group Doublons", partsOfOne, SelectsForClicks<SelectGroupDoublons>},
    {16407, "Select Deeper Following", Needs::Object, Selects<SelectDeeperFollowing>},
    {16447, "Vertical Mesh Smooth", partsOfOne | Needs::NoModule, SmoothVerticalMesh, 0,
     "smooth vertical"},
    {16448, "Make Fit To Close Vertices", partsOfOne | Needs::NoModule, MakeFitToCloseVertices, 0,
     "close vertices"},
    {16449, "Fit Previous Object Vertices",
     Needs::SecondObject | Needs::SingleSelection | Needs::OwnMesh | Needs::NoModule,
     FitToPreviousOrigin, 0, "previous object fit"},
    {16606, "Fix Decalage", Needs::Nothing, FixDecalage},

    {16270, "Trouble Position Object", Needs::Object | Needs::NoModule, "ALTER XYZ OBJECT", 0,
     "alteration"},
    {16271, "Trouble Position Div", Needs::Object | Needs::NoModule, "ALTER XYZ DIV", 0,
     "alteration"},
    {16272, "Trouble Position Mul", Needs::Object | Needs::NoModule, "ALTER XYZ MUL", 0,
     "alteration"},
    {16273, "Trouble Position /y Object", Needs::Object | Needs::NoModule, "ALTER Y OBJECT", 0,
     "alteration"},
    {16274, "Trouble Position /y Div", Needs::Object | Needs::NoModule, "ALTER Y DIV", 0,
     "alteration"},
    {16275, "Trouble Position /y Mul", Needs::Object | Needs::NoModule, "ALTER Y MUL", 0,
     "alteration"},
    {16276, "Trouble Scale Object", Needs::Object | Needs::NoModule, "ALTER SCALE OBJECT", 0,
     "alteration"},
    {16277, "Trouble Scale Div", Needs::Object | Needs::NoModule, "ALTER SCALE DIV", 0,
     "alteration"},
    {16278, "Trouble Scale Mul", Needs::Object | Needs::NoModule, "ALTER SCALE MUL", 0,
     "alteration"},
    {16279, "Trouble Scale /y Object", Needs::Object | Needs::NoModule, "ALTER SCALEY OBJECT", 0,
     "alteration"},
    {16280, "Trouble Scale /y Div", Needs::Object | Needs::NoModule, "ALTER SCALEY DIV", 0,
     "alteration"},
    {16281, "Trouble Scale /y Mul", Needs::Object | Needs::NoModule, "ALTER SCALEY MUL", 0,
     "alteration"},

    {234, "Reset faces and colours", Needs::Object | Needs::NoModule,
     WithFlag<ResetFacesAndColours>, 0},
    {235, "Reset faces and colours", Needs::NoModule, WithFlag<ResetFacesAndColours>, 1},
    {359, "Clear Tags", Needs::NoModule, ClearAllTags},
    {40182, "Bump maps", Needs::NoModule, ToggleBumpMaps},
    {40209, "Ghost", Needs::NoModule, "GHOST"},
    {40211, "Full Boolean", Needs::NoModule, "FULLBOOL"},
    {57172, "Invert V", Needs::Object | Needs::NoModule, InvertV},
};

} // namespace

std::span<const Command> ArrangingCommands() {
    return rows;
}
