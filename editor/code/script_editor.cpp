#include "editor/code/script_editor.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/code/nodes_view.h"
#include "editor/projects/game_commands.h"
#include "editor/projects/scene_tabs.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "engine/game/project_scripts.h"
#include "engine/game/run_shares.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/secondary_scene.h"
#include "engine/script/context.h"
#include "engine/session/game_run.h"
#include "engine/text/text_words.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/input/keyboard.h"
#include "platform/ui/application.h"

namespace {

constexpr float slideFrames = 6; // 60ths of a second that it takes to come and to go
constexpr float dragColumns = 2;

constexpr RgbColour hintBands[] = {{0, 255, 255}, {255, 128, 255}, {0, 178, 0}}; // by their kind
constexpr RgbColour hintText = {26, 255, 255}, descriptionText = {255, 217, 26};
constexpr RgbColour errorBand = {255, 0, 0}, errorText = {255, 90, 90};
constexpr RgbColour flashColour = {77, 77, 77};
constexpr RgbColour guideColour = {153, 255, 255};
constexpr RgbColour headerText = {153, 178, 178};
constexpr RgbColour sectionBox = {0, 102, 128}, sectionText = {0, 255, 255};
constexpr RgbColour chosenSection = {255, 217, 51}, entryText = {191, 191, 191};

ProjectScripts& ScriptsOf(EditorProgram& program) {
    return CurrentSession(program).game->scripts;
}

ScriptEditor& Scripts(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<ScriptEditor>();
}

// The pages lie beside the folder that ships with the program.
void ReadDescriptions(CompletionList& list, std::string_view programFolder) {
    const std::string folder = ResolvePath("../docs/script-functions", programFolder);
    for (const FolderEntry& page : ListFolder(folder).value_or(std::vector<FolderEntry>())) {
        if (const auto text = ReadTextFile(JoinPath(folder, page.name)); text && !page.isFolder) {
            AddDescriptions(list, *text);
        }
    }
}

// With all that it knows about the language.
ScriptEditorView& View(EditorProgram& program) {
    ScriptEditorView& view = program.shares.Get<ScriptEditorView>();
    if (view.completions.entries.empty()) {
        const ScriptApi& api = CurrentSession(program).script->api;
        view.words = MakeScriptWords(api);
        view.completions = BuildCompletionList(api);
        ReadDescriptions(view.completions, program.folders.program);
    }
    return view;
}

bool IsShown(EditorProgram& program) {
    const EditorModes& modes = CurrentEditor(program).modes;
    return modes.codeEditorOpen && !modes.shaderEditorShown;
}

// Of the shown script, as it is now.
const ScriptStructure& StructureOf(EditorProgram& program) {
    ScriptEditor& scripts = Scripts(program);
    const int shown = ScriptsOf(program).shown;
    if (std::exchange(scripts.structuredSlot, shown) != shown) {
        scripts.structure = {};
    }
    UpdateStructure(scripts.structure, scripts.slots[shown].document);
    return scripts.structure;
}

// ---- Errors

// They stay with their lines, and go with them. Those of the whole script have none.
void MoveErrorLines(ScriptErrors& errors, std::span<const LineEdit> edits) {
    constexpr int gone = -1;
    for (ScriptErrorLine& error : errors.lines) {
        if (error.line > 0) {
            const int line = FollowLine(edits, error.line - 1);
            error.line = line < 0 ? gone : line + 1;
        }
    }
    std::erase_if(errors.lines, [](const ScriptErrorLine& error) { return error.line == gone; });
}

// The first line of a failed compile, or the one where the game has ended.
void ShowNewError(EditorProgram& program) {
    ScriptErrors& errors = CurrentEditor(program).scriptErrors;
    if (errors.shownLine > 0) {
        ShowScriptLine(program, std::exchange(errors.shownLine, 0) - 1);
    }
}

// ---- Hints

// Those of compiled scripts, files that they include among them. A main script that isn't compiled
// has at least its own.
void AddUserFunctions(EditorProgram& program) {
    CompletionList& list = View(program).completions;
    ClearUserCompletions(list);
    const auto add = [&list](const ScriptProgram& script, CompletionKind kind) {
        for (const std::unique_ptr<ScriptFunction>& function : script.functions) {
            AddUserCompletion(list, ScriptFunctionSignature(*function), kind);
        }
    };
    for (const auto& secondary : CurrentSession(program).scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->program != nullptr) {
            add(*secondary->program, CompletionKind::SecondaryScript);
        }
    }
    const ProjectScripts& scripts = ScriptsOf(program);
    if (const ScriptProgram* script = scripts.programs[scripts.shown].get()) {
        add(*script, CompletionKind::MainScript);
        return;
    }
    for (const FunctionEntry& function : StructureOf(program).functions) {
        AddUserCompletion(list, Joined(function.type, " ", function.name, function.parameters),
                          CompletionKind::MainScript);
    }
}

std::string_view WordAtCursor(const TextEditor& editor) {
    const std::string_view line = LineText(editor.document, CursorLine(editor));
    const int column = CursorColumn(editor);
    constexpr std::string_view notHere = "{}\"'(),.";
    if (column < std::ssize(line) && notHere.find(line[column]) != notHere.npos) {
        return {};
    }
    const std::string_view word = WordBeforeColumn(line, column);
    const bool isNumber = word.find_first_not_of("0123456789.") == word.npos;
    return isNumber ? std::string_view() : word;
}

void FindHints(EditorProgram& program) {
    ScriptEditorView& view = View(program);
    const std::string_view word = WordAtCursor(ShownScript(program));
    view.hints.clear();
    if (view.hintsEnabled && !view.hintsDismissed && !word.empty() &&
        !ShownScript(program).findActive) {
        view.hints = FindCompletions(view.completions, word);
    }
    view.hintScroll = std::clamp(view.hintScroll, 0, static_cast<int>(view.hints.size()));
}

// ---- What the pane shows

void AddErrorNotes(const ScriptErrors& errors, int line, std::vector<PaneNote>& notes) {
    for (const ScriptErrorLine& error : errors.lines) {
        if (std::max(error.line, 1) == line + 1) {
            notes.push_back({error.message, errorText, errorBand, 0.3f, false});
        }
    }
}

void AddHintNotes(const ScriptEditorView& view, std::string_view word,
                  std::vector<PaneNote>& notes) {
    constexpr size_t mostHints = 12;
    for (size_t i = view.hintScroll; i < view.hints.size() && notes.size() < mostHints; i++) {
        const CompletionEntry& hint = *view.hints[i];
        notes.push_back({hint.signature, hintText, hintBands[static_cast<int>(hint.kind)], 0.25f,
                         true, static_cast<int>(i)});
        if (hint.name == word && !hint.description.empty()) {
            notes.push_back({hint.description, descriptionText, descriptionText, 0.15f});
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

std::string InlineCompletion(EditorProgram& program, std::string_view word) {
    const FunctionEntry* function =
        word.empty() ? nullptr : FindCompletionPrefix(StructureOf(program), word);
    return function == nullptr ? "" : function->name.substr(word.size()) + function->parameters;
}

void FillContent(EditorProgram& program) {
    ScriptEditorView& view = View(program);
    const TextEditor& editor = ShownScript(program);
    const ScriptStructure& structure = StructureOf(program);
    const ScriptErrors& errors = CurrentEditor(program).scriptErrors;
    const int cursorLine = CursorLine(editor);
    const std::string word(WordAtCursor(editor));

    TextPaneContent& content = view.pane.content;
    content.colourLine = [&](int line, std::vector<TextColour>& colours) {
        std::vector<ScriptColour> classes;
        ColourScriptLine(view.words, structure, LineText(editor.document, line),
                         structure.lines[line].startsInComment, classes);
        for (size_t i = 0; i < classes.size(); i++) {
            colours[i] = scriptColours[static_cast<size_t>(classes[i])];
        }
    };
    content.notesBelow = [&view, &errors, cursorLine, word](int line,
                                                            std::vector<PaneNote>& notes) {
        AddErrorNotes(errors, line, notes);
        if (line == cursorLine) {
            AddHintNotes(view, word, notes);
        }
    };
    content.bandBehind = [&](int line) { return SectionBand(structure, line); };
    content.hasError = [&errors](int line) {
        return std::ranges::any_of(
            errors.lines, [line](const ScriptErrorLine& error) { return error.line == line + 1; });
    };
    content.titleStart = [&](int line) {
        constexpr std::string_view section = "#section";
        const size_t start = LineText(editor.document, line).find(section);
        // It is a text as any other while it is edited.
        const bool isTitle = start != std::string_view::npos && line != cursorLine;
        return isTitle ? static_cast<int>(start + section.size()) : -1;
    };
    const bool isAtLineEnd = CursorColumn(editor) == LineLength(editor.document, cursorLine);
    content.completion = isAtLineEnd ? InlineCompletion(program, word) : "";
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
    const int rows = std::min(count, static_cast<int>(pane.box.height * part / pane.rowHeight));
    float width = 0;
    for (const SectionEntry& section : structure.sections) {
        width = std::max(width, TextWidth(canvas, section.label, pane.style));
    }
    width += dragColumns * pane.cellWidth;
    const float height = static_cast<float>(rows) * pane.rowHeight;
    const PixelBox corner = SectionCorner(pane);
    return {{corner.x - width, corner.y - height, width, height}, rows};
}

void RunSectionList(EditorProgram& program, Canvas& canvas) {
    ScriptEditor& scripts = Scripts(program);
    const TextPane& pane = View(program).pane;
    const ScriptStructure& structure = StructureOf(program);
    EditorInput& input = program.input;
    const auto x = static_cast<float>(input.mouseX), y = static_cast<float>(input.mouseY);
    const PixelBox corner = SectionCorner(pane);
    const bool isOverCorner = Contains(corner, x, y);
    FillBox(canvas, corner, {255, 255, 255}, 0,
            isOverCorner || scripts.sectionListOpen ? 0.5f : 0.2f);
    if (isOverCorner && std::exchange(input.pressed[leftButton], false)) {
        scripts.sectionListOpen = !scripts.sectionListOpen;
        PushPosition(ShownScript(program));
        // The section of the cursor is the second row.
        const int line = CursorLine(ShownScript(program));
        const auto behind = std::ranges::count_if(
            structure.sections, [line](const SectionEntry& s) { return s.firstLine < line; });
        scripts.sectionListTop = std::max(static_cast<int>(behind) - 2, 0);
    }
    if (!scripts.sectionListOpen || structure.sections.empty()) {
        return;
    }

    const auto [box, rows] = LayoutSectionList(canvas, pane, structure);
    const int last = static_cast<int>(structure.sections.size()) - rows;
    if (input.wheelStep != 0) {
        scripts.sectionListTop +=
            static_cast<int>(std::lround(std::exchange(input.wheelStep, 0.0f)));
    }
    scripts.sectionListTop = std::clamp(scripts.sectionListTop, 0, last);
    FillBox(canvas, box, sectionBox, 4, 0.95f);
    for (int i = 0; i < rows; i++) {
        const SectionEntry& section = structure.sections[scripts.sectionListTop + i];
        const PixelBox row = {box.x + pane.cellWidth,
                              box.y + static_cast<float>(i) * pane.rowHeight,
                              box.width - pane.cellWidth, pane.rowHeight};
        const bool isUnderPointer = Contains(row, x, y);
        DrawLabel(canvas, row, section.label, pane.style,
                  isUnderPointer                   ? chosenSection
                  : section.label.starts_with('[') ? entryText
                                                   : sectionText);
        if (isUnderPointer && std::exchange(input.pressed[leftButton], false)) {
            TextEditor& editor = ShownScript(program);
            editor.topLine = section.firstLine;
            MoveCursorTo(editor, section.firstLine, 0);
            scripts.sectionListOpen = false;
            break;
        }
    }
}

// ---- Lines along the blocks

// A click goes to the block's start, or to its end when it is near the top.
void RunFoldGuides(EditorProgram& program, Canvas& canvas) {
    const TextPane& pane = View(program).pane;
    TextEditor& editor = ShownScript(program);
    EditorInput& input = program.input;
    const auto x = static_cast<float>(input.mouseX), y = static_cast<float>(input.mouseY);
    const float top = pane.textBox.y, bottom = top + pane.textBox.height;
    for (const FoldBlock& block : StructureOf(program).foldBlocks) {
        if (block.lastLine <= block.firstLine || block.lastLine < editor.topLine ||
            block.firstLine > editor.topLine + editor.visibleLines) {
            continue;
        }
        const float place = pane.textBox.x - pane.scrollX +
                            (static_cast<float>(block.indentColumn) + 0.5f) * pane.cellWidth;
        const float from = std::max(TopOfLine(pane, block.firstLine), top);
        const float to = std::min(TopOfLine(pane, block.lastLine), bottom);
        if (place < pane.textBox.x || to <= from) {
            continue;
        }
        const float reach = 0.3f * pane.cellWidth;
        const bool isUnderPointer = Contains({place - reach, from, 2 * reach, to - from}, x, y);
        FillBox(canvas, {place, from, std::max(pane.cellWidth / 8, 1.0f), to - from}, guideColour,
                0, isUnderPointer ? 0.6f : 0.17f);
        if (isUnderPointer && IsShown(program) && std::exchange(input.pressed[leftButton], false)) {
            const bool isNearTop = y < from + (to - from) / 5;
            editor.topLine =
                isNearTop ? block.lastLine - editor.visibleLines + 2 : block.firstLine - 2;
            KeepViewInText(editor);
            RequestFrame(program);
            break;
        }
    }
}

void DrawFunctionHeader(EditorProgram& program, Canvas& canvas) {
    const TextPane& pane = View(program).pane;
    const FunctionEntry* function =
        FunctionAtLine(StructureOf(program), CursorLine(ShownScript(program)));
    if (function != nullptr) {
        const float y = pane.textBox.y + pane.textBox.height - pane.rowHeight;
        const PixelBox row = {pane.textBox.x, y, pane.textBox.width - pane.cellWidth,
                              pane.rowHeight};
        DrawLabel(canvas, row, function->name + function->parameters, pane.style, headerText,
                  TextAlign::Right);
    }
}

// ---- The mouse

void UseMouse(EditorProgram& program) {
    ScriptEditorView& view = View(program);
    TextEditor& editor = ShownScript(program);
    const TextPaneRow* row = RowUnderPointer(view.pane, program.input);
    if (row != nullptr && row->note.id >= 0 && program.input.wheelStep != 0) {
        view.hintScroll += program.input.wheelStep > 0 ? 1 : -1;
        program.input.wheelStep = 0;
        RequestFrame(program);
    }
    const PaneClick click = UseMouseInTextPane(view.pane, editor, program.input);
    if (click.clickedNote >= 0 && click.clickedNote < std::ssize(view.hints)) {
        CompleteWord(editor, view.hints[click.clickedNote]->name);
        view.hintScroll = 0;
    }
    if (click.isDouble) {
        const int line = CursorLine(editor);
        const std::string_view text = LineText(editor.document, line);
        const std::string_view word = IdentifierAtIndex(text, CursorColumn(editor));
        if (!word.empty()) {
            const int start =
                LineStart(editor.document, line) + static_cast<int>(word.data() - text.data());
            SelectText(editor, start, start + static_cast<int>(word.size()));
        }
        view.pane.drag = PaneDrag::None;
    }
}

// Another script has come.
void DrawFlash(EditorProgram& program, Canvas& canvas) {
    constexpr float flashFrames = 10;
    float& flash = View(program).flash;
    if (flash > 0) {
        FillBox(canvas, View(program).pane.box, flashColour, 0, flash);
        flash -= program.input.frameStepFactor / flashFrames;
        RequestFrame(program);
    }
}

// What lies over the text. The mouse is for the topmost of it.
void RunTextPane(EditorProgram& program, Canvas& canvas) {
    const ScriptEditorView& view = View(program);
    if (IsShown(program)) {
        ZoomCode(program, view.pane);
        RunSectionList(program, canvas);
        RunFoldGuides(program, canvas);
        UseMouse(program);
    }
    const TextEditor& editor = ShownScript(program);
    if (editor.findActive) {
        DrawFindBar(view.pane, canvas, editor, InlineCompletion(program, editor.findText),
                    view.shownPart);
    } else {
        DrawFunctionHeader(program, canvas);
    }
}

PixelBox PlaceOfEditor(const EditorProgram& program) {
    const EditorLayout& layout = program.layout;
    const auto top = static_cast<float>(layout.viewTop);
    return {0, top, static_cast<float>(layout.viewportWidth),
            static_cast<float>(layout.viewportHeight) - top};
}

// Between hidden and shown; true while it moves.
bool Slide(EditorProgram& program) {
    float& shownPart = program.shares.Get<ScriptEditorView>().shownPart;
    const float target = IsShown(program) ? 1 : 0;
    const float step = program.input.frameStepFactor / slideFrames;
    shownPart = shownPart < target ? std::min(shownPart + step, target)
                                   : std::max(shownPart - step, target);
    return shownPart != target;
}

// ---- The nodes view

NodesView& Nodes(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<NodesView>();
}

std::string FunctionNameAt(EditorProgram& program, int line) {
    const FunctionEntry* function = FunctionAtLine(StructureOf(program), line);
    return function != nullptr ? function->name : "";
}

void ShowNodes(EditorProgram& program) {
    SyncScriptTexts(program);
    const TextEditor& editor = ShownScript(program);
    std::vector<std::string> cameFrom;
    for (int i = 0; i < std::min(editor.positionHistoryIndex, 2); i++) {
        const int cursor = editor.positionHistory[i].cursor;
        cameFrom.push_back(FunctionNameAt(program, LineOfPosition(editor.document, cursor)));
    }
    const int line = CursorLine(editor);
    Scripts(program).sectionListOpen = false;
    OpenNodesView(program, FunctionNameAt(program, line), cameFrom,
                  {shownScriptSource, line, CursorColumn(editor)});
}

// A secondary scene's script is shown where its project is open.
void GoToTarget(EditorProgram& program, const NodesTarget& target) {
    if (target.source >= firstSecondarySource) {
        const SecondaryScene* secondary = FindSecondaryScene(*CurrentSession(program).scenes,
                                                             target.source - firstSecondarySource);
        const auto& tabs = program.tabs.tabs;
        const auto tab = std::ranges::find_if(tabs, [&](const auto& open) {
            return secondary != nullptr && open->session->project.path == secondary->path;
        });
        if (tab == tabs.end()) {
            return;
        }
        ShowSceneTab(program, static_cast<int>(tab - tabs.begin()));
        SelectScriptSlot(program, 0);
    } else if (target.source != shownScriptSource) {
        SelectScriptSlot(program, target.source);
    }
    ShowScriptLine(program, target.line);
    MoveCursorTo(ShownScript(program), target.line, target.column);
}

bool HandleNodesKey(EditorProgram& program, const KeyEvent& event) {
    if (event.key == Key::Return) {
        const NodesTarget target = Nodes(program).target;
        CloseNodesView(program);
        GoToTarget(program, target);
    } else if (event.key == Key::Escape || event.key == Key::F1 + 4) {
        CloseNodesView(program);
    }
    return event.key < Key::F1 || event.key > Key::F1 + 11 || event.key == Key::F1 + 4;
}

// ---- Keys

// Letters lead to the section that begins with them.
bool UseSectionListKey(EditorProgram& program, const KeyEvent& event) {
    ScriptEditor& scripts = Scripts(program);
    const std::vector<SectionEntry>& sections = StructureOf(program).sections;
    const auto count = static_cast<int>(sections.size());
    if (event.key == Key::PageUp || event.key == Key::PageDown) {
        scripts.sectionListTop = event.key == Key::PageUp ? 0 : count;
        return true;
    }
    if (event.key < 'A' || event.key > 'Z' || HeldKeysOf(Keys(program)).ctrl) {
        return false;
    }
    for (int i = scripts.sectionListTop + 2; i < count; i++) {
        const std::string& label = sections[i].label;
        const auto letter = std::ranges::find_if(label, IsLetter);
        if (letter != label.end() && EqualIgnoringCase(*letter, static_cast<char>(event.key))) {
            scripts.sectionListTop = i - 1;
            break;
        }
    }
    return true;
}

void RecompileFunctionAtCursor(EditorProgram& program) {
    const TextEditor& editor = ShownScript(program);
    const FunctionEntry* function = FunctionAtLine(StructureOf(program), CursorLine(editor));
    if (function == nullptr) {
        return;
    }
    std::string text;
    for (int line = function->firstLine; line <= function->lastLine; line++) {
        text += LineText(editor.document, line);
        text += '\n';
    }
    Session& session = CurrentSession(program);
    if (!RecompileFunctionText(session, function->name, text, function->firstLine + 1)) {
        ReportFunctionErrors(CurrentEditor(program).scriptErrors, session.game->scripts.errors,
                             function->firstLine + 1);
    }
}

bool RunEditorKey(EditorProgram& program, int key, bool ctrl) {
    ScriptEditorView& view = View(program);
    const bool altGr = Keys(program).keyStates[Key::RightAlt] != 0;
    if (key == Key::F1 + 6 || key == Key::F1 + 7) {
        CompileFromEditor(program, key == Key::F1 + 7);
    } else if (key == Key::F1 + 4) {
        ShowNodes(program);
    } else if (key == Key::F1 + 8) {
        CurrentEditor(program).scriptErrors = {};
        view.hintsEnabled = !view.hintsEnabled;
    } else if (ctrl && !altGr && key >= '1' && key <= '4') {
        SelectScriptSlot(program, key - '1');
    } else if (key == Key::Escape && Scripts(program).sectionListOpen) {
        Scripts(program).sectionListOpen = false;
    } else {
        return false;
    }
    return true;
}

} // namespace

TextEditor& ShownScript(EditorProgram& program) {
    return Scripts(program).slots[ScriptsOf(program).shown];
}

void SyncScriptTexts(EditorProgram& program) {
    ScriptEditor& scripts = Scripts(program);
    SceneRecord& scene = CurrentScene(program);
    for (int i = 0; i < scriptSlotCount; i++) {
        TextEditor& editor = scripts.slots[i];
        if (editor.document.revision != scripts.savedRevisions[i] &&
            scripts.savedRevisions[i] >= 0) {
            scene.scripts[i] = editor.document.text;
            CurrentSession(program).project.hasChanges = true;
            const auto edits = LineEditsSince(editor.document, scripts.savedRevisions[i]);
            if (edits && i == ScriptsOf(program).shown) {
                MoveErrorLines(CurrentEditor(program).scriptErrors, *edits);
            }
        } else if (scene.scripts[i] != editor.document.text || scripts.savedRevisions[i] < 0) {
            SetEditorText(editor, scene.scripts[i]);
            scene.scripts[i] = editor.document.text; // without carriage returns
        }
        scripts.savedRevisions[i] = editor.document.revision;
    }
}

void ToggleScriptEditor(EditorProgram& program) {
    EditorModes& modes = CurrentEditor(program).modes;
    const bool isShown = IsShown(program);
    modes.codeEditorOpen = !isShown;
    modes.shaderEditorShown = false;
    Keys(program).typedText.clear();
    SyncScriptTexts(program); // keys may come before the first frame
    CloseNodesView(program);
    AddUserFunctions(program);
    RequestFrame(program);
}

void ShowScriptLine(EditorProgram& program, int line) {
    SyncScriptTexts(program);
    if (!IsShown(program)) {
        ToggleScriptEditor(program);
    }
    TextEditor& editor = ShownScript(program);
    editor.topLine = line - 2;
    MoveCursorTo(editor, line, 0);
}

void SelectScriptSlot(EditorProgram& program, int slot) {
    ProjectScripts& scripts = ScriptsOf(program);
    if (slot >= 0 && slot < scriptSlotCount && slot != scripts.shown) {
        SyncScriptTexts(program);
        scripts.shown = slot;
        CurrentEditor(program).scriptErrors = {};
        program.shares.Get<ScriptEditorView>().flash = 1;
        CloseNodesView(program);
        RequestFrame(program);
    }
}

void CompileFromEditor(EditorProgram& program, bool isDebug) {
    SyncScriptTexts(program);
    CurrentEditor(program).scriptErrors = {};
    Session& session = CurrentSession(program);
    if (session.game->gameRunActive) {
        RecompileFunctionAtCursor(program);
        return;
    }
    session.script->debugMode = isDebug;
    CompileScriptCommand(program);
    AddUserFunctions(program);
    const ScriptErrors& errors = CurrentEditor(program).scriptErrors;
    if (!errors.lines.empty() && errors.firstErrorLine <= 0) {
        ShowScriptLine(program, 0); // what is missing in the whole script stands there
    }
}

void PasteScriptTemplate(EditorProgram& program, const ScriptTemplate& parts,
                         std::string_view sectionName) {
    SyncScriptTexts(program);
    InsertScriptTemplate(ShownScript(program), parts, sectionName);
}

void PasteIntoScript(EditorProgram& program, std::string_view text) {
    SyncScriptTexts(program);
    InsertTextAtCursor(ShownScript(program), text);
}

void GoToScriptDefinition(EditorProgram& program) {
    const std::string marked(SelectedText(ShownScript(program)));
    GoToDefinition(ShownScript(program), marked);
}

TextClipboard EditorClipboard() {
    return {[] { return Windows1252FromUtf8(ClipboardText()); },
            [](std::string_view text) { SetClipboardText(Utf8FromWindows1252(text)); }};
}

std::vector<TextKeyPress> TextKeysOf(const KeyEvent& event, bool shift, bool ctrl) {
    struct Row {
        int key;
        TextKey meaning;
    };
    constexpr Row rows[] = {
        {Key::Return, TextKey::Return}, {Key::Backspace, TextKey::Backspace},
        {Key::Delete, TextKey::Delete}, {Key::Tab, TextKey::Tab},
        {Key::Insert, TextKey::Insert}, {Key::Escape, TextKey::Escape},
        {Key::Left, TextKey::Left},     {Key::Right, TextKey::Right},
        {Key::Up, TextKey::Up},         {Key::Down, TextKey::Down},
        {Key::Home, TextKey::Home},     {Key::End, TextKey::End},
        {Key::PageUp, TextKey::PageUp}, {Key::PageDown, TextKey::PageDown},
    };
    if (!event.down) {
        return {};
    }
    for (const Row& row : rows) {
        if (row.key == event.key) {
            return {{row.meaning, 0, shift, ctrl}};
        }
    }
    std::vector<TextKeyPress> presses;
    if (ctrl && event.key >= 'A' && event.key <= 'Z') {
        presses.push_back(
            {TextKey::Character, static_cast<char>(event.key - 'A' + 'a'), shift, true});
    } else if (!ctrl) {
        std::string text;
        for (const char32_t character : event.text) {
            AppendUtf8(text, character);
        }
        for (const char character : Windows1252FromUtf8(text)) {
            presses.push_back({TextKey::Character, character});
        }
    }
    return presses;
}

bool HandleScriptEditorKey(EditorProgram& program, const KeyEvent& event) {
    if (!IsShown(program) || !event.down) {
        return false;
    }
    if (Nodes(program).isOpen) {
        return HandleNodesKey(program, event);
    }
    const HeldKeys held = HeldKeysOf(Keys(program));
    const bool ctrl = held.ctrl && Keys(program).keyStates[Key::RightAlt] == 0;
    if ((Scripts(program).sectionListOpen && UseSectionListKey(program, event)) ||
        RunEditorKey(program, event.key, ctrl)) {
        RequestFrame(program);
        return true;
    }
    ScriptEditorView& view = View(program);
    TextEditor& editor = ShownScript(program);
    bool isTaken = false;
    for (const TextKeyPress& press : TextKeysOf(event, held.shift, ctrl)) {
        const bool isUsed = PressTextKey(editor, press, EditorClipboard());
        if (press.key == TextKey::Escape) {
            view.hintsDismissed = view.hintsDismissed || !isUsed;
        } else if (press.key == TextKey::Character || press.key == TextKey::Return) {
            view.hintsDismissed = false;
        }
        isTaken = true;
    }
    if (isTaken) {
        view.hintScroll = 0;
        view.pane.lastKeySeconds = program.input.seconds;
        ShowCursorColumn(view.pane, editor);
        RequestFrame(program);
    }
    return isTaken;
}

void DrawScriptEditor(EditorProgram& program) {
    ShowNewError(program);
    const bool isMoving = Slide(program);
    if (program.shares.Get<ScriptEditorView>().shownPart <= 0) {
        return;
    }
    ScriptEditorView& view = View(program);
    SyncScriptTexts(program);
    TextEditor& editor = ShownScript(program);
    FindHints(program);
    FillContent(program);
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    LayoutTextPane(view.pane, canvas, editor, PlaceOfEditor(program),
                   program.settings.codeEditorScale, program.layout.pixelsPerPoint);
    DrawTextPane(view.pane, canvas, editor, program.input.seconds, view.shownPart);
    if (Nodes(program).isOpen) {
        DrawNodesView(program, canvas, view.pane.box, view.pane.style);
    } else {
        RunTextPane(program, canvas);
        DrawFlash(program, canvas);
    }
    EndCanvas(canvas);
    view.pane.content = {}; // it speaks of records that may go
    if (isMoving || IsCursorBlinking(view.pane, program.input.seconds) ||
        view.pane.drag != PaneDrag::None) {
        RequestFrame(program);
    }
}
