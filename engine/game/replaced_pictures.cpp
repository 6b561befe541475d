#include "engine/game/replaced_pictures.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <vector>

#include "engine/game/game_device.h"
#include "engine/game/run_shares.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/lost_gpus.h"
#include "engine/render/render_device.h"
#include "engine/session/game_host.h"

namespace {

// A run share.
struct ReplacedTextures {
    struct Replaced {
        std::weak_ptr<TextureManager> table; // goes with its scene
        int number;
    };
    ~ReplacedTextures() {
        for (const Replaced& texture : textures) {
            PutBack(texture);
        }
    }
    static void PutBack(const Replaced& texture) {
        if (const std::shared_ptr<TextureManager> table = texture.table.lock()) {
            PutBackTexture(*table, texture.number);
        }
    }
    std::vector<Replaced> textures;
};

struct GameTarget {
    bool isUsed = false; // by the game's scripts
    TargetSize startSize;
    // That of the program while the device has the game's, and the other way round. Empty until the
    // game's tab is left for the first time.
    RenderTarget other;
};

// A run share.
struct GameTargets {
    std::array<GameTarget, renderTargetLimit> targets;
    int screenWidth = 0, screenHeight = 0; // when the tab was last shown or left
    int lostGpus = 0;                      // likewise
};

void Keep(Session& session, const std::shared_ptr<TextureManager>& table, int texture) {
    if (KeepReplacedTexture(*table, texture)) {
        RunShare<ReplacedTextures>(session).textures.push_back({table, texture});
    }
}

template <class Test>
void PutBackIf(Session& session, Test test) {
    std::erase_if(RunShare<ReplacedTextures>(session).textures, [&](const auto& replaced) {
        if (!test(replaced)) {
            return false;
        }
        ReplacedTextures::PutBack(replaced);
        return true;
    });
}

void MakeTarget(RenderDevice& device, int index, const TargetSize& size) {
    if (!CreateRenderTarget(device, index, size.width, size.height)) {
        ReleaseRenderTarget(device, index);
    }
}

// After the device got it. Those of a lost GPU are made anew.
void FitTarget(RenderDevice& device, int index, const GameTargets& game) {
    const RenderTarget& target = device.renderTargets[index];
    if (target.target != nullptr && game.lostGpus != LostGpus()) {
        MakeTarget(device, index, {target.width, target.height});
    }
    if (index == RenderTargetIndex(mainTarget) &&
        (game.screenWidth != device.screenWidth || game.screenHeight != device.screenHeight)) {
        ResizeOffscreenTarget(device, device.screenWidth, device.screenHeight);
    }
}

void NoteScreen(const RenderDevice& device, GameTargets& game) {
    game.screenWidth = device.screenWidth;
    game.screenHeight = device.screenHeight;
    game.lostGpus = LostGpus();
}

} // namespace

void KeepDeviceTexture(Session& session, int texture) {
    Keep(session, session.host->device->textures, texture);
}

void PutBackDeviceTexture(Session& session, int texture) {
    PutBackIf(session, [&](const auto& replaced) { return replaced.number == texture; });
}

void ShareReplacedTextures(Session& session, const std::shared_ptr<TextureManager>& table) {
    const TextureManager& shown = *session.host->device->textures;
    if (table.get() == &shown) {
        return;
    }
    std::vector<ReplacedTextures::Replaced>& textures =
        RunShare<ReplacedTextures>(session).textures;
    for (const auto& [number, slot] : shown.replaced) {
        if (!table->replaced.contains(number)) {
            textures.push_back({table, number});
        }
    }
    ShareShownTextures(shown, *table);
}

void PutBackTextures(Session& session, const std::shared_ptr<TextureManager>& table) {
    PutBackIf(session, [&](const auto& replaced) { return replaced.table.lock() == table; });
}

void KeepRenderTarget(Session& session, int id) {
    if (const int index = RenderTargetIndex(id); index >= 0) {
        GameTargets& game = RunShare<GameTargets>(session);
        game.targets[index].isUsed = true;
        if (game.screenWidth == 0) {
            NoteScreen(*session.host->device, game);
        }
    }
}

bool ResizeRenderTarget(Session& session, int index, int width, int height) {
    RenderDevice& device = *session.host->device;
    const TargetSize former = {device.renderTargets[index].width,
                               device.renderTargets[index].height};
    if (!CreateRenderTarget(device, index, width, height)) {
        return false;
    }
    KeepRenderTarget(session, firstRenderTargetId + index);
    TargetSize& start = RunShare<GameTargets>(session).targets[index].startSize;
    start = start.width < 0 ? former : start;
    return true;
}

TargetSize StartSizeOfTarget(Session& session, int index) {
    return RunShare<GameTargets>(session).targets[index].startSize;
}

void SwapRenderTargets(Session& session) {
    RenderDevice& device = *session.host->device;
    GameTargets& game = RunShare<GameTargets>(session);
    for (int i = 0; i < renderTargetLimit; i++) {
        auto& [isUsed, startSize, other] = game.targets[i];
        RenderTarget& current = device.renderTargets[i];
        if (!isUsed || (current.target == nullptr && other.target == nullptr)) {
            continue;
        }
        if (other.target == nullptr) {
            other = current;
            const TargetSize ofGame = {other.width, other.height};
            MakeTarget(device, i, startSize.width > 0 ? startSize : ofGame);
        } else {
            std::swap(current, other);
        }
        FitTarget(device, i, game);
    }
    NoteScreen(device, game);
}

void PutBackRenderTargets(Session& session) {
    RenderDevice& device = *session.host->device;
    const GameTargets game = std::exchange(RunShare<GameTargets>(session), {});
    for (int i = 0; i < renderTargetLimit; i++) {
        const auto& [isUsed, startSize, ofProgram] = game.targets[i];
        RenderTarget& current = device.renderTargets[i];
        if (ofProgram.target != nullptr) {
            current = ofProgram;
        } else if (startSize.width > 0 &&
                   (startSize.width != current.width || startSize.height != current.height)) {
            MakeTarget(device, i, startSize);
        } else {
            continue;
        }
        FitTarget(device, i, game);
    }
}
