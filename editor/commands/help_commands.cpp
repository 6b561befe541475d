// The menu "?": the settings, and what tells about the program.

#include "editor/commands/command.h"
#include "editor/dialogs/information_dialogs.h"
#include "editor/dialogs/settings_dialog.h"
#include "editor/state/desktop.h"
#include "editor/state/editor_program.h"
#include "editor/state/settings_file.h"
#include "engine/edit/core/workbench.h"
#include "platform/files/files.h"

namespace {

void OpenPage(EditorProgram& program, const std::string& page) {
    if (page.empty()) {
        ShowMessageText(program,
                        "The settings have no address for this page. \"Tutorials\" tells "
                        "how to add one.");
    } else {
        OpenOutside(program, page,
                    "The page \"" + page + "\" can't be opened. Is a web browser installed?");
    }
}

void Settings(EditorProgram& program, const CommandCall& call) {
    ShowSettingsDialog(program, call.id);
}

// The documents lie beside the folder that ships with the program.
void Tutorials(EditorProgram& program, const CommandCall&) {
    OpenPage(program, ResolvePath("../docs/tutorials/index.html", program.folders.program));
}

DialogFlow ShowAdvisesFromTheFirst(EditorProgram& program) {
    program.settings.advisesIndex = 0;
    co_await ShowAdvises(program);
    SaveEditorSettings(program);
}

void Advises(EditorProgram& program, const CommandCall&) {
    ShowAdvisesFromTheFirst(program);
}

void WebSite(EditorProgram& program, const CommandCall&) {
    OpenPage(program, program.settings.webSiteAddress);
}

void Donate(EditorProgram& program, const CommandCall&) {
    OpenPage(program, program.settings.donationAddress);
}

void Version(EditorProgram&, const CommandCall&) {
    ShowVersion();
}

void About(EditorProgram& program, const CommandCall&) {
    ShowAbout(NextRandom(CurrentSession(program).workbench->random));
}

constexpr Command rows[] = {
    {296, "Settings", Needs::NoModule, Settings},
    {635, "Tutorials", Needs::NoModule, Tutorials},
    {340, "Documents", Needs::NoModule, Tutorials},
    {CommandId::Advises, "Advises", Needs::NoModule, Advises},
    {57004, "Brackfen Online", Needs::NoModule, WebSite},
    {380, "Donate", Needs::Nothing, Donate},
    {686, "Version", Needs::NoModule, Version},
    {40229, "About", Needs::NoModule, About},
};

} // namespace

std::span<const Command> HelpCommands() {
    return rows;
}
