#include "editor/panel_kit/panel_layout.h"

#include <algorithm>
#include <cmath>

#include "editor/panel_kit/tool_icons.h"

namespace {

// Lengths at the scale 1.
constexpr float usualLetters = 11, smallestLetters = 9;
constexpr float sideInset = 8;
constexpr float buttonGap = 4;
constexpr float buttonPad = 3; // the least at both sides of a button's text
constexpr float singleButtonPad = 10;
constexpr float iconButtonWidth = 64; // the least
constexpr float iconRoom = 36;
constexpr float sliderStart = 40;

// Split at the first two ";". A row that lacks a part has an empty button.
std::vector<std::string> SplitLabel(std::string_view label, int count) {
    std::vector<std::string> parts;
    for (int i = 0; i < count; i++) {
        const size_t end = i + 1 < count ? std::min(label.find(';'), label.size()) : label.size();
        parts.emplace_back(label.substr(0, end));
        label.remove_prefix(std::min(end + 1, label.size()));
    }
    return parts;
}

// The largest letters with which the texts together fit the width.
TextStyle FittingStyle(Canvas& canvas, const PanelMetrics& metrics,
                       const std::vector<std::string>& texts, float width,
                       Typeface face = Typeface::Regular) {
    TextStyle style = {PanelTextStyle(metrics).pixels, face};
    for (; static_cast<float>(style.pixels - 1) >= smallestLetters * metrics.interfaceScale;
         style.pixels--) {
        float sum = 0;
        for (const std::string& text : texts) {
            sum += TextWidth(canvas, text, style);
        }
        if (sum <= width) {
            break;
        }
    }
    return style;
}

PixelBox ButtonsBox(const PanelRow& row, const PanelMetrics& metrics) {
    return Inset(row.box, 0, std::round(metrics.interfaceScale));
}

void LayOutSingleButton(PanelRow& row, const PanelItem& item, const PanelMetrics& metrics,
                        Canvas& canvas) {
    const float scale = metrics.interfaceScale;
    const bool isSwitch = item.kind == PROP_SWITCH;
    const std::vector<std::string> texts = SplitLabel(item.label.Text(), isSwitch ? 2 : 1);
    const int shown = isSwitch && item.value == 1 ? 1 : 0;
    PanelPart part = {ButtonsBox(row, metrics), 0, texts[shown], FindPanelIcon(item.icons[shown])};
    row.style = FittingStyle(canvas, metrics, {part.text}, part.box.width - 2 * buttonPad * scale);
    // A switch keeps its width, so that it stays under the pointer.
    float width = part.icon.empty() ? 0 : iconButtonWidth * scale;
    for (const std::string& text : texts) {
        width = std::max(width, TextWidth(canvas, text, row.style) + 2 * singleButtonPad * scale);
    }
    part.box = Inset(part.box, std::max(std::floor((part.box.width - width) / 2), 0.0f), 0);
    row.parts = {part};
}

// The buttons are equally wide when their texts allow it; else they share what the texts leave.
void LayOutButtonRow(PanelRow& row, const PanelItem& item, const PanelMetrics& metrics,
                     Canvas& canvas) {
    const int count = ButtonCount(item);
    const auto buttons = static_cast<float>(count);
    const float gap = buttonGap * metrics.interfaceScale,
                pads = 2 * buttonPad * metrics.interfaceScale;
    const std::vector<std::string> texts = SplitLabel(item.label.Text(), count);
    PixelBox box = ButtonsBox(row, metrics);
    const float room = box.width - (buttons - 1) * gap;
    row.style = FittingStyle(canvas, metrics, texts, room - buttons * pads);
    std::vector<float> widths;
    float sum = 0;
    for (int i = 0; i < count; i++) {
        const float least =
            FindPanelIcon(item.icons[i]).empty() ? 0 : iconRoom * metrics.desktopScale;
        widths.push_back(std::max(TextWidth(canvas, texts[i], row.style) + pads, least));
        sum += widths.back();
    }
    const bool areEqual = std::ranges::max(widths) <= room / buttons;
    for (int i = 0; i < count; i++) {
        box.width = areEqual     ? room / buttons
                    : sum > room ? widths[i] * room / sum
                                 : widths[i] + (room - sum) / buttons;
        row.parts.push_back({box, i + 1, texts[i], FindPanelIcon(item.icons[i])});
        box.x += box.width + gap;
    }
}

PanelRow LayOutRow(const PanelItem& item, const PanelMetrics& metrics, float top, Canvas& canvas) {
    const bool hasIcons = std::ranges::any_of(
        item.icons, [](const std::string& name) { return !FindPanelIcon(name).empty(); });
    const float height =
        std::round(metrics.rowHeight + (hasIcons ? iconRoom * metrics.desktopScale : 0));
    const float inset = std::round(sideInset * metrics.interfaceScale);
    PanelRow row = {{metrics.left + inset, top, metrics.width - 2 * inset, height},
                    PanelTextStyle(metrics)};
    const std::string& label = item.label.Text();
    if (ButtonCount(item) > 1) {
        LayOutButtonRow(row, item, metrics, canvas);
    } else if (ButtonCount(item) == 1 || item.kind == PROP_SWITCH) {
        LayOutSingleButton(row, item, metrics, canvas);
    } else if (item.kind == PROP_SLIDER) {
        const float start = std::round(sliderStart * metrics.interfaceScale) - inset;
        PixelBox track = ButtonsBox(row, metrics);
        track.x += start;
        track.width -= start;
        row.parts = {{track}};
        row.style = FittingStyle(canvas, metrics, {label}, start - metrics.interfaceScale);
    } else if (item.kind == PROP_TEXTBLOCK) {
        row.lines = WrapPanelText(canvas, label, row.style, row.box.width);
        row.box.height = static_cast<float>(row.lines.size()) * std::round(metrics.rowHeight);
    } else {
        row.style = FittingStyle(canvas, metrics, {label}, row.box.width,
                                 item.kind == PROP_CSTEXT ? Typeface::Bold : Typeface::Regular);
    }
    return row;
}

bool StartsCharacter(char byte) {
    return (static_cast<unsigned char>(byte) & 0xC0) != 0x80;
}

// How many bytes of a line that is too wide go first: whole words, or else whole characters.
size_t FittingLength(Canvas& canvas, std::string_view line, TextStyle style, float width) {
    size_t fits = 0, lastBlank = 0;
    for (size_t end = 1; end <= line.size(); end++) {
        if (end < line.size() && !StartsCharacter(line[end])) {
            continue;
        }
        if (fits > 0 && TextWidth(canvas, line.substr(0, end), style) > width) {
            break;
        }
        fits = end;
        lastBlank = end < line.size() && line[end] == ' ' ? end : lastBlank;
    }
    return lastBlank > 0 ? lastBlank : fits;
}

float KnobWidth(const PixelBox& track) {
    return std::min(track.height, track.width / 8);
}

int WithinLimits(const PanelItem& item, double value) {
    return static_cast<int>(std::max<double>(std::min<double>(value, item.param2), item.param1));
}

} // namespace

PanelMetrics UpdateInterfaceScale(float desktopScale, float panelZoom, int screenWidth) {
    constexpr float narrowest = 290, widthOfScale = 300, usualRow = 19;
    constexpr float panelShare = 0.994f * 0.97f;
    const float scale = std::max(desktopScale * panelZoom, 1.0f);
    const float column = std::floor(narrowest + (widthOfScale * scale - narrowest) *
                                                    std::pow(std::min(scale - 1, 1.0f), 0.25f));
    const float width = std::round(panelShare * column - 5 * scale);
    return {.desktopScale = std::max(desktopScale, 1.0f),
            .interfaceScale = scale,
            .rowHeight = usualRow * scale,
            .panelColumnWidth = column,
            .left = static_cast<float>(screenWidth) - std::round((column + width) / 2) + 1,
            .width = width};
}

TextStyle PanelTextStyle(const PanelMetrics& metrics) {
    return {static_cast<int>(std::lround(usualLetters * metrics.interfaceScale))};
}

PanelLayout LayOutPanel(const EditorPanel& panel, const PanelMetrics& metrics, float top,
                        Canvas& canvas) {
    top = std::round(top);
    PanelLayout layout;
    layout.titleBar = {metrics.left, top, metrics.width, std::round(1.3f * metrics.rowHeight + 2)};
    layout.body = {metrics.left, top + layout.titleBar.height, metrics.width, 0};
    layout.bottom = top + std::round(2 * metrics.rowHeight);
    if (!panel.open && panel.openProgress <= 0) {
        return layout;
    }
    const float pad = std::round(3 * metrics.interfaceScale);
    const float gap = std::round((metrics.desktopScale - 1) * 5);
    float y = layout.body.y + pad;
    for (const PanelItem& item : panel.items) {
        layout.rows.push_back(LayOutRow(item, metrics, y, canvas));
        y += layout.rows.back().box.height + gap;
    }
    layout.body.height = y + pad - layout.body.y;
    layout.bottom += layout.body.height;
    return layout;
}

float PanelHeight(const EditorPanel& panel, const PanelMetrics& metrics, Canvas& canvas) {
    return LayOutPanel(panel, metrics, 0, canvas).bottom;
}

std::vector<std::string> WrapPanelText(Canvas& canvas, std::string_view text, TextStyle style,
                                       float width) {
    std::vector<std::string> lines;
    while (!text.empty()) {
        std::string_view line = text.substr(0, text.find('\n'));
        text.remove_prefix(std::min(line.size() + 1, text.size()));
        line = line.substr(0, line.find('\r'));
        do {
            const size_t length = TextWidth(canvas, line, style) <= width
                                      ? line.size()
                                      : FittingLength(canvas, line, style, width);
            lines.emplace_back(line.substr(0, length));
            line.remove_prefix(length < line.size() && line[length] == ' ' ? length + 1 : length);
        } while (!line.empty());
    }
    return lines;
}

PixelBox SliderKnob(const PanelItem& item, const PixelBox& track) {
    const double range = 1.0 * item.param2 - item.param1;
    const double share =
        range > 0 ? (1.0 * WithinLimits(item, item.value) - item.param1) / range : 0;
    const float width = KnobWidth(track);
    return {std::round(track.x + static_cast<float>(share) * (track.width - width)), track.y, width,
            track.height};
}

int SliderValueAt(const PanelItem& item, const PixelBox& track, float x) {
    const float width = KnobWidth(track);
    const double share = (x - track.x - width / 2) / (track.width - width);
    return WithinLimits(item, std::round(item.param1 + share * (1.0 * item.param2 - item.param1)));
}

int SliderValueOfClick(const PanelItem& item, const PixelBox& track, float x) {
    const PixelBox knob = SliderKnob(item, track);
    if (!Contains(knob, x, knob.y)) {
        return SliderValueAt(item, track, x);
    }
    return WithinLimits(item, item.value + (x < knob.x + knob.width / 2 ? -1.0 : 1.0));
}
