#include "engine/runtime/toolkit/file_control.h"

#include <algorithm>
#include <cmath>

#include "engine/render/render_device.h"
#include "engine/runtime/toolkit/text_field.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr int mostNames = 16384;

struct IconEndings {
    int texture;
    std::string_view endings; // each between blanks
};

constexpr IconEndings iconEndings[] = {
    {projectIconTexture, " OVQ "},
    {bankIconTexture, " BANK "},
    {meshIconTexture, " 3D ERL "},
    {modelIconTexture, " 3DS OBJ X MESH FBX PCB ASC XML "},
    {pictureIconTexture, " PNG JPG JP2 J2K BMP DDS LBM PCX GIF TIFF TIF TGA "},
    {effectIconTexture, " SHD "},
    {soundIconTexture, " WAV OGG XM MOD ZIK "}};

void SetName(FileControl& control, std::string_view path) {
    control.chosenPath = path;
    SetEditorText(control.nameField, ToFontText(path));
    MoveCursor(control.nameField, static_cast<int>(control.nameField.document.text.size()));
}

std::string PathInFolder(const FileControl& control, std::string_view name) {
    return control.folder.ends_with('/') ? control.folder + std::string(name)
                                         : control.folder + "/" + std::string(name);
}

// Both texts in one letter case.
bool MatchesFolded(std::string_view name, std::string_view pattern) {
    size_t n = 0, p = 0, star = std::string_view::npos, afterStar = 0;
    while (n < name.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            afterStar = n;
        } else if (p < pattern.size() && (pattern[p] == '?' || pattern[p] == name[n])) {
            p++;
            n++;
        } else if (star != std::string_view::npos) {
            p = star + 1;
            n = ++afterStar;
        } else {
            return false;
        }
    }
    return pattern.find_first_not_of('*', p) == std::string_view::npos;
}

// Where everything stands.
struct FileLayout {
    WidgetArea list, columnBar, nameField, caption;
    float lineHeight = 1;
    int rows = 1;
    int columns = 1;
    float columnWidth = 1;
};

FileLayout PlaceParts(const Toolkit& toolkit, const WidgetArea& area) {
    constexpr float barHeight = 16, narrowestColumn = 60, gapOfLine = 1.0f / 3;
    FileLayout layout;
    const float line = LineHeight(toolkit, toolkit.windowing.textScale);
    const float gap = std::floor(line * gapOfLine);
    layout.lineHeight = line;
    const float listHeight = std::max(area.h - 2 * line - barHeight - 2 * gap, line);
    layout.list = {area.x, area.y, area.w, listHeight};
    layout.columnBar = {area.x, area.y + listHeight, area.w, barHeight};
    layout.nameField = {area.x, area.y + listHeight + barHeight + gap, area.w, line};
    layout.caption = {area.x, layout.nameField.y + line + gap, area.w, line};
    layout.rows = std::max(static_cast<int>(listHeight / line), 1);
    layout.columns = area.w >= 2 * narrowestColumn ? 2 : 1;
    layout.columnWidth = area.w / static_cast<float>(layout.columns);
    return layout;
}

int RunList(Toolkit& toolkit, DialogItem& item, const FileLayout& layout) {
    auto& control = std::get<FileControl>(item.own);
    WindowingContext& windowing = toolkit.windowing;
    const int folderCount = static_cast<int>(control.folders.size());
    const int count = folderCount + static_cast<int>(control.files.size());
    const int first = control.firstColumn * layout.rows;
    const int end = std::min(first + layout.columns * layout.rows, count);
    std::string opened;
    int openedEntry = -1;
    for (int i = first; i < end; i++) {
        const int file = i - folderCount;
        const std::string& name = file < 0 ? control.folders[i] : control.files[file];
        const float line = layout.lineHeight;
        const WidgetArea cell = {
            layout.list.x + static_cast<float>((i - first) / layout.rows) * layout.columnWidth,
            layout.list.y + static_cast<float>((i - first) % layout.rows) * line,
            layout.columnWidth, line};
        const bool isHovered = IsHovered(toolkit, cell);
        if (file >= 0 && control.multiSelect && control.selected[file] != 0) {
            SetCurrentTexture(*toolkit.device, windowing.dialogTexture);
            FillArea(toolkit, cell, {1, 0.1f, 0, 0.35f});
        }
        SetCurrentTexture(*toolkit.device, file < 0 ? folderIconTexture : FileIconTexture(name));
        FillArea(toolkit, {cell.x + 1, cell.y, line, line}, {1, 1, 1, 1});
        const std::string shown = ShortenWithEllipsis(toolkit, name, windowing.textScale,
                                                      cell.w - line - 8, KeptPart::End);
        DrawToolkitText(toolkit, cell.x + line + 4, cell.y, shown, windowing.textScale,
                        isHovered ? Vec3{1, 0.45f, 0.35f} : Vec3{1, 1, 1});
        if (isHovered && windowing.doubleClick) {
            windowing.doubleClick = false;
            ConsumeToolkitClick(toolkit);
            openedEntry = i;
            opened = name;
        } else if (isHovered && file >= 0 && control.multiSelect && ClickTaken(toolkit)) {
            ConsumeToolkitClick(toolkit);
            control.selected[file] ^= 1;
        }
    }
    if (openedEntry < 0) {
        return 0;
    }
    return openedEntry < folderCount ? OpenListedFolder(item, opened)
                                     : ChooseFile(item, PathInFolder(control, opened));
}

int RunNameField(Toolkit& toolkit, const bwDialog& dialog, DialogItem& item,
                 const WidgetArea& field) {
    constexpr float inset = 4, dialogPart = 0.6f;
    auto& control = std::get<FileControl>(item.own);
    WindowingContext& windowing = toolkit.windowing;
    const bool focused = windowing.focusedItem == item.serial && !control.multiSelect;
    bool isEntered = false;
    if (focused && !windowing.inactive) {
        windowing.focusBottom =
            static_cast<int>(static_cast<float>(dialog.box.h) * dialogPart) + dialog.box.y;
        EditTextField(toolkit, control.nameField, TextFieldKind::FileName);
        control.chosenPath = Utf8FromWindows1252(control.nameField.document.text);
        isEntered = TakeToolkitKey(toolkit, Key::Return);
    }
    DrawTextField(toolkit, control.nameField,
                  {.area = {field.x + inset, field.y, field.w - 2 * inset, field.h},
                   .scale = windowing.textScale,
                   .kind = TextFieldKind::FileName,
                   .focused = focused,
                   .caretVisible = focused && IsCaretShown(toolkit)});
    if (isEntered) {
        windowing.focusedItem = 0;
        HideFocusKeyboard(toolkit);
        return OpenTypedPath(item);
    }
    if (!focused && !control.multiSelect && !windowing.clickTaken && ClickInside(toolkit, field)) {
        ConsumeToolkitClick(toolkit);
        FocusTextItem(toolkit, item);
    }
    return 0;
}

} // namespace

void FileBrowserChangeDir(DialogItem& item, std::string_view path) {
    auto* control = std::get_if<FileControl>(&item.own);
    if (control == nullptr) {
        return;
    }
    control->folder = path;
    std::ranges::replace(control->folder, '\\', '/');
    while (control->folder.size() > 1 && control->folder.ends_with('/')) {
        control->folder.pop_back();
    }
    control->folders.clear();
    control->files.clear();
    control->firstColumn = 0;
    SetName(*control, control->folder);
    if (FolderAbove(control->folder) != control->folder) {
        control->folders.emplace_back("..");
    }
    const std::vector<FolderEntry> entries =
        ListFolder(control->folder).value_or(std::vector<FolderEntry>());
    for (const FolderEntry& entry : entries) {
        if (entry.isFolder && control->folders.size() < mostNames) {
            control->folders.push_back(entry.name);
        }
    }
    for (const std::string& pattern : control->wildcards) {
        for (const FolderEntry& entry : entries) {
            if (!entry.isFolder && control->files.size() < mostNames &&
                MatchesWildcard(entry.name, pattern)) {
                control->files.push_back(entry.name);
            }
        }
    }
    control->selected.assign(control->files.size(), 0);
    item.changed = true;
}

void SetFileControlFilter(DialogItem& item, std::string_view filter) {
    constexpr size_t mostPatterns = 64;
    auto* control = std::get_if<FileControl>(&item.own);
    if (control == nullptr) {
        return;
    }
    control->filterSpec = filter;
    const size_t bar = filter.find('|');
    item.text = filter.substr(0, bar);
    control->wildcards.clear();
    std::string_view rest = bar != filter.npos ? filter.substr(bar + 1) : std::string_view();
    while (bar != filter.npos && control->wildcards.size() < mostPatterns) {
        const size_t end = rest.find(';');
        control->wildcards.emplace_back(rest.substr(0, end));
        if (end == rest.npos) {
            break;
        }
        rest.remove_prefix(end + 1);
    }
    item.changed = true;
}

bool MatchesWildcard(std::string_view name, std::string_view pattern) {
    return pattern == "*.*" || MatchesFolded(FoldCase(name), FoldCase(pattern));
}

int FileIconTexture(std::string_view name) {
    const std::string ending = " " + FileExtensionUpper(name) + " ";
    for (const IconEndings& icon : iconEndings) {
        if (ending.size() > 2 && icon.endings.find(ending) != icon.endings.npos) {
            return icon.texture;
        }
    }
    return fileIconTexture;
}

std::string FolderAbove(std::string_view folder) {
    const size_t slash = folder.find_last_of("/\\");
    if (slash == folder.npos) {
        return std::string(folder);
    }
    return std::string(folder.substr(0, std::max<size_t>(slash, 1)));
}

int OpenListedFolder(DialogItem& item, std::string_view name) {
    const auto& control = std::get<FileControl>(item.own);
    FileBrowserChangeDir(item,
                         name == ".." ? FolderAbove(control.folder) : PathInFolder(control, name));
    return folderChanged;
}

int ChooseFile(DialogItem& item, std::string_view path) {
    SetName(std::get<FileControl>(item.own), path);
    return fileChosen;
}

int OpenTypedPath(DialogItem& item) {
    auto& control = std::get<FileControl>(item.own);
    const std::string path = ResolvePath(control.chosenPath, control.folder);
    if (!path.empty() && FileExists(path)) {
        control.folder = FolderAbove(path);
        return ChooseFile(item, path);
    }
    const std::string typed = control.chosenPath;
    FileBrowserChangeDir(item, path.empty() ? typed : path);
    return folderChanged;
}

int RunFileControl(Toolkit& toolkit, const bwDialog& dialog, DialogItem& item,
                   const WidgetArea& area) {
    const FileLayout layout = PlaceParts(toolkit, area);
    WindowingContext& windowing = toolkit.windowing;
    RenderDevice& device = *toolkit.device;
    SetCurrentTexture(device, windowing.dialogTexture);
    FillArea(toolkit, layout.list, {0, 1, 1, 0.25f});
    FillArea(toolkit, layout.nameField, {1, 1, 1, 0.25f});
    FillArea(toolkit, layout.caption, {1, 1, 1, 0.25f});

    auto& control = std::get<FileControl>(item.own);
    const int count = static_cast<int>(control.folders.size() + control.files.size());
    const int columns = (count + layout.rows - 1) / layout.rows;
    control.firstColumn = RunScrollBar(toolkit, layout.columnBar,
                                       {.first = control.firstColumn,
                                        .last = columns - 1,
                                        .isHorizontal = true,
                                        .scrolled = layout.list});
    DrawToolkitText(toolkit, layout.caption.x + 4, layout.caption.y, item.text,
                    windowing.textScale);
    int result = RunList(toolkit, item, layout);
    if (result == 0) {
        result = RunNameField(toolkit, dialog, item, layout.nameField);
    }
    DrawItemFrame(toolkit, layout.list, {1, 1, 1});
    DrawItemFrame(toolkit, layout.nameField, {0.75f, 0.75f, 0.75f});
    return result;
}

WidgetArea NameFieldArea(const Toolkit& toolkit, const WidgetArea& area) {
    return PlaceParts(toolkit, area).nameField;
}
