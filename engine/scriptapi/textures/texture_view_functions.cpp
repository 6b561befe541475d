// Views of the scene as textures.

#include "engine/game/game_playing.h"
#include "engine/game/object_shots.h"
#include "engine/game/view_pictures.h"
#include "engine/image/picture_mapping.h"
#include "engine/image/texture_slots.h"
#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/textures/slot_jobs.h"

namespace {

// ---- Probes and reflections. The arguments begin with the slot that gets the picture, or without
// one: then it is a new one. The last one can name a function that draws.

template <bool isNew, bool hasFunction>
CaptureRequest RequestFrom(const ScriptCall& call) {
    const int last = static_cast<int>(call.function.parameters.size()) - 1;
    return {call.Vector(isNew ? 0 : 1), hasFunction ? NamedFunction(call, last) : nullptr};
}

int32_t AddPicture(const ScriptCall& call, const ImageBuffer& picture) {
    const int slot = AddTexturePicture(*call.session, picture);
    return slot >= 0 ? slot : call.Fail("Texture out of bounds.");
}

int32_t ReplacePicture(const ScriptCall& call, ImageBuffer picture) {
    const SceneTextureSlot* slot = TextureAt(call, 0); // a script has run meanwhile
    if (slot == nullptr) {
        return -1;
    }
    ImageResizeNearest(picture, slot->picture->width, slot->picture->height);
    return FillTexture(TextureScene(call), call.Int(0), picture.pixels) ? 0 : -1;
}

template <bool hasFunction>
int32_t AddProbe(ScriptCall& call) {
    constexpr int sizeOfNew = 2048;
    ImageBuffer map, cross;
    const bool isDrawn = RenderProbeTexture(*call.session, RequestFrom<true, hasFunction>(call),
                                            sizeOfNew, map, cross);
    return isDrawn ? AddPicture(call, map) : -1;
}

template <bool hasFunction>
int32_t RenewProbe(ScriptCall& call) {
    const SceneTextureSlot* slot = TextureAt(call, 0);
    ImageBuffer map, cross;
    const bool isDrawn =
        slot != nullptr && RenderProbeTexture(*call.session, RequestFrom<false, hasFunction>(call),
                                              slot->picture->width, map, cross);
    return isDrawn ? ReplacePicture(call, std::move(map)) : -1;
}

template <bool hasFunction>
int32_t AddReflection(ScriptCall& call) {
    ImageBuffer picture;
    const bool isDrawn = RenderReflectionTexture(
        *call.session, RequestFrom<true, hasFunction>(call), call.Vector(1), picture);
    return isDrawn ? AddPicture(call, picture) : -1;
}

template <bool hasFunction>
int32_t RenewReflection(ScriptCall& call) {
    ImageBuffer picture;
    const bool isDrawn =
        TextureAt(call, 0) != nullptr &&
        RenderReflectionTexture(*call.session, RequestFrom<false, hasFunction>(call),
                                call.Vector(2), picture);
    return isDrawn ? ReplacePicture(call, std::move(picture)) : -1;
}

// ---- One object, and all

int32_t RenderAdded(ScriptCall& call) {
    if (FindAddedMesh(call, 0) == nullptr) { // wakes it
        return 0;
    }
    ImageBuffer picture;
    const std::span<char> target = NamedText(call, 3);
    if (!target.empty() &&
        RenderObjectShot(*call.session,
                         {.objects = {{true, call.Int(0)}},
                          .eye = call.Vector(1),
                          .target = call.Vector(2),
                          .shade = ShotShade::Shaded,
                          .fits = call.Int(6) != 0},
                         picture) &&
        ResizeImageBuffer(picture, call.Int(4), call.Int(5))) {
        CopyAtMost(target, picture.pixels);
    }
    return 0;
}

int32_t DrawView(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    Flush2DBatch(device);
    SelectRenderTarget(device, screenTargetId);
    DrawGameView(*call.session);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"createTextureWithProbe", AddProbe<false>},
    {"createTextureWithProbeOwner", AddProbe<true>},
    {"modifyTextureWithProbe", RenewProbe<false>},
    {"modifyTextureWithProbeOwner", RenewProbe<true>},
    {"createTextureWithReflection", AddReflection<false>},
    {"createTextureWithReflectionOwner", AddReflection<true>},
    {"modifyTextureWithReflection", RenewReflection<false>},
    {"modifyTextureWithReflectionOwner", RenewReflection<true>},
    {"renderAddedToTexture", RenderAdded},
    {"renderToTexture", DrawView},
};

} // namespace

void BindTexturesTextureViewFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
