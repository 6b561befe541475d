#include "engine/runtime/toolkit/dialog_drawing.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"
#include "engine/runtime/toolkit/file_control.h"
#include "engine/runtime/toolkit/text_field.h"

namespace {

constexpr int titleStrip = 24; // pixels in which the mouse drags, and that each bar takes
constexpr int nothingUsed = -1;
const Vec4 shade = {0, 0, 0, 0.4f};

// A dialog while it is drawn.
struct DialogPass {
    Toolkit& toolkit;
    WindowingContext& windowing;
    RenderDevice& device;
    bwDialog& dialog;
    float x = 0, y = 0; // of the area below the title bar
};

WidgetArea AreaOf(const DialogPass& pass, const DialogItem& item) {
    return {pass.x + static_cast<float>(item.box.x), pass.y + static_cast<float>(item.box.y),
            static_cast<float>(item.box.w), static_cast<float>(item.box.h)};
}

// The part of the dialog's texture that the item covers in size.
Vec4 MapOf(const DialogPass& pass, const DialogItem& item) {
    const auto part = [](int size, int whole) {
        return static_cast<float>(size) / static_cast<float>(std::max(whole, 1));
    };
    return {0, 0, part(item.box.w, pass.dialog.box.w), part(item.box.h, pass.dialog.box.h)};
}

void FillWithTexture(DialogPass& pass, int texture, const WidgetArea& area, const Vec4& colour,
                     const Vec4& map = {0, 0, 1, 1}) {
    SetCurrentTexture(pass.device, texture);
    FillArea(pass.toolkit, area, colour, map);
}

void DrawCentredLabel(DialogPass& pass, const WidgetArea& area, std::string_view text,
                      const Vec3& colour) {
    const float scale = pass.windowing.textScale;
    DrawToolkitTextCentered(
        pass.toolkit, area.x + area.w / 2, area.y + (area.h - LineHeight(pass.toolkit, scale)) / 2,
        ShortenWithEllipsis(pass.toolkit, text, scale, area.w, KeptPart::Beginning), scale, colour);
}

// ---- The keys. A text takes all of them; else they press the widget that the arrows have chosen.

bool HasTextWithKeys(const WindowingContext& windowing, const bwDialog& dialog) {
    return windowing.focusedItem != 0 &&
           std::ranges::count(dialog.items, windowing.focusedItem, &DialogItem::serial) > 0;
}

// The space bar or Return; it is up from now on.
bool ActivateKeyPressed(DialogPass& pass) {
    Toolkit& toolkit = pass.toolkit;
    const WindowingContext& windowing = pass.windowing;
    if (windowing.inactive || windowing.clickDelay > 0 || HasTextWithKeys(windowing, pass.dialog) ||
        !(TakeToolkitKey(toolkit, Key::Space) || TakeToolkitKey(toolkit, Key::Return))) {
        return false;
    }
    toolkit.input->charAvailable = false; // no text gets the blank
    return true;
}

// A click on the widget, or its key.
bool TakePress(DialogPass& pass, const WidgetArea& area, bool isChosen) {
    const bool isClicked = !pass.windowing.clickTaken && ClickInside(pass.toolkit, area);
    if (!isClicked && !(isChosen && ActivateKeyPressed(pass))) {
        return false;
    }
    ConsumeToolkitClick(pass.toolkit);
    return true;
}

// ---- The window itself

void DragDialog(Toolkit& toolkit, bwDialog& dialog) {
    WindowingContext& windowing = toolkit.windowing;
    const int x = static_cast<int>(toolkit.pointer.x), y = static_cast<int>(toolkit.pointer.y);
    ItemBox& box = dialog.box;
    if (toolkit.input->mouseButtons[0] != 1) {
        windowing.dragging = false;
        return;
    }
    if (windowing.dragging) {
        const int bars = int{windowing.menuBarShown} + int{toolkit.toolbar.shown};
        const int spare = windowing.viewWidth - box.w - 1; // below 0: both sides can be reached
        box.x = std::clamp(box.x + x - windowing.dragX, std::min(spare, 0), std::max(spare, 0));
        box.y =
            std::min(box.y + y - windowing.dragY, windowing.viewHeight - box.h - titleStrip - 1);
        box.y = std::max(box.y, bars * titleStrip);
    }
    const bool isOnTitle = x > box.x && x < box.x + box.w && y > box.y && y < box.y + titleStrip;
    windowing.dragging = windowing.dragging || isOnTitle;
    windowing.dragX = x;
    windowing.dragY = y;
}

// A second press within 20 frames of the first one's release. Where frames are too slow to see the
// release, the system tells.
void NoticeDoubleClick(WindowingContext& windowing, const GameInput& input) {
    constexpr float longestPause = 20;
    const bool pressed = input.mouseButtons[0] == 1;
    float& timer = windowing.clickTimer; // above 0 since a press, below since its release
    if (pressed && input.doubleClickFlag) {
        windowing.doubleClick = true;
        timer = 0;
    } else if (timer == 0) {
        windowing.doubleClick = false;
        timer = pressed ? longestPause : 0;
    } else if (timer > 0) {
        timer = pressed ? std::max(timer - windowing.frameUnits, 0.0f) : -longestPause;
    } else {
        windowing.doubleClick = pressed;
        timer = pressed ? 0 : std::min(timer + windowing.frameUnits, 0.0f);
    }
}

// Out of the way of the keyboard on the screen.
float SlidPlace(WindowingContext& windowing, const bwDialog& dialog, int bars) {
    constexpr float slideSpeed = 0.05f;
    windowing.avoidSlide = std::min(windowing.avoidSlide + slideSpeed * windowing.frameUnits, 1.0f);
    const auto y = static_cast<float>(dialog.box.y);
    if (windowing.focusedItem == 0 || !windowing.keyboardEnabled) {
        windowing.focusBottom = 0;
        return y;
    }
    const auto keyboard = static_cast<float>(windowing.keyboardHeight);
    const auto view = static_cast<float>(windowing.viewHeight);
    const float bottom = static_cast<float>(windowing.focusBottom) + keyboard / 2 +
                         static_cast<float>(bars * titleStrip);
    if (bottom <= view - keyboard) {
        return y;
    }
    const float target = view - keyboard * windowing.keyboardShown - bottom + y;
    return y + (std::min(y, target) - y) * windowing.avoidSlide;
}

void DrawWindow(DialogPass& pass, float top, float titleHeight) {
    constexpr float titleAlpha = 0.65f, bodyAlpha = 0.9f, frameGrey = 0.75f;
    const WindowingContext& windowing = pass.windowing;
    const auto w = static_cast<float>(pass.dialog.box.w), h = static_cast<float>(pass.dialog.box.h);
    Vec4 title = windowing.titleColour, body = windowing.dialogColour;
    title.w = titleAlpha;
    body.w = bodyAlpha;
    FillWithTexture(pass, windowing.dialogTexture, {pass.x, top, w, titleHeight}, title,
                    {0, 0, 1, 0.2f});
    FillArea(pass.toolkit, {pass.x, pass.y, w, h}, body);
    DrawItemFrame(pass.toolkit, {pass.x, top, w, titleHeight + h},
                  {frameGrey, frameGrey, frameGrey});
    DrawCentredLabel(pass, {pass.x, top, w, titleHeight}, pass.dialog.text, {1, 1, 1});
}

// ---- Widgets. What is used gives its id.

int RunStaticBox(DialogPass& pass, const DialogItem& item) {
    constexpr float labelPart = 0.8f, grey = 0.75f, labelStart = 24, slant = 16, margins = 8;
    const WidgetArea area = AreaOf(pass, item);
    const float scale = pass.windowing.textScale * labelPart;
    const std::string label = ShortenWithEllipsis(
        pass.toolkit, item.text, scale, area.w - labelStart - slant - margins, KeptPart::Beginning);
    const float width = ToolkitTextWidth(pass.toolkit, label, scale);
    const float plate = std::floor(LineHeight(pass.toolkit, scale)) + 1;
    const float top = std::floor(area.y - plate / 2);
    FillWithTexture(pass, pass.windowing.dialogTexture, area, {0.3f, 0.3f, 0.3f, 0.5f});
    DrawItemFrame(pass.toolkit, area, {grey, grey, grey});
    if (item.text.empty()) {
        return nothingUsed;
    }
    SetCurrentTexture(pass.device, whiteTexture);
    const float left = area.x + labelStart, right = left + width + margins;
    constexpr Vec3 plateColour = {0, 0.3f, 0.3f};
    FillTriangle(pass.toolkit, {left - slant, area.y}, {left, top}, {left, top + plate},
                 plateColour);
    FillArea(pass.toolkit, {left, top, right - left, plate},
             {plateColour.x, plateColour.y, plateColour.z, 1});
    Flush2DBatch(pass.device);
    FillTriangle(pass.toolkit, {right + slant, area.y}, {right, top + plate}, {right, top},
                 plateColour);
    DrawToolkitText(pass.toolkit, left + margins / 2, top, label, scale);
    return nothingUsed;
}

int RunStaticText(DialogPass& pass, const DialogItem& item) {
    DrawWrappedText(pass.toolkit, AreaOf(pass, item), item.text, pass.windowing.textScale);
    return nothingUsed;
}

int RunCheckBox(DialogPass& pass, DialogItem& item, bool isChosen) {
    constexpr float size = 18, border = 2, labelStart = 24, labelPart = 0.9f;
    const WidgetArea area = AreaOf(pass, item);
    const float s = pass.dialog.scale;
    const WidgetArea box = {area.x, std::floor(area.y + (area.h - size * s) / 2), size * s,
                            size * s};
    FillWithTexture(pass, pass.windowing.dialogTexture, box, {0, 0.5f, 0, 0.5f});
    const bool isPressed = TakePress(pass, area, isChosen);
    if (isPressed) {
        item.value = item.value == 1 ? 0 : 1;
    }
    const float inset = border * s;
    FillArea(pass.toolkit, {box.x + inset, box.y + inset, box.w - 2 * inset, box.h - 2 * inset},
             item.value == 1 ? Vec4{1, 0, 0, 0.5f} : Vec4{0, 0, 0, 0.5f});
    const float scale = labelPart * pass.windowing.textScale;
    DrawToolkitText(pass.toolkit, area.x + labelStart * s,
                    area.y + (area.h - LineHeight(pass.toolkit, scale)) / 2,
                    ShortenWithEllipsis(pass.toolkit, item.text, scale, area.w - labelStart * s,
                                        KeptPart::Beginning),
                    scale);
    return isPressed ? item.id : nothingUsed;
}

int RunBitmap(DialogPass& pass, const DialogItem& item) {
    const WidgetArea area = AreaOf(pass, item);
    const auto& view = std::get<BitmapView>(item.own);
    FillWithTexture(pass, pass.windowing.dialogTexture, area, shade, MapOf(pass, item));
    const bool hasPicture = GetTextureSlot(*pass.toolkit.textures, view.textureSlot) != nullptr;
    if (view.shownTexture || hasPicture) {
        SetRenderState(pass.device, renderBlend, blendOff);
        FillWithTexture(pass, view.shownTexture.value_or(view.textureSlot), area, {1, 1, 1, 1});
        SetRenderState(pass.device, renderBlend, blendAlpha);
    }
    DrawItemFrame(pass.toolkit, area, {1, 1, 1});
    return nothingUsed;
}

int RunButton(DialogPass& pass, const DialogItem& item, bool isChosen) {
    constexpr float alpha = 0.5f;
    const WidgetArea area = AreaOf(pass, item);
    Vec4 colour = pass.windowing.buttonColour;
    colour.w = alpha;
    FillWithTexture(pass, pass.windowing.buttonTexture, area, colour, MapOf(pass, item));
    DrawCentredLabel(pass, area, item.text,
                     IsHovered(pass.toolkit, area) ? Vec3{1, 1, 0.5f} : Vec3{1, 1, 1});
    const Vec4& c = pass.windowing.buttonColour;
    DrawItemFrame(pass.toolkit, area, {0.3f * c.x + 0.5f, 0.3f * c.y + 0.5f, 0.3f * c.z + 0.5f});
    if (!TakePress(pass, area, isChosen)) {
        return nothingUsed;
    }
    if (!pass.windowing.keyboardOn) {
        HideFocusKeyboard(pass.toolkit);
    }
    return item.id;
}

int RunSlider(DialogPass& pass, DialogItem& item) {
    constexpr float edge = 5, halfDiagonal = 0.70710677f;
    const WidgetArea area = AreaOf(pass, item);
    const auto& range = std::get<SliderRange>(item.own);
    const float steps = static_cast<float>(range.maximum) - static_cast<float>(range.minimum) + 1;
    const float inset = area.h * halfDiagonal;
    FillWithTexture(pass, pass.windowing.dialogTexture,
                    {area.x + inset, area.y + area.h / 3, area.w - 2 * inset, area.h / 3},
                    {1, 0, 0, 0.5f});
    const bool isPressed =
        ClickInside(pass.toolkit, {area.x - edge, area.y, area.w + 2 * edge, area.h});
    if (isPressed) {
        const float part = (pass.toolkit.pointer.x - area.x) / std::max(area.w, 1.0f);
        const double value = std::floor(static_cast<double>(part) * steps) + range.minimum;
        item.value = static_cast<int>(std::clamp<double>(value, range.minimum, range.maximum));
        ConsumeToolkitClick(pass.toolkit);
    }
    const float place = (static_cast<float>(item.value) - static_cast<float>(range.minimum) + 0.5f);
    DrawQuad2DRotated(pass.device, area.x + std::clamp(place / steps, 0.0f, 1.0f) * area.w,
                      area.y + area.h / 2, area.h / 2, area.h / 2, 45, 0, 0, 1, 1, 0, 1, 0, 0.5f);
    return isPressed || IsHovered(pass.toolkit, area) ? item.id : nothingUsed;
}

int RunListBox(DialogPass& pass, DialogItem& item) {
    constexpr float barWidth = 16;
    Toolkit& toolkit = pass.toolkit;
    WindowingContext& windowing = pass.windowing;
    auto& list = std::get<ListBox>(item.own);
    const WidgetArea area = AreaOf(pass, item);
    const float rowHeight =
        std::max(std::floor(LineHeight(toolkit, windowing.textScale * pass.dialog.scale)), 1.0f);
    const int rows = std::max(static_cast<int>(area.h / rowHeight), 1);
    const int count = static_cast<int>(list.items.size());
    const float bar = barWidth * pass.dialog.scale;
    FillWithTexture(pass, windowing.dialogTexture, area, shade, MapOf(pass, item));
    FillArea(toolkit, area, {0, 1, 1, 0.25f}, MapOf(pass, item));
    list.firstVisible =
        RunScrollBar(toolkit, {area.x + area.w - bar, area.y, bar, area.h},
                     {.first = list.firstVisible, .last = count - rows, .scrolled = area});
    int used = nothingUsed;
    for (int i = list.firstVisible; i < std::min(list.firstVisible + rows, count); i++) {
        const WidgetArea row = {area.x,
                                area.y + static_cast<float>(i - list.firstVisible) * rowHeight,
                                area.w - bar, rowHeight};
        const bool isHovered = IsHovered(toolkit, row);
        if (list.multiSelect ? list.selected[i] != 0 : i == list.selectedIndex) {
            FillWithTexture(pass, windowing.dialogTexture, row, {1, 0.1f, 0, 0.35f});
        }
        DrawToolkitText(toolkit, row.x + 3, row.y,
                        ShortenWithEllipsis(toolkit, list.items[i], windowing.textScale, row.w - 4,
                                            KeptPart::BothEnds),
                        windowing.textScale, isHovered ? Vec3{1, 0.45f, 0.35f} : Vec3{1, 1, 1});
        if (isHovered && windowing.doubleClick) {
            ConsumeToolkitClick(toolkit);
            windowing.doubleClick = false;
            list.selectedIndex = i;
            used = item.id;
        } else if (isHovered && list.multiSelect && ClickTaken(toolkit)) {
            ConsumeToolkitClick(toolkit);
            list.selected[i] ^= 1;
        }
    }
    DrawItemFrame(toolkit, area, {1, 1, 1});
    return used;
}

int RunGauge(DialogPass& pass, const DialogItem& item) {
    const WidgetArea area = AreaOf(pass, item);
    const auto& gauge = std::get<GaugeRange>(item.own);
    const double part = gauge.range != 0 ? static_cast<double>(gauge.position) / gauge.range : 1;
    const float width = std::floor(area.w * static_cast<float>(part)) - 6;
    FillWithTexture(pass, pass.windowing.dialogTexture, area, {0, 0, 0, 0.3f});
    if (width > 0) {
        FillArea(pass.toolkit, {area.x + 3, area.y + 3, std::min(width, area.w - 6), area.h - 6},
                 {0, 1, 0, 0.5f});
    }
    const auto percent = static_cast<int64_t>(part * 100 + (part >= 0 ? 1e-6 : -1e-6));
    DrawCentredLabel(pass, area, std::to_string(percent) + "%", {1, 1, 1});
    return nothingUsed;
}

int RunTextControl(DialogPass& pass, DialogItem& item, bool isChosen) {
    constexpr float rest = 0.3f, bright = 0.4f, pulse = 0.1f, pulseSpeed = 0.94247705f;
    Toolkit& toolkit = pass.toolkit;
    WindowingContext& windowing = pass.windowing;
    const WidgetArea area = AreaOf(pass, item);
    auto& control = std::get<TextControl>(item.own);
    const auto isFocused = [&] { return windowing.focusedItem == item.serial; };
    const TextFieldKind kind =
        control.multiLine ? TextFieldKind::ManyLines : TextFieldKind::OneLine;

    const float grey =
        isFocused() ? std::sin(windowing.caretClock * pulseSpeed) * pulse + bright : rest;
    SetRenderState(pass.device, renderBlend, blendAdd);
    FillWithTexture(pass, windowing.dialogTexture, area, {grey, grey, grey, 1}, MapOf(pass, item));
    SetRenderState(pass.device, renderBlend, blendAlpha);
    const bool takesKeys = isFocused() && !windowing.inactive;
    if (takesKeys) {
        EditTextField(toolkit, control.editor, kind);
        if (!control.multiLine) {
            TakeToolkitKey(toolkit, Key::Return);
        }
    }
    const auto border =
        static_cast<float>(std::clamp(windowing.reliefSize, 0, std::max(item.box.h / 4, 0)));
    DrawTextField(toolkit, control.editor,
                  {.area = {area.x + 4 + border, area.y + 1 + border, area.w - 6 - 2 * border,
                            area.h - 2 - 2 * border},
                   .scale = windowing.textScale,
                   .kind = kind,
                   .focused = takesKeys,
                   .caretVisible = takesKeys && IsCaretShown(toolkit)});
    DrawItemFrame(toolkit, area, {0.8f, 0.8f, 0.8f});

    if (!isFocused() && TakePress(pass, area, isChosen)) {
        FocusTextItem(toolkit, item);
    }
    if (!isFocused()) {
        return nothingUsed;
    }
    windowing.focusBottom = pass.dialog.box.y + titleStrip + item.box.y + item.box.h;
    if (windowing.inactive) {
        toolkit.input->charAvailable = false; // it was typed for what lies over the text
        return nothingUsed;
    }
    return item.id;
}

int RunItem(DialogPass& pass, DialogItem& item, bool isChosen) {
    switch (item.kind) {
        case ItemKind::StaticText:
            return RunStaticText(pass, item);
        case ItemKind::TextControl:
            return RunTextControl(pass, item, isChosen);
        case ItemKind::CheckBox:
            return RunCheckBox(pass, item, isChosen);
        case ItemKind::Bitmap:
            return RunBitmap(pass, item);
        case ItemKind::Button:
            return RunButton(pass, item, isChosen);
        case ItemKind::Slider:
            return RunSlider(pass, item);
        case ItemKind::FileControl: {
            const int result = RunFileControl(pass.toolkit, pass.dialog, item, AreaOf(pass, item));
            if (result != 0) {
                pass.windowing.resultCode = result;
                return item.id;
            }
            return nothingUsed;
        }
        case ItemKind::ListBox:
            return RunListBox(pass, item);
        case ItemKind::Gauge:
            return RunGauge(pass, item);
        case ItemKind::StaticBox:
            break; // lies below all others
    }
    return nothingUsed;
}

// A press beside the text that has the keys takes them from it, and does what it is meant for.
// Gives the text's id.
int LeaveTextByClick(DialogPass& pass) {
    const auto text =
        std::ranges::find(pass.dialog.items, pass.windowing.focusedItem, &DialogItem::serial);
    if (text == pass.dialog.items.end() || !ClickTaken(pass.toolkit)) {
        return nothingUsed;
    }
    const WidgetArea area = AreaOf(pass, *text);
    const bool isFileControl = text->kind == ItemKind::FileControl;
    if (PointerInside(pass.toolkit, isFileControl ? NameFieldArea(pass.toolkit, area) : area)) {
        return nothingUsed;
    }
    pass.windowing.focusedItem = 0;
    HideFocusKeyboard(pass.toolkit);
    return isFileControl ? nothingUsed : text->id;
}

// In a text of many lines the arrow keys move its cursor.
bool ArrowsMoveInText(const WindowingContext& windowing, const bwDialog& dialog) {
    return std::ranges::any_of(dialog.items, [&](const DialogItem& item) {
        const auto* control = std::get_if<TextControl>(&item.own);
        return control != nullptr && control->multiLine && item.serial == windowing.focusedItem;
    });
}

void ChooseItemByArrows(Toolkit& toolkit, bwDialog& dialog) {
    constexpr float framesUntilNext = 25;
    WindowingContext& windowing = toolkit.windowing;
    if (windowing.inactive || windowing.clickDelay > 0 || ArrowsMoveInText(windowing, dialog)) {
        return;
    }
    const int last = static_cast<int>(dialog.items.size()) - 1;
    for (const int key : {Key::Up, Key::Down}) {
        if (last >= 0 && TakeToolkitKey(toolkit, key)) {
            windowing.clickDelay = framesUntilNext;
            dialog.focusIndex = key == Key::Up ? std::max(dialog.focusIndex - 1, 0)
                                               : std::min(dialog.focusIndex + 1, last);
            windowing.focusedItem = 0;
            const DialogItem& chosen = dialog.items[dialog.focusIndex];
            if (chosen.kind == ItemKind::TextControl) {
                windowing.focusedItem = chosen.serial;
                ForgetTypedText(*toolkit.input);
            }
        }
    }
}

// Where the view has no room for all widgets, the wheel moves the dialog unless a list takes it,
// and what the arrows have chosen comes into view.
void ShowHiddenItems(Toolkit& toolkit, bwDialog& dialog, int titleHeight, bool hasChosen) {
    constexpr int margin = 8, linesOfNotch = 3;
    const WindowingContext& windowing = toolkit.windowing;
    int end = 0;
    for (const DialogItem& item : dialog.items) {
        end = std::max(end, item.box.y + item.box.h);
    }
    const int menuBar =
        windowing.menuBarShown ? static_cast<int>(LineHeight(toolkit, windowing.menuTextScale)) : 0;
    const int lowest = menuBar + (toolkit.toolbar.shown ? titleStrip : 0);
    const int highest = windowing.viewHeight - titleHeight - end - margin;
    if (highest >= lowest) {
        return;
    }
    int y = dialog.box.y;
    if (IsPointerOverDialog(toolkit, dialog)) {
        y -= std::exchange(toolkit.input->wheelValue, 0) * linesOfNotch * titleHeight;
    }
    if (hasChosen) {
        const ItemBox& chosen = dialog.items[dialog.focusIndex].box;
        const int top = y + titleHeight + chosen.y;
        y -= std::max(top + chosen.h + margin - windowing.viewHeight, 0);
        y += std::max(lowest + margin - top, 0);
    }
    if (y != dialog.box.y) {
        dialog.box.y = std::clamp(y, highest, lowest);
    }
}

float TitleHeight(const Toolkit& toolkit, const bwDialog& dialog) {
    return std::floor(LineHeight(toolkit, toolkit.windowing.textScale * dialog.scale));
}

} // namespace

bool IsPointerOverDialog(const Toolkit& toolkit, const bwDialog& dialog) {
    const ItemBox& box = dialog.box;
    return PointerInside(
        toolkit, {static_cast<float>(box.x), static_cast<float>(box.y), static_cast<float>(box.w),
                  static_cast<float>(box.h) + TitleHeight(toolkit, dialog)});
}

std::vector<int> DrawDialog(Toolkit& toolkit, bwDialog& dialog) {
    WindowingContext& windowing = toolkit.windowing;
    RenderDevice& device = *toolkit.device;
    windowing.clickTaken = false;
    if (!windowing.inactive) {
        windowing.clickDelay = std::max(windowing.clickDelay - windowing.frameUnits, 0.0f);
        DragDialog(toolkit, dialog);
        NoticeDoubleClick(windowing, *toolkit.input);
        const WidgetArea title = {static_cast<float>(dialog.box.x),
                                  static_cast<float>(dialog.box.y),
                                  static_cast<float>(dialog.box.w), titleStrip};
        if (windowing.doubleClick && PointerInside(toolkit, title)) {
            CenterDialog(dialog, windowing.viewWidth, windowing.viewHeight);
            windowing.dragging = false;
        }
    }

    const int bars = int{windowing.menuBarShown} + int{toolkit.toolbar.shown};
    const float top = std::floor(SlidPlace(windowing, dialog, bars));
    const float titleHeight = TitleHeight(toolkit, dialog);
    DialogPass pass = {
        toolkit, windowing, device, dialog, static_cast<float>(dialog.box.x), top + titleHeight};
    SetRenderState(device, renderBlend, blendAlpha);
    DrawWindow(pass, top, titleHeight);
    for (const DialogItem& item : dialog.items) {
        if (item.kind == ItemKind::StaticBox) {
            RunStaticBox(pass, item);
        }
    }

    std::vector<int> used = {LeaveTextByClick(pass)};
    const int chosenBefore = dialog.focusIndex;
    ChooseItemByArrows(toolkit, dialog);
    for (int i = 0; i < static_cast<int>(dialog.items.size()); i++) {
        DialogItem& item = dialog.items[i];
        SetRenderState(device, renderBlend, blendAlpha);
        if (i == dialog.focusIndex && !windowing.inactive) {
            const WidgetArea area = AreaOf(pass, item);
            FillWithTexture(pass, windowing.dialogTexture,
                            {area.x - 2, area.y - 2, area.w + 4, area.h + 4}, {1, 0, 0, 0.25f},
                            MapOf(pass, item));
        }
        used.push_back(RunItem(pass, item, i == dialog.focusIndex));
    }
    std::erase(used, nothingUsed);
    if (!windowing.inactive) {
        ShowHiddenItems(toolkit, dialog, static_cast<int>(titleHeight),
                        dialog.focusIndex != chosenBefore);
    }
    Flush2DBatch(device);
    return used;
}
