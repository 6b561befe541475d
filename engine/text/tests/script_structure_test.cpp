#include "engine/text/script_structure.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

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
        "void OPEN()\n{\n}\n");
    EXPECT_EQ(structure.displayName, "Pond");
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
    EXPECT_EQ(functions, "wave(float x) 4-6;OPEN() 14-16;");
    for (const FoldBlock& block : structure.foldBlocks) {
        folds += std::to_string(block.firstLine) + '-' + std::to_string(block.lastLine) + ';';
    }
    EXPECT_EQ(folds, "5-6;10-11;16-16;");
    EXPECT_EQ(FunctionAtLine(structure, 5)->name, "wave");
    EXPECT_EQ(FunctionAtLine(structure, 10), nullptr);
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

} // namespace
