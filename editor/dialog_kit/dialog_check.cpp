#include "editor/dialog_kit/dialog_check.h"

#include <algorithm>
#include <cctype>
#include <cstdlib>
#include <set>

#include "engine/image/png.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/ui/application.h"
#include "platform/ui/dialog.h"

namespace {

std::string PhotographDialog(Dialog& dialog) {
    const RgbaPicture picture = dialog.Photograph();
    const char* folder = std::getenv("BRACKFEN_DIALOG_PICTURES");
    if (picture.pixels.empty()) {
        return "It has no picture.\n";
    }
    if (folder != nullptr) {
        std::string name = dialog.Title();
        std::ranges::replace_if(
            name, [](unsigned char c) { return std::isalnum(c) == 0; }, '_');
        // Many have the same title.
        name += "-" + std::to_string(picture.width) + "x" + std::to_string(picture.height) + ".png";
        const ImageBuffer image = {picture.pixels, picture.width, picture.height};
        if (!SaveWholeFile(JoinPath(folder, name), EncodePngRgb(image, 2), Durability::Scratch)) {
            return "Its picture can't be saved.\n";
        }
    }
    return {};
}

} // namespace

std::string LeaveDialogs(LeaveBy button) {
    constexpr int mostSteps = 32;
    constexpr int okControl = 1;
    std::string faults;
    std::set<std::shared_ptr<Dialog>> seen;
    for (int step = 0; step < mostSteps; step++) {
        HandleWaitingEvents();
        const std::shared_ptr<Dialog> dialog = TopDialog();
        if (dialog == nullptr) {
            return faults;
        }
        const bool isNew = seen.insert(dialog).second;
        if (isNew) {
            const std::string own = PhotographDialog(*dialog) + dialog->LayoutFaults();
            faults += own.empty() ? "" : '"' + dialog->Title() + "\":\n" + own;
        }
        if (isNew && button == LeaveBy::Ok && dialog->Has(okControl)) {
            dialog->Press(okControl);
        } else {
            dialog->PressEscape();
        }
    }
    return TopDialog() == nullptr ? faults
                                  : faults + '"' + TopDialog()->Title() + "\" can't be left.\n";
}

std::string CheckDialog(const std::function<void()>& open) {
    std::string faults;
    for (const LeaveBy button : {LeaveBy::Forget, LeaveBy::Ok}) {
        open();
        HandleWaitingEvents();
        faults += TopDialog() == nullptr ? "No dialog opened.\n" : LeaveDialogs(button);
    }
    return faults;
}
