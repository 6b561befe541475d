// Named parts of textures as pictures on the screen.

#include "engine/game/quad_flip.h"
#include "engine/game/text_parameters.h"
#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

std::vector<ScriptSprite>& Sprites(const ScriptCall& call) {
    return RunShare<ScriptSprites>(call).sprites;
}

using SpriteFinder = const ScriptSprite* (*)(const ScriptCall&);

const ScriptSprite* ByName(const ScriptCall& call) {
    const int index = FindSpriteByName(RunShare<ScriptSprites>(call), call.Text(0));
    return index >= 0 ? &Sprites(call)[index] : nullptr;
}

const ScriptSprite* ByNumber(const ScriptCall& call) {
    return ElementAt(call, 0, Sprites(call));
}

int32_t AddSprite(ScriptCall& call) {
    Sprites(call).push_back({std::string(call.Text(0)), call.Int(1), call.Float(2), call.Float(3),
                             call.Float(4), call.Float(5)});
    return static_cast<int32_t>(Sprites(call).size() - 1);
}

int32_t FindSprite(ScriptCall& call) {
    return FindSpriteByName(RunShare<ScriptSprites>(call), call.Text(0));
}

void ShowTextureOf(RenderDevice& device, const ScriptSprite& sprite) {
    const bool isTarget = RenderTargetIndex(sprite.texture) >= 0;
    SetCurrentTexture(device, isTarget ? RenderTargetTextureIndex(sprite.texture) : sprite.texture);
}

template <SpriteFinder find>
int32_t DrawSprite(ScriptCall& call) {
    const ScriptSprite* sprite = find(call);
    if (sprite == nullptr) {
        return -1;
    }
    const auto side = [&call](int argument) { return static_cast<float>(call.Int(argument)); };
    ShowTextureOf(DeviceOf(call), *sprite);
    float top = sprite->ym1, bottom = sprite->ym2;
    if (RenderTargetIndex(sprite->texture) >= 0 &&
        ThreadShare<QuadFlip>(call).showsTargetsFlipped) {
        top = 1 - top;
        bottom = 1 - bottom;
    }
    DrawQuad2DAlpha(DeviceOf(call), side(1), side(2), side(3), side(4), sprite->xm1, top,
                    sprite->xm2, bottom, call.Float(5), call.Float(6), call.Float(7),
                    call.Float(8));
    return 0;
}

// Around the point, by half its size.
template <SpriteFinder find>
int32_t DrawTurnedSprite(ScriptCall& call) {
    const ScriptSprite* sprite = find(call);
    if (sprite == nullptr) {
        return -1;
    }
    const auto side = [&call](int argument) { return static_cast<float>(call.Int(argument)); };
    ShowTextureOf(DeviceOf(call), *sprite);
    DrawQuad2DRotated(DeviceOf(call), side(1), side(2), side(3), side(4), call.Float(5),
                      sprite->xm1, sprite->ym1, sprite->xm2, sprite->ym2, call.Float(6),
                      call.Float(7), call.Float(8), call.Float(9));
    return 0;
}

template <SpriteFinder find, float ScriptSprite::*from, float ScriptSprite::*to>
float GetSide(ScriptCall& call) {
    const ScriptSprite* sprite = find(call);
    return sprite != nullptr ? sprite->*to - sprite->*from : 0;
}

int32_t RemoveSprites(ScriptCall& call) {
    Sprites(call).clear();
    return 0;
}

constexpr ScriptHandler deviceHandlers[] = {
    {"spriteDraw", DrawSprite<ByName>},
    {"spriteDrawId", DrawSprite<ByNumber>},
    {"spriteDrawRot", DrawTurnedSprite<ByName>},
    {"spriteDrawRotId", DrawTurnedSprite<ByNumber>},
};

constexpr ScriptHandler handlers[] = {
    {"spriteAdd", AddSprite},
    {"spriteId", FindSprite},
    {"spriteGetWidth", GetSide<ByName, &ScriptSprite::xm1, &ScriptSprite::xm2>},
    {"spriteGetHeight", GetSide<ByName, &ScriptSprite::ym1, &ScriptSprite::ym2>},
    {"spriteGetWidthById", GetSide<ByNumber, &ScriptSprite::xm1, &ScriptSprite::xm2>},
    {"spriteGetHeightById", GetSide<ByNumber, &ScriptSprite::ym1, &ScriptSprite::ym2>},
    {"spriteReset", RemoveSprites},
};

} // namespace

void BindTexturesSpriteFunctions(Session& session) {
    BindHandlers(session, deviceHandlers, Gate::Device);
    BindHandlers(session, handlers);
}
