#include "editor/state/brushes.h"

#include <algorithm>

#include "engine/image/picture_files.h"
#include "engine/render/render_device.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

void LoadBrushList(BrushList& list, RenderDevice& device, const std::string& programFolder) {
    const std::string folder = JoinPath(programFolder, "Brushes");
    list = {};
    for (const FolderEntry& entry : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
        if (!entry.isFolder && FileExtensionUpper(entry.name) == "PNG") {
            list.brushes.push_back({.path = JoinPath(folder, entry.name)});
        }
    }
    std::ranges::sort(list.brushes, {}, &Brush::path); // capitals come first
    ChooseBrush(list, device, 0);
}

void AddRoundBrush(BrushList& list, RenderDevice& device) {
    constexpr int side = 128;
    Brush brush;
    if (!CreateImage(brush.picture, side, side, true)) {
        return;
    }
    for (int i = 0; i < side * side; i++) {
        const float x = 2 * static_cast<float>(i % side) / (side - 1) - 1;
        const float y = 2 * static_cast<float>(i / side) / (side - 1) - 1;
        const float height = std::max(1 - x * x - y * y, 0.0f);
        brush.picture.pixels[i] = static_cast<uint8_t>(255 * (1 - height * height));
    }
    brush.grey = brush.picture.pixels;
    ExpandGreyImage(brush.picture);
    list.brushes.push_back(std::move(brush));
    ChooseBrush(list, device, static_cast<int>(list.brushes.size()) - 1);
}

bool LoadBrushImage(Brush& brush) {
    if (!brush.picture.pixels.empty()) {
        return true;
    }
    if (!LoadImageAnyFormat(brush.path, brush.picture)) {
        return false;
    }
    if (brush.picture.grey) {
        brush.grey = brush.picture.pixels;
        ExpandGreyImage(brush.picture);
        return true;
    }
    brush.grey.resize(brush.picture.pixels.size() / 4);
    for (size_t i = 0; i < brush.grey.size(); i++) {
        const uint8_t* const pixel = &brush.picture.pixels[4 * i];
        brush.grey[i] = static_cast<uint8_t>((3 * pixel[0] + 6 * pixel[1] + pixel[2]) / 10);
    }
    return true;
}

void ChooseBrush(BrushList& list, RenderDevice& device, int brush) {
    constexpr int side = 256;
    if (brush < 0 || brush >= static_cast<int>(list.brushes.size()) ||
        !LoadBrushImage(list.brushes[brush])) {
        return;
    }
    list.currentBrush = brush;
    const ImageBuffer& picture = list.brushes[brush].picture;
    CreateTexture(device, paintBrushTexture, side, side, picture.pixels, picture.width,
                  picture.height, 0);
}
