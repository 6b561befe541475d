// The names of objects, and objects by their names.

#include <cctype>

#include "engine/game/thread_shares.h"
#include "engine/mesh/object3d.h"
#include "engine/scriptapi/objects/shown_meshes.h"
#include "platform/basics/utf8.h"

namespace {

constexpr Table world = Table::World, added = Table::Added;

// What the last search of each table has found.
struct NameCursors {
    int worldNameCursor = -1, addedNameCursor = -1;
};

template <Table table>
constexpr ObjectFinder objectAt = table == added ? AddedObjectAt : WorldObjectAt;

// An empty table is an error to some of these functions.
int32_t ReportNoMatch(const ScriptCall& call, Table table, std::string_view name) {
    return call.Fail((table == added ? "No Added matching [" : "No World matching [") +
                     std::string(name) + "]");
}

template <ObjectFinder find>
int32_t GetName(ScriptCall& call) {
    if (const Object3D* object = find(call, 0)) {
        call.SetText(1, ToScriptText(object->name));
    }
    return 0;
}

template <Table table>
int32_t GetNameIfAny(ScriptCall& call) {
    if (ObjectCount(CurrentScene(call), table) == 0) {
        return call.Fail(table == added ? "No Added matching." : "No World matching");
    }
    return GetName<objectAt<table>>(call);
}

template <Table table>
int32_t HasName(ScriptCall& call) {
    const Object3D* object = objectAt<table>(call, 0);
    return object != nullptr && object->name == ToUtf8(call.Text(1));
}

template <Table table>
int32_t NameContains(ScriptCall& call) {
    if (ObjectCount(CurrentScene(call), table) == 0) {
        return ReportNoMatch(call, table, call.Text(1));
    }
    const Object3D* object = objectAt<table>(call, 0);
    return object != nullptr && object->name.find(ToUtf8(call.Text(1))) != std::string::npos;
}

template <Table table, bool goesOn>
int32_t FindByName(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const int count = ObjectCount(scene, table);
    const std::string name = ToUtf8(call.Text(0));
    if (goesOn && table == added && count == 0) {
        return ReportNoMatch(call, table, name);
    }
    NameCursors& cursors = ThreadShare<NameCursors>(call);
    int& cursor = table == added ? cursors.addedNameCursor : cursors.worldNameCursor;
    int index = goesOn ? cursor + 1 : 0;
    while (index < count && ObjectOf(scene, table, index).name != name) {
        index++;
    }
    return cursor = index < count ? index : -1;
}

// "DOOR3" doesn't stand in "DOOR35".
bool HoldsKey(std::string_view text, std::string_view key) {
    for (size_t at = text.find(key); at != std::string_view::npos; at = text.find(key, at + 1)) {
        const size_t end = at + key.size();
        if (end == text.size() || std::isdigit(static_cast<unsigned char>(text[end])) == 0) {
            return true;
        }
    }
    return false;
}

int32_t FindTagMarker(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    const std::string key = ToUtf8(call.Text(0)) + std::to_string(call.Int(1));
    for (int i = AddedObjectCount(scene) - 1; i >= 0; i--) {
        const Object3D& object = *scene.addedObjects[i];
        if (object.name == "TAG" && object.objectText.size() > 1 &&
            HoldsKey(object.objectText, key)) {
            return i;
        }
    }
    return -1;
}

// Old games give objects texts that nothing shows.
template <ObjectFinder find>
int32_t AcceptText(ScriptCall& call) {
    find(call, 0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"nameWorld", GetName<FindWorldObject>},
    {"nameAdded", GetName<FindAddedObject>},
    {"getWOName", GetNameIfAny<world>},
    {"getWOAddedName", GetNameIfAny<added>},
    {"checkWOName", HasName<world>},
    {"checkWOAddedName", HasName<added>},
    {"checkMatchWOName", NameContains<world>},
    {"checkMatchWOAddedName", NameContains<added>},
    {"getWOByName", FindByName<world, false>},
    {"getWOAddedByName", FindByName<added, false>},
    {"getWOByNameNext", FindByName<world, true>},
    {"getWOAddedByNameNext", FindByName<added, true>},
    {"getAddedTag", FindTagMarker},
    {"setObjectText", AcceptText<WorldObjectAt>},
    {"setObjectAddedText", AcceptText<FindAddedObject>},
};

} // namespace

void BindObjectsObjectNameFunctions(Session& session) {
    BindHandlers(session, handlers);
}
