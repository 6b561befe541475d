#include "editor/state/status_tip.h"

#include "editor/state/editor_program.h"

bool IsSentence(std::string_view tip) {
    // What tells of objects has lines, and is glanced at.
    return tip.ends_with('.') && tip.find('\n') == tip.npos;
}

void EndSentence(EditorProgram& program) {
    std::string& tip = program.statusTip.statusTipText;
    if (IsSentence(tip)) {
        HideStatusTip(program);
        tip.clear(); // another tip of the window is none of ours
    }
}
