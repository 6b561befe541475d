#include "engine/scriptapi/testing/tests/subject_tests.h"

#include <cstdlib>
#include <sstream>

#include "engine/image/png.h"
#include "platform/basics/text_numbers.h"
#include "platform/files/files.h"

namespace {

constexpr std::string_view pagesFolder = SOURCE_FOLDER "/docs/script-functions";
constexpr std::string_view subjectsFolder = SOURCE_FOLDER "/engine/scriptapi";

TestedSubject& Tested() {
    static TestedSubject subject;
    return subject;
}

class FunctionTest : public testing::Test {
public:
    explicit FunctionTest(std::function<void()> body) : body(std::move(body)) {}
    void TestBody() override { body(); }

private:
    std::function<void()> body;
};

void AddTest(const char* suite, const std::string& name, const std::function<void()>& body) {
    testing::RegisterTest(suite, name.c_str(), nullptr, nullptr, __FILE__, __LINE__,
                          [body]() -> testing::Test* { return new FunctionTest(body); });
}

std::vector<std::string> FileNames(std::string_view folder, std::string_view start,
                                   std::string_view end) {
    std::vector<std::string> names;
    for (const FolderEntry& entry : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
        if (entry.name.starts_with(start) && entry.name.ends_with(end)) {
            names.push_back(entry.name);
        }
    }
    return names;
}

// "clones.md" and "clones-drawing.md" of clones, but not "clones2.md".
std::vector<std::string> PagesOf(const TestedSubject& subject) {
    std::vector<std::string> pages = FileNames(pagesFolder, subject.name, ".md");
    std::erase_if(pages, [&](const std::string& page) {
        const char next = page[subject.name.size()];
        return next != '.' && next != '-';
    });
    return pages;
}

std::string PageText(const std::string& page) {
    return ReadTextFile(JoinPath(pagesFolder, page)).value_or("");
}

// Each block of C with an OPEN, a LOOP or a CLOSE.
std::vector<std::string> PageExamples(const std::string& page) {
    constexpr std::string_view opening = "```c\n", closing = "```";
    const std::string text = PageText(page);
    std::vector<std::string> examples;
    for (size_t place = text.find(opening); place != std::string::npos;
         place = text.find(opening, place)) {
        place += opening.size();
        std::string example = text.substr(place, text.find(closing, place) - place);
        if (std::ranges::any_of(std::array{" OPEN(", " LOOP(", " CLOSE("}, [&](const char* entry) {
                return example.find(entry) != std::string::npos;
            })) {
            examples.push_back(std::move(example));
        }
    }
    return examples;
}

struct MarkedText {
    std::string text;
    int line = 0;
};

// What stands behind the mark in each line that has it.
std::vector<MarkedText> MarkedTexts(const std::string& text, std::string_view mark) {
    std::vector<MarkedText> found;
    std::istringstream lines(text);
    int number = 1;
    for (std::string line; std::getline(lines, line); number++) {
        if (const size_t place = line.find(mark); place != std::string::npos) {
            found.push_back({line.substr(std::min(place + mark.size() + 1, line.size())), number});
        }
    }
    return found;
}

void CheckPagesNameAll(const TestedSubject& subject) {
    std::string text;
    for (const std::string& page : PagesOf(subject)) {
        text += PageText(page);
    }
    std::string missing;
    for (const auto& [signature, name] : FunctionsOfSubject(subject)) {
        if (text.find(" " + name + "(") == std::string::npos &&
            text.find("`" + name + "`") == std::string::npos) {
            missing += "| `" + std::string(signature) + "` |  |\n";
        }
    }
    EXPECT_TRUE(missing.empty()) << "docs/script-functions/" << subject.name << "*.md lack:\n"
                                 << missing;
}

} // namespace

void BindTestedFunctions(Session& session) {
    for (const SessionBinder bind : {Tested().bindOthers, Tested().bind}) {
        if (bind != nullptr) {
            bind(session);
        }
    }
}

bool RegisterSubjectTests(const TestedSubject& subject) {
    Tested() = subject;
    const std::string folder = JoinPath(subjectsFolder, subject.name + "/tests");
    for (const std::string& file : FileNames(folder, "", ".script")) {
        AddTest("Scripts", file.substr(0, file.rfind('.')), [path = JoinPath(folder, file)] {
            CheckTestScript(ReadTextFile(path).value_or(""), BindTestedFunctions);
        });
    }
    AddTest("Pages", "Examples", [] {
        int count = 0;
        for (const std::string& page : PagesOf(Tested())) {
            count += CheckPageExamples(page, BindTestedFunctions);
        }
        EXPECT_GT(count, 0) << "docs/script-functions/" << Tested().name << "*.md have no example";
    });
    AddTest("Pages", "NameAll", [] { CheckPagesNameAll(Tested()); });
    AddTest("Walk", "EmptyScene", [] { WalkScriptFunctions(Tested(), TestScene::Empty); });
    AddTest("Walk", "FullScene", [] { WalkScriptFunctions(Tested(), TestScene::Full); });
    return true;
}

// What a player sees after the frames, as a file in the folder.
void SavePicture(TestGameOptions options, const std::string& text, int frames,
                 const std::string& folder) {
    static int number = 0;
    options.width = 480;
    options.height = 320;
    TestGame game(options);
    game.Compile(text);
    game.Start();
    for (int i = 0; i < frames; i++) {
        BeginFrame(game.device);
        DrawGameView(game.session);
        EXPECT_TRUE(RunGameFrame(game.session)) << game.session.game->error;
        Flush2DBatch(game.device);
    }
    ImageBuffer picture;
    const std::string path = JoinPath(folder, "script_" + std::to_string(++number) + ".png");
    EXPECT_TRUE(ReadBackBuffer(game.device, picture) && SavePngRgb(path, picture, -1));
}

TestScriptWishes WishesOfTestScript(const std::string& text) {
    TestScriptWishes wishes;
    for (const auto& [wish, line] : MarkedTexts(text, "//:")) {
        if (wish.starts_with("frames ")) {
            wishes.frames = ParseInt(wish.substr(wish.find(' ')));
        } else if (wish == "picture") {
            wishes.options.picture = true;
        } else if (wish == "fonts") {
            wishes.options.fonts = true;
        } else if (wish == "empty scene") {
            wishes.options.scene = TestScene::Empty;
        } else {
            ADD_FAILURE() << "Line " << line << ": \"" << wish << "\" is not known.";
        }
    }
    return wishes;
}

void CheckTestLog(const std::vector<std::string>& logged, const std::string& text) {
    const std::vector<MarkedText> expected = MarkedTexts(text, "//>");
    for (size_t i = 0; i < std::max(logged.size(), expected.size()); i++) {
        if (i >= expected.size()) {
            ADD_FAILURE() << "It also logs \"" << logged[i] << "\".";
        } else if (i >= logged.size()) {
            FAIL() << "Line " << expected[i].line << ": nothing more is logged.";
        } else if (logged[i] != expected[i].text) {
            ADD_FAILURE() << "Line " << expected[i].line << " logs \"" << logged[i] << "\", not \""
                          << expected[i].text << "\".";
        }
    }
}

void CheckTestScript(const std::string& text, SessionBinder bind) {
    auto [options, frames] = WishesOfTestScript(text);
    options.bind = bind;
    if (const char* folder = std::getenv("SCRIPT_PICTURES"); folder != nullptr && options.picture) {
        SavePicture(options, text, frames, folder);
        return;
    }
    TestGame game(options);
    CheckTestLog(game.Play(text, frames), text);
    EXPECT_EQ(game.messages, "");
}

int CheckPageExamples(const std::string& page, SessionBinder bind) {
    int count = 0;
    for (const std::string& example : PageExamples(page)) {
        SCOPED_TRACE(page + ", example " + std::to_string(++count));
        EXPECT_EQ(example, WithAllEntries(example))
            << "Pasted into a project, it wouldn't compile.";
        CheckTestScript(example, bind);
    }
    return count;
}

std::vector<TestScript> AllTestScripts() {
    std::vector<TestScript> scripts;
    for (const FolderEntry& subject :
         ListFolder(subjectsFolder).value_or(std::vector<FolderEntry>())) {
        const std::string folder = JoinPath(subjectsFolder, subject.name + "/tests");
        for (const std::string& file : FileNames(folder, "", ".script")) {
            scripts.push_back(
                {subject.name + "/" + file, ReadTextFile(JoinPath(folder, file)).value_or("")});
        }
    }
    for (const std::string& page : FileNames(pagesFolder, "", ".md")) {
        int count = 0;
        for (std::string& example : PageExamples(page)) {
            scripts.push_back({page + " " + std::to_string(++count), std::move(example)});
        }
    }
    return scripts;
}

std::map<std::string_view, std::string> FunctionsOfSubject(const TestedSubject& subject) {
    RenderDevice device;
    KeyTable keys;
    GameHost host = {.device = &device, .input = {.keys = &keys}};
    Session session;
    InitGameSession(session, host);
    subject.bind(session);
    std::map<std::string_view, std::string> names;
    for (const ScriptFunction& function : session.script->api.functions) {
        if (function.gatedIntHandler != nullptr || function.gatedFloatHandler != nullptr) {
            names.emplace(function.signature, function.name);
        }
    }
    return names;
}
