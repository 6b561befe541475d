#include "editor/dialogs/information_dialogs.h"

#include <algorithm>
#include <limits>

#include "editor/dialog_kit/form.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/version.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/system/programs.h"

namespace {

constexpr const char* sayings[] = {
    "Every world begins with one triangle.",
    "Build it rough, play it soon.",
    "Light first, details later.",
    "A good level is walked a hundred times.",
    "What the player never sees needs no faces.",
    "Try it: there is always Undo.",
    "Small games get finished.",
    "A shadow tells where things stand.",
    "Model the outline, paint the rest.",
    "When in doubt, look from another side.",
    "A cube is a house that is still waiting.",
    "Save before the great idea.",
    "One rule makes a toy, two make a game.",
    "The best tester has never seen your game.",
    "Fog is the cheapest horizon.",
    "Take away until it breaks, then put one thing back.",
    "Nothing moves until somebody writes LOOP.",
};

// Here and below the check has a value of its own, so that Escape keeps the setting, too.
DialogFlow RunAdvises(EditorProgram& program, std::function<void(bool)> answered) {
    const std::string advices =
        ReadTextFile(JoinPath(program.folders.program, "Ad/advises.txt")).value_or("");
    int& number = program.settings.advisesIndex;
    const int before = number;
    bool noMore = number < 0;
    std::string advice = ReadAdvice(advices, number);
    Form form = {
        .title = "Advises...",
        .rows = {FieldGroup("Advise",
                            {InfoBoxField("", [&] { return advice; }).Letters(52).Lines(5)}),
                 CheckField("No more", noMore).OnChange([&] { number = noMore ? -1 : 0; })},
        .buttons = {"Next"},
        .forget = "Ok",
        .accepts = [&](int) {
            number = number < std::numeric_limits<int>::max() ? number + 1 : 0;
            noMore = false;
            advice = ReadAdvice(advices, number);
            return false;
        }};
    co_await Ask(form);
    answered(number != before);
}

DialogFlow RunUpdateNotice(EditorProgram& program, std::function<void(bool)> answered) {
    EditorSettings& settings = program.settings;
    bool neverAgain = settings.disableWebUpdate;
    bool updatePageOpened = false;
    Form form = {
        .title = std::string(productName) + " Update", .buttons = {"Not now..."}, .forget = ""};
    const auto openPage = [&] {
        updatePageOpened = OpenWithDesktop(settings.webSiteAddress);
        if (updatePageOpened) {
            CloseForm(form);
        } else {
            ShowMessageText(program,
                            "The page \"" + settings.webSiteAddress + "\" can't be opened.");
        }
    };
    form.rows = {
        LabelField("There is a new version of Brackfen ! Click on the link below...").Centred(),
        LinkField(settings.webSiteAddress, openPage),
        CheckField("Do not ask for update anymore.", neverAgain).OnChange([&] {
            settings.disableWebUpdate = neverAgain;
        })};
    co_await Ask(form);
    answered(updatePageOpened);
}

} // namespace

std::string ReadAdvice(std::string_view advices, int number) {
    std::vector<std::string> texts(1);
    bool ended = false;
    while (!advices.empty()) {
        const std::string_view line = advices.substr(0, advices.find('\n'));
        advices.remove_prefix(std::min(line.size() + 1, advices.size()));
        if (line.find("[ADVISE]") != std::string_view::npos) {
            texts.emplace_back();
            ended = false;
        } else if (ended || line.find("[END]") != std::string_view::npos) {
            ended = true;
        } else {
            texts.back() +=
                (texts.back().empty() ? "" : "\n") + std::string(line.substr(0, line.find('\r')));
        }
    }
    const int count = static_cast<int>(texts.size()) - 1;
    return texts[number < 0 || count == 0 ? 0 : number % count + 1];
}

Awaited<bool> ShowAdvises(EditorProgram& program) {
    return Awaited<bool>(
        [&program](std::function<void(bool)> answered) { RunAdvises(program, answered); });
}

Awaited<bool> ShowUpdateNotice(EditorProgram& program) {
    return Awaited<bool>(
        [&program](std::function<void(bool)> answered) { RunUpdateNotice(program, answered); });
}

DialogFlow ShowVersion() {
    const std::string text = std::string(productName) + " " + std::string(productVersion) + "." +
                             std::string(releaseName) + ".x64";
    Form form = {.title = "Version", .rows = {LabelField(text).Centred()}, .forget = ""};
    co_await Ask(form);
}

DialogFlow ShowAbout(int saying) {
    const std::string text = sayings[static_cast<size_t>(saying) % std::size(sayings)];
    Form form = {
        .title = "About",
        .rows = {LabelField(std::string(productName) + " " + std::string(productVersion)).Centred(),
                 LabelField("A 3D modeller and game maker").Centred(),
                 LabelField('"' + text + '"').Centred()},
        .forget = ""};
    co_await Ask(form);
}

DialogFlow AskForComment(EditorProgram& program, int id) {
    constexpr size_t longestComment = 4095; // bytes that the project file has room for
    std::string comment = CurrentScene(program).description;
    std::erase(comment, '\r');
    Form form = {
        .title = "Add comment to your work",
        .rows = {TextBoxField("", comment).Lines(12).Letters(56).Focused()},
        .buttons = {"Add"},
        .accepts = [&](int) { return comment.size() <= longestComment; },
        .note =
            [&] {
                return comment.size() > longestComment ? "It is longer than 4,095 characters." : "";
            }};
    if (co_await Ask(form)) {
        RunEdit(program, id, [comment](Edit& edit) {
            edit.scene.description = comment;
            return Done();
        });
    }
}
