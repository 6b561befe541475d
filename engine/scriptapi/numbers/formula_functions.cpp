// The functions that games share with the language of formulas: comparisons, waves, and what lies
// inside the objects of the scene.

#include <algorithm>

#include "engine/runtime/formulas/formula_language.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/calculated_places.h"

namespace {

constexpr char added[] = "Added", world[] = "World", scene[] = "Scene";

// What the test reads must be awake; -1: all.
void AwakeTested(SceneRecord& main, bool isAdded, int tested) {
    for (ObjectRef object = {isAdded, std::max(tested, 0)}; ObjectExists(main, object);
         object.index++) {
        MeshOf(main, object);
        if (tested >= 0) {
            return;
        }
    }
}

// The objects of the main scene, where they stood when the frame began.
template <const char* name>
float TestObjects(ScriptCall& call) {
    static const ScriptFloatHandler test = FormulaFunction(name);
    SceneRecord& main = *call.session->scenes->mainScene;
    if (name != added) {
        AwakeTested(main, false, name == world ? call.Int(3) : -1);
    }
    if (name != world) {
        AwakeTested(main, true, name == added ? call.Int(3) : -1);
    }
    UseCalculatedPlaces(*call.session, main);
    const FormulaSubjects subjects = {.objects = &main};
    const UseFormulaSubjects use(subjects);
    return test(call);
}

constexpr ScriptHandler objectHandlers[] = {
    {added, TestObjects<added>}, {world, TestObjects<world>}, {scene, TestObjects<scene>}};

constexpr std::string_view sharedNames[] = {"sup",  "inf",  "interval", "tanh",       "sinh",
                                            "cosh", "fact", "exp",      "log",        "floor",
                                            "pow",  "inv",  "square",   "triangular", "dirac"};

} // namespace

void BindNumbersFormulaFunctions(Session& session) {
    for (const std::string_view name : sharedNames) {
        BindHandlers(session, {{ScriptHandler(name, FormulaFunction(name))}}, Gate::Free);
    }
    BindHandlers(session, {{ScriptHandler("modf", FormulaFunction("mod"))}}, Gate::Free);
    BindHandlers(session, objectHandlers);
    AddGameHook(session, GameMoment::BeforeLoop, UpdateCalculatedPlaces);
}
