#include "editor/projects/effect_files.h"

#include "editor/dialog_kit/file_browser.h"
#include "editor/state/editor_program.h"
#include "engine/render/tests/device_test.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/session.h"
#include "platform/files/files.h"
#include "platform/ui/application.h"

namespace {

constexpr std::string_view script =
    "// 12\" wide\n"
    "createShader(\"a.fx\", 1); log(\"no.fx\"); createShaderMorph( \"b.fx\");\n"
    "CreateShader(\"no.fx\"); myCreateShader(\"no.fx\"); my_createShader(3, \"sub/c.fx\"); \"";

class EffectFilesTest : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_TRUE(MakeFolder(folder + "/sub"));
        for (const char* name : {"a.fx", "b.fx", "sub/c.fx"}) {
            ASSERT_TRUE(SaveTextFile(folder + "/" + name, name));
        }
        session.editor = std::make_shared<EditorState>();
        session.folders.cache = folder;
        session.project.path = folder + "/game.ovq";
    }
    EffectEditor& Editor() { return *session.editor->effects; }

    const TemporaryFolder place{testing::TempDir()};
    const std::string folder = place.Path();
    Session session;
};

} // namespace

TEST_F(EffectFilesTest, StepsThroughTheFilesOfTheScript) {
    std::string found;
    for (const NamedEffect& effect : FindNamedEffects(script)) {
        found += effect.name + ' ' + std::to_string(effect.kind) + ';';
    }
    EXPECT_EQ(found, "a.fx -1;b.fx 1;sub/c.fx -1;");
    StepEffectFile(session, "log(\"a.fx\")", 1);
    EXPECT_EQ(Editor().text, "");
    for (const auto& [direction, text] : {std::pair{1, "a.fx"},
                                          {1, "b.fx"},
                                          {1, "sub/c.fx"},
                                          {1, "a.fx"},
                                          {0, "sub/c.fx"},
                                          {-1, "b.fx"}}) {
        StepEffectFile(session, script, direction);
        EXPECT_EQ(Editor().text, text);
    }
    EXPECT_FALSE(OpenEffectFile(session, "missing.fx"));
    EXPECT_EQ(Editor().text, "b.fx");
}

TEST_F(EffectFilesTest, StepsThroughFilesOfOneName) {
    session.scenes->mainScene->packedFiles = {{"one/a.fx", {'1'}}, {"two/a.fx", {'2'}}};
    const std::string named =
        "createShader(0, \"one/a.fx\"); createShader(1, \"two\\a.fx\");"
        "createShader(2, \"b.fx\");";
    for (const char* text : {"1", "2", "b.fx", "1"}) {
        StepEffectFile(session, named, 1);
        EXPECT_EQ(Editor().text, text);
    }
}

// Whatever a project calls its files, none of the user's is written over.
TEST_F(EffectFilesTest, PackedFilesStayInAFolderOfTheirOwn) {
    SceneRecord& scene = *session.scenes->mainScene;
    scene.packedFiles = {{"../../sea.fx", {'p', 'a', 'c', 'k'}}, {"..", {'x'}}};
    ASSERT_TRUE(OpenEffectFile(session, "sea.fx"));
    EXPECT_EQ(Editor().text, "pack");
    EXPECT_FALSE(FileExists(folder + "/sea.fx"));
    EXPECT_EQ(Editor().currentEffectFilePath, scene.packedFiles[0].extracted.path);
    EXPECT_TRUE(Editor().currentEffectFilePath.starts_with(Editor().extractedFiles->Path()));
    EXPECT_FALSE(OpenEffectFile(session, ".."));

    ASSERT_TRUE(SaveTextFile(Editor().currentEffectFilePath, "edited"));
    ASSERT_TRUE(OpenEffectFile(session, "sea.fx"));
    EXPECT_EQ(Editor().text, "edited");
    EXPECT_TRUE(session.project.hasChanges);
}

TEST_F(DeviceTest, EffectEditorTellsWhatIsWrong) {
    EffectEditor editor;
    LoadShaderEditorText(editor,
                         "[VERTEXFORMAT]\n\tXYZ\n[TECHNIQUE] Model3\n[PASS0]\n[POSITION]\n"
                         "\toPos = iPos;\n[SHADER]\n\tOut = vec4(1,1,1,1);\n[END]\n");
    CompileShaderEditorSource(device, editor);
    EXPECT_EQ(editor.shaderMessageText, "No error !");
    EXPECT_EQ(editor.shaderMessageFrames, 200);
    const std::string sound = editor.text;
    editor.text.replace(editor.text.find("\tOut"), 0, "\tnever = vec4(1,1,1,1);\n");
    CompileShaderEditorSource(device, editor);
    EXPECT_EQ(editor.shaderMessageText,
              "Deprecated unused variable in line : 7 : "
              "\"never=vec4(...)\" obsolete : \"never\"");
    editor.text = "[VERTEXFORMAT] XYZ [SHADER] Out = vec4(1,1,1,1); [END]";
    EXPECT_TRUE(CompileShaderEditorSource(device, editor));
    EXPECT_THAT(editor.shaderMessageText, testing::HasSubstr("draws nothing"));
    // What the script's function adds to the text counts.
    editor.text =
        "[TECHNIQUE] [PASS0] [POSITION] oPos = iPos; [DIFFUSE] oDiffuse = iDiffuse; "
        "[SHADER] Out = Diffuse; [END]";
    EXPECT_FALSE(CompileShaderEditorSource(device, editor));
    EXPECT_TRUE(CompileShaderEditorSource(device, editor, shaderQuads)) << editor.shaderMessageText;
    editor.text = sound;
    editor.text.replace(editor.text.find("[SHADER]"), 8, "[SHODER]");
    CompileShaderEditorSource(device, editor);
    EXPECT_NE(editor.shaderMessageText, "No error !");
    EXPECT_EQ(editor.errorLine, 6);
}

// Every template compiles, and none of them becomes the file that is edited.
TEST_F(DeviceTest, MissingEffectFilesStartFromATemplate) {
    Application application("Brackfen");
    const TemporaryFolder folder(testing::TempDir());
    Session session;
    session.editor = std::make_shared<EditorState>();
    session.folders = FindProgramFolders();
    session.project.path = folder.Path() + "/game.ovq";
    const std::string templates = session.folders.program + "/Classes/BuiltInShaders/";
    const std::vector<FolderEntry> files = ListFolder(templates).value();
    std::vector<std::vector<std::string>> answers = {{}, {templates + "missing.shd"}};
    for (const FolderEntry& file : files) {
        answers.push_back({templates + file.name});
    }
    EffectEditor& editor = *session.editor->effects;
    for (const std::vector<std::string>& answer : answers) {
        editor = {};
        StepEffectFile(session, "createShader(0, \"new.shd\");", 1);
        ASSERT_TRUE(AnswerFileQuestion(answer));
        EXPECT_EQ(editor.currentEffectFilePath, folder.Path() + "/new.shd");
        if (!answer.empty() && FileExists(answer[0])) {
            EXPECT_EQ(editor.text, ReadTextFile(answer[0]));
        }
        CompileShaderEditorSource(device, editor);
        EXPECT_EQ(editor.shaderMessageText, "No error !") << editor.text;
    }
    EXPECT_FALSE(FileExists(editor.currentEffectFilePath));
}
