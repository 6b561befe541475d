#include "engine/edit/objects/script_lines.h"

#include "engine/edit/objects/naming.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/text_scan.h"

namespace {

constexpr std::string_view lineEnd = "\r\n";

void AppendLine(Object3D& mesh, std::string_view line) {
    if (!mesh.objectText.empty() && !mesh.objectText.ends_with('\n')) {
        mesh.objectText += lineEnd;
    }
    mesh.objectText += line;
}

// Null: added objects aren't edited, or there is none.
Object3D* CurrentAddedMesh(SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current && current->added ? &ObjectOf(scene, *current) : nullptr;
}

Outcome AddLine(Edit& edit, const std::string& line) {
    Object3D* mesh = CurrentAddedMesh(edit.scene);
    if (mesh == nullptr) {
        return NothingToDo();
    }
    AppendLine(*mesh, line);
    return Done();
}

// False: it has no such line.
bool RemoveLine(std::string& text, std::string_view wanted) {
    size_t position = 0;
    while (true) {
        const size_t start = position;
        const std::optional<std::string_view> line = NextTextLine(text, position);
        if (!line) {
            return false;
        }
        if (line->substr(0, line->find('\r')) == wanted) {
            text.erase(start, position - start);
            return true;
        }
    }
}

} // namespace

Outcome AddPhysicsLine(Edit& edit, const PhysicsLine& line) {
    const Object3D* mesh = CurrentAddedMesh(edit.scene);
    const std::optional<ObjectRef> second = SecondObject(edit.scene);
    if (mesh == nullptr || (line.toSecond && (!second || second == CurrentObject(edit.scene)))) {
        return NothingToDo();
    }
    std::string text = "INIT : ";
    text += line.toSecond ? "[" + std::to_string(second->index) + "] D" : "S";
    text += std::string(line.word) + (line.isSpring ? " (1.0) (" : " (");
    for (int i = 0; i < VertexCount(*mesh); i++) {
        if (mesh->vertices[i].keyFlag != 0) {
            text += " " + std::to_string(i);
        }
    }
    return AddLine(edit, text + ")");
}

Outcome AddSelectionContext(Edit& edit) {
    std::string numbers;
    for (const ObjectRef object : MarkedObjects(edit.scene)) {
        numbers += (numbers.empty() ? "" : " ") + std::to_string(object.index);
    }
    return AddLine(edit, "INIT : CONTEXT (" + numbers + ")" + std::string(lineEnd));
}

Outcome AddDeformableLine(Edit& edit, bool inWind) {
    return AddLine(edit, inWind ? "INIT : DYNAMIC ATTACHMENT WIND" : "INIT : DYNAMIC ATTACHMENT");
}

Outcome SetBlockingScript(Edit& edit) {
    const std::vector<ObjectRef> targets = Targets(edit.scene);
    if (!edit.scene.editTargetAdded || targets.empty()) {
        return NothingToDo();
    }
    for (const ObjectRef object : targets) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        if (mesh.name != "TAG") {
            mesh.objectText = "INIT : SET BLOCKING" + std::string(lineEnd) + mesh.objectText;
        }
    }
    return Done("SET SCRIPT");
}

Outcome AddDrawingWord(Edit& edit, std::string_view word) {
    const std::vector<ObjectRef> object = SingleTarget(edit.scene);
    if (object.empty() || !object.front().added) {
        return NothingToDo();
    }
    std::string& text = ObjectOf(edit.scene, object.front()).objectText;
    RemoveLine(text, word);
    AppendLine(ObjectOf(edit.scene, object.front()), word);
    text += lineEnd;
    JournalLine(edit, word);
    return Done();
}

Outcome ToggleDrawFlat(Edit& edit) {
    constexpr std::string_view word = "DRAWFLAT";
    const std::vector<ObjectRef> targets = Targets(edit.scene);
    for (const ObjectRef object : targets) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        if (!RemoveLine(mesh.objectText, word)) {
            AppendLine(mesh, word);
            mesh.objectText += lineEnd;
        }
    }
    return targets.empty() ? NothingToDo() : Done("TOGGLE DRAW FLAT");
}

Outcome AddTextToObjects(Edit& edit, std::string_view text) {
    const std::vector<ObjectRef> targets = Targets(edit.scene);
    if (!edit.scene.editTargetAdded || targets.empty()) {
        return NothingToDo();
    }
    for (const ObjectRef object : targets) {
        Object3D& mesh = ObjectOf(edit.scene, object);
        if (mesh.objectText.find(text) == std::string::npos) {
            AppendLine(mesh, text);
            mesh.objectText += lineEnd;
        }
    }
    return Done();
}

Outcome AppendLineToObjects(Edit& edit, std::string_view line) {
    const std::vector<ObjectRef> targets = Targets(edit.scene);
    if (!edit.scene.editTargetAdded || targets.empty()) {
        return NothingToDo();
    }
    for (const ObjectRef object : targets) {
        AppendLine(ObjectOf(edit.scene, object), line);
    }
    return Done();
}

Outcome ResetObjectTexts(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> targets = Targets(scene);
    if (!scene.editTargetAdded || targets.empty()) {
        return NothingToDo();
    }
    for (const ObjectRef object : targets) {
        Object3D& mesh = ObjectOf(scene, object);
        if (scene.multiSelectMode || mesh.name != "TAG") {
            const int source = SourceOfInstance(scene, object.index);
            mesh.objectText = source >= 0 ? SourceLine(scene, source) : "";
        }
    }
    ParseAllNameTags(scene);
    return Done("RESET SCRIPT");
}
