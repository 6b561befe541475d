#include "editor/shell/update_check.h"

#include <algorithm>
#include <ctime>
#include <utility>

#include "editor/dialogs/information_dialogs.h"
#include "editor/state/editor_program.h"
#include "editor/state/settings_file.h"
#include "platform/basics/text_numbers.h"
#include "platform/basics/version.h"
#include "platform/system/programs.h"
#include "platform/ui/application.h"
#include "platform/ui/main_window.h"

namespace {

// The program's share.
struct UpdateCheck {
    std::atomic<bool> isCancelled = false;
    Job job;

    ~UpdateCheck() { isCancelled = true; }
};

// The parts of the first number that has a dot; empty: there is none.
std::vector<int> FindVersion(std::string_view text) {
    const auto isDigit = [&](size_t i) {
        return i < text.size() && text[i] >= '0' && text[i] <= '9';
    };
    std::vector<int> parts;
    while (!text.empty() && parts.size() < 2) {
        parts.clear();
        if (!isDigit(0)) {
            text.remove_prefix(1);
        }
        while (isDigit(0)) {
            const size_t length = std::min(text.find_first_not_of("0123456789"), text.size());
            std::string_view digits = text.substr(0, length);
            parts.push_back(TakeInt(digits).value_or(0));
            text.remove_prefix(length);
            text.remove_prefix(text.starts_with('.') && isDigit(1) ? 1 : 0);
        }
    }
    return parts.size() < 2 ? std::vector<int>() : parts;
}

int DayOfTheMonth() {
    const std::time_t now = std::time(nullptr);
    std::tm date = {};
    localtime_r(&now, &date);
    return date.tm_mday;
}

DialogFlow TellOfUpdate(EditorProgram& program) {
    const bool hasOpenedPage = co_await ShowUpdateNotice(program);
    SaveEditorSettings(program);
    if (hasOpenedPage && program.window != nullptr) {
        program.window->Close();
    }
}

} // namespace

bool AnnouncesNewerVersion(std::string_view page, std::string_view ownVersion) {
    return FindVersion(page) > FindVersion(ownVersion);
}

void CheckForUpdate(EditorProgram& program) {
    EditorSettings& settings = program.settings;
    if (settings.disableWebUpdate || settings.updateAddress.empty() ||
        std::exchange(settings.dayOfTheMonth, DayOfTheMonth()) == DayOfTheMonth()) {
        return;
    }
    SaveEditorSettings(program);
    const ProgramCall call = {
        .program = "curl",
        .arguments = {"--silent", "--fail", "--proto", "=https", "--max-time", "20",
                      "--max-filesize", "65536", "--url", settings.updateAddress},
        .folder = {}};
    UpdateCheck& check = program.shares.Get<UpdateCheck>();
    check.job = StartThread([&program, &check, call](JobControl&) {
        const std::optional<ProgramResult> answer = RunProgram(call, &check.isCancelled);
        if (answer && answer->exitCode == 0 &&
            AnnouncesNewerVersion(answer->output, productVersion)) {
            RunOnInterfaceThread([&program] { TellOfUpdate(program); });
        }
    });
}
