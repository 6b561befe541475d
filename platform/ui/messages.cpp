#include "platform/ui/messages.h"
#include "platform/ui/application_state.h"
#include "platform/ui/dialog.h"
#include "platform/ui/qt_values.h"

#include <QtCore/QFileInfo>
#include <QtWidgets/QFileDialog>

#include <algorithm>

namespace {

constexpr int textId = 1109;

struct StoredMessage {
    std::string title;
    std::string text;
    std::vector<std::string> buttons;
    int defaultButton = 0;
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
    if (lines > mostLines) {
        controls.push_back(
            {.id = textId, .kind = ControlKind::TextBox, .readOnly = true, .lines = 2 * mostLines});
    } else {
        controls.push_back({.id = textId, .kind = ControlKind::Label});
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

QStringList NameFilters(const std::vector<FileFilter>& filters) {
    QStringList names;
    for (const FileFilter& filter : filters) {
        names.push_back(ToQt(filter.label + " (" + filter.patterns + ")"));
    }
    return names;
}

// The name as typed, with the ending of the chosen filter when it has none: "Pictures (*.png)".
QString WithEnding(const QString& path, const QString& filter) {
    const qsizetype start = filter.lastIndexOf("(*.") + 2;
    if (start < 2 || !QFileInfo(path).suffix().isEmpty()) {
        return path;
    }
    qsizetype end = start + 1;
    while (end < filter.size() && filter[end].isLetterOrNumber()) {
        end++;
    }
    return end > start + 1 ? path + filter.mid(start, end - start) : path;
}

void FinishFileQuestion(QFileDialog& chooser, const QStringList& files,
                        const std::function<void(const std::vector<std::string>&)>& answered) {
    std::vector<std::string> paths;
    for (const QString& file : files) {
        paths.push_back(FromQt(file));
    }
    chooser.deleteLater();
    answered(paths);
}

// Asks before a save replaces a file; keeping it leads back to the chooser.
void FinishSaveQuestion(QFileDialog& chooser, const QStringList& files,
                        const std::function<void(const std::vector<std::string>&)>& answered) {
    const QString path = WithEnding(files.front(), chooser.selectedNameFilter());
    if (!QFileInfo::exists(path)) {
        FinishFileQuestion(chooser, {path}, answered);
        return;
    }
    const std::string text =
        '"' + FromQt(QFileInfo(path).fileName()) + "\" exists already. Replace it?";
    ShowMessage({.title = "Save", .text = text, .buttons = {"Replace", "Keep"}, .defaultButton = 1},
                [&chooser, path, answered](int button) {
                    if (button == 0) {
                        FinishFileQuestion(chooser, {path}, answered);
                    } else {
                        chooser.show();
                    }
                });
}

} // namespace

void ShowMessage(const MessageDescription& message, std::function<void(int button)> answered) {
    StoredMessage stored{std::string(message.title), std::string(message.text), message.buttons,
                         message.defaultButton, std::move(answered)};
    if (stored.buttons.empty()) {
        stored.buttons = {"Ok"};
    }
    std::deque<std::function<void()>>& messages = applicationState->messages;
    messages.push_back([stored = std::move(stored)] { OpenMessage(stored); });
    if (messages.size() == 1) {
        messages.front()();
    }
}

void AskForFile(const FileQuestion& question,
                std::function<void(const std::vector<std::string>& paths)> answered) {
    auto* chooser =
        new QFileDialog(applicationState->mainWindow, ToQt(question.title), ToQt(question.folder));
    applicationState->fileChooser = chooser;
    const bool saves = question.choice == FileChoice::Save;
    chooser->setAcceptMode(saves ? QFileDialog::AcceptSave : QFileDialog::AcceptOpen);
    switch (question.choice) {
        case FileChoice::Open:
            chooser->setFileMode(QFileDialog::ExistingFile);
            break;
        case FileChoice::OpenSeveral:
            chooser->setFileMode(QFileDialog::ExistingFiles);
            break;
        case FileChoice::Save:
            chooser->setFileMode(QFileDialog::AnyFile);
            break;
        case FileChoice::Folder:
            chooser->setFileMode(QFileDialog::Directory);
            chooser->setOption(QFileDialog::ShowDirsOnly);
            break;
    }
    chooser->setOption(QFileDialog::DontConfirmOverwrite); // asked below, without waiting
    chooser->setNameFilters(NameFilters(question.filters));
    if (!question.name.empty()) {
        chooser->selectFile(ToQt(question.name));
    }
    chooser->resize(820, 520);
    chooser->setWindowModality(Qt::ApplicationModal);

    applicationState->filesChosen = [chooser, saves, answered](const QStringList& files) {
        if (saves && !files.empty()) {
            FinishSaveQuestion(*chooser, files, answered);
        } else {
            FinishFileQuestion(*chooser, files, answered);
        }
    };
    QObject::connect(chooser, &QDialog::finished, [chooser](int result) {
        const auto chosen = applicationState->filesChosen;
        chosen(result == QDialog::Accepted ? chooser->selectedFiles() : QStringList());
    });
    chooser->show();
}

bool AnswerFileQuestion(const std::vector<std::string>& paths) {
    QFileDialog* chooser = applicationState->fileChooser;
    if (chooser == nullptr || !chooser->isVisible()) {
        return false;
    }
    QStringList files;
    for (const std::string& path : paths) {
        files.push_back(ToQt(path));
    }
    chooser->hide();
    const auto chosen = applicationState->filesChosen;
    chosen(files);
    return true;
}
