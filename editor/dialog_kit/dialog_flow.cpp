#include "editor/dialog_kit/dialog_flow.h"

#include "editor/dialog_kit/form.h"
#include "platform/ui/messages.h"

Awaited<bool> AskQuestion(std::string title, std::string text, std::string yes, std::string no,
                          bool isUsual) {
    return Awaited<bool>([=](std::function<void(bool)> answered) {
        if (text.empty()) {
            answered(true);
            return;
        }
        ShowMessage(
            {.title = title, .text = text, .buttons = {yes, no}, .defaultButton = isUsual ? 0 : 1},
            [answered](int button) {
                answered(button == 0);
                RefreshOpenForms();
            });
    });
}
