#include "engine/edit/lighting/lamps.h"

#include <map>

#include "engine/edit/core/instances.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/objects/line_words.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_places.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

std::string JournalPoint(const Vec3& point) {
    return JournalNumber(point.x) + " " + JournalNumber(point.y) + " " + JournalNumber(point.z);
}

std::string LineOfLamp(Edit& edit, const CarriedLamp& lamp) {
    const Vec3 colour = CurrentLightColour(edit.scene);
    const bool isMap = lamp.kind == "SPOTMAP";
    return Joined("INIT : ", lamp.kind, isMap ? "" : " ", lamp.place, " ", FormatFixed(colour.x, 2),
                  " ", FormatFixed(colour.y, 2), " ", FormatFixed(colour.z, 2),
                  isMap ? Joined(" RAD 1.0 NT ", lamp.texture) : "", " RANGE 16.0 ",
                  lamp.lowDetail ? "LOWD" : "MEDIUMD", " PENUMBRA2");
}

void ReplaceLights(Object3D& mesh, const std::string& line) {
    std::string text;
    for (size_t begin = 0; begin < mesh.objectText.size();) {
        const size_t end = std::min(mesh.objectText.find('\n', begin), mesh.objectText.size());
        const std::string old = mesh.objectText.substr(begin, end - begin);
        if (!old.empty() && ReadLightTags(mesh, old).empty()) {
            text += old + "\n";
        }
        begin = end + 1;
    }
    mesh.objectText = text + line;
}

// ---- Highlights

// From the light to the middle of an edge, which counts from the origin. Nothing: the object has no
// such light.
std::optional<Vec3> RaysAt(const SceneRecord& scene, const Object3D& mesh, HighlightLight light,
                           const Vec3& middle, const Vec3& origin) {
    if (light == HighlightLight::Daylight) {
        return scene.lightDirection;
    }
    const int number = mesh.secondLightSlots[light == HighlightLight::Nearest ? 0 : 1];
    if (!IsSceneLight(scene, number)) {
        return std::nullopt;
    }
    Vec3 rays = middle - (scene.lights[number].fixed.position - origin);
    Vec3Normalize(rays);
    return rays;
}

struct FinEdge {
    int a = 0, b = 0;
    int face = 0, otherFace = -1;
};

// Faces that touch share an edge, whether they share its vertices or not.
std::vector<FinEdge> EdgesOfSelected(const Object3D& mesh) {
    const bool selectsAll = !HasSelectedFaces(mesh);
    const std::vector<int> places = FindVertexPlaces(mesh);
    std::map<std::pair<int, int>, FinEdge> edges;
    for (int i = 0; i < FaceCount(mesh); i++) {
        const ObjectFace& face = mesh.faces[i];
        for (int corner = 0; corner < 3 && (selectsAll || face.mark == 1); corner++) {
            const int a = Corner(face, corner), b = Corner(face, (corner + 1) % 3);
            const auto [found, isNew] =
                edges.try_emplace(std::minmax(places[a], places[b]), FinEdge{a, b, i, -1});
            if (!isNew) {
                found->second.otherFace = i;
            }
        }
    }
    std::vector<FinEdge> list;
    for (const auto& [ends, edge] : edges) {
        list.push_back(edge);
    }
    return list;
}

// The calculated vertices count from the origin, and so do the fins. Null: no edge parts light from
// shade.
std::unique_ptr<Object3D> BuildHighlightFins(const SceneRecord& scene, const Object3D& source,
                                             HighlightLight light, float length,
                                             const Vec3& origin) {
    std::vector<std::array<Vec3, 4>> fins;
    for (const FinEdge& edge : EdgesOfSelected(source)) {
        const Vec3 &a = source.vertices[edge.a].calcPosition,
                   &b = source.vertices[edge.b].calcPosition;
        const std::optional<Vec3> rays = RaysAt(scene, source, light, (a + b) * 0.5f, origin);
        if (!rays) {
            continue;
        }
        const Vec3& normal = source.faces[edge.face].calcNormal;
        const Vec3 other = edge.otherFace >= 0 ? source.faces[edge.otherFace].calcNormal : -normal;
        const float lit = Vec3Dot(*rays, normal);
        if (Vec3Dot(*rays, other) * lit < 0) {
            const Vec3 &first = lit >= 0 ? a : b, &second = lit >= 0 ? b : a;
            fins.push_back({first, second, second + *rays * length, first + *rays * length});
        }
    }
    if (fins.empty()) {
        return nullptr;
    }
    constexpr std::array<Vec2, 4> maps = {Vec2{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    auto highlight = std::make_unique<Object3D>();
    const int count = static_cast<int>(fins.size());
    AllocateVerticesAndFaces(*highlight, 4 * count, 2 * count);
    for (int i = 0; i < count; i++) {
        for (int corner = 0; corner < 4; corner++) {
            ObjectVertex& vertex = highlight->vertices[4 * i + corner];
            SetPosition(vertex, fins[i][corner]);
            vertex.u = maps[corner].x;
            vertex.v = maps[corner].y;
        }
        SetFaceIndices(highlight->faces[2 * i], 4 * i, 4 * i + 1, 4 * i + 2);
        SetFaceIndices(highlight->faces[2 * i + 1], 4 * i, 4 * i + 2, 4 * i + 3);
    }
    for (ObjectFace& face : highlight->faces) {
        face.ref = 1;
    }
    ComputeVertexNormals(*highlight);
    highlight->name = "HIGHLIGHT";
    return highlight;
}

} // namespace

Outcome SetLampParameters(Edit& edit, int number, const KeptLight& parameters) {
    SceneRecord& scene = edit.scene;
    if (!IsSceneLight(scene, number)) {
        return NothingToDo();
    }
    KeptLight& lamp = scene.lights[number];
    const Vec3 position = lamp.fixed.position;
    lamp = parameters;
    lamp.fixed.position = position;
    const DeviceLight& light = lamp.fixed;
    JournalLine(edit,
                Joined("ADDLIGHT ", number, " POSITION ", JournalPoint(position), " COLOR ",
                       JournalPoint(light.color), " AR ", JournalNumber(light.attenuation), " ",
                       JournalNumber(light.range), " FO ", JournalNumber(lamp.interiorPenumbra)) +
                    (lamp.shadowMapClass != 0 ? Joined(" DETAIL ", lamp.shadowMapClass) : "") +
                    WordIf(light.shadowSetting == 0, "NOSHADOW"));
    return Done();
}

Outcome SetCarriedLamp(Edit& edit, const CarriedLamp& lamp) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> objects = Targets(scene);
    if (objects.empty() || !objects.front().added) {
        return NothingToDo();
    }
    const std::string line = LineOfLamp(edit, lamp);
    for (const ObjectRef object : objects) {
        ReplaceLights(ObjectOf(scene, object), line);
    }
    ParseAllNameTags(scene);
    return Done();
}

Outcome GenerateHighlight(Edit& edit, HighlightLight light, float length) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || !current->added) {
        return NothingToDo();
    }
    Object3D& source = ObjectOf(edit.scene, *current);
    const std::unique_ptr<Object3D> shown = CopyOfShown(edit.scene, *current);
    shown->secondLightSlots = source.secondLightSlots; // by its place
    if (IsInstance(edit.scene, *current)) {
        ResetFaceMarks(*shown); // what is selected in its source
    }
    const Vec3 origin = OriginFor(StandingPosition(*shown));
    StandAbout(*shown, origin);
    TransformObjectVertices(*shown);
    std::unique_ptr<Object3D> highlight =
        BuildHighlightFins(edit.scene, *shown, light, length, origin);
    if (highlight == nullptr) {
        return Refused("No edge of the object lies between light and shade.");
    }
    ResetFaceMarks(source);
    PutObject(*highlight, {origin, {}});
    ResetFaceMarks(*highlight);
    return AddNewObject(edit.scene, true, std::move(highlight)) ? Done() : TooManyObjects(true);
}
