#include "engine/edit/meshes/part_tags.h"

#include <string>
#include <utility>

#include "engine/mesh/face_tags.h"
#include "engine/scene/scene_record.h"

namespace {

// Null: there is none.
Object3D* CurrentMesh(Edit& edit) {
    const std::optional<ObjectRef> object = CurrentObject(edit.scene);
    return object ? &MeshOf(edit.scene, *object) : nullptr;
}

bool IsBelow(int index, int count) {
    return index >= 0 && index < count;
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
    constexpr size_t longestLine = 8000;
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
