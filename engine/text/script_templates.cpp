#include "engine/text/script_templates.h"

#include <algorithm>

#include "engine/text/script_structure.h"

namespace {

std::string AsSection(std::string_view label, std::string_view text) {
    return "\n#section " + std::string(label) + '\n' + std::string(text) + "#end\n";
}

void InsertAt(TextEditor& editor, int position, std::string_view text) {
    ReplaceText(editor.document, position, 0, text);
    editor.cursor = position + static_cast<int>(text.size());
}

} // namespace

void InsertScriptTemplate(TextEditor& editor, const ScriptTemplate& parts,
                          std::string_view sectionName) {
    const TextDocument& document = editor.document;
    const std::string name(sectionName);
    const bool isNamed = !name.empty();
    InsertTextAtCursor(editor, ""); // takes the selection away, and is the step of undo

    if (parts.cursorText) {
        InsertAt(editor, editor.cursor,
                 isNamed ? AsSection(name, *parts.cursorText) : *parts.cursorText);
    }
    struct BodyPart {
        const char* function;
        const std::optional<std::string>& text;
    };
    for (const auto& [function, text] :
         {BodyPart{"OPEN", parts.openText}, BodyPart{"LOOP", parts.loopText},
          BodyPart{"CLOSE", parts.closeText}}) {
        const auto body = FindFunctionBody(document, function);
        if (text && body) {
            InsertAt(editor, body->closeBrace, *text);
        }
    }
    const auto open = FindFunctionBody(document, "OPEN");
    if (parts.functionsText && open) {
        const int brace = open->closeBrace;
        const int behind = brace + (document.text.substr(brace, 2) == "}\n" ? 2 : 1);
        const std::string text = '\n' + *parts.functionsText;
        InsertAt(editor, behind, isNamed ? AsSection(name + " FUNCS", text) : text);
    }
    if (parts.initText && open) {
        if (isNamed) {
            const std::string label = parts.cursorText ? name + " INIT" : name;
            InsertAt(editor, std::max(open->headerStart - 1, 0), AsSection(label, *parts.initText));
        } else {
            InsertAt(editor, open->headerStart, *parts.initText);
        }
    }
    MoveCursor(editor, editor.cursor);
}
