// Pictures in dialogs.

#include "engine/image/picture_files.h"
#include "engine/image/slot_pictures.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/widgets/script_toolkit.h"

namespace {

int32_t NewBitmap(ScriptCall& call) {
    constexpr int largestSide = 4096;
    bwDialog* dialog = DialogAt(call);
    DialogItem item = {
        .kind = ItemKind::Bitmap, .box = BoxFrom(call, 1), .changed = true, .own = BitmapView()};
    const int width = item.box.w, height = item.box.h;
    ImageBuffer& picture = std::get<BitmapView>(item.own).picture;
    if (dialog == nullptr || width > largestSide || height > largestSide ||
        !CreateImage(picture, width, height)) {
        return -1;
    }
    return AddDialogItem(ToolkitOf(call), *dialog, std::move(item));
}

int32_t Show(const ScriptCall& call, const ImageBuffer* picture) {
    if (OwnOfItem<BitmapView>(call) == nullptr) {
        return -1;
    }
    if (picture != nullptr) {
        SetBitmapPicture(*DialogItemAt(call), *picture);
    }
    return 0;
}

int32_t ShowFile(ScriptCall& call) {
    ImageBuffer picture;
    const bool isLoaded = ReadScriptPicture(ScriptPath(call, 2), picture, LoadImageAnyFormat);
    return Show(call, isLoaded ? &picture : nullptr);
}

template <SceneTextureSlot* (*find)(const ScriptCall&, int)>
int32_t ShowSlot(ScriptCall& call) {
    const SceneTextureSlot* slot = find(call, 2);
    return Show(call, slot != nullptr ? &*SlotPixels(*slot) : nullptr);
}

int32_t ShowTarget(ScriptCall& call) {
    auto* view = OwnOfItem<BitmapView>(call);
    if (view == nullptr) {
        return -1;
    }
    view->shownTexture = DeviceTexture(call, 2);
    return 0;
}

int32_t ShowVariable(ScriptCall& call) {
    const std::span<char> bytes = NamedText(call, 2);
    const int width = call.Int(3), height = call.Int(4);
    const size_t size = ByteCount(width, height, 4);
    ImageBuffer picture;
    const bool isPicture = size > 0 && size <= bytes.size() && CreateImage(picture, width, height);
    if (isPicture) {
        std::memcpy(picture.pixels.data(), bytes.data(), size);
    }
    return Show(call, isPicture ? &picture : nullptr);
}

// ---- Where the mouse is in it

template <int ItemBox::*place, float Vec2::*axis>
int32_t GetMouse(ScriptCall& call) {
    const DialogItem* item = DialogItemAt(call);
    return item != nullptr ? static_cast<int32_t>(ToolkitOf(call).pointer.*axis) -
                                 item->box.*place - DialogAt(call)->box.*place
                           : -1;
}

template <int ItemBox::*place, int ItemBox::*size, float Vec2::*axis>
float GetMousePart(ScriptCall& call) {
    const DialogItem* item = DialogItemAt(call);
    return item != nullptr ? static_cast<float>(GetMouse<place, axis>(call)) /
                                 static_cast<float>(std::max(item->box.*size, 1))
                           : -1;
}

constexpr ScriptHandler handlers[] = {
    {"newBitmap", NewBitmap},
    {"setBitmapFile", ShowFile},
    {"setBitmapTexture", ShowSlot<TextureAt>},
    {"setBitmapBump", ShowSlot<BumpAt>},
    {"setBitmapSecondary", ShowTarget},
    {"setBitmapImage", ShowVariable},
    {"getBitmapRelativeX", GetMouse<&ItemBox::x, &Vec2::x>},
    {"getBitmapRelativeY", GetMouse<&ItemBox::y, &Vec2::y>},
    {"getBitmapRelativeFloatX", GetMousePart<&ItemBox::x, &ItemBox::w, &Vec2::x>},
    {"getBitmapRelativeFloatY", GetMousePart<&ItemBox::y, &ItemBox::h, &Vec2::y>},
};

} // namespace

void BindWidgetsBitmapFunctions(Session& session) {
    BindHandlers(session, handlers);
}
