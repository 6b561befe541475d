#include "engine/edit/meshes/part_tags.h"

#include <algorithm>
#include <string>
#include <utility>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/workbench.h"
#include "engine/mesh/face_tags.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"

namespace {

// Null: there is none.
Object3D* CurrentMesh(Edit& edit) {
    const std::optional<ObjectRef> object = CurrentObject(edit.scene);
    return object ? &ObjectOf(edit.scene, *object) : nullptr;
}

bool IsBelow(int index, int count) {
    return index >= 0 && index < count;
}

constexpr size_t longestLine = 8000;

using PartMarks = std::vector<char>;

PartMarks MarksOf(const Object3D& mesh, TaggedParts parts) {
    PartMarks marks;
    if (parts == TaggedParts::Vertices) {
        for (const ObjectVertex& vertex : mesh.vertices) {
            marks.push_back(vertex.keyFlag != 0 ? 1 : 0);
        }
    } else {
        for (const ObjectFace& face : mesh.faces) {
            marks.push_back(face.mark != 0 ? 1 : 0);
        }
    }
    return marks;
}

// What selections leave in the project beside the marks.
struct WorkingFields {
    std::vector<int> faceTags;
    std::vector<int16_t> vertexGroups;
};

WorkingFields WorkingFieldsOf(const Object3D& mesh) {
    WorkingFields fields;
    for (const ObjectFace& face : mesh.faces) {
        fields.faceTags.push_back(face.tag);
    }
    for (const ObjectVertex& vertex : mesh.vertices) {
        fields.vertexGroups.push_back(vertex.group);
    }
    return fields;
}

void PutBack(Object3D& mesh, const WorkingFields& fields) {
    if (fields.faceTags.size() != mesh.faces.size() ||
        fields.vertexGroups.size() != mesh.vertices.size()) {
        return;
    }
    for (int i = 0; i < FaceCount(mesh); i++) {
        mesh.faces[i].tag = fields.faceTags[i];
    }
    for (int i = 0; i < VertexCount(mesh); i++) {
        mesh.vertices[i].group = fields.vertexGroups[i];
    }
}

void JournalMarks(Edit& edit, TaggedParts parts, const PartMarks& marks) {
    const std::string phrase =
        parts == TaggedParts::Faces ? "SELECTION FACES" : "SELECTION VERTICES";
    std::string line = phrase;
    const int count = static_cast<int>(marks.size());
    for (int first = 0; first < count; first++) {
        if (marks[first] == 0) {
            continue;
        }
        int last = first;
        while (last + 1 < count && marks[last + 1] != 0) {
            last++;
        }
        if (line.size() > longestLine) {
            JournalLine(edit, line);
            line = phrase + " ADD";
        }
        line += ' ' + std::to_string(first) + (last > first ? '-' + std::to_string(last) : "");
        first = last;
    }
    JournalLine(edit, line);
}

} // namespace

Outcome TagParts(Edit& edit, std::span<const int> parts) {
    Object3D* mesh = CurrentMesh(edit);
    if (mesh == nullptr) {
        return NothingToDo();
    }
    for (const int part : parts) {
        if (edit.scene.vertexSelectMode && IsBelow(part, VertexCount(*mesh))) {
            mesh->vertices[part].keyFlag = 1;
        }
        if (edit.scene.faceSelectMode && IsBelow(part, FaceCount(*mesh))) {
            mesh->faces[part].mark = 1;
        }
    }
    mesh->changed = true;
    return Done();
}

Outcome UntagParts(Edit& edit, std::span<const int> parts) {
    Object3D* mesh = CurrentMesh(edit);
    if (mesh == nullptr) {
        return NothingToDo();
    }
    for (const int part : parts) {
        if (edit.scene.faceSelectMode && IsBelow(part, FaceCount(*mesh))) {
            mesh->faces[part].mark = 0;
        }
    }
    mesh->changed = true;
    return Done();
}

Outcome TagAllParts(Edit& edit) {
    Object3D* mesh = CurrentMesh(edit);
    if (mesh == nullptr) {
        return NothingToDo();
    }
    for (ObjectVertex& vertex : mesh->vertices) {
        vertex.keyFlag = edit.scene.vertexSelectMode ? 1 : vertex.keyFlag;
    }
    for (ObjectFace& face : mesh->faces) {
        face.mark = edit.scene.faceSelectMode ? 1 : face.mark;
    }
    mesh->changed = true;
    return Done();
}

Outcome TagConnectedPart(Edit& edit, int face, bool welded) {
    Object3D* mesh = CurrentMesh(edit);
    if (mesh == nullptr || !IsBelow(face, FaceCount(*mesh))) {
        return NothingToDo();
    }
    if (welded) {
        BuildFaceNeighboursWelded(*mesh);
    } else {
        BuildFaceNeighbours(*mesh);
    }
    for (ObjectFace& other : mesh->faces) {
        other.tag = 0;
    }
    TagFacesRecursive(*mesh, face, face, 1);
    for (ObjectFace& other : mesh->faces) {
        other.mark = other.tag != 0 ? 1 : other.mark;
    }
    mesh->changed = true;
    return Done();
}

void SelectVerticesOfFaces(Object3D& mesh) {
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 0;
    }
    for (const ObjectFace& face : mesh.faces) {
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            mesh.vertices[vertex].keyFlag |= face.mark != 0 ? 1 : 0;
        }
    }
}

void SelectFacesOfVertices(Object3D& mesh) {
    const auto isMarked = [&](int vertex) { return mesh.vertices[vertex].keyFlag != 0; };
    for (ObjectFace& face : mesh.faces) {
        face.mark = isMarked(face.n0) || isMarked(face.n1) || isMarked(face.n2) ? 1 : 0;
    }
}

Outcome TogglePartSelection(Edit& edit, TaggedParts parts, bool keepsMarks) {
    SceneRecord& scene = edit.scene;
    const bool selectsFaces = parts == TaggedParts::Faces;
    bool& mode = selectsFaces ? scene.faceSelectMode : scene.vertexSelectMode;
    bool& otherMode = selectsFaces ? scene.vertexSelectMode : scene.faceSelectMode;
    const bool takesOver = std::exchange(otherMode, false);
    mode = takesOver || !mode;
    edit.bench.shares.Get<ExtrudedFaces>() = {};
    Object3D* mesh = CurrentMesh(edit);
    if (mesh != nullptr && takesOver && !keepsMarks && !scene.multiSelectMode) {
        (selectsFaces ? SelectFacesOfVertices : SelectVerticesOfFaces)(*mesh);
        mesh->changed = true;
    }
    JournalLine(edit, std::string(selectsFaces ? "FACES SELECT" : "VERTICES SELECT") +
                          (keepsMarks ? " SHIFT" : ""));
    return Done(!mode ? "" : selectsFaces ? "SELECT FACES" : "SELECT VERTICES");
}

void JournalSelection(Edit& edit, TaggedParts parts, std::string_view word) {
    const Object3D* mesh = CurrentMesh(edit);
    if (mesh == nullptr) {
        return;
    }
    std::string line(word);
    const auto add = [&](int index) {
        if (line.size() > longestLine) {
            JournalLine(edit, line);
            line = word;
        }
        line += ' ' + std::to_string(index);
    };
    for (int i = 0; parts == TaggedParts::Vertices && i < VertexCount(*mesh); i++) {
        if (mesh->vertices[i].keyFlag != 0) {
            add(i);
        }
    }
    for (int i = 0; parts == TaggedParts::Faces && i < FaceCount(*mesh); i++) {
        if (mesh->faces[i].mark != 0) {
            add(i);
        }
    }
    JournalLine(edit, line);
}

Outcome SelectParts(Edit& edit, const Operation& select) {
    Object3D* const mesh = CurrentMesh(edit);
    if (Outcome checked = CheckOwnMeshes(edit.scene, CurrentTarget(edit.scene));
        mesh != nullptr && !IsDone(checked)) {
        return checked;
    }
    if (edit.journal == nullptr || mesh == nullptr) {
        return select(edit);
    }
    const auto journalNow = [lines = edit.journal->size(), fields = WorkingFieldsOf(*mesh),
                             faces = MarksOf(*mesh, TaggedParts::Faces),
                             vertices = MarksOf(*mesh, TaggedParts::Vertices)](
                                Edit& later, const Outcome& outcome) {
        Object3D* const selected = CurrentMesh(later);
        if (selected == nullptr || later.journal->size() != lines) {
            return outcome;
        }
        PutBack(*selected, fields);
        // The mode is that of the last line.
        const bool selectsVertices = later.scene.vertexSelectMode;
        const TaggedParts active = selectsVertices ? TaggedParts::Vertices : TaggedParts::Faces;
        const TaggedParts other = selectsVertices ? TaggedParts::Faces : TaggedParts::Vertices;
        const PartMarks others = MarksOf(*selected, other);
        if (others != (selectsVertices ? faces : vertices)) {
            JournalMarks(later, other, others);
        }
        JournalMarks(later, active, MarksOf(*selected, active));
        if (!selectsVertices && !later.scene.faceSelectMode) {
            JournalLine(later, "SELECTION OBJECTS");
        }
        return outcome;
    };
    return Then(edit, select(edit), journalNow);
}

Outcome SetPartSelection(Edit& edit, TaggedParts parts, std::span<const std::string> list,
                         bool adds) {
    Object3D* const mesh = CurrentMesh(edit);
    if (mesh == nullptr) {
        return NothingToDo();
    }
    const bool takesFaces = parts == TaggedParts::Faces;
    PartMarks marks = adds ? MarksOf(*mesh, parts)
                           : PartMarks(takesFaces ? mesh->faces.size() : mesh->vertices.size());
    const int count = static_cast<int>(marks.size());
    for (const std::string_view word : list) {
        const size_t dash = word.find('-', 1);
        const int first = ParseInt(word.substr(0, dash), -1);
        const int last = dash == word.npos ? first : ParseInt(word.substr(dash + 1), -1);
        for (int i = std::max(first, 0); first >= 0 && i <= std::min(last, count - 1); i++) {
            marks[i] = 1;
        }
    }
    for (int i = 0; i < count; i++) {
        if (takesFaces) {
            mesh->faces[i].mark = marks[i];
        } else {
            mesh->vertices[i].keyFlag = marks[i];
        }
    }
    mesh->changed = true;
    edit.scene.faceSelectMode = takesFaces;
    edit.scene.vertexSelectMode = !takesFaces;
    return Done();
}

Outcome SelectWholeObjects(Edit& edit) {
    edit.scene.faceSelectMode = edit.scene.vertexSelectMode = false;
    return Done();
}
