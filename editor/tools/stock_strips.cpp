#include "editor/tools/stock_strips.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "editor/dialog_kit/dialog_flow.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/tools/bank_keeping.h"
#include "editor/tools/object_thumbnails.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/bank_files.h"
#include "engine/edit/objects/bank_objects.h"
#include "engine/mesh/face_tags.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_record.h"

namespace {

// The program's share. Each strip has thumbnails of its own.
struct StockStripState {
    std::array<ThumbnailBuffer, bankCount> banks, replicates;
};

StockStrip ShownStrip(const EditorModes& modes) {
    return modes.bankObjectsBrowserOpen  ? StockStrip::Banks
           : modes.replicatesBrowserOpen ? StockStrip::Replicates
                                         : StockStrip::None;
}

struct StripEntry {
    const Object3D* mesh;
    ThumbnailBuffer* thumbnail;
};

std::vector<StripEntry> EntriesOf(const ObjectBanks& banks, StockStripState& state,
                                  bool showsBanks) {
    std::vector<StripEntry> entries;
    for (int i = 0; i < bankCount; i++) {
        const auto& mesh = showsBanks ? banks.bankObjects[i]
                           : i == 0   ? banks.replicateObject
                                      : banks.replicateHistory[i - 1];
        if (mesh != nullptr) {
            entries.push_back({mesh.get(), showsBanks ? &state.banks[i] : &state.replicates[i]});
        }
    }
    return entries;
}

struct StripLayout {
    PixelBox title, clean, ground;
    float firstX, pitch, side;
};

StripLayout LayOut(const EditorLayout& layout, size_t count) {
    constexpr float sideOfWidth = 0.4f / 3, pitchOfSide = 1.1f, barOfSide = 0.125f;
    const float side = sideOfWidth * static_cast<float>(layout.viewportWidth);
    const float pitch = pitchOfSide * side, bar = std::max(barOfSide * side, 20.0f);
    const float width = static_cast<float>(count + 1) * pitch;
    const float x = (static_cast<float>(layout.viewportWidth) - width) / 2;
    const float y = (static_cast<float>(layout.viewportHeight) - pitch) / 2;
    return {.title = {x, y - bar, width, bar},
            .clean = {x, y - bar, side, bar},
            .ground = {x, y, width, side},
            .firstX = x + pitch / 2,
            .pitch = pitch,
            .side = side};
}

DialogFlow AskAndClean(EditorProgram& program, StockStrip strip) {
    if (strip == StockStrip::Replicates) {
        RunEdit(program, CommandId::PanelStep, EmptyReplicates);
        co_return;
    }
    if (!co_await AskQuestion("Attention", "Remove the objects of all banks for good?", "Remove")) {
        co_return;
    }
    RunEdit(program, CommandId::PanelStep, EmptyBanks);
    if (!EmptyBankFiles(program)) {
        ShowMessageText(program, "A bank's file could not be changed in " + program.folders.data);
    }
}

// An object whose textures the scene lacks is shown in white.
void RefreshStockThumbnail(EditorProgram& program, const StripEntry& entry) {
    const Object3D& mesh = *entry.mesh;
    const SceneRecord& scene = CurrentScene(program);
    const bool lacksTextures = std::ranges::any_of(mesh.faces, [&](const ObjectFace& face) {
        return IsTextureSlot(face.nt) && !scene.textureSlots[face.nt].used;
    });
    if (!lacksTextures) {
        RefreshThumbnail(program, *entry.thumbnail, mesh);
    } else if (entry.thumbnail->stamp != mesh.changed.Stamp()) {
        const std::unique_ptr<Object3D> white = DuplicateObject3D(mesh);
        SetAllFaceTextures(*white, whiteTexture);
        RefreshThumbnail(program, *entry.thumbnail, *white);
        entry.thumbnail->stamp = mesh.changed.Stamp();
    }
}

void Draw(EditorProgram& program, const std::vector<StripEntry>& entries, const StripLayout& place,
          std::string_view title, bool isCleanHovered) {
    constexpr float groundAlpha = 0.85f;
    constexpr RgbColour warning = {200, 40, 30}, warningHovered = {235, 120, 30};
    Canvas& canvas = program.shares.Get<Canvas>();
    const int pixels = static_cast<int>(place.title.height * 0.6f);
    BeginCanvas(canvas, program.device);
    FillBox(canvas, place.ground, Look::frame, 0, groundAlpha);
    FillBox(canvas, place.title, Look::frameRaised);
    PixelBox besideClean = place.title;
    besideClean.x += place.clean.width;
    besideClean.width -= place.clean.width;
    DrawLabel(canvas, besideClean, title, {pixels}, ReadableOn(Look::frameRaised),
              TextAlign::Centre);
    const RgbColour button = isCleanHovered ? warningHovered : warning;
    FillBox(canvas, place.clean, button);
    DrawLabel(canvas, place.clean, "Clean", {pixels}, ReadableOn(button), TextAlign::Centre);
    EndCanvas(canvas);
    for (size_t i = 0; i < entries.size(); i++) {
        RefreshStockThumbnail(program, entries[i]);
        DrawThumbnail(program, *entries[i].thumbnail,
                      {place.firstX + static_cast<float>(i) * place.pitch, place.ground.y,
                       place.side, place.side});
    }
}

} // namespace

void ShowStockStrip(EditorProgram& program, StockStrip strip) {
    EditorModes& modes = CurrentEditor(program).modes;
    modes.bankObjectsBrowserOpen = strip == StockStrip::Banks;
    modes.replicatesBrowserOpen = strip == StockStrip::Replicates;
    if (strip == StockStrip::None) {
        program.shares.Get<StockStripState>() = {};
    }
    RequestFrame(program);
}

void DrawStockStrip(EditorProgram& program) {
    const StockStrip shown = ShownStrip(CurrentEditor(program).modes);
    if (shown == StockStrip::None) {
        return;
    }
    const bool showsBanks = shown == StockStrip::Banks;
    const std::vector<StripEntry> entries =
        EntriesOf(*CurrentSession(program).workbench->banks, program.shares.Get<StockStripState>(),
                  showsBanks);
    auto& keys = Keys(program).keyStates;
    const bool isLeft = std::exchange(keys[' '], 0) + std::exchange(keys[Key::Escape], 0) != 0;
    if (entries.empty() || isLeft) {
        ShowStockStrip(program, StockStrip::None);
        if (entries.empty() && showsBanks) {
            ShowMessageText(program, "No Bank Objects in memory.");
        }
        return;
    }
    const StripLayout place = LayOut(program.layout, entries.size());
    EditorInput& input = program.input;
    const auto x = static_cast<float>(input.mouseX), y = static_cast<float>(input.mouseY);
    const bool isInView = input.cursorRegion == CursorRegion::Viewport;
    const bool isOnClean = isInView && Contains(place.clean, x, y);
    Draw(program, entries, place, showsBanks ? "Bank Objects" : "Replicates Added", isOnClean);
    if (!isInView) {
        return;
    }
    input.panelMouseCapture = true;
    input.mouseButtons[leftButton] = false;
    if (std::exchange(input.pressed[leftButton], false)) {
        if (isOnClean) {
            AskAndClean(program, shown);
        }
        if (isOnClean || Contains(place.ground, x, y)) {
            ShowStockStrip(program, StockStrip::None);
        }
        RequestFrame(program);
    }
}
