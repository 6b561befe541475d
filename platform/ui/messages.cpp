#include "platform/ui/messages.h"
#include "platform/ui/application_state.h"
#include "platform/ui/dialog.h"

#include <algorithm>

namespace {

constexpr int textId = 1109;

struct StoredMessage {
    std::string title;
    std::string text;
    std::vector<std::string> buttons;
    int defaultButton = 0;
    bool isLong = false;
    std::function<void(int button)> answered;
};

int ButtonId(int index, int count) {
    if (index == 0) {
        return 1;
    }
    return index == count - 1 ? 2 : index + 2;
}

void ShowNextMessage() {
    applicationState->messages.pop_front();
    if (!applicationState->messages.empty()) {
        applicationState->messages.front()();
    }
}

void OpenMessage(const StoredMessage& message) {
    constexpr int mostLines = 12;
    const auto lines = std::count(message.text.begin(), message.text.end(), '\n') + 1;
    const int count = static_cast<int>(message.buttons.size());

    std::vector<DialogControl> controls;
    if (message.isLong || lines > mostLines) {
        controls.push_back({.id = textId,
                            .kind = ControlKind::TextBox,
                            .readOnly = true,
                            .lines = 2 * mostLines,
                            .letters = 76});
    } else {
        controls.push_back({.id = textId, .kind = ControlKind::Label, .centred = lines == 1});
    }
    controls.push_back({.kind = ControlKind::ButtonRow});
    for (int i = 0; i < count; i++) {
        controls.push_back(
            {.id = ButtonId(i, count),
             .kind = i == message.defaultButton ? ControlKind::DefaultButton : ControlKind::Button,
             .text = message.buttons[i]});
    }

    DialogEvents events;
    events.opened = [&message](Dialog& dialog) { dialog.SetText(textId, message.text); };
    events.control = [](Dialog& dialog, const ControlEvent& event) {
        if (event.action == ControlAction::Clicked && event.id != textId) {
            dialog.Close(event.id);
        }
    };
    events.closed = [answered = message.answered, count](Dialog&, int result) {
        int button = count - 1; // Escape
        for (int i = 0; i < count; i++) {
            button = ButtonId(i, count) == result ? i : button;
        }
        if (answered) {
            answered(button);
        }
        ShowNextMessage();
    };
    OpenDialog({.title = message.title, .controls = controls}, std::move(events));
}

} // namespace

void ShowMessage(const MessageDescription& message, std::function<void(int button)> answered) {
    StoredMessage stored{std::string(message.title),
                         std::string(message.text),
                         message.buttons,
                         message.defaultButton,
                         message.isLong,
                         std::move(answered)};
    if (stored.buttons.empty()) {
        stored.buttons = {"Ok"};
    }
    std::deque<std::function<void()>>& messages = applicationState->messages;
    messages.push_back([stored = std::move(stored)] { OpenMessage(stored); });
    if (messages.size() == 1) {
        messages.front()();
    }
}
