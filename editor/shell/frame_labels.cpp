#include "editor/shell/frame_labels.h"

#include <cmath>
#include <utility>

#include "editor/canvas/canvas.h"
#include "editor/commands/command.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "engine/animation/keyframe_commands.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/script/context.h"

namespace {

constexpr RgbColour red = {255, 72, 72};

TextStyle LabelStyle(const EditorProgram& program) {
    return {static_cast<int>(std::lround(Look::fontPoints * program.layout.pixelsPerPoint))};
}

// Rows are counted from the lower edge.
PixelBox PlaceLabel(EditorProgram& program, std::string_view text, TextAlign side, int row) {
    constexpr float heightPoints = 22, marginPoints = 6, paddingPoints = 8;
    const EditorLayout& layout = program.layout;
    const float scale = layout.pixelsPerPoint;
    const float margin = marginPoints * scale, height = heightPoints * scale;
    const float width = TextWidth(program.shares.Get<Canvas>(), text, LabelStyle(program)) +
                        2 * paddingPoints * scale;
    const float right = static_cast<float>(layout.viewportWidth) - margin;
    return {
        side == TextAlign::Left ? margin : right - width,
        static_cast<float>(layout.viewportHeight) - static_cast<float>(row + 1) * (height + margin),
        width, height};
}

// On a dark ground, so that it can be read over any scene.
void DrawFrameLabel(EditorProgram& program, const PixelBox& box, std::string_view text,
                    RgbColour colour) {
    constexpr float groundAlpha = 0.75f;
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    FillBox(canvas, box, Look::frame, box.height / 5, groundAlpha);
    DrawLabel(canvas, box, text, LabelStyle(program), colour, TextAlign::Centre);
    EndCanvas(canvas);
}

Outcome UpdateAnimation(Edit& edit) {
    return Done(UpdateAnimationPlaces(edit.scene.keyframeTrack, AnimatedSceneOf(edit.scene)));
}

} // namespace

void DrawUndoLabel(EditorProgram& program) {
    const std::vector<int> steps = UndoStepIds(program);
    if (steps.empty() || UndoLabelForCommand(steps.front()).empty() ||
        InAnyMode(program, Mode::Game | Mode::Rendered | Mode::Typing)) {
        return;
    }
    const std::string text = "> " + std::string(UndoLabelForCommand(steps.front()));
    DrawFrameLabel(program, PlaceLabel(program, text, TextAlign::Left, 0), text, Look::frameText);
}

void DrawDebugModeLabel(EditorProgram& program) {
    constexpr std::string_view text = "DEBUG MODE";
    if (CurrentSession(program).script->debugMode) {
        DrawFrameLabel(program, PlaceLabel(program, text, TextAlign::Left, 1), text, red);
    }
}

void RunAnimationPrompt(EditorProgram& program) {
    constexpr std::string_view text = "Update Animation >";
    AnimationPlayState& state = CurrentEditor(program).animationPlayState;
    SceneRecord& scene = CurrentScene(program);
    if (state < animationStopAsked || InAnyMode(program, Mode::Locked) || IsUndoStepOpen(program)) {
        return;
    }
    if (state != animationStopAsked && AnimationKeyCount(scene.keyframeTrack) <= 1) {
        StoreAnimationStartPositions(scene.keyframeTrack, AnimatedSceneOf(scene));
        state = animationStopped;
        return;
    }
    EditorInput& input = program.input;
    const PixelBox box = PlaceLabel(program, text, TextAlign::Right, 0);
    const bool isOver =
        input.cursorRegion == CursorRegion::Viewport && !input.panelMouseCapture &&
        Contains(box, static_cast<float>(input.mouseX), static_cast<float>(input.mouseY));
    DrawFrameLabel(program, box, text, isOver ? red : Look::frameText);
    if (isOver && std::exchange(input.pressed[leftButton], false)) {
        input.mouseButtons[leftButton] = input.released[leftButton] = false;
        state = animationPlaying;
        RunEdit(program, CommandId::PanelStep, UpdateAnimation);
    }
}
