// Clouds of points: their normals, selections and fits, and what else the menus have for scans.

#include "editor/commands/selecting.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/clouds/object_fits.h"
#include "engine/edit/clouds/point_editing.h"
#include "engine/edit/core/workbench.h"
#include "engine/image/image_quarters.h"
#include "engine/image/slot_pictures.h"
#include "engine/scene/scene_record.h"
#include "engine/session/session.h"
#include "platform/files/free_folders.h"

namespace {

Outcome SparsePoints(Edit& edit, const CommandCall& call) {
    return SelectSparsePoints(edit, call.level);
}

// The level is the quality. With Shift the mesh is made of triangles between the points.
Outcome CorrectByMeshing(Edit& edit, const CommandCall& call) {
    return CorrectNormalsByMeshing(edit, {call.level, call.keys.shift});
}

Outcome OpposedByMeshing(Edit& edit, const CommandCall& call) {
    return SelectOpposedNormalsByMeshing(edit, {call.level, call.keys.shift});
}

template <ObjectFit fit>
Outcome Fit(Edit& edit) {
    return FitToSecondObject(edit, {fit, edit.scene.faceSelectMode});
}

void PointZeroWithCamera(EditorProgram& program, const CommandCall& call) {
    RunEdit(program, call.id, [eye = CurrentEditor(program).camera.cameraEye](Edit& edit) {
        return AddPointZero(edit, eye);
    });
}

void PointZeroWithTarget(EditorProgram& program, const CommandCall& call) {
    RunEdit(
        program, call.id, [offset = CurrentEditor(program).camera.cameraFocusOffset](Edit& edit) {
            const std::optional<ObjectRef> current = CurrentObject(edit.scene);
            return current ? AddPointZero(edit,
                                          PlaceOf(ObjectOf(edit.scene, *current)).position + offset)
                           : NothingToDo();
        });
}

// Impostor textures hold four views, one in each quarter. The first slot is left out.
void ExtractImageImpostors(EditorProgram& program, const CommandCall&) {
    SlotPictures pictures(CurrentScene(program));
    std::vector<int> slots;
    std::vector<std::string> names;
    for (int slot = 1; slot < textureSlotCount; slot++) {
        const ImageBuffer& picture = pictures[slot];
        if (!picture.pixels.empty() && picture.width > 1 && picture.height > 1) {
            slots.push_back(slot);
            for (int quarter = 0; quarter < 4; quarter++) {
                names.push_back(QuarterName(static_cast<int>(names.size())));
            }
        }
    }
    const std::string workFolder = WorkFolder(CurrentSession(program).project);
    const std::string folder = FolderWithoutFiles(workFolder, names, "impostors");
    bool isSaved = !folder.empty();
    for (int number = 0; isSaved && number < std::ssize(names); number++) {
        const ImageBuffer& picture = pictures[slots[number / 4]];
        const int x = number % 2 * (picture.width / 2), y = number % 4 / 2 * (picture.height / 2);
        isSaved = SaveImageQuarter(picture, x, y, folder, number);
    }
    if (!isSaved) {
        ShowMessageText(program, "The pictures could not be saved in " + workFolder);
    } else if (!names.empty()) {
        ShowStatusText(program, folder);
    }
}

constexpr unsigned one = Needs::Object | Needs::SingleSelection;
constexpr unsigned oneOfWorld = Needs::WorldObject | Needs::SingleSelection;

constexpr Command rows[] = {
    {16548, "Reset Normals", oneOfWorld, ResetCloudNormals},
    {16516, "Estimate Normals", oneOfWorld | Needs::NoModule, EstimateCloudNormals, 0,
     "point cloud normals"},
    {16523, "Invert Normals", oneOfWorld, InvertCloudNormals},
    {16517, "By Voxel Neighborhood", oneOfWorld | Needs::NoModule, CorrectCloudNormals, 0,
     "point cloud normals"},
    {16536, "By Meshing Steps", oneOfWorld, CorrectByMeshing, 1},
    {16546, "By Meshing Steps (slim)", oneOfWorld, CorrectByMeshing, 2},
    {16537, "Select Opposites Normals", oneOfWorld, SelectsForClicks<SelectOpposedNormals>},
    {16544, "Select Opposites Normals (meshing)", oneOfWorld, SelectsForClicks<OpposedByMeshing>,
     1},
    {16547, "Select Opposites Normals (meshing x2)", oneOfWorld, SelectsForClicks<OpposedByMeshing>,
     2},
    {16538, "Select Vertices Density", oneOfWorld, SelectsForClicks<SparsePoints>, 7},
    {16543, "Select Vertices Density (x2)", oneOfWorld, SelectsForClicks<SparsePoints>, 13},
    {16508, "Delete Selected", one | Needs::NoModule, DeleteSelectedPoints, 0,
     "point cloud delete vertices"},

    {16243, "Fit to Cloudly Orientation", one, Fit<ObjectFit::Orientation>},
    {16292, "Fit to Cloudly Translation", one, Fit<ObjectFit::Translation>},
    {16295, "Fit to Cloudly Transformation with Colors", one | Needs::Textures,
     Fit<ObjectFit::Colours>},
    {16296, "Fit to Cloudly Translation only Frustum", one, Fit<ObjectFit::Frustum>},
    {16294, "Fit Sequential Point Cloud", Needs::WorldObject, FitSequentialPointClouds},
    {16293, "Fit Sequential Translate Point Cloud", Needs::WorldObject, FitSequentialTranslate},
    {16481, "Fit Color Translate Point Cloud", Needs::WorldObject | Needs::Textures,
     FitSequentialColourTranslate},

    {16593, "Point Zero with Camera", one, PointZeroWithCamera},
    {16594, "Point Zero with Target", one, PointZeroWithTarget},
    {15860, "Extract Image Impostors", Needs::Textures, ExtractImageImpostors},
};

} // namespace

std::span<const Command> PointCloudCommands() {
    return rows;
}
