#include "engine/text/script_structure.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "engine/text/script_templates.h"

namespace {

ScriptStructure StructureOf(std::string_view text) {
    TextDocument document;
    SetDocumentText(document, text);
    ScriptStructure structure;
    UpdateStructure(structure, document);
    return structure;
}

TEST(ScriptStructure, SectionsFunctionsAndNames) {
    const ScriptStructure structure = StructureOf(
        "#name Pond\n"
        "#define SPEED 3\n"
        "#section Water\n"
        "#section Waves\n"
        "float wave(float x) {\n"
        "  if (x > 0) { text(\"}{\"); } // }\n"
        "}\n"
        "#end\n"
        "#end\n"
        "struct drop {\n  int size;\n};\n"
        "/* void gone()\n{ */\n"
        "void OPEN()\n{\n}\n"
        "int\nmeet(int a, // one\n  int b)\n{\n}\n");
    EXPECT_TRUE(structure.defineNames.contains("SPEED"));
    EXPECT_TRUE(structure.structNames.contains("drop"));

    std::string sections, functions, folds;
    for (const SectionEntry& entry : structure.sections) {
        sections += entry.label + ' ' + std::to_string(entry.firstLine) + '-' +
                    std::to_string(entry.lastLine) + ';';
    }
    EXPECT_EQ(sections, "[OPEN] 14-14; Water 2-8; - Waves 3-7;");
    for (const FunctionEntry& entry : structure.functions) {
        functions += entry.name + entry.parameters + ' ' + std::to_string(entry.firstLine) + '-' +
                     std::to_string(entry.lastLine) + ';';
    }
    EXPECT_EQ(functions, "wave(float x) 4-6;OPEN() 14-16;meet(int a,  int b) 17-21;");
    for (const FoldBlock& block : structure.foldBlocks) {
        folds += std::to_string(block.firstLine) + '-' + std::to_string(block.lastLine) + ';';
    }
    EXPECT_EQ(folds, "5-6;10-11;16-16;21-21;");
    EXPECT_EQ(FunctionAtLine(structure, 5)->name, "wave");
    EXPECT_EQ(FunctionAtLine(structure, 10), nullptr);
}

// Random changes, also within comments and over many lines, against reading all of it.
TEST(ScriptStructure, FollowsChanges) {
    const std::string pieces[] = {"void f()\n{\n",  "}\n", "/*",   "*/",          "a = b;\n",
                                  "#section S\n",   "//",  "#end", "g(1);\n\n\n", "{ h(2); }",
                                  "struct s\n{\n}", "\"",  "\n"};
    std::minstd_rand random(7);
    const auto below = [&](int limit) { return static_cast<int>(random() % limit); };
    TextDocument document;
    ScriptStructure structure;
    const auto describe = [](const ScriptStructure& of) {
        std::string text;
        for (const FunctionEntry& function : of.functions) {
            text += function.name + std::to_string(function.firstLine) + '-' +
                    std::to_string(function.lastLine) + ' ';
        }
        for (const FoldBlock& block : of.foldBlocks) {
            text += std::to_string(block.firstLine) + '-' + std::to_string(block.lastLine) + ' ';
        }
        for (const SectionEntry& section : of.sections) {
            text += section.label + std::to_string(section.lastLine);
        }
        return text;
    };
    for (int i = 0; i < 2000; i++) {
        const int place = below(static_cast<int>(document.text.size()) + 1);
        ReplaceText(document, place, below(4) == 0 ? below(40) : 0, pieces[below(13)]);
        if (below(3) == 0) {
            UpdateStructure(structure, document);
            ASSERT_EQ(describe(structure), describe(StructureOf(document.text))) << document.text;
        }
    }
}

TEST(TextDocument, LinesAreFollowed) {
    struct Case {
        const char* name;
        int position, removed;
        const char* inserted;
        int line; // of "c" in "a\nb\nc\nd"
    };
    for (const Case& c :
         {Case{"typed before", 0, 0, "x", 2}, Case{"lines before", 1, 0, "\n\n", 4},
          Case{"a line removed", 0, 2, "", 1}, Case{"return before it", 4, 0, "\n", 3},
          Case{"return behind it", 5, 0, "\n", 2}, Case{"typed in it", 5, 0, "x", 2},
          Case{"removed", 4, 2, "", -1}, Case{"behind", 6, 1, "\n", 2}}) {
        SCOPED_TRACE(c.name);
        TextDocument document;
        SetDocumentText(document, "a\nb\nc\nd");
        const int revision = document.revision;
        ReplaceText(document, c.position, c.removed, c.inserted);
        EXPECT_EQ(FollowLine(*LineEditsSince(document, revision), 2), c.line);
    }
}

TEST(ScriptTemplates, PartsGoToTheirPlaces) {
    TextEditor editor;
    SetEditorText(editor,
                  "// OPEN()\nvoid OPEN()\n{\n\ttext(\"}\");\n}\n"
                  "void LOOP()\n{\n}\nvoid CLOSE()\n{\n}\n");
    MoveCursor(editor, static_cast<int>(editor.document.text.size()));
    const ScriptTemplate fog = {"cursor\n", "open\n", "loop\n", "close\n", "functions\n", "init\n"};
    InsertScriptTemplate(editor, fog, "FOG");
    EXPECT_EQ(editor.document.text,
              "// OPEN()\n#section FOG INIT\ninit\n#end\n"
              "\nvoid OPEN()\n{\n\ttext(\"}\");\nopen\n}\n"
              "\n#section FOG FUNCS\n\nfunctions\n#end\n"
              "void LOOP()\n{\nloop\n}\nvoid CLOSE()\n{\nclose\n}\n"
              "\n#section FOG\ncursor\n#end\n");
    UndoEdit(editor);
    EXPECT_TRUE(editor.document.text.starts_with("// OPEN()\nvoid OPEN()"));
}

// Nothing of it ends up in a comment or inside of a word.
TEST(ScriptTemplates, PartsWithoutSections) {
    TextEditor editor;
    SetEditorText(editor, "int a; // speed\nvoid OPEN() {}void LOOP() {}\n");
    MoveCursor(editor, static_cast<int>(editor.document.text.size()));
    InsertScriptTemplate(editor, {.functionsText = "void f() {}\n", .initText = "int b;\n"}, "");
    EXPECT_EQ(editor.document.text,
              "int a; // speed\nint b;\nvoid OPEN() {}\nvoid f() {}\nvoid LOOP() {}\n");
}

} // namespace
