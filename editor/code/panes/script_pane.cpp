#include "editor/code/panes/script_pane.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/code/panes/text_keys.h"
#include "editor/state/editor_input.h"
#include "editor/state/script_errors.h"
#include "engine/text/text_words.h"
#include "platform/basics/text_scan.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr float spareColumns = 2; // beside the names of sections

constexpr RgbColour hintBands[] = {{0, 255, 255}, {255, 128, 255}, {0, 178, 0}}; // by their kind
constexpr RgbColour hintText = {26, 255, 255}, descriptionText = {255, 217, 26};
constexpr RgbColour errorBand = {255, 0, 0}, errorText = {255, 90, 90};
constexpr RgbColour guideColour = {153, 255, 255};
constexpr RgbColour headerText = {153, 178, 178};
constexpr RgbColour sectionBox = {0, 102, 128}, sectionDots = {0, 255, 255};
constexpr RgbColour chosenSection = {255, 217, 51}, chosenEntry = {255, 217, 102};
constexpr RgbColour entryText = {191, 191, 191};

// ---- Hints

// The pages lie beside the folder that ships with the program.
void ReadDescriptions(CompletionList& list, std::string_view programFolder) {
    const std::string folder = ResolvePath("../docs/script-functions", programFolder);
    for (const FolderEntry& page : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
        if (const auto text = ReadTextFile(JoinPath(folder, page.name)); text && !page.isFolder) {
            AddDescriptions(list, *text);
        }
    }
}

bool ShowsOnlyMeaning(const ScriptPane& view, const TextEditor& editor) {
    return view.hintsAreBrief && !IsTypingEnd(editor);
}

// For which there are hints; empty: there is none.
std::string_view HintedWord(const ScriptPane& view, const TextEditor& editor) {
    const std::string_view line = LineText(editor.document, CursorLine(editor));
    const int column = CursorColumn(editor);
    const bool isHintless =
        column < std::ssize(line) && view.hintless.find(line[column]) != view.hintless.npos;
    if (!view.hintsEnabled || view.hintsDismissed || isHintless) {
        return {};
    }
    const std::string_view word = WordBeforeColumn(line, column);
    const std::string_view behind = IdentifierAtIndex(line, column); // with the word, if it goes on
    const bool isNumber = word.find_first_not_of("0123456789.") == word.npos;
    const bool isLongEnough = std::max(word.size(), behind.size()) >= view.shortestHintedWord;
    if (isNumber || !isLongEnough) {
        return {};
    }
    return ShowsOnlyMeaning(view, editor) && !behind.empty() ? behind : word;
}

void FindHints(ScriptPane& view, const TextEditor& editor, std::string_view word) {
    view.hints.clear();
    if (!word.empty()) {
        view.hints = FindCompletions(view.completions, word);
    }
    if (ShowsOnlyMeaning(view, editor)) {
        std::erase_if(view.hints, [=](const CompletionEntry* hint) { return hint->name != word; });
    }
    const int last = std::max(static_cast<int>(view.hints.size()) - 1, 0);
    view.hintScroll = std::clamp(view.hintScroll, 0, last);
}

// ---- What the pane shows

void AddErrorNotes(const std::vector<ScriptErrorLine>& errors, int line,
                   std::vector<PaneNote>& notes) {
    for (const ScriptErrorLine& error : errors) {
        if (std::max(error.line, 1) == line + 1) {
            notes.push_back({error.message, errorText, errorBand, 0.3f, false});
        }
    }
}

// `most`: notes that there is room for.
void AddHintNotes(const ScriptPane& view, std::string_view word, int most,
                  std::vector<PaneNote>& notes) {
    for (int i = view.hintScroll; i < std::ssize(view.hints) && std::ssize(notes) < most; i++) {
        const CompletionEntry& hint = *view.hints[i];
        notes.push_back(
            {hint.signature, hintText, hintBands[static_cast<int>(hint.kind)], 0.3f, true, i});
        if (hint.name == word && !hint.description.empty()) {
            notes.push_back({hint.description, descriptionText, descriptionText, 0.15f, true, i});
        }
    }
}

// By how many sections a line stands in.
PaneBand SectionBand(const ScriptStructure& structure, int line) {
    int depth = 0;
    bool isHeader = false;
    for (const SectionEntry& section : structure.sections) {
        if (section.firstLine < section.lastLine && section.firstLine <= line &&
            line <= section.lastLine) {
            depth++;
            isHeader = isHeader || section.firstLine == line;
        }
    }
    if (depth == 0) {
        return {{0, 0, 0}, line % 2 == 0 ? 0.05f : 0};
    }
    constexpr int steps[] = {0, 204, 153, 102, 51}; // of green, then red falls
    constexpr int deepest = 8;
    depth = std::min(depth, deepest);
    const RgbColour colour = {depth < 5 ? 255 : 255 - 51 * (depth - 4),
                              depth < 5 ? steps[depth] : 0, 0};
    return {colour, isHeader ? 0.3f : 0.15f};
}

std::string InlineCompletion(const ScriptStructure& structure, std::string_view word) {
    const FunctionEntry* function = word.empty() ? nullptr : FindCompletionPrefix(structure, word);
    return function == nullptr ? "" : function->name.substr(word.size()) + function->parameters;
}

// ---- The list of sections, in the corner of the scroll bars

PixelBox SectionCorner(const TextPane& pane) {
    return {pane.box.x + pane.box.width - pane.barWidth,
            pane.box.y + pane.box.height - pane.barWidth, pane.barWidth, pane.barWidth};
}

struct SectionListLayout {
    PixelBox box;
    int rows = 0;
};

SectionListLayout LayoutSectionList(Canvas& canvas, const TextPane& pane,
                                    const ScriptStructure& structure) {
    constexpr float part = 0.95f; // of the pane's height
    const auto count = static_cast<int>(structure.sections.size());
    const int room = std::max(static_cast<int>(pane.box.height * part / pane.rowHeight), 1);
    const int rows = std::min(count, room);
    float width = 0;
    for (const SectionEntry& section : structure.sections) {
        width = std::max(width, TextWidth(canvas, section.label, pane.style));
    }
    const PixelBox corner = SectionCorner(pane);
    width = std::min(width + spareColumns * pane.cellWidth, corner.x - pane.box.x);
    const float height = static_cast<float>(rows) * pane.rowHeight;
    return {{corner.x - width, corner.y - height, width, height}, rows};
}

// The one before the last section above the cursor comes first.
int FirstListedSection(const ScriptStructure& structure, int cursorLine) {
    const std::vector<SectionEntry>& sections = structure.sections;
    const auto above =
        std::find_if(sections.rbegin(), sections.rend(),
                     [=](const SectionEntry& section) { return section.firstLine < cursorLine; });
    return std::max(static_cast<int>(sections.rend() - above) - 2, 0);
}

RgbColour ColourOfSection(const SectionEntry& section, bool isUnderPointer) {
    const bool isEntryFunction = section.label.starts_with('[');
    if (isUnderPointer) {
        return isEntryFunction ? chosenEntry : chosenSection;
    }
    const int level = std::max(255 - 32 * section.depth, 0);
    return isEntryFunction ? entryText : RgbColour{0, level, level};
}

void RunSectionList(const TextPane& pane, ScriptOutline& outline, TextEditor& editor,
                    Canvas& canvas, EditorInput& input) {
    const ScriptStructure& structure = outline.structure;
    const auto x = static_cast<float>(input.mouseX), y = static_cast<float>(input.mouseY);
    const PixelBox corner = SectionCorner(pane);
    const bool isOverCorner = Contains(corner, x, y);
    FillBox(canvas, corner, {255, 255, 255}, 0,
            isOverCorner || outline.sectionListOpen ? 0.5f : 0.2f);
    if (isOverCorner && std::exchange(input.pressed[leftButton], false)) {
        outline.sectionListOpen = !outline.sectionListOpen;
        if (outline.sectionListOpen) {
            PushPosition(editor);
            outline.sectionListTop = FirstListedSection(structure, CursorLine(editor));
        }
    }
    if (!outline.sectionListOpen || structure.sections.empty()) {
        return;
    }

    const auto [box, rows] = LayoutSectionList(canvas, pane, structure);
    const int last = static_cast<int>(structure.sections.size()) - rows;
    constexpr float farStep = 5;
    const float step = pane.isShiftHeld && x >= box.x ? farStep : 1;
    outline.sectionListTop += TakeWheelSteps(input, step);
    outline.sectionListTop = std::clamp(outline.sectionListTop, 0, last);
    FillBox(canvas, box, sectionBox, 4, 0.95f);
    for (int i = 0; i < rows; i++) {
        const SectionEntry& section = structure.sections[outline.sectionListTop + i];
        const PixelBox row = {box.x + pane.cellWidth,
                              box.y + static_cast<float>(i) * pane.rowHeight,
                              box.width - pane.cellWidth, pane.rowHeight};
        // Dots stand for what lies before and behind.
        if ((i == 0 && outline.sectionListTop > 0) ||
            (i == rows - 1 && outline.sectionListTop < last)) {
            DrawLabel(canvas, row, "...", pane.style, sectionDots, TextAlign::Centre);
            continue;
        }
        const bool isUnderPointer = Contains(row, x, y);
        DrawLabel(canvas, row, section.label, pane.style, ColourOfSection(section, isUnderPointer));
        if (isUnderPointer && std::exchange(input.pressed[leftButton], false)) {
            editor.topLine = section.firstLine;
            MoveCursorTo(editor, section.firstLine, 0);
            outline.sectionListOpen = false;
            break;
        }
    }
}

// ---- Lines along the blocks

bool IsOverLetter(const TextPane& pane, const TextEditor& editor, float x, float y) {
    const std::string& text = editor.document.text;
    const std::optional<int> place = PositionAt(pane, editor, x, y, PaneTarget::Character);
    return place && *place < std::ssize(text) && !IsBlank(text[*place]);
}

// A click goes to the block's start, or to its end when it is near the top.
void RunFoldGuides(const TextPane& pane, const ScriptStructure& structure, TextEditor& editor,
                   Canvas& canvas, EditorInput& input) {
    const auto x = static_cast<float>(input.mouseX), y = static_cast<float>(input.mouseY);
    const float top = pane.textBox.y, bottom = top + pane.textBox.height;
    for (const FoldBlock& block : structure.foldBlocks) {
        if (block.lastLine <= block.firstLine || block.lastLine < editor.topLine ||
            block.firstLine > editor.topLine + editor.visibleLines) {
            continue;
        }
        const float place = pane.textBox.x - pane.scrollX +
                            (static_cast<float>(block.indentColumn) + 0.88f) * pane.cellWidth;
        const float start = TopOfLine(pane, block.firstLine);
        const float end = TopOfLine(pane, block.lastLine);
        const float from = std::max(start, top), to = std::min(end, bottom);
        if (place < pane.textBox.x || to <= from) {
            continue;
        }
        const float reach = 0.2f * pane.cellWidth;
        const bool isUnderPointer = Contains({place - reach, from, 2 * reach, to - from}, x, y) &&
                                    !IsOverLetter(pane, editor, x, y);
        FillBox(canvas, {place, from, std::max(pane.cellWidth / 8, 1.0f), to - from}, guideColour,
                0, isUnderPointer ? 0.6f : 0.17f);
        if (isUnderPointer && std::exchange(input.pressed[leftButton], false)) {
            const bool isNearTop = y < start + (end - start) / 5;
            editor.topLine =
                isNearTop ? block.lastLine - editor.visibleLines + 2 : block.firstLine - 2;
            KeepViewInText(editor);
            break;
        }
    }
}

void DrawFunctionHeader(const ScriptPane& view, const ScriptStructure& structure,
                        const TextEditor& editor, Canvas& canvas) {
    const TextPane& pane = view.pane;
    const FunctionEntry* function = FunctionAtLine(structure, CursorLine(editor));
    const bool isCovered = std::ssize(pane.rows) >= editor.visibleLines &&
                           pane.rows[editor.visibleLines - 1].line < 0; // by hints
    if (function != nullptr && !isCovered) {
        const float y = pane.textBox.y + pane.textBox.height - pane.rowHeight;
        const PixelBox row = {pane.textBox.x, y, pane.textBox.width - pane.cellWidth,
                              pane.rowHeight};
        const std::string type = view.showsFunctionType ? function->type + ' ' : "";
        DrawLabel(canvas, row, type + function->name + function->parameters, pane.style, headerText,
                  TextAlign::Right);
    }
}

// ---- The mouse

// A click would take it.
void MarkHintUnderPointer(const TextPane& pane, Canvas& canvas, const EditorInput& input) {
    const TextPaneRow* row = RowUnderPointer(pane, input);
    if (row != nullptr && row->note.id >= 0) {
        const auto index = static_cast<float>(row - pane.rows.data());
        FillBox(canvas,
                {pane.textBox.x, pane.textBox.y + index * pane.rowHeight, pane.textBox.width,
                 pane.rowHeight},
                row->note.band, 0, 0.2f);
    }
}

void UseMouse(ScriptPane& view, TextEditor& editor, EditorInput& input) {
    const TextPaneRow* row = RowUnderPointer(view.pane, input);
    if (row != nullptr && row->note.id >= 0 && input.wheelStep != 0) {
        const auto last = static_cast<int>(view.hints.size()) - 1;
        const bool hasMore = std::ranges::none_of(
            view.pane.rows, [last](const TextPaneRow& shown) { return shown.note.id == last; });
        if (hasMore || view.hintScroll > 0) {
            const int steps = TakeWheelSteps(input);
            view.hintScroll += steps < 0 ? -1 : steps > 0 && hasMore ? 1 : 0;
        }
    }
    const int cursor = editor.cursor;
    const int clickedNote = UseMouseInTextPane(view.pane, editor, input);
    view.hintScroll = editor.cursor == cursor ? view.hintScroll : 0;
    if (clickedNote >= 0 && clickedNote < std::ssize(view.hints)) {
        const std::string& name = view.hints[clickedNote]->name;
        if (name != HintedWord(view, editor)) {
            CompleteWord(editor, name);
        }
        view.hintScroll = 0;
    }
}

// ---- Keys

// Letters lead to the section that begins with them.
bool UseSectionListKey(ScriptOutline& outline, const KeyEvent& event, bool ctrl) {
    const std::vector<SectionEntry>& sections = outline.structure.sections;
    const auto count = static_cast<int>(sections.size());
    if (event.key == Key::Escape) {
        outline.sectionListOpen = false;
        return false; // it also closes the search
    }
    if (event.key == Key::PageUp || event.key == Key::PageDown) {
        outline.sectionListTop = event.key == Key::PageUp ? 0 : count;
        return true;
    }
    if (event.key < 'A' || event.key > 'Z' || ctrl) {
        const std::vector<TextKeyPress> presses = TextKeysOf(event, false, ctrl);
        return !ctrl && !presses.empty() && presses[0].key == TextKey::Character;
    }
    for (int i = outline.sectionListTop + 2; i < count; i++) {
        const std::string& label = sections[i].label;
        const auto letter = std::ranges::find_if(label, IsLetter);
        if (letter != label.end() && EqualIgnoringCase(*letter, static_cast<char>(event.key))) {
            outline.sectionListTop = i - 1;
            break;
        }
    }
    return true;
}

} // namespace

void LearnScriptApi(ScriptPane& view, const ScriptApi& api, std::string_view programFolder) {
    view.words = MakeScriptWords(api);
    view.completions = BuildCompletionList(api);
    ReadDescriptions(view.completions, programFolder);
}

void ShowScriptText(ScriptPane& view, ScriptOutline& outline, const TextEditor& editor,
                    const std::vector<ScriptErrorLine>& errors) {
    UpdateStructure(outline.structure, editor.document);
    const ScriptStructure& structure = outline.structure;
    const int cursorLine = CursorLine(editor);
    const std::string word(HintedWord(view, editor));
    FindHints(view, editor, word);

    TextPaneContent& content = view.pane.content;
    content.colourLine = [&](int line, std::vector<TextColour>& colours) {
        std::vector<ScriptColour> classes;
        ColourScriptLine(view.words, structure, LineText(editor.document, line),
                         structure.lines[line].startsInComment, classes);
        for (size_t i = 0; i < classes.size(); i++) {
            colours[i] = scriptColours[static_cast<size_t>(classes[i])];
        }
    };
    content.notesBelow = [&, cursorLine, word](int line, std::vector<PaneNote>& notes) {
        AddErrorNotes(errors, line, notes);
        if (line == cursorLine) {
            constexpr int few = 8;
            const int most =
                view.hintsAreBrief ? few + static_cast<int>(notes.size()) : editor.visibleLines;
            AddHintNotes(view, word, most, notes);
        }
    };
    content.bandBehind = [&](int line) { return SectionBand(structure, line); };
    content.hasError = [&errors](int line) {
        return std::ranges::any_of(
            errors, [line](const ScriptErrorLine& error) { return error.line == line + 1; });
    };
    content.titleStart = [&, cursorLine](int line) {
        constexpr std::string_view section = "#section";
        const size_t start = LineText(editor.document, line).find(section);
        // It is a text as any other while it is edited.
        const bool isTitle = start != std::string_view::npos && line != cursorLine;
        return isTitle ? static_cast<int>(start + section.size()) : -1;
    };
    const bool isAtLineEnd = CursorColumn(editor) == LineLength(editor.document, cursorLine);
    content.completion = isAtLineEnd ? InlineCompletion(structure, word) : "";
}

void RunScriptPane(ScriptPane& view, ScriptOutline& outline, TextEditor& editor, Canvas& canvas,
                   EditorInput& input, bool takesMouse, float alpha) {
    if (takesMouse) {
        RunSectionList(view.pane, outline, editor, canvas, input);
        RunFoldGuides(view.pane, outline.structure, editor, canvas, input);
        MarkHintUnderPointer(view.pane, canvas, input);
        UseMouse(view, editor, input);
    }
    if (editor.findActive) {
        const bool isLongEnough = editor.findText.size() >= view.shortestHintedWord;
        DrawFindBar(view.pane, canvas, editor,
                    isLongEnough ? InlineCompletion(outline.structure, editor.findText) : "",
                    alpha);
    } else if (!outline.sectionListOpen) {
        DrawFunctionHeader(view, outline.structure, editor, canvas);
    }
}

bool PressScriptPaneKey(ScriptPane& view, ScriptOutline& outline, TextEditor& editor,
                        const KeyEvent& event, bool shift, bool ctrl, double seconds) {
    if (outline.sectionListOpen && UseSectionListKey(outline, event, ctrl)) {
        return true;
    }
    if (event.key == Key::F1 + 8) {
        view.hintsEnabled = !view.hintsEnabled;
        return true;
    }
    const std::vector<TextKeyPress> presses = TextKeysOf(event, shift, ctrl);
    for (const TextKeyPress& press : presses) {
        const bool isUsed = PressTextKey(editor, press, EditorClipboard());
        if (press.key == TextKey::Escape) {
            view.hintsDismissed = view.hintsDismissed || !isUsed;
        } else if (press.key == TextKey::Character || press.key == TextKey::Return) {
            view.hintsDismissed = false;
        }
    }
    if (!presses.empty()) {
        view.hintScroll = 0;
        view.pane.lastKeySeconds = seconds;
        ShowCursorColumn(view.pane, editor);
    }
    return !presses.empty();
}
