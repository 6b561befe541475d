#include "engine/runtime/toolkit/interface_elements.h"

#include <algorithm>
#include <charconv>
#include <cmath>

#include "engine/render/render_device.h"
#include "engine/runtime/toolkit/file_control.h"
#include "engine/runtime/toolkit/text_field.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr Vec3 darkText = {0.08f, 0.08f, 0.08f}, lightText = {1, 1, 1};

// ---- Commands

// "10:20:128:16:180:180:180": the place, the size, and the colour. Groups that aren't there keep
// what they are.
void ReadGeometry(InterfaceElement& element, std::string_view text) {
    std::array<int, 7> numbers = {element.x, element.y, 128, 16, 180, 180, 180};
    const auto colons = static_cast<size_t>(std::ranges::count(text, ':'));
    const size_t count = colons == 1 || colons == 3 || colons == 6 ? colons + 1 : 0;
    for (size_t i = 0; i < count; i++) {
        const size_t start = std::min(text.find_first_not_of(" \t+"), text.size());
        std::from_chars(text.data() + start, text.data() + text.size(), numbers[i]);
        text.remove_prefix(std::min(text.find(':'), text.size() - 1) + 1);
    }
    const auto part = [&](int i) {
        return static_cast<float>(std::clamp(numbers[i], 0, 255)) / 255;
    };
    for (int& number : numbers) {
        number = std::clamp(number, -farthestPixel, farthestPixel);
    }
    element.x = numbers[0];
    element.y = numbers[1];
    element.width = numbers[2];
    element.rowHeight = numbers[3];
    element.colour = {part(4), part(5), part(6)};
}

InterfaceRow* RowAt(InterfaceElement& element, int row) {
    return row >= 0 && static_cast<size_t>(row) < element.rows.size() && element.rows[row].exists
               ? &element.rows[row]
               : nullptr;
}

// False: there is no such row.
bool FillRow(InterfaceElement& element, int row, std::string_view text) {
    if (row < 0 || row >= interfaceRowLimit) {
        return false;
    }
    element.rows.resize(std::max<size_t>(element.rows.size(), static_cast<size_t>(row) + 1));
    element.rows[row] = {.text = std::string(text.substr(0, interfaceRowLength)), .exists = true};
    return true;
}

int FillFolders(InterfaceElement& element, int row, const std::string& folder) {
    const std::optional<std::vector<FolderEntry>> entries = ListFolder(folder);
    if (!entries) {
        return row;
    }
    for (const std::string_view name : {"[.]", "[..]"}) {
        row += FillRow(element, row, name) ? 1 : 0;
    }
    for (const FolderEntry& entry : *entries) {
        row += entry.isFolder && FillRow(element, row, "[" + entry.name + "]") ? 1 : 0;
    }
    return row;
}

int FillFiles(InterfaceElement& element, int row, const std::string& folder,
              std::string_view pattern) {
    const size_t slash = pattern.find_last_of("/\\");
    const std::string_view below = slash != pattern.npos ? pattern.substr(0, slash) : "";
    const std::string_view names = slash != pattern.npos ? pattern.substr(slash + 1) : pattern;
    const std::string path = below.empty() ? folder : ResolvePath(below, folder);
    for (const FolderEntry& entry : ListFolder(path).value_or(std::vector<FolderEntry>())) {
        const bool isWanted = !entry.isFolder && MatchesWildcard(entry.name, names);
        row += isWanted && FillRow(element, row, entry.name) ? 1 : 0;
    }
    return row;
}

int FillLines(InterfaceElement& element, int row, std::string_view text) {
    while (!text.empty()) {
        const std::string_view line = text.substr(0, text.find('\n')).substr(0, interfaceRowLength);
        const bool hasEnd = line.size() < text.size() && text[line.size()] == '\n';
        if (!FillRow(element, row, text.substr(0, line.size() + (hasEnd ? 1 : 0)))) {
            break;
        }
        row++;
        text.remove_prefix(line.size() + (hasEnd ? 1 : 0));
    }
    return row;
}

// ---- Drawing

// An element while it is drawn.
struct ElementPass {
    const InterfaceInput& input;
    InterfaceElement& element;
    float height = 1; // of a row
    float scale = 1;  // of the texts
    Vec4 colour, marked;
};

WidgetArea RowArea(const ElementPass& pass, int row) {
    const InterfaceElement& element = pass.element;
    return {static_cast<float>(element.x),
            static_cast<float>(element.y) + static_cast<float>(row) * pass.height,
            static_cast<float>(element.width), pass.height};
}

bool PressIn(const ElementPass& pass, const WidgetArea& area) {
    const Vec2& p = pass.input.toolkit.pointer;
    int& button = pass.input.toolkit.input->mouseButtons[0];
    const bool isPressed = button == 1 && p.x >= area.x && p.x <= area.x + area.w &&
                           p.y >= area.y && p.y <= area.y + area.h;
    button = isPressed ? 0 : button;
    return isPressed;
}

void Fill(const ElementPass& pass, const WidgetArea& area, const Vec4& colour) {
    SetCurrentTexture(*pass.input.toolkit.device, pass.element.textureSlot);
    FillArea(pass.input.toolkit, area, colour);
}

float Width(const ElementPass& pass, std::string_view text) {
    return MeasureFontTextScaled(pass.input.font, text, pass.scale);
}

void Write(const ElementPass& pass, float x, float rowTop, std::string_view text,
           const Vec3& colour) {
    const float height = static_cast<float>(pass.input.font.glyphHeight) * pass.scale;
    DrawFontText(pass.input.font, std::floor(x), std::floor(rowTop + (pass.height - height) / 2),
                 text, pass.scale, colour.x, colour.y, colour.z);
}

// What of the text has room.
std::string_view CutToWidth(const ElementPass& pass, std::string_view text, float width) {
    while (!text.empty() && (text.back() == '\n' || text.back() == '\r')) {
        text.remove_suffix(1);
    }
    while (!text.empty() && Width(pass, text) > width) {
        text.remove_suffix(1);
    }
    return text;
}

int SelectedRowOf(const InterfaceElement& element) {
    return element.selectedRow + element.scroll;
}

void SelectRow(InterfaceElement& element, int row, int caret) {
    element.selectedRow = std::clamp(row, 0, std::max(element.visibleRows - 1, 0));
    const InterfaceRow* selected = RowAt(element, SelectedRowOf(element));
    SetEditorText(element.editor, selected != nullptr ? ToFontText(selected->text) : "");
    MoveCursor(element.editor, caret);
}

void DrawEditableRow(const ElementPass& pass, int row, std::string_view text, bool showCaret) {
    constexpr float inset = 2;
    InterfaceElement& element = pass.element;
    const WidgetArea area = RowArea(pass, row);
    Fill(pass, area, pass.colour);
    const std::string_view shown = CutToWidth(pass, text, area.w - inset);
    Write(pass, area.x + inset, area.y, shown, darkText);
    if (showCaret) {
        const float x = Width(pass, text.substr(0, element.editor.cursor));
        if (x < area.w - inset) {
            Fill(pass, {std::floor(area.x + inset + x), area.y + 2, 1, area.h - 4},
                 {darkText.x, darkText.y, darkText.z, 1});
        }
    }
    if (PressIn(pass, area)) {
        const float x = pass.input.toolkit.pointer.x - area.x - inset;
        size_t caret = 0;
        while (caret < text.size() && Width(pass, text.substr(0, caret + 1)) < x) {
            caret++;
        }
        SelectRow(element, row, static_cast<int>(caret));
    }
}

bool DrawList(const ElementPass& pass, bool caretShown) {
    constexpr float barGap = 5;
    InterfaceElement& element = pass.element;
    const int lastRow = std::max(static_cast<int>(element.rows.size()) - 1, 0);
    const bool wasPressed = pass.input.toolkit.input->mouseButtons[0] == 1;
    element.visibleRows = std::clamp(element.visibleRows, 0, interfaceRowLimit);
    if (element.visibleRows < lastRow) {
        const WidgetArea track = {static_cast<float>(element.x + element.width) + barGap,
                                  static_cast<float>(element.y), pass.height,
                                  pass.height * static_cast<float>(element.visibleRows)};
        SetCurrentTexture(*pass.input.toolkit.device, element.textureSlot);
        const int scroll = RunScrollBar(pass.input.toolkit, track,
                                        {.first = element.scroll,
                                         .last = lastRow,
                                         .scrolled = {static_cast<float>(element.x), track.y,
                                                      static_cast<float>(element.width), track.h},
                                         .trackColour = pass.colour,
                                         .thumbColour = pass.marked});
        if (scroll != element.scroll) {
            element.scroll = scroll;
            SelectRow(element, element.selectedRow, 0);
        }
    } else {
        element.scroll = 0;
    }
    for (int j = 0; j < element.visibleRows; j++) {
        const WidgetArea area = RowArea(pass, j);
        const InterfaceRow* row = RowAt(element, j + element.scroll);
        if (row == nullptr) {
            Fill(pass, area, pass.colour);
            continue;
        }
        const bool isSelected = j == element.selectedRow;
        const std::string text = ToFontText(row->text);
        if (row->editable) {
            DrawEditableRow(pass, j, text, isSelected && caretShown);
            continue;
        }
        Fill(pass, area, isSelected ? pass.marked : pass.colour);
        Write(pass, area.x + 4, area.y, CutToWidth(pass, text, area.w - 4),
              isSelected ? lightText : darkText);
        if (PressIn(pass, area)) {
            SelectRow(element, j, 0);
        }
    }
    return wasPressed && pass.input.toolkit.input->mouseButtons[0] == 0;
}

void DrawCheckBox(const ElementPass& pass) {
    InterfaceElement& element = pass.element;
    const WidgetArea row = RowArea(pass, 0);
    const WidgetArea mark = {row.x + 2, row.y + 2, pass.height - 4, pass.height - 4};
    Fill(pass, {row.x, row.y, pass.height, pass.height}, pass.colour);
    if (element.checked != 0) {
        Fill(pass, mark, pass.marked);
    }
    Write(pass, row.x + pass.height + 2, row.y, ToFontText(element.label), darkText);
    if (PressIn(pass, mark)) {
        element.checked = element.checked == 0 ? 1 : 0;
    }
}

void DrawSlider(const ElementPass& pass) {
    constexpr float percent = 100;
    InterfaceElement& element = pass.element;
    const WidgetArea row = RowArea(pass, 0);
    const float way = std::max(row.w - pass.height, 1.0f);
    if (PressIn(pass, {row.x, row.y, way, row.h})) {
        const float part = (pass.input.toolkit.pointer.x - row.x - 1) / way;
        element.sliderValue = static_cast<int>(std::clamp(part, 0.0f, 1.0f) * percent);
    }
    Fill(pass, row, pass.colour);
    const float place = way * static_cast<float>(std::clamp(element.sliderValue, 0, 100)) / percent;
    Fill(pass, {row.x + 1 + place, row.y + 2, pass.height - 4, pass.height - 4}, pass.marked);
}

void DrawButton(const ElementPass& pass) {
    InterfaceElement& element = pass.element;
    const WidgetArea row = RowArea(pass, 0);
    element.pressed = PressIn(pass, row);
    Fill(pass, row, element.pressed ? pass.marked : pass.colour);
    const std::string label = ToFontText(element.label);
    Write(pass, row.x + (row.w - Width(pass, label)) / 2, row.y, label,
          element.pressed ? lightText : darkText);
}

// ---- Keys

void PressRowKeys(InterfaceElement& element, Toolkit& toolkit) {
    InterfaceRow* row = RowAt(element, SelectedRowOf(element));
    const int caret = element.editor.cursor;
    if (TakeToolkitKey(toolkit, Key::Return)) {
        SelectRow(element, element.selectedRow + 1, INT32_MAX);
    } else if (TakeToolkitKey(toolkit, Key::Up)) {
        SelectRow(element, element.selectedRow - 1, caret);
    } else if (TakeToolkitKey(toolkit, Key::Down)) {
        SelectRow(element, element.selectedRow + 1, caret);
    } else if (row != nullptr && row->editable) {
        if (element.editor.document.text != ToFontText(row->text)) {
            SelectRow(element, element.selectedRow, caret); // the script has changed it
        }
        const std::string before = element.editor.document.text;
        EditTextField(toolkit, element.editor, TextFieldKind::Row);
        if (element.editor.document.text != before &&
            element.editor.document.text.size() <= interfaceRowLength) {
            row->text = element.editor.document.text;
        }
    }
}

} // namespace

int InterfaceCommand(InterfaceElements& interface, int element, int value,
                     InterfaceOperation operation, std::string_view text,
                     const InterfaceFiles& files) {
    if (element < 0 || element >= interfaceElementCount) {
        return -1;
    }
    InterfaceElement& e = interface.elements[element];
    InterfaceRow* row = RowAt(e, value);
    const bool fillsRows =
        operation >= InterfaceOperation::Fill && operation <= InterfaceOperation::FillText;
    if (fillsRows && (value < 0 || value >= interfaceRowLimit)) {
        return -1;
    }
    switch (operation) {
        case InterfaceOperation::Set:
            e.kind =
                value >= 1 && value <= 4 ? static_cast<InterfaceKind>(value) : InterfaceKind::None;
            ReadGeometry(e, text);
            e.label = "Basic";
            return -1;
        case InterfaceOperation::SetName:
            e.label = text.substr(0, interfaceRowLength);
            return -1;
        case InterfaceOperation::Length:
            e.visibleRows = value;
            return -1;
        case InterfaceOperation::GetState:
            return e.pressed;
        case InterfaceOperation::SetText:
            if (row != nullptr) {
                row->text = text.substr(0, interfaceRowLength);
            }
            return -1;
        case InterfaceOperation::GetInt:
            return e.intValue;
        case InterfaceOperation::SetInt:
            e.intValue = value;
            return -1;
        case InterfaceOperation::GetCheck:
            return e.checked;
        case InterfaceOperation::SetCheck:
            e.checked = value;
            return -1;
        case InterfaceOperation::SetSlider:
            e.sliderValue = value;
            return -1;
        case InterfaceOperation::GetSlider:
            return e.sliderValue;
        case InterfaceOperation::Fill:
            FillRow(e, value, text);
            return -1;
        case InterfaceOperation::FillFolders:
            return FillFolders(e, value, files.workFolder);
        case InterfaceOperation::FillFiles:
            return FillFiles(e, value, files.workFolder, text);
        case InterfaceOperation::FillText:
            return FillLines(e, value, files.text);
        case InterfaceOperation::Selected:
            return SelectedRowOf(e);
        case InterfaceOperation::Position:
            return e.selectedRow;
        case InterfaceOperation::SetTexture:
            e.textureSlot = value;
            return -1;
        case InterfaceOperation::Edit:
            if (row != nullptr) {
                row->editable = true;
            }
            return -1;
        case InterfaceOperation::Free:
            e.kind = InterfaceKind::None;
            e.rows.clear();
            return -1;
        case InterfaceOperation::Draw:
        case InterfaceOperation::GetText:
            break;
    }
    return -1;
}

const std::string* InterfaceRowText(const InterfaceElements& interface, int element, int row) {
    if (element < 0 || element >= interfaceElementCount) {
        return nullptr;
    }
    const std::vector<InterfaceRow>& rows = interface.elements[element].rows;
    const bool exists = row >= 0 && static_cast<size_t>(row) < rows.size() && rows[row].exists;
    return exists ? &rows[row].text : nullptr;
}

void DrawInterfaceElements(InterfaceElements& interface, const InterfaceInput& input) {
    constexpr float blinkFrames = 10, caretFrom = 6;
    interface.blink = std::fmod(interface.blink + input.frameUnits, blinkFrames);
    int keyList = interface.lastUsedList;
    if (keyList >= 0 && interface.elements[keyList].kind != InterfaceKind::List) {
        keyList = interface.lastUsedList = -1;
    }
    for (int i = 0; i < interfaceElementCount; i++) {
        InterfaceElement& element = interface.elements[i];
        if (element.kind == InterfaceKind::None) {
            continue;
        }
        const Vec3& c = element.colour;
        const float height = static_cast<float>(std::max(element.rowHeight, 1));
        const ElementPass pass = {
            input,
            element,
            height,
            height / static_cast<float>(std::max(input.font.glyphHeight - 2, 1)),
            {c.x, c.y, c.z, 1},
            {1 - c.x, 1 - c.y, 1 - c.z, 1}};
        switch (element.kind) {
            case InterfaceKind::List:
                keyList = keyList < 0 ? i : keyList;
                if (DrawList(pass, i == keyList && interface.blink >= caretFrom)) {
                    keyList = interface.lastUsedList = i;
                }
                break;
            case InterfaceKind::CheckBox:
                DrawCheckBox(pass);
                break;
            case InterfaceKind::Slider:
                DrawSlider(pass);
                break;
            case InterfaceKind::Button:
                DrawButton(pass);
                break;
            case InterfaceKind::None:
                break;
        }
    }
    if (keyList >= 0) {
        PressRowKeys(interface.elements[keyList], input.toolkit);
    }
}
