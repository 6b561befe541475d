// Conditions and actions, tested against the lines of an added object's tag text.

#include "engine/game/rule_lines.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "platform/basics/utf8.h"

namespace {

RuleLines& RulesOf(const ScriptCall& call) {
    return SessionShare<RuleLines>(call);
}

// A full list stays as it is.
template <class Word>
int32_t Append(std::vector<Word>& words, Word word) {
    if (words.size() < maximumRuleWords) {
        words.push_back(std::move(word));
    }
    return static_cast<int32_t>(words.size());
}

int32_t AddCondition(ScriptCall& call) {
    return Append(RulesOf(call).conditions, ToUtf8(call.Text(0)));
}

int32_t AddAction(ScriptCall& call) {
    return Append(RulesOf(call).actions, {ToUtf8(call.Text(1)), call.Int(0)});
}

template <auto words>
int32_t Reset(ScriptCall& call) {
    (RulesOf(call).*words).clear();
    return 0;
}

int32_t SetScriptAdded(ScriptCall& call) {
    constexpr size_t shortestText = 2;
    const Object3D* object = FindAddedObject(call, 0);
    if (object != nullptr && object->objectText.size() >= shortestText) {
        RulesOf(call).scriptAdded = call.Int(0);
    }
    return 0;
}

int32_t GetAddedScriptTag(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    return CheckAddedObject(call, 0, scene) &&
           AddedTextHasLine(scene, call.Int(0), ToUtf8(call.Text(1)));
}

int32_t GoToLabel(ScriptCall& call) {
    RuleLines& rules = RulesOf(call);
    const SceneRecord& scene = CurrentScene(call);
    if (!IsAddedObject(scene, rules.scriptAdded)) {
        return call.Fail(noSuchAddedObject, 0);
    }
    return GotoLabel(rules, scene.addedObjects[rules.scriptAdded]->objectText,
                     ToUtf8(call.Text(0)));
}

template <int (*test)(const RuleLines&)>
int32_t Test(ScriptCall& call) {
    return test(RulesOf(call));
}

constexpr ScriptHandler handlers[] = {
    {"addCondition", AddCondition},     {"resetConditions", Reset<&RuleLines::conditions>},
    {"addAction", AddAction},           {"resetActions", Reset<&RuleLines::actions>},
    {"setScriptAdded", SetScriptAdded}, {"getAddedScriptTag", GetAddedScriptTag},
    {"gotoLabel", GoToLabel},           {"testCase", Test<TestCase>},
    {"testInit", Test<TestInit>},
};

} // namespace

void BindMachineRuleFunctions(Session& session) {
    BindHandlers(session, handlers);
    KeepForEachThread(
        session, [](Session & its) -> auto& { return SessionShare<RuleLines>(its); });
}
