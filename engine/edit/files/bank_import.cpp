#include "engine/edit/files/bank_import.h"

#include <algorithm>

#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/model_placing.h"
#include "engine/edit/files/model_reading.h"
#include "engine/edit/files/model_textures.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"

namespace {

Outcome FillBank(Edit& edit, int bank, std::unique_ptr<Object3D> mesh) {
    auto& banks = edit.bench.banks->bankObjects;
    if (bank < 0 || bank >= std::ssize(banks)) {
        return Refused("There is no bank " + std::to_string(bank) + ": they count from 0 to 3.");
    }
    PutObject(*mesh, {});
    banks[bank] = std::move(mesh);
    return Done();
}

} // namespace

Outcome ImportBankObjects(Edit& edit, const std::string& path, const ModelImport& model, int bank,
                          BankOrigin origin) {
    std::unique_ptr<Object3D> mesh = MergeSelectedNodes(model);
    if (mesh->vertices.empty()) {
        return NothingToDo();
    }
    AssignTextureSlots(*mesh, {}, true);
    for (ObjectVertex& vertex : mesh->vertices) {
        vertex.tag = vertex.keyFlag = 0;
    }
    for (ObjectFace& face : mesh->faces) {
        face.tag = face.mark = 0;
    }
    if (origin == BankOrigin::Centroid) {
        Vec3 centroid;
        CenterObjectOnCentroid(*mesh, centroid);
    } else if (origin == BankOrigin::Top) {
        RecenterToGroundOrTop(*mesh, true);
    }

    JournalLine(edit, "IMPORTBANK OPEN (" + path + ") " + std::to_string(bank));
    JournalSelectedNames(edit, "IMPORTBANK", model);
    JournalLine(edit, "IMPORTBANK CLOSE");
    const bool hadBones = std::ranges::any_of(
        SelectedNodes(model), [](const ModelNode* node) { return node->skeleton != nullptr; });
    return TellStoredWithout(FillBank(edit, bank, std::move(mesh)), {.bones = hadBones});
}
