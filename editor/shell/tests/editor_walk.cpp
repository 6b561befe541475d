// What somebody does on the first evening with the editor, in a real window with the mouse and the
// keys of the screen: builds a furnished room, lights it, saves, closes, opens it again, undoes
// ten steps and plays. scripts/check_editor.sh runs it:
//
//     editor_walk FOLDER      the project and pictures of the window go there
//
// It ends with 0 if all went well. Only `xdotool` and the pointer touch the window; the program is
// asked where its buttons are and what has come of a step, never told to do it.

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <thread>

#include "editor/history/undo_history.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/panel_kit/panel_layout.h"
#include "editor/projects/project_opening.h"
#include "editor/projects/scene_tabs.h"
#include "editor/shell/editor_window.h"
#include "editor/viewport/view_handles.h"
#include "editor/viewport/view_space.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/script/context.h"
#include "engine/session/open_project.h"
#include "platform/files/files.h"
#include "platform/ui/application.h"
#include "platform/ui/dialog.h"

namespace {

using Clock = std::chrono::steady_clock;

constexpr auto patience = std::chrono::seconds(240); // for one step, on a busy machine

[[noreturn]] void Fail(const std::string& what) {
    std::fprintf(stderr, "Error: %s\n", what.c_str());
    std::_Exit(1);
}

// The hands and eyes in front of the window.
class User {
public:
    explicit User(EditorProgram& program) : program(program) {}

    void Await(const std::string& what, const std::function<bool()>& condition) {
        const Clock::time_point end = Clock::now() + patience;
        while (!condition()) {
            if (Clock::now() > end) {
                Fail("no " + what +
                     (TopDialog() ? " beside \"" + TopDialog()->Title() + "\"" : ""));
            }
            HandleWaitingEvents();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    }

    void Expect(const std::string& what, const std::function<bool()>& condition) {
        Await(what, condition);
        std::printf("%s\n", what.c_str());
        std::fflush(stdout);
    }

    // For what leaves no trace, such as a pointer that has arrived.
    void Look(int milliseconds = 120) {
        const Clock::time_point end = Clock::now() + std::chrono::milliseconds(milliseconds);
        while (Clock::now() < end) {
            HandleWaitingEvents();
            std::this_thread::sleep_for(std::chrono::milliseconds(2));
        }
    }

    void PointAt(Vec2 pixel) {
        const int x = static_cast<int>(pixel.x), y = static_cast<int>(pixel.y);
        program.window->MovePointer(x, y);
        if (y >= 0) {
            Await("pointer in its place", [&] {
                RequestFrame(program);
                return program.input.mouseX == x && program.input.mouseY == y;
            });
        }
        Look();
    }

    void Click(Vec2 pixel) {
        PointAt(pixel);
        Do("click 1");
        Look();
    }

    void Drag(Vec2 from, Vec2 way) {
        constexpr int steps = 8;
        PointAt(from);
        Do("mousedown 1");
        Look();
        for (int i = 1; i <= steps; i++) {
            PointAt(from + way * (static_cast<float>(i) / steps));
        }
        Do("mouseup 1");
        Look();
    }

    void Type(const std::string& keys) { Do("key " + keys); }
    void Write(const std::string& text) { Do("type --delay 20 '" + text + "'"); }
    void Hold(const std::string& key) { Do("keydown " + key); }
    void Release(const std::string& key) { Do("keyup " + key); }

    // A window manager would, when the window that lay over it has closed.
    void Focus(const std::string& title) { Do("search --name '" + title + "' windowfocus"); }

    // Where the pointer is.
    void ClickInto(const std::string& title) {
        Do("search --name '" + title + "' windowfocus click 1");
    }

    void ClickTool(int command) {
        int x = 0, y = 0;
        if (!program.window->ToolPosition(command, x, y) || !program.window->ToolEnabled(command)) {
            Fail("the tool " + std::to_string(command) + " can't be used");
        }
        Click({static_cast<float>(x), static_cast<float>(y)});
    }

    // Opens the panel, and turns the wheel until the button is seen.
    void ClickPanelButton(std::string_view title, std::string_view text) {
        EditorPanel* panel = FindPanelByTitle(Panels(program), title);
        if (panel == nullptr) {
            Fail("there is no panel " + std::string(title));
        }
        if (!panel->open) {
            const PixelBox bar = LayOut(*panel).titleBar;
            Click({bar.x + bar.width / 2, bar.y + bar.height / 2});
            Expect("panel " + std::string(title), [panel] { return panel->open; });
            Look(500); // it slides
        }
        for (const PanelRow& row : LayOut(*panel).rows) {
            for (const PanelPart& part : row.parts) {
                if (part.text == text) {
                    Click({part.box.x + part.box.width / 2, part.box.y + part.box.height / 2});
                    return;
                }
            }
        }
        Fail("there is no button " + std::string(text));
    }

    Vec2 PlaceOnScreen(const Vec3& point) {
        SetEditorView(program);
        const ScreenPoint seen = Projector(program.device)(point);
        return {seen.x, seen.y};
    }

    void Photograph(const std::string& path) {
        Look(500);
        std::system(("import -silent -window root '" + path + "'").c_str());
    }

private:
    PanelLayout LayOut(const EditorPanel& panel) {
        return LayOutPanel(panel, CurrentPanelMetrics(program), panel.top,
                           program.shares.Get<Canvas>());
    }

    static void Do(const std::string& events) {
        if (std::system(("xdotool " + events).c_str()) != 0) {
            Fail("xdotool " + events);
        }
    }

    EditorProgram& program;
};

struct Editor {
    explicit Editor(const std::string& folder, std::vector<std::string> files = {}) {
        program.folders = FindProgramFolders();
        program.settings.firstRun = true;
        program.settings.disableWebUpdate = true;
        if (!CreateScene(program)) {
            Fail("no scene");
        }
        CurrentSession(program).project.startFolder = folder;
        window = std::make_unique<EditorWindow>(program);
        std::string error;
        const bool isQuiet = files.empty();
        if (!window->Open({.files = std::move(files), .quiet = isQuiet}, error)) {
            Fail(error);
        }
    }

    EditorProgram program;
    std::unique_ptr<EditorWindow> window;
};

std::vector<std::string> Describe(const SceneRecord& scene) {
    std::vector<std::string> lines;
    for (const bool added : {false, true}) {
        for (const ObjectRef object : AllObjects(scene, added)) {
            const Object3D& mesh = ObjectOf(scene, object);
            char line[200];
            std::snprintf(line, sizeof line, "%.60s at %.3f %.3f %.3f, %d faces", mesh.name.c_str(),
                          mesh.x, mesh.y, mesh.z, FaceCount(mesh));
            lines.emplace_back(line);
        }
    }
    return lines;
}

// ---- The evening

void DragCurrent(User& user, EditorProgram& program, const char* key, int axis, float pixels) {
    const auto place = [&] {
        return PlaceOf(ObjectOf(CurrentScene(program), *CurrentObject(CurrentScene(program))))
            .position;
    };
    const Vec3 before = place();
    const size_t steps = UndoStepIds(program).size();
    user.PointAt({300, 300});
    user.Hold(key);
    user.Look(300);
    const HandlePoints handle =
        MoveHandlePoints(UnitAxis(axis), CurrentScene(program).orbitAngles.distance);
    const Vec3 centre = CurrentEditor(program).camera.cameraTarget;
    const Vec2 start = user.PlaceOnScreen(centre + handle[2 * handle.size() / 3]);
    const Vec2 root = user.PlaceOnScreen(centre + handle[0]);
    Vec2 way = start - root;
    way = std::abs(way.x) > std::abs(way.y) ? Vec2{std::copysign(1.0f, way.x) * pixels, 0}
                                            : Vec2{0, std::copysign(1.0f, way.y) * pixels};
    user.Drag(start, way);
    user.Release(key);
    user.Expect(std::string("drag with ") + key, [&] {
        return UndoStepIds(program).size() > steps && (key[0] != 't' || place() != before);
    });
}

void BuildRoom(User& user, EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    const auto create = [&](const char* button) {
        const int count = WorldObjectCount(scene);
        user.ClickPanelButton("Create Objects", button);
        user.Expect(button, [&] { return WorldObjectCount(scene) == count + 1; });
        user.Look(300);
    };
    create("Exterior Grid");
    create("Cube");
    DragCurrent(user, program, "t", 0, 120);
    DragCurrent(user, program, "s", 1, 60);
    create("Cylindre");
    DragCurrent(user, program, "t", 2, 120);
    create("Sphere");
    DragCurrent(user, program, "t", 1, -90); // up
    create("Cone");
    DragCurrent(user, program, "t", 0, 150);

    // A second chair like the first.
    const int count = WorldObjectCount(scene);
    user.Type("ctrl+3");
    user.Expect("duplicate", [&] { return WorldObjectCount(scene) == count + 1; });
    for (int i = 0; i < 3; i++) {
        const float before = ObjectOf(scene, *CurrentObject(scene)).z;
        user.ClickTool(CommandId::MoveZMinus);
        user.Expect("arrow", [&] { return ObjectOf(scene, *CurrentObject(scene)).z != before; });
    }

    user.PointAt({300, 300});
    user.Type("F8");
    user.Expect("command line", [&] { return CurrentEditor(program).modes.commandLineOpen; });
    user.Write("add sphere 1 12");
    user.Type("Return");
    user.Expect("typed sphere", [&] { return WorldObjectCount(scene) == count + 2; });
    user.Type("F8");
    user.Expect("closed line", [&] { return !CurrentEditor(program).modes.commandLineOpen; });

    user.Type("space");
    user.Expect("attributes",
                [] { return TopDialog() != nullptr && TopDialog()->Title() == "Attributes"; });
    user.Look(300);
    user.Type("ctrl+a");
    user.Write("Lamp");
    user.Type("Return");
    user.Expect("name", [&] { return ObjectOf(scene, *CurrentObject(scene)).name == "Lamp"; });
    user.Expect("closed dialog", [] { return TopDialog() == nullptr; });
}

void LightRoom(User& user, EditorProgram& program) {
    SceneRecord& scene = CurrentScene(program);
    const int count = scene.lightCount;
    user.ClickTool(CommandId::ModifyLights);
    user.Expect("lights mode", [&] { return scene.lightEditMode; });
    user.Click(user.PlaceOnScreen(PlaceOf(ObjectOf(scene, *CurrentObject(scene))).position));
    user.Expect("lamp", [&] { return scene.lightCount == count + 1; });
    user.ClickTool(CommandId::ModifyLights);
    user.Expect("objects again", [&] { return !scene.lightEditMode; });
}

void SaveRoom(User& user, EditorProgram& program, const std::string& path) {
    user.PointAt({300, 300});
    user.Type("ctrl+s");
    user.Expect("save dialog", [] { return TopDialog() != nullptr; });
    user.Look(500);
    user.Type("ctrl+a");
    user.Write(path);
    user.Type("Return");
    user.Expect("saved room", [&] {
        return TopDialog() == nullptr && FileExists(path) &&
               !CurrentSession(program).project.hasChanges;
    });
}

// Return alone replaces the project's own file.
void SaveAgain(User& user, EditorProgram& program) {
    const bool& hasChanges = CurrentSession(program).project.hasChanges;
    user.ClickTool(CommandId::MoveXMinus);
    user.Expect("change", [&] { return hasChanges; });
    user.PointAt({300, 300});
    user.Type("ctrl+s");
    user.Expect("save dialog again", [] { return TopDialog() != nullptr; });
    user.Look(500);
    user.Type("Return");
    user.Expect("question",
                [] { return TopDialog() != nullptr && TopDialog()->Title() == "Overwrite ?"; });
    user.Look(500);
    user.Type("Return");
    user.Expect("room saved again", [&] { return TopDialog() == nullptr && !hasChanges; });
}

void TakeBackTenSteps(User& user, EditorProgram& program) {
    constexpr int steps = 10;
    SceneRecord& scene = CurrentScene(program);
    const std::vector<std::string> before = Describe(scene);
    for (int i = 1; i <= steps; i++) {
        user.ClickTool(i % 2 == 0 ? CommandId::MoveXMinus : CommandId::MoveYMinus);
        user.Expect("step", [&] { return std::ssize(UndoStepIds(program)) == i; });
    }
    user.PointAt({300, 300});
    for (int i = steps - 1; i >= 0; i--) {
        user.Type("ctrl+z");
        user.Expect("undone step", [&] { return std::ssize(UndoStepIds(program)) == i; });
    }
    if (Describe(scene) != before) {
        Fail("ten undone steps leave another room");
    }
}

// The pointer is the game's, until a question needs it.
void QuitWhilePlaying(User& user, EditorProgram& program) {
    CurrentScene(program).scripts[0] =
        "void OPEN() {} void CLOSE() {}"
        "void LOOP() { if (xMouse() < getScreenX() / 4) MESSAGE_ID = 1; mouseCenter(); }";
    int32_t& hasTurned = NamedInt(CurrentSession(program).script->names, "MESSAGE_ID");
    const auto pointerStays = [&] {
        program.window->MovePointer(300, 300);
        user.Look(500);
        int x = 0, y = 0;
        program.window->PointerPosition(x, y);
        return x == 300 && y == 300;
    };
    user.ClickTool(CommandId::MoveXMinus);
    user.Expect("change to lose", [&] { return CurrentSession(program).project.hasChanges; });
    user.Type("F3");
    user.Expect("game with the pointer", [&] { return !pointerStays(); });
    program.window->Close();
    user.Expect("question in the game", [] { return TopDialog() != nullptr; });
    hasTurned = 0;
    user.Expect("free pointer", pointerStays);
    user.Focus(TopDialog()->Title());
    user.Type("Escape");
    user.Expect("game that goes on", [] { return TopDialog() == nullptr; });
    user.ClickInto("^Brackfen");
    user.Expect("game with the pointer again", [&] { return !pointerStays(); });
    if (hasTurned != 0) {
        Fail("the game has turned by the way of the pointer to the question");
    }
}

} // namespace

int main(int argumentCount, char** arguments) {
    if (argumentCount != 2) {
        std::fprintf(stderr, "Usage: editor_walk FOLDER\n");
        return 2;
    }
    const std::string folder = arguments[1], path = JoinPath(folder, "room.ovq");
    const Application application("Brackfen");
    std::vector<std::string> built;
    int lights = 0;
    {
        Editor editor(folder);
        User user(editor.program);
        user.Expect("window that covers the screen at the first start", [&] {
            int width = 0, height = 0;
            editor.program.window->Size(width, height);
            return width > CurrentScreen().width * 0.95 && height > CurrentScreen().height * 0.9;
        });
        user.Look(2000);
        BuildRoom(user, editor.program);
        LightRoom(user, editor.program);
        user.Photograph(JoinPath(folder, "built.png"));
        SaveRoom(user, editor.program, path);
        built = Describe(CurrentScene(editor.program));
        lights = CurrentScene(editor.program).lightCount;
        editor.program.window->Close();
    }
    Editor editor(folder, {path});
    User user(editor.program);
    user.Expect("room opened behind the advices", [&] {
        return editor.program.opening == nullptr && TopDialog() != nullptr &&
               CurrentSession(editor.program).project.path == path;
    });
    user.Look(500);
    user.Focus(TopDialog()->Title());
    user.Type("Escape");
    user.Expect("read advice", [] { return TopDialog() == nullptr; });
    if (Describe(CurrentScene(editor.program)) != built ||
        CurrentScene(editor.program).lightCount != lights) {
        Fail("the opened room is not the saved one");
    }
    user.Look(1000);
    TakeBackTenSteps(user, editor.program);
    SaveAgain(user, editor.program);
    user.Photograph(JoinPath(folder, "opened.png"));
    QuitWhilePlaying(user, editor.program);
    std::printf("A room (things: %zu, lamps: %d) was built, saved, opened and edited.\n",
                built.size(), lights);
    return 0;
}
