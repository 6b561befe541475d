#include "engine/edit/banks/replacing_faces.h"

#include <algorithm>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/mesh/object_merge.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

// The place that the copies take, or why there is none.
struct Replacement {
    ObjectRef object;
    bool isInward = false;
    Mesh shape;
    std::optional<Outcome> refusal;
};

Replacement PrepareReplacement(Edit& edit, Stock stock, std::string_view noBank) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return {.refusal = NothingToDo()};
    }
    if (stock != Stock::Replicate) {
        edit.bench.banks->bankChoice = static_cast<int>(stock);
    }
    const bool isInward = IsTurnedInward(edit.scene, target.front());
    Mesh shape = CopyOfStock(edit, stock, isInward);
    if (shape == nullptr || shape->faces.empty()) {
        return {.refusal = Refused(stock == Stock::Replicate ? "You must insert a valid Replicate."
                                                             : noBank)};
    }
    return {.object = target.front(), .isInward = isInward, .shape = std::move(shape)};
}

Outcome PlaceResult(Edit& edit, ObjectRef object, Mesh mesh, std::string_view tip) {
    if (mesh == nullptr) {
        return NothingToDo();
    }
    ReplaceMesh(edit.scene, object, std::move(mesh), ShapeIs::Other);
    return Done(tip);
}

// Selected, and moved by the same bones as what it replaces.
void PrepareCopy(Object3D& copy, const Vec3& shift, const ObjectVertex& skin) {
    for (ObjectVertex& vertex : copy.vertices) {
        SetPosition(vertex, Position(vertex) + shift);
        vertex.bones = skin.bones;
        vertex.weights = skin.weights;
        vertex.tag = vertex.keyFlag = 0;
    }
    for (ObjectFace& face : copy.faces) {
        face.tag = 0;
        face.mark = 1;
    }
    copy.keys.clear();
}

constexpr std::string_view badBankMessage = "Your bank object is not valid.";
constexpr std::string_view replaceTip = "REPLACE FACE(S)";

} // namespace

Outcome ReplaceFaces(Edit& edit, Stock stock, bool keepsPlace) {
    const Replacement place =
        PrepareReplacement(edit, stock, "You must insert a valid Bank Object.");
    if (place.refusal) {
        return *place.refusal;
    }
    const Object3D& target = ObjectOf(edit.scene, place.object);
    Mesh copy = DuplicateObject3D(target);
    Vec3 middle;
    int count = 0, skin = 0;
    for (ObjectFace& face : copy->faces) {
        face.tag = face.mark != 0 ? 1 : 0;
        if (face.tag == 1) {
            const auto [a, b, c] = FaceCorners(*copy, face);
            middle += (a + b + c) * (1 / 3.0f);
            skin = face.n0;
            count++;
        }
        face.mark = 0;
    }
    if (count == 0) {
        return NoFacesSelected();
    }
    if (count == FaceCount(*copy)) {
        return Refused("Too much faces selected.");
    }
    // Parts of a body with bones are made where they belong.
    const bool staysThere = keepsPlace || SkeletonOf(edit.scene, place.object) != nullptr;
    PrepareCopy(*place.shape, staysThere ? Vec3() : middle * (1 / static_cast<float>(count)),
                copy->vertices[skin]);
    ReplaceFacesByObject(*copy, *place.shape, 0);
    return PlaceResult(edit, place.object, std::move(copy), replaceTip);
}

Outcome ReplaceFaceGroups(Edit& edit, Stock stock, const GroupReplacement& options) {
    const Replacement place = PrepareReplacement(edit, stock, badBankMessage);
    if (place.refusal) {
        return *place.refusal;
    }
    const Object3D& target = ObjectOf(edit.scene, place.object);
    Mesh result = options.asOne ? ReplaceSelectionOnOrientedBox(target, *place.shape)
                                : ReplaceFaceGroupsWithTemplate(target, *place.shape, options.fit);
    return PlaceResult(edit, place.object, std::move(result), replaceTip);
}

Outcome ReplaceQuads(Edit& edit, Stock stock, bool moveOnly) {
    if (FindStock(edit, stock) == nullptr) {
        return NothingToDo();
    }
    const Replacement place = PrepareReplacement(edit, stock, badBankMessage);
    if (place.refusal) {
        return *place.refusal;
    }
    return PlaceResult(edit, place.object,
                       ReplaceQuadsWithTemplate(ObjectOf(edit.scene, place.object), *place.shape,
                                                {place.isInward, moveOnly}),
                       replaceTip);
}

Outcome FillFaceGroups(Edit& edit, const InsideFill& options) {
    RandomCursor& random = edit.bench.shares.Get<RandomCursor>();
    FillOptions fill = {.randomSize = options.randomSize};
    if (options.byQuads) {
        const std::vector<ObjectRef> target = SingleTarget(edit.scene);
        if (target.empty()) {
            return NothingToDo();
        }
        fill.isInward = IsTurnedInward(edit.scene, target.front());
        fill.upright = options.shift;
        return PlaceResult(
            edit, target.front(),
            FillFaceGroupsWithQuads(ObjectOf(edit.scene, target.front()), fill, random),
            replaceTip);
    }
    const Replacement place = PrepareReplacement(edit, Stock::Replicate, {});
    if (place.refusal) {
        return *place.refusal;
    }
    fill.isInward = place.isInward;
    fill.spinSearch = options.shift;
    return PlaceResult(
        edit, place.object,
        FillFaceGroupsWithTemplate(ObjectOf(edit.scene, place.object), *place.shape, fill, random),
        replaceTip);
}

Outcome CarveBankDetails(Edit& edit, int bank, ReliefOptions options) {
    edit.bench.shares.Get<LastRelief>().options = options;
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    const Object3D* relief = FindStock(edit, static_cast<Stock>(bank));
    if (relief == nullptr) {
        return Refused(bankNotSetMessage);
    }
    options.isInward = IsTurnedInward(edit.scene, target.front());
    auto made = AddBankDetails(ObjectOf(edit.scene, target.front()), *relief, options);
    if (const ReliefProblem* problem = std::get_if<ReliefProblem>(&made)) {
        switch (*problem) {
            case ReliefProblem::TooManyFaces:
                return Refused("The object has more than 2,000 faces. Reduce it first.");
            case ReliefProblem::TooFineGrid:
                return Refused("The grid is too fine for this object. Choose more elements.");
            default:
                return Refused("The object of this bank has no surface, seen from above.");
        }
    }
    const std::string number = std::to_string(bank + 1);
    JournalLine(edit, "PROCEDURALBANK" + number + (options.keepsMapping ? " 1 " : " 0 ") +
                          std::to_string(options.scale) + " " + std::to_string(options.grid) + " " +
                          std::to_string(options.decal));
    return PlaceResult(edit, target.front(), std::move(std::get<Mesh>(made)),
                       "PROCEDURAL MESH WITH BANK " + number);
}
