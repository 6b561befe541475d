// Questions about the tag text of an added object, and about its line of conditions and actions
// that gotoLabel or setLine chose.

#include "engine/game/rule_lines.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "platform/basics/text_scan.h"
#include "platform/basics/utf8.h"

namespace {

std::optional<std::string>& CurrentLine(const ScriptCall& call) {
    return SessionShare<RuleLines>(call).currentLine;
}

bool Contains(std::string_view text, const ScriptCall& call, int argument) {
    return text.find(ToUtf8(call.Text(argument))) != std::string_view::npos;
}

int32_t CountLines(ScriptCall& call) {
    const int object = SessionShare<RuleLines>(call).scriptAdded;
    const SceneRecord& scene = CurrentScene(call);
    if (!IsAddedObject(scene, object)) {
        return -1;
    }
    int count = 0;
    for (size_t position = 0; NextTextLine(scene.addedObjects[object]->objectText, position);) {
        count++;
    }
    return count;
}

int32_t SetLine(ScriptCall& call) {
    RuleLines& rules = SessionShare<RuleLines>(call);
    const SceneRecord& scene = CurrentScene(call);
    if (!IsAddedObject(scene, rules.scriptAdded)) {
        return 0;
    }
    const std::string& text = scene.addedObjects[rules.scriptAdded]->objectText;
    size_t position = 0;
    for (int number = 0; const auto line = NextTextLine(text, position); number++) {
        if (number == call.Int(0)) {
            SetCurrentRuleLine(rules, number, *line);
            return number + 1;
        }
    }
    rules.currentLineNumber = std::min(call.Int(0), -1);
    rules.currentLine.reset();
    return 0;
}

int32_t TestLine(ScriptCall& call) {
    return CurrentLine(call) && Contains(*CurrentLine(call), call, 0);
}

// Afterwards the line holds only its conditions, until it is chosen again; games may count on it.
template <bool ofActions>
int32_t TestSide(ScriptCall& call) {
    std::optional<std::string>& line = CurrentLine(call);
    const size_t colon = line ? line->find(':') : std::string::npos;
    if (colon == std::string::npos) {
        return 0;
    }
    const std::string actions = line->substr(colon + 1);
    line->resize(colon);
    return Contains(ofActions ? actions : *line, call, 0);
}

int32_t GetSides(ScriptCall& call) {
    if (const std::optional<std::string>& line = CurrentLine(call)) {
        const size_t colon = line->find(':');
        call.SetText(0, ToScriptText(line->substr(0, colon)));
        call.SetText(1,
                     colon != std::string::npos ? ToScriptText(line->substr(colon + 1)) : "NONE");
    }
    return 0;
}

int32_t TestWholeText(ScriptCall& call) {
    const Object3D* object = FindAddedObject(call, 0);
    return object != nullptr && object->objectText.size() > 1 &&
           Contains(object->objectText, call, 1);
}

constexpr ScriptHandler handlers[] = {
    {"getNbLine", CountLines},
    {"setLine", SetLine},
    {"testString", TestLine},
    {"testStringCondition", TestSide<false>},
    {"testStringAction", TestSide<true>},
    {"getStringsActionCondition", GetSides},
    {"testStringScript", TestWholeText},
};

} // namespace

void BindTextsRuleTextFunctions(Session& session) {
    BindHandlers(session, handlers);
}
