#include "editor/shell/screenshots.h"

#include <algorithm>

#include "editor/state/editor_program.h"
#include "engine/image/png.h"
#include "engine/session/game_run.h"
#include "platform/files/files.h"
#include "platform/ui/main_window.h"

std::string NextScreenshotPath(const std::string& folder) {
    constexpr size_t leastDigits = 4;
    for (int number = 0;; number++) {
        std::string digits = std::to_string(number);
        digits.insert(0, leastDigits - std::min(digits.size(), leastDigits), '0');
        if (std::string path = JoinPath(folder, "screenshot" + digits + ".png");
            !FileExists(path)) {
            return path;
        }
    }
}

void TakeWindowScreenshot(EditorProgram& program) {
    if (program.window == nullptr) {
        return;
    }
    HideStatusTip(program);
    RgbaPicture photograph = program.window->Photograph();
    const ImageBuffer picture = {std::move(photograph.pixels), photograph.width, photograph.height};
    const std::string path = NextScreenshotPath(program.folders.captures);
    const bool isSaved = MakeFolder(program.folders.captures) && SavePngRgb(path, picture, 1);
    if (isSaved && CurrentSession(program).game->gameRunActive) {
        // Frames of a game take status texts away.
        constexpr int framesToRead = 180;
        program.window->ShowTip(path, framesToRead);
    } else if (isSaved) {
        ShowStatusText(program, path);
    } else {
        ShowMessageText(program, "The picture could not be saved: " + path);
    }
}
