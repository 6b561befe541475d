// Pivots, stored positions and corrections, and the dialogs that place or scale by numbers.

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/objects/corrections.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/objects/evening_out.h"
#include "engine/edit/objects/pivots.h"
#include "engine/edit/objects/positioning.h"
#include "engine/edit/objects/scene_scaling.h"
#include "engine/mesh/measures.h"
#include "engine/scene/scene_record.h"

namespace {

template <Pivot pivot>
Outcome OwnPivot(Edit& edit) {
    return SetPivots(edit, pivot, true);
}

template <Centre centre>
Outcome SamePivot(Edit& edit, const CommandCall& call) {
    return edit.scene.multiSelectMode
               ? SetSamePivot(edit, centre, centre == Centre::Mean && call.keys.shift)
               : NothingToDo();
}

template <Outcome (*operation)(Edit&, int)>
Outcome WithLevel(Edit& edit, const CommandCall& call) {
    return operation(edit, call.level);
}

// ---- Dialogs

// Tells the user when there is none.
std::optional<ObjectRef> FindCurrentObject(EditorProgram& program) {
    const std::optional<ObjectRef> current = CurrentObject(CurrentScene(program));
    if (!current) {
        ShowMessageText(program, nothingToDoMessage);
    }
    return current;
}

bool HasObjects(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    if (WorldObjectCount(scene) + AddedObjectCount(scene) == 0) {
        ShowMessageText(program, nothingToDoMessage);
        return false;
    }
    return true;
}

Field FactorSlider(std::string caption, float& factor) {
    constexpr double step = 0.002, largest = 4;
    return SliderField(std::move(caption), factor, step, largest).Step(step).Typed(1e-6, 1e6);
}

DialogFlow AskForCoordinates(EditorProgram& program, int id) {
    const std::optional<ObjectRef> object = FindCurrentObject(program);
    if (!object) {
        co_return;
    }
    ObjectPlace place = PlaceOf(ObjectOf(CurrentScene(program), *object));
    Form form = {
        .title = "Object Position and Rotation",
        .rows = {VectorField("Position", place.position), VectorField("Rotation", place.rotation)}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [place](Edit& edit) {
            return SetCoordinates(edit, place.position, place.rotation);
        });
    }
}

DialogFlow AskForDimensions(EditorProgram& program, int id) {
    const std::optional<ObjectRef> object = FindCurrentObject(program);
    if (!object) {
        co_return;
    }
    const Object3D& mesh = MeshOf(CurrentScene(program), *object);
    float x = ObjectExtentAlongAxis(mesh, 0), z = ObjectExtentAlongAxis(mesh, 2);
    Form form = {.title = "Bloc Dimension Settings",
                 .rows = {NumberField("Dimension X:", x), NumberField("Dimension Z:", z)}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [x, z](Edit& edit) { return SetDimensions(edit, x, z); });
    }
}

DialogFlow AskForSceneScale(EditorProgram& program, int id) {
    if (!HasObjects(program)) {
        co_return;
    }
    SceneScaleOptions options;
    Vec3& factors = options.factors;
    bool isLocked = false;
    const auto slider = [&](const char* caption, float& factor) -> Field {
        return FactorSlider(caption, factor).OnChange([&isLocked, &factors, &factor] {
            factors = isLocked ? Vec3{factor, factor, factor} : factors;
        });
    };
    const auto takeMean = [&] {
        const float mean = (factors.x + factors.y + factors.z) / 3;
        factors = isLocked ? Vec3{mean, mean, mean} : factors;
    };
    Form form = {
        .title = "Full Scene Scaling",
        .rows = {slider("Scale Factor (X) :", factors.x), slider("Scale Factor (Y) :", factors.y),
                 slider("Scale Factor (Z) :", factors.z),
                 CheckField("XYZ", isLocked).OnChange(takeMean)}};
    if (!co_await Ask(form)) {
        co_return;
    }
    Form parameters = {
        .title = "Full scene scaling parameters",
        .rows = {FieldGroup(
            "When scaling,",
            {CheckField("preserve World Objects Added size", options.preserveAddedSize),
             CheckField("preserve Vegetals size", options.preserveVegetalSize)})},
        .buttons = {"Do"}};
    if (co_await Ask(parameters)) {
        RunEdit(program, id, [options](Edit& edit) { return FullSceneScaling(edit, options); });
    }
}

DialogFlow AskForMappingScale(EditorProgram& program, int id) {
    if (!HasObjects(program)) {
        co_return;
    }
    float factor = 1;
    Form form = {.title = "Full Scene Mapping Scaling",
                 .rows = {FactorSlider("Scale Factor :", factor)}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [factor](Edit& edit) { return ScaleSceneMapping(edit, factor); });
    }
}

DialogFlow AskForDisplacement(EditorProgram& program, int id) {
    DisplaceOptions& options = program.shares.Get<DisplaceOptions>();
    options.offset = {};
    Form form = {.title = "Scene Displace",
                 .rows = {VectorField("Displace:", options.offset),
                          CheckField("Except Lights", options.exceptLights),
                          CheckField("Only Lights", options.onlyLights)}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [options](Edit& edit) { return DisplaceScene(edit, options); });
    }
}

template <DialogFlow (*flow)(EditorProgram&, int)>
void Open(EditorProgram& program, const CommandCall& call) {
    flow(program, call.id);
}

constexpr Command rows[] = {
    {40150, "Apply", Needs::Object | Needs::NoModule | Does::MoveObjects, OwnPivot<Pivot::Apply>, 0,
     "apply transformation"},
    {16024, "Apply Rotation", Needs::Object | Needs::NoModule | Does::MoveObjects,
     OwnPivot<Pivot::ApplyRotation>, 0, "apply rotation"},
    {15585, "Apply to Ground", Needs::Object, OwnPivot<Pivot::Ground>},
    {15586, "Apply to Top", Needs::Object, OwnPivot<Pivot::Top>},
    {16484, "Apply to Origin", Needs::Object, OwnPivot<Pivot::Origin>},
    {40089, "Center", Needs::Object | Needs::NoModule | Does::MoveObjects, OwnPivot<Pivot::Center>,
     0, "center"},
    {486, "Bound", Needs::Object | Needs::NoModule | Does::MoveObjects, OwnPivot<Pivot::Bound>, 0,
     "bound center"},
    {16017, "Bound Horizontal", Needs::Object, OwnPivot<Pivot::BoundHorizontal>},
    {15769, "Orientation", Needs::Object | Needs::OwnMesh | Needs::NoModule,
     ReorientToPrincipalAxes, 0, "re-orientation"},
    {16003, "Set Same Center", Needs::Object | Needs::NoModule | Does::MoveObjects,
     SamePivot<Centre::Mean>, 0, "simili bound"},
    {16004, "Set Same Bound Center", Needs::Object | Needs::NoModule | Does::MoveObjects,
     SamePivot<Centre::Box>, 0, "simili bound"},
    {16005, "Set Same Ground Base", Needs::Object | Needs::NoModule | Does::MoveObjects,
     SamePivot<Centre::BoxBottom>, 0, "simili bound"},
    {16006, "Set Same Upper Base", Needs::Object | Needs::NoModule | Does::MoveObjects,
     SamePivot<Centre::BoxTop>, 0, "simili bound"},

    {40126, "Invert Normals", Needs::Object | Needs::NoModule, InvertNormals, 0, "invert normals"},
    {250, "Smooth Normals", Needs::Object | Needs::NoModule, SmoothNormals},
    {16327, "Make Borders Fit Average", Needs::Object | Needs::NoModule, MakeBordersFitAverage, 0,
     "borders fit"},
    {15006, "UnKeys Morph Object(s)", Needs::AddedObject, RemoveVertexKeys},
    {16583, "Invert X Vertices", Needs::WorldObject, WithLevel<InvertVertexCoordinate>, 0},
    {16584, "Invert Y Vertices", Needs::WorldObject, WithLevel<InvertVertexCoordinate>, 1},
    {16585, "Invert Z Vertices", Needs::WorldObject, WithLevel<InvertVertexCoordinate>, 2},
    {16580, "Invert X Normals", Needs::WorldObject, WithLevel<InvertNormalCoordinate>, 0},
    {16581, "Invert Y Normals", Needs::WorldObject, WithLevel<InvertNormalCoordinate>, 1},
    {16582, "Invert Z Normals", Needs::WorldObject, WithLevel<InvertNormalCoordinate>, 2},

    {40184, "Store position 1", Needs::AddedObject | Needs::NoModule, WithLevel<StorePositions>, 0},
    {40185, "Store position 2", Needs::AddedObject | Needs::NoModule, WithLevel<StorePositions>, 1},
    {40186, "Store position 3", Needs::AddedObject | Needs::NoModule, WithLevel<StorePositions>, 2},
    {40187, "Store position 4", Needs::AddedObject | Needs::NoModule, WithLevel<StorePositions>, 3},
    {40189, "Read position 1", Needs::AddedObject | Needs::NoModule | Does::MoveObjects,
     WithLevel<ReadPositions>, 0},
    {40190, "Read position 2", Needs::AddedObject | Needs::NoModule | Does::MoveObjects,
     WithLevel<ReadPositions>, 1},
    {40191, "Read position 3", Needs::AddedObject | Needs::NoModule | Does::MoveObjects,
     WithLevel<ReadPositions>, 2},
    {40192, "Read position 4", Needs::AddedObject | Needs::NoModule | Does::MoveObjects,
     WithLevel<ReadPositions>, 3},

    {15583, "Set Coordinates", Needs::SingleSelection, Open<AskForCoordinates>},
    {15605, "Set Dimensions X/Z", Needs::SingleSelection, Open<AskForDimensions>},
    {287, "Full Scene Scaling", Needs::NoModule | Does::ChangeObjects, Open<AskForSceneScale>},
    {289, "Full Scene Scaling", Needs::NoModule, Open<AskForMappingScale>},
    {668, "Scene Displace", Needs::NoModule | Does::MoveObjects, Open<AskForDisplacement>, 0,
     "scene displace"},
};

} // namespace

std::span<const Command> PositioningCommands() {
    return rows;
}
