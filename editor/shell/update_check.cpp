#include "editor/shell/update_check.h"

#include <algorithm>
#include <cstdio>
#include <utility>

#include "editor/dialogs/information_dialogs.h"
#include "editor/state/editor_program.h"
#include "editor/state/settings_file.h"
#include "engine/runtime/lan/web_replies.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/version.h"
#include "platform/net/web.h"
#include "platform/system/machine.h"
#include "platform/ui/application.h"
#include "platform/ui/main_window.h"

namespace {

constexpr std::string_view versionFile = "brackfen.update";

// The program's share.
struct UpdateCheck {
    Job job;
};

DialogFlow TellOfUpdate(EditorProgram& program) {
    const bool hasOpenedPage = co_await ShowUpdateNotice(program);
    SaveEditorSettings(program);
    if (hasOpenedPage && program.window != nullptr) {
        program.window->Close();
    }
}

} // namespace

bool AnnouncesNewerVersion(std::string_view file, std::string_view ownVersion) {
    const std::optional<std::array<int, 4>> offered = ReadOfferedVersion(file);
    if (!offered) {
        return false;
    }
    for (int i = 0; i < 3; i++) {
        const int own = TakeInt(ownVersion).value_or(0);
        ownVersion.remove_prefix(std::min<size_t>(ownVersion.size(), 1));
        if ((*offered)[i] != own) {
            return (*offered)[i] > own;
        }
    }
    return false;
}

void CheckForUpdate(EditorProgram& program) {
    EditorSettings& settings = program.settings;
    const int today = UtcNow().day;
    if (settings.disableWebUpdate || settings.updateAddress.empty() ||
        std::exchange(settings.dayOfTheMonth, today) == today) {
        return;
    }
    SaveEditorSettings(program);
    const std::string address = WebAddress(settings.updateAddress, versionFile);
    program.shares.Get<UpdateCheck>().job = StartThread([&program, address](JobControl& control) {
        const auto answer = GetWebPage(address, {.isCancelled = &control.cancelled});
        if (!answer) {
            return;
        }
        if (const auto offered = ReadOfferedVersion(answer->body)) {
            const auto [major, minor, build, year] = *offered;
            std::printf("WEB version of Brackfen %d.%d.%d.%d\n", major, minor, build, year);
        }
        if (AnnouncesNewerVersion(answer->body, productVersion)) {
            RunOnInterfaceThread([&program] { TellOfUpdate(program); });
        }
    });
}
