#pragma once

// An editor that draws its 3D view and runs the mouse tools, frame by frame.

#include "editor/history/undo_history.h"
#include "editor/projects/tests/editor_fixture.h"
#include "editor/state/editor_camera.h"
#include "editor/tools/gizmo.h"
#include "editor/tools/mouse_tools.h"
#include "editor/viewport/editor_buffers.h"
#include "editor/viewport/highlight_effects.h"
#include "editor/viewport/view_buffers.h"
#include "editor/viewport/view_guides.h"
#include "editor/viewport/view_space.h"
#include "editor/viewport/view_state.h"
#include "editor/viewport/viewport.h"
#include "engine/edit/core/targets.h"
#include "engine/game/game_device.h"
#include "engine/mesh/face_tags.h"
#include "engine/shapes/primitives.h"

class ViewTest : public EditorTest {
protected:
    static constexpr ObjectRef left = {false, 0}, right = {false, 1}, crate = {true, 0};

    void SetUp() override {
        EditorTest::SetUp();
        ShutdownDevice(program.device); // it has no targets
        Resize(320, 240);
        EnsureBuiltInTextures(program.device);
        StartWithSample();
        CreateEditorEffects(program.device, *program.highlights);
        CreateEditorBuffers(program.device, *program.buffers);
        program.input.cursorRegion = CursorRegion::Viewport;
    }

    void Resize(int width, int height) {
        ASSERT_TRUE(CreateGameDevice(program.device, width, height));
        program.layout = {width, height, width, height};
    }

    // Three boxes in a row before the eye, of which the left one is current.
    void StartWithBoxes() {
        StartEmpty();
        for (const float x : {0.0f, -3.0f, 3.0f}) {
            auto box = std::make_unique<Object3D>();
            CreateBoxMesh(*box, 2, 2, 2);
            SetAllFaceTextures(*box, whiteTexture);
            box->x = x;
            ASSERT_TRUE(AddNewObject(Scene(), x > 0, std::move(box)));
        }
        MakeCurrent(Scene(), left);
        Scene().orbitAngles = {0, 0, 6};
        Frame();
        ResetUndoHistory(program);
    }

    void Frame(std::span<const MouseTool> tools = MouseToolList()) {
        program.input.seconds += 1.0 / 60;
        UpdateFrameCamera(program);
        SyncSceneObjectsAfterEdit(program);
        BeginFrame(program.device);
        ClearTarget(program.device, 0, 0, 0, 1);
        SetEditorView(program);
        DrawBackgroundPicture(program);
        DrawGroundGrid(program);
        DrawViewport(program, true);
        ApplyGizmo(program);
        ApplyMouseTools(program, tools);
        ASSERT_TRUE(ReadBackBuffer(program.device, picture));
        PresentFrame(program.device);
        EndInputFrame(program.input);
    }

    void PointAt(const Vec3& point) {
        const ScreenPoint seen = FindScreenPoint(program.device, point, {});
        program.input.mouseX = static_cast<int>(seen.x);
        program.input.mouseY = static_cast<int>(seen.y);
    }

    std::array<int, 3> Pixel(int x, int y) {
        const uint8_t* pixel = &picture.pixels[4 * (y * picture.width + x)];
        return {pixel[0], pixel[1], pixel[2]};
    }
    // The mean column of what is yellow, as the corners of the selection's box are; -1: nothing is.
    int MiddleOfYellow() {
        int count = 0, sum = 0;
        for (int y = 0; y < picture.height; y++) {
            for (int column = 0; column < picture.width; column++) {
                const auto [red, green, blue] = Pixel(column, y);
                const bool isYellow = red > 150 && green > 150 && blue < 50;
                count += isYellow;
                sum += isYellow ? column : 0;
            }
        }
        return count > 0 ? sum / count : -1;
    }

    ImageBuffer picture;
};

// The same with the three boxes, and a hand on mouse and keys.
class MouseTest : public ViewTest {
protected:
    void SetUp() override {
        ViewTest::SetUp();
        StartWithBoxes();
    }
    void Button(int button, bool down, std::span<const MouseTool> tools = MouseToolList()) {
        program.input.mouseButtons[button] = down;
        (down ? program.input.pressed : program.input.released)[button] = true;
        Frame(tools);
    }
    void Click(const Vec3& point) {
        PointAt(point);
        Button(leftButton, true);
        Button(leftButton, false);
        Frame();
    }
    void Drag(const Vec3& from, const Vec3& to) {
        PointAt(from);
        Button(leftButton, true);
        PointAt(to);
        Frame();
        Button(leftButton, false);
    }
    void Hold(std::initializer_list<int> keys) {
        for (const int key : keys) {
            Keys(program).keyStates[key] = 1;
        }
    }
};
