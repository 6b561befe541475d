#include "editor/dialog_kit/progress_dialog.h"

#include <algorithm>
#include <utility>

#include "editor/dialog_kit/pictures.h"
#include "platform/ui/dialog.h"

namespace {

enum ControlId { forgetButton = 2, bar = 1029, pictureFrame = 1107, statusText = 1108 };

constexpr int barEnd = 1000;
constexpr int finished = 0; // how the program closes it

} // namespace

ProgressDialog::~ProgressDialog() {
    CloseProgressDialog(*this);
}

void OpenProgressDialog(ProgressDialog& progress, const ProgressOptions& options) {
    CloseProgressDialog(progress);
    std::vector<DialogControl> controls;
    if (options.picture != nullptr) {
        controls.push_back({.id = pictureFrame, .kind = ControlKind::Picture, .lines = 12});
    }
    if (options.hasText) {
        controls.push_back({.id = statusText, .text = " ", .centred = true});
    }
    controls.push_back(
        {.id = bar, .kind = ControlKind::Progress, .maximum = barEnd, .letters = 42});
    if (options.cancelled) {
        controls.push_back({.kind = ControlKind::ButtonRow});
        controls.push_back({forgetButton, ControlKind::Button, "Forget"});
    }
    DialogEvents events;
    events.control = [stays = !options.cancelled](Dialog& dialog, const ControlEvent&) {
        if (stays) {
            dialog.KeepOpen();
        }
    };
    events.closed = [cancelled = options.cancelled](Dialog&, int result) {
        if (result != finished && cancelled) {
            cancelled();
        }
    };
    progress.dialog =
        OpenDialog({.title = options.caption, .controls = controls, .modal = options.modal},
                   std::move(events));
    progress.dialog->Focus(bar); // Escape ends the work, but no Return that was one too many
    if (options.picture != nullptr) {
        int width = 0, height = 0;
        progress.dialog->PixelSize(pictureFrame, width, height);
        progress.dialog->SetPicture(pictureFrame,
                                    PaintSmoothedPreview(*options.picture, width, height));
    }
}

void SetProgress(ProgressDialog& progress, float fraction) {
    if (progress.dialog != nullptr && fraction > 0) {
        const auto position = static_cast<int>(std::min(fraction, 1.0f) * barEnd);
        progress.dialog->SetValue(bar, std::max(position, progress.dialog->Value(bar)));
    }
}

void SetProgressWithText(ProgressDialog& progress, std::string_view text, float fraction) {
    if (progress.dialog != nullptr) {
        progress.dialog->SetText(statusText, text);
    }
    SetProgress(progress, fraction);
}

void CloseProgressDialog(ProgressDialog& progress) {
    if (const std::shared_ptr<Dialog> dialog = std::exchange(progress.dialog, nullptr)) {
        dialog->Close(finished);
    }
}
