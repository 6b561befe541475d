#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/image/png.h"
#include "engine/scene/projects/project_header.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/ui/dialog.h"
#include "tools/viewers/peekwell.h"
#include "tools/viewers/shader_debugger.h"

namespace {

using testing::HasSubstr;
using testing::StartsWith;

constexpr int F(int number) {
    return Key::F1 + number - 1;
}

class Viewers : public testing::Test {
protected:
    Viewers() {
        setenv("QT_QPA_PLATFORM", "offscreen", 1);
        setenv("XDG_CONFIG_HOME", folder.Path().c_str(), 1);
        application.emplace("viewers");
    }

    std::string Save(const std::string& name, std::string_view text) {
        const std::string path = JoinPath(folder.Path(), name);
        EXPECT_TRUE(SaveTextFile(path, text));
        return path;
    }

    template <typename Viewer>
    void Draw(Viewer& viewer) {
        std::string error;
        viewer.window.device.options.gpu.softwareDriver = true;
        ASSERT_TRUE(viewer.DrawWithoutWindow(600, 400, error)) << error;
    }

    const TemporaryFolder folder{testing::TempDir()};
    std::optional<Application> application;
};

void AddNumber(std::string& bytes, uint32_t number) {
    for (int shift = 0; shift < 32; shift += 8) {
        bytes += static_cast<char>(number >> shift);
    }
}

// With texts as projects store them, and newer objects behind them than this program knows.
std::string ProjectWith(const std::array<std::string, 4>& texts) {
    const auto header = WriteProjectHeader({.scriptsVersion = 5, .skeletonsVersion = 99});
    std::string bytes(header.begin(), header.end());
    for (size_t i = 0; i < texts.size(); i++) {
        AddNumber(bytes, static_cast<uint32_t>(texts[i].size()) + 1);
        bytes += texts[i] + '\0';
        bytes += std::string(i == 0 ? 64 : 0, '\0');
    }
    return bytes;
}

} // namespace

TEST_F(Viewers, PeekwellGoesThroughTheScripts) {
    Peekwell viewer(Save("a.ovq", ProjectWith({"main", "second", "", "fourth"})));
    EXPECT_EQ(viewer.editor.document.text, "main");
    for (const char* expected : {"second", "main", "second"}) {
        viewer.PressKey({.key = F(1), .down = true}, {});
        EXPECT_EQ(viewer.editor.document.text, expected);
    }
    Draw(viewer);
    viewer.PressKey({.key = 'X', .down = true, .text = U"x"}, {});
    EXPECT_EQ(viewer.editor.document.text, "xsecond");
    Draw(viewer);

    const std::string project = ProjectWith({"main", "", "", ""});
    Peekwell damaged(Save("b.ovq", project.substr(0, projectHeaderSize + 6)));
    EXPECT_EQ(damaged.editor.document.text, "");
    Draw(damaged);
    EXPECT_GT(damaged.editor.extraRows, 0) << "it says why there is none";
}

TEST_F(Viewers, ClicksMoveTheCursorAndDragsSelect) {
    Peekwell viewer(Save("a.ovq", ProjectWith({"one\nsecond line", "", "", ""})));
    Draw(viewer);
    const auto holdAt = [&](int column, bool isHeld) {
        const TextPane& pane = viewer.view.pane;
        EditorInput& input = viewer.window.input;
        input.mouseX = static_cast<int>(pane.textBox.x + pane.cellWidth * (column + 0.1f));
        input.mouseY = static_cast<int>(pane.textBox.y + pane.rowHeight * 1.5f);
        input.pressed[leftButton] = isHeld && !input.mouseButtons[leftButton];
        input.mouseButtons[leftButton] = isHeld;
        Draw(viewer);
    };
    holdAt(0, true);
    holdAt(6, true);
    holdAt(6, false);
    EXPECT_EQ(SelectedText(viewer.editor), "second");
    EXPECT_EQ(viewer.editor.cursor, 0);
    holdAt(6, true);
    holdAt(6, false);
    EXPECT_EQ(SelectedText(viewer.editor), "");
    EXPECT_EQ(CursorColumn(viewer.editor), 6);
}

TEST_F(Viewers, HintsFillThePaneAndScrollToTheLast) {
    Peekwell viewer(Save("a.ovq", ProjectWith({"", "", "", ""})));
    const auto type = [&](std::u32string_view text) {
        for (const char32_t character : text) {
            viewer.PressKey({.down = true, .text = std::u32string(1, character)}, {});
        }
        Draw(viewer);
    };
    const std::vector<const CompletionEntry*>& hints = viewer.view.hints;
    type(U"L");
    EXPECT_EQ(hints.size(), 0U) << "one letter fits too many";
    type(U"ight");
    ASSERT_GT(std::ssize(hints), viewer.editor.visibleLines);
    EXPECT_EQ(viewer.editor.extraRows, viewer.editor.visibleLines - 1);

    const TextPane& pane = viewer.view.pane;
    for (size_t i = 0; i < hints.size(); i++) {
        viewer.window.input.mouseX = static_cast<int>(pane.textBox.x) + 20;
        viewer.window.input.mouseY = static_cast<int>(pane.rowHeight * 1.5f);
        viewer.window.input.wheelStep = 1;
        Draw(viewer);
    }
    EXPECT_EQ(pane.rows.back().note.id, std::ssize(hints) - 1);
    EXPECT_EQ(viewer.editor.extraRows, viewer.editor.visibleLines - 1);
}

// There is room for them below the last line.
TEST_F(Viewers, HintsAreSeenAtTheEndOfTheText) {
    Peekwell viewer(Save("a.ovq", ProjectWith({std::string(100, '\n'), "", "", ""})));
    Draw(viewer);
    viewer.PressKey({.key = Key::End, .down = true}, {.ctrl = true});
    Draw(viewer);
    EXPECT_EQ(viewer.view.pane.rows.back().line, 100);
    for (const char32_t character : std::u32string_view(U"setZo")) {
        viewer.PressKey({.down = true, .text = std::u32string(1, character)}, {});
    }
    Draw(viewer);
    EXPECT_EQ(viewer.view.pane.rows.back().note.id, 0);
}

TEST_F(Viewers, DebuggerFindsAndSaves) {
    const std::string source =
        "[VERTEXFORMAT] XYZ TEX0\r\n[DEFINES] TEXTURE Tex;\r\n"
        "[TECHNIQUE] Model3 [POSITION] oPos = iPos;\r\n"
        "[MAPPING0] oTexture0.xy = iTexture0.xy;\r\n"
        "[SHADER]\r\nOut = sample(0,Tex0);\r\n"
        "[RENDER_STATE] Texture[0] Tex\r\n";
    std::string path;
    for (const ShaderModel model : {ShaderModel::Four, ShaderModel::Five}) {
        path = Save("e.shd", source);
        ShaderDebugger debugger(path, model);
        Draw(debugger);
        debugger.PressKey({.key = F(7), .down = true}, {});
        EXPECT_EQ(debugger.message.document.text, "No error !");

        MoveCursorTo(debugger.source, 5, 0);
        for (const char character : std::string("foo = Tex0;")) {
            debugger.PressKey({.down = true, .text = std::u32string(1, character)}, {});
        }
        debugger.CheckEffectSyntax();
        EXPECT_THAT(debugger.message.document.text, StartsWith("Deprecated unused variable"));
        EXPECT_EQ(debugger.errorLine, 5);
        debugger.PressKey({.key = F(7), .down = true}, {});
        EXPECT_EQ(debugger.errorLine, 5);
        debugger.SaveSource();
        EXPECT_EQ(debugger.message.document.text, "Saved !");
        debugger.ShowVerdict();
        EXPECT_THAT(debugger.message.document.text, StartsWith("Deprecated unused variable"));
        debugger.PressKey({.key = Key::Space, .down = true, .text = U" "}, {});
        EXPECT_TRUE(debugger.HasUnsavedText());
    }

    path = Save("e.shd", source);
    ShaderDebugger debugger(path, ShaderModel::Five);
    debugger.PressKey({.key = Key::Return, .down = true}, {});
    debugger.PressKey({.key = 'S', .down = true}, {.ctrl = true});
    EXPECT_EQ(debugger.message.document.text, "Saved !");
    EXPECT_FALSE(debugger.HasUnsavedText());
    EXPECT_EQ(ReadTextFile(path), "\r\n" + source);

    ShaderDebugger lost(JoinPath(folder.Path(), "no folder/e.shd"), ShaderModel::Five);
    EXPECT_THAT(lost.message.document.text, HasSubstr("can't be read"));
    lost.PressKey({.key = Key::Return, .down = true}, {});
    lost.SaveSource();
    EXPECT_TRUE(lost.HasUnsavedText());
}

TEST_F(Viewers, DebuggerAsksBeforeItReplacesWhatOthersHaveWritten) {
    const std::string path = Save("e.shd", "[SHADER]");
    ShaderDebugger debugger(path, ShaderModel::Five);
    debugger.window.folders.backups = JoinPath(folder.Path(), "backups");
    debugger.PressKey({.key = Key::Return, .down = true}, {});
    Save("e.shd", "theirs");
    for (const char* answer : {"Forget", "Replace"}) {
        debugger.SaveSource();
        ASSERT_NE(TopDialog(), nullptr);
        TopDialog()->Press(TopDialog()->IdOf(answer));
        EXPECT_EQ(debugger.HasUnsavedText(), answer == std::string("Forget"));
        EXPECT_EQ(ReadTextFile(path), debugger.HasUnsavedText() ? "theirs" : "\r\n[SHADER]");
    }
    const std::vector<FolderEntry> copies = ListFolder(debugger.window.folders.backups).value();
    ASSERT_EQ(copies.size(), 1U);
    EXPECT_EQ(ReadTextFile(JoinPath(debugger.window.folders.backups, copies[0].name + "/e.shd")),
              "theirs");
    debugger.SaveSource();
    EXPECT_EQ(TopDialog(), nullptr);
}

// Its script says which format it has.
TEST_F(Viewers, DebuggerFindsTheMistakeOfAnEffectForQuads) {
    ShaderDebugger debugger("", ShaderModel::Five);
    Draw(debugger);
    const std::string start =
        "[TECHNIQUE] Model3 [POSITION] oPos = iPos;\n[DIFFUSE] oDiffuse = iDiffuse;\n[SHADER]\n";
    for (const auto& [last, errorLine] : {std::pair{"Out = Diffuse;", -1}, {"Out = never;", 3}}) {
        SetEditorText(debugger.source, start + last + "\n[END]\n");
        debugger.PressKey({.key = F(7), .down = true}, {});
        EXPECT_EQ(debugger.errorLine, errorLine) << debugger.message.document.text;
    }
}

// Those of scenes are put together from pieces, which are no effects by themselves.
TEST_F(Viewers, DebuggersCompileTheProgramsEffects) {
    std::vector<std::string> effects;
    for (const char* name : {"effects", "effects/editor"}) {
        const std::string folder = JoinPath(ShippedFolder(), name);
        for (const FolderEntry& entry : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
            if (!entry.isFolder) {
                effects.push_back(JoinPath(folder, entry.name));
            }
        }
    }
    EXPECT_GT(effects.size(), 44U) << "those of the render device, and others";
    for (const ShaderModel model : {ShaderModel::Four, ShaderModel::Five}) {
        ShaderDebugger debugger("", model);
        Draw(debugger);
        for (const std::string& path : effects) {
            SetEditorText(debugger.source, ReadTextFile(path).value_or("is missing"));
            debugger.PressKey({.key = F(7), .down = true}, {});
            EXPECT_EQ(debugger.message.document.text, "No error !") << path;
        }
    }
}
