#include "editor/code/nodes_view.h"

#include <algorithm>
#include <cmath>
#include <numbers>
#include <utility>

#include "editor/code/shader_list.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/smooth_lines.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_run.h"
#include "engine/text/text_words.h"
#include "platform/basics/utf8.h"

namespace {

constexpr float rowOfLetters = 1.45f; // height of a row in heights of its letters
constexpr RgbColour ground = {0, 30, 30}, white = {255, 255, 255}, titleColour = {255, 255, 0};
constexpr RgbColour rootColour = {255, 255, 0}, chosenRoot = {255, 60, 60};
constexpr RgbColour nodeColour = {26, 140, 255}, chosenNode = {0, 255, 255};
constexpr RgbColour headerColour = {230, 153, 153}, codeColour = {153, 178, 178};
constexpr RgbColour calledColour = {235, 128, 128}, sectionColour = {153, 204, 217};

NodesView& View(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<NodesView>();
}

Vec2 Pointer(const EditorProgram& program) {
    return {static_cast<float>(program.input.mouseX), static_cast<float>(program.input.mouseY)};
}

// ---- The tree

struct Node {
    int function = 0;
    int level = 0;
    Vec2 centre, parent;
    float radius = 0;
    bool isChosen = false;
};

float DistanceOf(Vec2 a, Vec2 b) {
    return std::hypot(a.x - b.x, a.y - b.y);
}

// Degrees, clockwise from the right.
float AngleOfNode(int level, int index, int count) {
    const float part = count > 1 ? static_cast<float>(index) / static_cast<float>(count) : 0.5f;
    if (level > 1) {
        return 36 + 108 * part;
    }
    return count >= 19 ? -18 + 216 * part : count < 11 ? 18 + 144 * part : 180 * part;
}

// The roots, and the calls of each function on the path.
std::vector<Node> PlaceNodes(const NodesView& view, const PixelBox& box) {
    std::vector<Node> nodes;
    const auto isChosen = [&](int level, int function) {
        return level < std::ssize(view.path) && view.path[level] == function;
    };
    for (int i = 0; i < callGraphRoots; i++) {
        const float step = box.width * 0.35f;
        const Vec2 centre = {box.x + box.width / 2 + static_cast<float>(i - 1) * step,
                             box.y + box.height * 0.12f};
        nodes.push_back({i, 0, centre, centre, box.height / 30, isChosen(0, i)});
    }
    Vec2 parent;
    for (int level = 1; level <= std::min<int>(std::ssize(view.path), deepestCall); level++) {
        for (const Node& node : nodes) {
            parent = node.level == level - 1 && node.isChosen ? node.centre : parent;
        }
        const std::vector<int>& callees = view.graph.functions[view.path[level - 1]].callees;
        const float distance =
            0.04f * box.height * static_cast<float>(std::max(4 - (level + 1) / 2, 1));
        const float radius = (0.6f + 0.1f * static_cast<float>(level)) * box.height / 74;
        for (int i = 0; i < std::ssize(callees); i++) {
            const float angle = AngleOfNode(level, i, static_cast<int>(callees.size())) *
                                std::numbers::pi_v<float> / 180;
            const Vec2 centre = {parent.x + distance * std::cos(angle),
                                 parent.y + distance * std::sin(angle)};
            nodes.push_back(
                {callees[i], level, centre, parent, radius, isChosen(level, callees[i])});
        }
    }
    return nodes;
}

const Node* NodeAt(const std::vector<Node>& nodes, Vec2 point) {
    const Node* nearest = nullptr;
    for (const Node& node : nodes) {
        const float distance = DistanceOf(node.centre, point);
        if (distance < node.radius &&
            (nearest == nullptr || distance < DistanceOf(nearest->centre, point))) {
            nearest = &node;
        }
    }
    return nearest;
}

void ChooseNode(NodesView& view, const Node& node) {
    view.path.resize(node.level);
    if (!node.isChosen) {
        view.path.push_back(node.function);
    }
    view.previewTop = 0;
}

void DrawConnections(EditorProgram& program, const std::vector<Node>& nodes, const Node* pointed) {
    Lines lines;
    for (const Node& node : nodes) {
        const Vec3 colour = node.isChosen      ? Vec3{1, 1, 0}
                            : &node == pointed ? Vec3{0, 1, 1}
                                               : Vec3{1, 1, 1};
        if (node.level > 0) {
            lines.push_back({{node.parent.x, node.parent.y, 0},
                             {node.centre.x, node.centre.y, 0},
                             {.colour = colour, .alpha = node.isChosen ? 1 : 0.5f}});
        }
    }
    if (!lines.empty()) {
        DrawScreenLines(program, lines);
    }
}

void DrawDisc(Canvas& canvas, Vec2 centre, float radius, RgbColour colour, float alpha) {
    FillBox(canvas, {centre.x - radius, centre.y - radius, 2 * radius, 2 * radius}, colour, radius,
            alpha);
}

std::string NodeLabel(const CallGraph& graph, int function) {
    const CallGraphFunction& shown = graph.functions[function];
    const int source = shown.text < 0 ? shownScriptSource : graph.texts[shown.text].source;
    return shown.entry.name + (source == shownScriptSource      ? ""
                               : source >= firstSecondarySource ? " (secondary)"
                                                                : " (subclass)");
}

void DrawNodes(Canvas& canvas, const NodesView& view, const PixelBox& tree,
               const std::vector<Node>& nodes, const Node* pointed, TextStyle style) {
    const auto letters = static_cast<float>(style.pixels);
    const auto deepest = static_cast<float>(view.path.size());
    for (const Node& node : nodes) {
        const bool isLit = node.isChosen || &node == pointed;
        const float alpha =
            isLit ? 1 : 0.4f + 0.4f * static_cast<float>(node.level + 1) / (deepest + 1);
        if (node.level == 0) {
            DrawDisc(canvas, node.centre, 1.6f * node.radius, rootColour, 0.15f);
            DrawDisc(canvas, node.centre, node.radius, isLit ? chosenRoot : rootColour, alpha);
        } else {
            DrawDisc(canvas, node.centre, node.radius, isLit ? chosenNode : nodeColour, alpha);
        }
    }
    // Names lie over all nodes, away from the line to the caller. Where they have no room there,
    // they lie below their node.
    style.keepsEnd = true;
    for (const Node& node : nodes) {
        if (node.level > 0 && !node.isChosen && &node != pointed) {
            continue;
        }
        const std::string label = NodeLabel(view.graph, node.function);
        const float width = std::min(TextWidth(canvas, label, style) + letters, tree.width);
        const bool isAtRight = node.level > 0 && node.centre.x >= node.parent.x;
        const float beside = node.level == 0 ? node.centre.x - width / 2
                             : isAtRight     ? node.centre.x + node.radius
                                             : node.centre.x - node.radius - width;
        const float x = std::clamp(beside, tree.x, tree.x + tree.width - width);
        const float y = node.level == 0 ? node.centre.y - node.radius - 2 * letters
                        : x != beside   ? node.centre.y + node.radius
                                        : node.centre.y - 0.7f * letters;
        const PixelBox box = {x, y, width, 1.4f * letters};
        FillBox(canvas, box, ground, 4, node.level == 0 ? 0 : 0.8f);
        DrawLabel(canvas, box, label, style, node.isChosen ? titleColour : white,
                  TextAlign::Centre);
    }
}

// ---- The text of the chosen function

bool NamesFunction(std::string_view line, std::string_view name) {
    for (size_t i = line.find(name); !name.empty() && i != line.npos; i = line.find(name, i + 1)) {
        if (IdentifierAtIndex(line, static_cast<int>(i)) == name) {
            return true;
        }
    }
    return false;
}

struct Preview {
    NodesView& view;
    const CallGraphFunction& function;
    const CallGraphText& text;
    PixelBox box;
    TextStyle style;
    float rowHeight;

    int LineCount() const { return function.entry.lastLine - function.entry.firstLine; }
    PixelBox Row(int row) const {
        return {box.x, box.y + static_cast<float>(row) * rowHeight, box.width, rowHeight};
    }
};

// The sections that the function has part in; a click scrolls to one. Gives the column's width.
float RunPreviewSections(EditorProgram& program, Canvas& canvas, const Preview& preview) {
    const FunctionEntry& entry = preview.function.entry;
    std::vector<const SectionEntry*> shown;
    float width = 0;
    for (const SectionEntry& section : preview.text.structure.sections) {
        if (section.firstLine < section.lastLine && section.firstLine <= entry.lastLine &&
            section.lastLine >= entry.firstLine) {
            shown.push_back(&section);
            width = std::max(width, TextWidth(canvas, section.label, preview.style));
        }
    }
    width = std::min(width, preview.box.width / 3);
    const Vec2 pointer = Pointer(program);
    for (int i = 0; i < std::ssize(shown); i++) {
        PixelBox row = preview.Row(i + 1);
        row.width = width;
        const bool isUnderPointer = Contains(row, pointer.x, pointer.y);
        DrawLabel(canvas, row, shown[i]->label, preview.style,
                  isUnderPointer ? white : sectionColour);
        if (isUnderPointer && std::exchange(program.input.pressed[leftButton], false)) {
            preview.view.previewTop = std::max(shown[i]->firstLine - entry.firstLine - 1, 0);
        }
    }
    return shown.empty() ? 0 : width + preview.rowHeight / 2;
}

void RunPreview(EditorProgram& program, Canvas& canvas, const Preview& preview) {
    NodesView& view = preview.view;
    const FunctionEntry& entry = preview.function.entry;
    FillBox(canvas, Inset(preview.box, -preview.rowHeight / 2, 0), {0, 0, 0}, 4, 0.5f);
    const float column = RunPreviewSections(program, canvas, preview);

    const int rows = static_cast<int>(preview.box.height / preview.rowHeight) - 1;
    const Vec2 pointer = Pointer(program);
    if (Contains(preview.box, pointer.x, pointer.y) && program.input.wheelStep != 0) {
        view.previewTop += TakeWheelSteps(program.input, HeldKeysOf(Keys(program)).shift ? 5 : 1);
        RequestFrame(program);
    }
    view.previewTop = std::clamp(view.previewTop, 0, std::max(preview.LineCount() - rows, 0));

    const std::string title = entry.name + entry.parameters;
    DrawLabel(canvas, preview.Row(0), title + (view.previewTop > 0 ? "  ..." : ""), preview.style,
              headerColour);
    const std::string_view pointed =
        view.pointed >= 0 ? std::string_view(view.graph.functions[view.pointed].entry.name) : "";
    for (int row = 1, line = entry.firstLine + view.previewTop + 1;
         row <= rows && line <= entry.lastLine; line++) {
        const std::string_view text = LineText(preview.text.document, line);
        const size_t start = text.find_first_not_of(" \t");
        if (start == text.npos) {
            continue;
        }
        float indent = column;
        for (const char c : text.substr(0, start)) {
            indent += (c == '\t' ? 0.66f : 0.33f) * preview.rowHeight;
        }
        PixelBox box = preview.Row(row++);
        box.x += indent;
        box.width -= indent;
        std::string shown = Utf8FromWindows1252(text.substr(start));
        std::ranges::replace(shown, '\t', ' ');
        DrawLabel(canvas, box, shown, preview.style,
                  NamesFunction(text, pointed) ? calledColour : codeColour);
    }
}

void ShowChosenFunction(EditorProgram& program, Canvas& canvas, const PixelBox& box,
                        TextStyle style) {
    NodesView& view = View(program);
    if (view.path.empty()) {
        return;
    }
    const CallGraphFunction& function = view.graph.functions[view.path.back()];
    if (function.text < 0) {
        return;
    }
    const CallGraphText& text = view.graph.texts[function.text];
    view.target = {text.source, function.entry.firstLine, 0};
    const float rowHeight = std::round(static_cast<float>(style.pixels) * rowOfLetters);
    RunPreview(program, canvas, {view, function, text, box, style, rowHeight});
}

} // namespace

void OpenNodesView(EditorProgram& program, std::string_view name,
                   const std::vector<std::string>& cameFrom, const NodesTarget& target) {
    NodesView& view = View(program);
    view = {.isOpen = true, .target = target};
    const auto& scripts = CurrentScene(program).scripts;
    const int shown = CurrentSession(program).game->scripts.shown;
    AddCallGraphText(view.graph, shownScriptSource, scripts[shown]);
    for (int i = 0; i < std::ssize(scripts); i++) {
        if (i != shown) {
            AddCallGraphText(view.graph, i, scripts[i]);
        }
    }
    const auto& secondaryScenes = CurrentSession(program).scenes->secondaryScenes;
    for (int i = 0; i < std::ssize(secondaryScenes); i++) {
        if (secondaryScenes[i] != nullptr && secondaryScenes[i]->scene != nullptr) {
            AddCallGraphText(view.graph, firstSecondarySource + i,
                             secondaryScenes[i]->scene->scripts[0]);
        }
    }
    FindCalls(view.graph);
    view.path = FindCallPath(view.graph, name, cameFrom);
    FindScriptShaders(program);
    RequestFrame(program);
}

void CloseNodesView(EditorProgram& program) {
    View(program) = {};
    RequestFrame(program);
}

void DrawNodesView(EditorProgram& program, Canvas& canvas, const PixelBox& box, TextStyle style) {
    NodesView& view = View(program);
    const bool hasShaders = !CurrentEditor(program).shares.Get<ShaderList>().entries.empty();
    const float listWidth = hasShaders ? ShaderListWidth(canvas, style) : 0;
    const float rest = box.width - listWidth - static_cast<float>(style.pixels);
    const PixelBox tree = {box.x, box.y, rest * 0.55f, box.height};
    const PixelBox text = {box.x + rest * 0.57f, box.y, rest * 0.41f, box.height};

    const std::vector<Node> nodes = PlaceNodes(view, tree);
    const Node* pointed = NodeAt(nodes, Pointer(program));
    view.pointed = pointed != nullptr ? pointed->function : -1;

    FillBox(canvas, box, ground, 0, 0.97f);
    Flush2DBatch(*canvas.device);
    DrawConnections(program, nodes, pointed);
    BeginCanvas(canvas, program.device);
    const float row = std::round(static_cast<float>(style.pixels) * rowOfLetters);
    DrawLabel(canvas, {box.x + 10, box.y, rest, row}, "Nodes View:", style, titleColour);
    DrawNodes(canvas, view, tree, nodes, pointed, style);
    ShowChosenFunction(program, canvas, text, style);
    RunShaderList(program, canvas, box, style);
    if (pointed != nullptr && std::exchange(program.input.pressed[leftButton], false)) {
        ChooseNode(view, *pointed);
        RequestFrame(program);
    }
    program.input.pressed[leftButton] = false;
    program.input.wheelStep = 0;
    program.input.panelMouseCapture = true;
}
