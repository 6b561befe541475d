// Arrays of lists of ints.

#include "engine/game/linked_lists.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/memory/element_runs.h"

namespace {

std::vector<IntList>* FindArray(const ScriptCall& call) {
    return FindElement(call, 0, RunShare<LinkedListArrays>(call).arrays);
}

int32_t AllocateLists(ScriptCall& call) {
    std::vector<IntList>* array = FindArray(call);
    if (array == nullptr || !CheckIndex(call, 1, mostListsOfArray + 1)) {
        return -1;
    }
    *array = std::vector<IntList>(call.Int(1));
    return 0;
}

int32_t FreeLists(ScriptCall& call) {
    std::vector<IntList>* array = FindArray(call);
    if (array == nullptr) {
        return -1;
    }
    *array = std::vector<IntList>();
    return 0;
}

// Runs the operation on the list that the first two arguments number. A list that doesn't exist is
// only an error after a debug compile.
template <int32_t (*operation)(ScriptCall&, IntList&), int32_t withoutList = 0>
int32_t OnList(ScriptCall& call) {
    std::vector<IntList>* array = FindArray(call);
    if (array == nullptr) {
        return -1;
    }
    if (IntList* list = ElementAt(call, 1, *array)) {
        return operation(call, *list);
    }
    return call.context.state.debugMode
               ? call.Fail("Error indices [" + std::to_string(call.Int(1)) + "]")
               : withoutList;
}

int32_t Append(ScriptCall& call, IntList& list) {
    if (list.size() == mostValuesOfList) {
        return call.Fail("More than " + std::to_string(mostValuesOfList) + " values in a list.");
    }
    list.push_back(call.Int(2));
    return 0;
}

int32_t Clear(ScriptCall&, IntList& list) {
    list.clear();
    return 0;
}

int32_t PositionOf(ScriptCall& call, IntList& list) {
    const auto found = std::ranges::find(list, call.Int(2));
    return found != list.end() ? static_cast<int32_t>(found - list.begin()) : -1;
}

int32_t RemoveAt(IntList& list, int position) {
    if (position >= 0 && position < std::ssize(list)) {
        list.erase(list.begin() + position);
    }
    return -1;
}

int32_t RemoveValue(ScriptCall& call, IntList& list) {
    return RemoveAt(list, PositionOf(call, list));
}

int32_t RemovePosition(ScriptCall& call, IntList& list) {
    return RemoveAt(list, call.Int(2));
}

int32_t Length(ScriptCall&, IntList& list) {
    return static_cast<int32_t>(list.size());
}

int32_t ValueAt(ScriptCall& call, IntList& list) {
    return list.empty() ? 0 : list[std::clamp(call.Int(2), 0, Length(call, list) - 1)];
}

template <ScriptValue (*variable)(const ScriptCall&, int), bool hasOffset>
int32_t Dump(ScriptCall& call, IntList& list) {
    if (const ScriptValue target = variable(call, 2); target.kind == ScriptKind::IntArray) {
        CopyAtMost(RunOf(target.Ints(), hasOffset ? call.Int(3) : 0), list);
    }
    return Length(call, list);
}

constexpr ScriptHandler handlers[] = {
    {"allocateLinkedListArray", AllocateLists},
    {"freeLinkedListArray", FreeLists},
    {"addLinkedListArray", OnList<Append>},
    {"clearLinkedListArray", OnList<Clear>},
    {"delLinkedListArray", OnList<RemoveValue, -1>},
    {"delindexLinkedListArray", OnList<RemovePosition, -1>},
    {"getLinkedListArray", OnList<ValueAt>},
    {"getposLinkedListArray", OnList<PositionOf, -1>},
    {"lengthLinkedListArray", OnList<Length>},
    {"dumpLinkedListArray", OnList<Dump<NamedVariable, false>>},
    {"dumpOffsetLinkedListArray", OnList<Dump<NamedVariable, true>>},
    {"dumpLinkedListArrayPtr", OnList<Dump<NumberedVariable, false>>},
    {"dumpOffsetLinkedListArrayPtr", OnList<Dump<NumberedVariable, true>>},
};

} // namespace

void BindMemoryLinkedListFunctions(Session& session) {
    BindHandlers(session, handlers);
}
