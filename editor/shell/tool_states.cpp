#include "editor/shell/tool_states.h"

#include <cstdlib>

#include "editor/commands/command.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/scene/scene_record.h"
#include "platform/ui/main_window.h"

namespace {

using namespace CommandId;

// Tools that take the mouse and the arrows for themselves.
constexpr unsigned tools = Mode::Pasting | Mode::Deforming | Mode::Mapper | Mode::Spray;
constexpr unsigned faceTools = Mode::Faces | Mode::FaceCreation;
constexpr unsigned otherThings = Mode::Lights | Mode::Vegetals;

struct Situation {
    explicit Situation(EditorProgram& program)
        : scene(CurrentScene(program)),
          editor(CurrentEditor(program)),
          modes(ActiveModes(program)) {
        current = !In(Mode::Vegetals | Mode::Rendered) && CurrentObject(scene);
        editable = current || In(Mode::Vegetals) || (In(Mode::Rendered) && In(Mode::Added));
    }
    bool In(unsigned any) const { return (modes & any) != 0; }

    const SceneRecord& scene;
    const EditorState& editor;
    unsigned modes;
    bool current = false;  // an object whose mesh can be edited
    bool editable = false; // something that can be moved
};

void AddArrows(std::vector<ToolState>& states, const Situation& now) {
    const bool isFree = !now.In(Mode::Sculpt | faceTools | tools);
    const bool scales = now.editable || now.In(Mode::Shape);
    const bool turns = scales || now.In(Mode::Paths);
    const bool moves = now.In(Mode::Lights) ? now.scene.selectedLightIndex >= 0 : turns;
    for (const int id : {MoveXPlus, MoveXMinus, MoveYPlus, MoveYMinus, MoveZPlus, MoveZMinus}) {
        states.push_back({id, isFree && moves});
    }
    for (int id = RotateXPlus; id <= RotateZMinus; id++) {
        states.push_back({id, isFree && turns && !now.In(Mode::Lights)});
    }
    for (int id = ScaleXPlus; id <= ScaleZMinus; id++) {
        states.push_back({id, isFree && scales && !now.In(Mode::Lights)});
    }
}

void AddDeformers(std::vector<ToolState>& states, const Situation& now) {
    constexpr unsigned hindering = Mode::Sculpt | faceTools | tools | otherThings;
    const auto add = [&](std::initializer_list<int> ids, unsigned mode, int chosenAxis) {
        for (int axis = 1; const int id : ids) {
            states.push_back(
                {id, now.editable && !now.In(hindering & ~mode), std::abs(chosenAxis) == axis++});
        }
    };
    add({BendX, BendY, BendZ}, Mode::Bend, now.editor.modes.bendAxis);
    add({StretchX, StretchY, StretchZ}, Mode::Stretch, now.editor.modes.stretchAxis);
}

void AddModes(std::vector<ToolState>& states, const Situation& now) {
    const SceneRecord& scene = now.scene;
    const EditorModes& modes = now.editor.modes;
    // A mode never hinders the button that ends it.
    const auto add = [&](int id, unsigned mode, bool isPossible, unsigned hindering) {
        states.push_back({id, isPossible && !now.In(hindering & ~mode), now.In(mode)});
    };
    constexpr unsigned noParts = Mode::Sculpt | tools | otherThings;
    constexpr unsigned noObjects = noParts | Mode::MeshParts;
    constexpr unsigned noBuilding = (noObjects & ~Mode::Vegetals) | Mode::Multiple | Mode::Game |
                                    Mode::Rendered | Mode::Paths | Mode::Shape;
    const bool hasWorld = !scene.worldObjects.empty(), hasAdded = !scene.addedObjects.empty();
    const bool hasVegetals = !scene.vegetals.empty();

    add(SelectFaces, Mode::Faces, now.current, noParts);
    add(SelectVertices, Mode::Vertices, now.current, noParts);
    add(CreateFaces, Mode::FaceCreation, now.current, noParts);
    states.push_back({SelectShape, !now.In(Mode::Sculpt | Mode::Rendered), modes.shapeSelectMode});
    add(SelectPaths, Mode::Paths, HasKeys(scene.keyframeTrack), Mode::Sculpt);
    add(ModifyLights, Mode::Lights, now.current || now.In(Mode::Rendered), noObjects);
    add(Play, Mode::None, true, Mode::Sculpt);
    add(Rendering, Mode::Rendered, true, (noObjects & ~Mode::Spray) | Mode::Game);
    add(AddedSelection, Mode::Added, hasAdded, Mode::None);
    add(GreenSelection, Mode::Vegetals, hasVegetals, noObjects & ~Mode::Sculpt);
    add(PasteGreen, Mode::PasteVegetals, hasVegetals && hasWorld && modes.poseVegetalIndex >= 0,
        Mode::Added);
    add(PasteAdded, Mode::PasteAdded, hasWorld || hasAdded, Mode::None);
    add(MultipleSelection, Mode::Multiple, now.current, noObjects);
    add(Spray, Mode::Spray, now.current, noObjects);
    add(MapperEdit, Mode::Mapper, now.current, noObjects);
    const bool brushesAll = (now.editable || now.In(Mode::Shape)) &&
                            !now.In(faceTools | tools | Mode::Lights | Mode::Rendered);
    add(Brushing, Mode::Brush, brushesAll || now.In(Mode::Faces | Mode::Vertices), Mode::None);
    add(Sculpt, Mode::Sculpt, true, noBuilding | Mode::Added);
    add(BankBrowser, Mode::BankBrowser, true, noBuilding);
}

} // namespace

std::vector<ToolState> ToolbarButtonStates(EditorProgram& program) {
    const Situation now(program);
    const ViewOptions& view = now.editor.viewOptions;
    std::vector<ToolState> states = {{DrawEmptyObjects, true, view.drawEmptyObjects},
                                     {DrawPlainObjects, true, view.drawPlainObjects},
                                     {DrawCullFaces, now.current, view.drawCullFaces}};
    AddArrows(states, now);
    AddDeformers(states, now);
    AddModes(states, now);
    return states;
}

void UpdateToolbarButtonStates(EditorProgram& program) {
    for (const ToolState& state : ToolbarButtonStates(program)) {
        program.window->SetToolEnabled(state.command,
                                       state.enabled && FindCommand(state.command) != nullptr);
        program.window->SetToolPressed(state.command, state.pressed);
    }
}
