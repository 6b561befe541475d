#pragma once

// Dialogs that choose a picture file while its folder's thumbnails and the picture are seen. All
// start where the last one was left, at first in the folder of textures.

#include <optional>
#include <string>

#include "editor/dialog_kit/dialog_flow.h"
#include "engine/edit/textures/slot_tools.h"

struct EditorProgram;

// After another folder of textures has been set.
void BeginPicturesIn(EditorProgram& program, const std::string& folder);

// The command "Load Texture".
DialogFlow TextureLoadDialog(EditorProgram& program, int id);
// The command "Load Bumpmap".
DialogFlow BumpLoadDialog(EditorProgram& program, int id);

// They only ask; nothing: forgotten. Without a slot the one that was loaded last is proposed.
Awaited<std::optional<TextureFile>> AskForTextureFile(EditorProgram& program,
                                                      std::optional<int> slot = {});
struct BumpFile {
    std::string path;
    int slot = 0;
};
Awaited<std::optional<BumpFile>> AskForBumpFile(EditorProgram& program,
                                                std::optional<int> slot = {});
// A picture as heights, for generators: grey, its sides multiples of 128.
Awaited<std::optional<ImageBuffer>> AskForHeights(EditorProgram& program);

constexpr const char* splashPatterns = "*.png *.jp2";
constexpr const char* picturePatterns =
    "*.png *.tiff *.tif *.jp2 *.j2k *.bmp *.jpg *.jpeg *.tga *.lbm *.pcx *.dds *.gif";
// Only the file's path, such as that of a splash screen.
Awaited<std::optional<std::string>> AskForPictureFile(EditorProgram& program,
                                                      std::string title = "Splash screen load",
                                                      std::string patterns = picturePatterns);
