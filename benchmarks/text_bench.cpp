// A key press in a long script, with all that follows it but drawing: the text, the cursor, what
// the script's structure says, the proposed words and the colours of the lines that are seen.
// Scintilla does the same with its own lexer and its folding, as editors use it.

#include <benchmark/benchmark.h>

#include "engine/script/api.h"
#include "engine/text/completion_list.h"
#include "engine/text/script_colouring.h"
#include "engine/text/text_editing.h"

#ifdef HAVE_QSCINTILLA
#include <Qsci/qscilexercpp.h>
#include <Qsci/qsciscintilla.h>

#include <QApplication>
#endif

namespace {

constexpr int seenLines = 60;

std::string LongScript(int lineCount) {
    std::string text;
    for (int i = 0; i * 10 < lineCount; i++) {
        const std::string number = std::to_string(i);
        text += "#section Part " + number + "\nvoid move" + number +
                "(int a) {\n    float angle, height;\n    angle = a * 2 * PI / 8;\n"
                "    if (angle > 3) {\n        height = 2.2 + 0.6 * sin(angle * 3); // up\n"
                "        setAddedXYZ(a, 5 * sin(angle), height, 0);\n    }\n}\n#end\n";
    }
    return text;
}

void TypeInBrackfen(benchmark::State& state) {
    const ScriptApi api = MakeGameScriptApi();
    const ScriptWords words = MakeScriptWords(api);
    const CompletionList completions = BuildCompletionList(api);
    TextEditor editor;
    editor.visibleLines = seenLines;
    SetEditorText(editor, LongScript(static_cast<int>(state.range(0))));
    ScriptStructure structure;
    UpdateStructure(structure, editor.document);
    MoveCursorTo(editor, LineCount(editor.document) / 2 + 3, 4);
    std::vector<ScriptColour> colours;
    std::string savedText;
    const auto press = [&](TextKey key, char character) {
        PressTextKey(editor, {key, character}, {});
        savedText = editor.document.text;
        UpdateStructure(structure, editor.document);
        benchmark::DoNotOptimize(FindCompletions(completions, "an"));
        for (int line = editor.topLine; line < editor.topLine + seenLines; line++) {
            ColourScriptLine(words, structure, LineText(editor.document, line),
                             structure.lines[line].startsInComment, colours);
        }
    };
    for (auto _ : state) {
        press(TextKey::Character, 'x');
        state.PauseTiming();
        press(TextKey::Backspace, 0);
        state.ResumeTiming();
    }
}
BENCHMARK(TypeInBrackfen)->Name("Key press/Brackfen")->Arg(20000);

#ifdef HAVE_QSCINTILLA
void TypeInScintilla(benchmark::State& state) {
    qputenv("QT_QPA_PLATFORM", "offscreen");
    int count = 1;
    char name[] = "text_bench";
    char* names[] = {name};
    const QApplication application(count, names);
    QsciScintilla editor;
    QsciLexerCPP lexer;
    editor.setLexer(&lexer);
    editor.setFolding(QsciScintilla::PlainFoldStyle);
    editor.resize(1000, 1000);
    editor.setText(QString::fromStdString(LongScript(static_cast<int>(state.range(0)))));
    editor.SendScintilla(QsciScintilla::SCI_COLOURISE, 0, -1);
    const int line = editor.lines() / 2;
    editor.setCursorPosition(line, 0);
    editor.ensureCursorVisible();
    const int end = editor.positionFromLineIndex(line + seenLines, 0);
    for (auto _ : state) {
        editor.SendScintilla(QsciScintilla::SCI_ADDTEXT, 1, "x");
        editor.SendScintilla(QsciScintilla::SCI_COLOURISE,
                             editor.SendScintilla(QsciScintilla::SCI_GETENDSTYLED), end);
        state.PauseTiming();
        editor.SendScintilla(QsciScintilla::SCI_DELETEBACK);
        state.ResumeTiming();
    }
}
BENCHMARK(TypeInScintilla)->Name("Key press/Scintilla")->Arg(20000);
#endif

} // namespace
