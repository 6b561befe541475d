#include "editor/state/desktop.h"

#include <memory>

#include "editor/state/editor_program.h"
#include "platform/system/programs.h"
#include "platform/ui/application.h"

namespace {

// The program's share. It ends with the program, whom nobody may tell anything then.
struct DesktopAnswers {
    std::shared_ptr<bool> listener = std::make_shared<bool>();
};

} // namespace

void OpenOutside(EditorProgram& program, std::string_view target, const std::string& message) {
    const std::weak_ptr<bool> listener = program.shares.Get<DesktopAnswers>().listener;
    const auto tell = [&program, listener, message] {
        if (!listener.expired()) {
            ShowMessageText(program, message);
        }
    };
    if (!OpenWithDesktop(target, [tell] { RunOnInterfaceThread(tell); })) {
        tell();
    }
}
