#include "engine/modeller/painting/paint_history.h"

#include <algorithm>
#include <cassert>
#include <utility>

namespace {

size_t BytesOfPixel(const ImageBuffer& picture) {
    return picture.grey ? 1 : 4;
}

} // namespace

void BeginPaintStroke(PaintUndoHistory& history) {
    history.keptTiles.clear();
    if (history.strokes.empty() || !history.strokes.back().rects.empty()) {
        history.strokes.emplace_back();
    }
    if (history.strokes.size() > maximumPaintStrokes) {
        DropOldestPaintUndo(history);
    }
}

void KeepPaintedRect(PaintUndoHistory& history, PaintedPicture picture, const ImageBuffer& pixels,
                     const PictureRect& rect) {
    assert(!history.strokes.empty());
    const PictureRect area = ClippedToPicture(rect, pixels);
    if (area.width <= 0 || area.height <= 0) {
        return;
    }
    const int tilesInRow = (pixels.width + paintTileSide - 1) / paintTileSide;
    PaintStroke& stroke = history.strokes.back();
    for (int row = area.y / paintTileSide; row <= (area.y + area.height - 1) / paintTileSide;
         row++) {
        for (int column = area.x / paintTileSide;
             column <= (area.x + area.width - 1) / paintTileSide; column++) {
            if (!history.keptTiles.insert({picture, row * tilesInRow + column}).second) {
                continue;
            }
            const PictureRect tile = ClippedToPicture(
                {column * paintTileSide, row * paintTileSide, paintTileSide, paintTileSide},
                pixels);
            stroke.rects.push_back({picture, tile, CopyImageRect(pixels, tile)});
            stroke.byteCount += stroke.rects.back().pixels.size();
            history.byteCount += stroke.rects.back().pixels.size();
        }
    }
    while (history.byteCount > maximumPaintHistoryBytes && history.strokes.size() > 1) {
        DropOldestPaintUndo(history);
    }
}

void DropOldestPaintUndo(PaintUndoHistory& history) {
    if (!history.strokes.empty()) {
        assert(history.byteCount >= history.strokes.front().byteCount);
        history.byteCount -= history.strokes.front().byteCount;
        history.strokes.pop_front();
        history.isWhole = false;
    }
}

PaintStroke TakeNewestPaintStroke(PaintUndoHistory& history) {
    assert(!history.strokes.empty());
    PaintStroke stroke = std::move(history.strokes.back());
    history.strokes.pop_back();
    history.byteCount -= stroke.byteCount;
    history.keptTiles.clear();
    return stroke;
}

std::vector<uint8_t> CopyImageRect(const ImageBuffer& picture, const PictureRect& rect) {
    assert(rect.x >= 0 && rect.y >= 0 && rect.x + rect.width <= picture.width &&
           rect.y + rect.height <= picture.height);
    const size_t bytes = BytesOfPixel(picture);
    std::vector<uint8_t> pixels;
    pixels.reserve(bytes * rect.width * rect.height);
    for (int y = rect.y; y < rect.y + rect.height; y++) {
        const uint8_t* row =
            picture.pixels.data() + bytes * (size_t{1} * y * picture.width + rect.x);
        pixels.insert(pixels.end(), row, row + bytes * rect.width);
    }
    return pixels;
}

void PasteImageRect(ImageBuffer& picture, const PaintUndoRect& rect) {
    const size_t bytes = BytesOfPixel(picture);
    const PictureRect area = ClippedToPicture(rect.place, picture);
    if (picture.pixels.empty() ||
        rect.pixels.size() != bytes * rect.place.width * rect.place.height) {
        return;
    }
    for (int y = 0; y < area.height; y++) {
        std::copy_n(
            rect.pixels.data() + bytes * y * rect.place.width, bytes * area.width,
            picture.pixels.data() + bytes * (size_t{1} * (area.y + y) * picture.width + area.x));
    }
}
