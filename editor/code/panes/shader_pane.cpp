#include "editor/code/panes/shader_pane.h"

#include <algorithm>

#include "engine/text/text_words.h"

namespace {

constexpr RgbColour white = {255, 255, 255}, completion = {26, 77, 77};
constexpr RgbColour errorBand = {128, 0, 0}, errorMark = {179, 0, 0};

std::string RestOfWord(const TextEditor& editor, ShaderWordOrder order) {
    const std::string_view line = LineText(editor.document, CursorLine(editor));
    const int column = CursorColumn(editor);
    if (column == 0 || column != std::ssize(line) || CommentStart(line) != line.size()) {
        return {};
    }
    const std::string_view word = LetterWordAt(line, column - 1);
    const std::string_view whole = ShaderWordCompletion(word, order);
    return std::string(whole.substr(std::min(word.size(), whole.size())));
}

} // namespace

void ShowShaderText(TextPaneContent& content, const TextEditor& editor, int errorLine,
                    ShaderWordOrder order) {
    content.colourLine = [&editor](int line, std::vector<TextColour>& colours) {
        std::vector<ShaderColour> classes;
        ColourShaderLine(LineText(editor.document, line), classes);
        for (size_t i = 0; i < classes.size(); i++) {
            const ShaderColour shown = editor.rules.isReadOnly ? ShaderColour::Message : classes[i];
            colours[i] = shaderColours[static_cast<size_t>(shown)];
        }
    };
    if (editor.rules.isReadOnly) {
        return;
    }
    content.bandBehind = [errorLine](int line) {
        return line == errorLine ? PaneBand{errorBand, 0.5f, "ERROR", errorMark}
                                 : PaneBand{white, line % 2 == 1 ? 0.02f : 0};
    };
    content.firstNumber = 0;
    content.hasError = [errorLine](int line) { return line == errorLine; };
    content.completion = RestOfWord(editor, order);
    content.completionColour = completion;
}
