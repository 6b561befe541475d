#include "engine/edit/objects/bank_objects.h"

#include "engine/edit/core/instances.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/posed_copies.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/click_placing.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/duplication.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/near_copies.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_record.h"

namespace {

Outcome FillBank(Edit& edit, int bank, std::unique_ptr<Object3D> mesh) {
    ObjectBanks& banks = *edit.bench.banks;
    if (bank < 0 || bank >= std::ssize(banks.bankObjects)) {
        return Refused("There is no bank " + std::to_string(bank) + ": they count from 0 to 3.");
    }
    banks.bankChoice = bank;
    banks.bankObjects[bank] = std::move(mesh);
    return Done("GET FOR BANK " + std::to_string(bank + 1));
}

} // namespace

const Object3D* FindStock(const Edit& edit, Stock stock) {
    return stock == Stock::Replicate ? ShapeOfReplicate(edit)
                                     : edit.bench.banks->bankObjects[static_cast<int>(stock)].get();
}

std::unique_ptr<Object3D> CopyOfStock(const Edit& edit, Stock stock, bool isInward) {
    const Object3D* source = FindStock(edit, stock);
    if (source == nullptr) {
        return nullptr;
    }
    std::unique_ptr<Object3D> copy =
        isInward ? DuplicateObjectFlipped(*source) : DuplicateObject3D(*source);
    TakeBooleanSource(*copy, *source);
    if (stock == Stock::Replicate) {
        copy->objectText = edit.bench.banks->replicateObject->objectText; // not that of its source
    }
    return copy;
}

Outcome StoreIntoBank(Edit& edit, int bank) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current) {
        return NothingToDo();
    }
    const Object3D& mesh = MeshOf(edit.scene, *current);
    const bool isStoredInsideOut = IsStoredInsideOut(edit.scene, *current);
    std::unique_ptr<Object3D> copy =
        isStoredInsideOut ? DuplicateObjectFlipped(mesh) : DuplicateObject3D(mesh);
    TakeBooleanSource(*copy, mesh);
    if (isStoredInsideOut) {
        copy->status = roomStatus;
    }
    const std::string text = TextWithoutSource(ObjectOf(edit.scene, *current).objectText);
    copy->objectText = TextWithoutOthers(text);
    TakePoseOf(edit.scene, *current, *copy);
    PutCopy(*copy, {});
    JournalCommandInt(edit, "GETBANK", bank);
    const StoredWithout lacking = {.bones = SkeletonOf(edit.scene, *current) != nullptr,
                                   .glass = current->added && IsGlass(mesh),
                                   .links = copy->objectText != text};
    return TellStoredWithout(FillBank(edit, bank, std::move(copy)), lacking);
}

Outcome StoreReplicateIntoBank(Edit& edit, int bank) {
    std::unique_ptr<Object3D> copy = CopyOfStock(edit, Stock::Replicate, false);
    if (copy == nullptr) {
        return NothingToDo();
    }
    PutObject(*copy, {});
    const bool wasGlass = IsGlass(*copy);
    copy->status = roomStatus;
    return TellStoredWithout(FillBank(edit, bank, std::move(copy)), {.glass = wasGlass});
}

Outcome StoreLodIntoBank(Edit& edit, int bank) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current || !current->added) {
        return NothingToDo();
    }
    const std::unique_ptr<Object3D>& lod = MeshOf(edit.scene, *current).lod;
    if (lod == nullptr) {
        return Refused("This Additionnal does not have L.O.D.");
    }
    std::unique_ptr<Object3D> copy = DuplicateObject3D(*lod);
    copy->status = roomStatus;
    JournalCommandInt(edit, "GETBANKLOD", bank);
    return FillBank(edit, bank, std::move(copy));
}

Outcome SetBankToReplicate(Edit& edit, int bank) {
    constexpr int replicateStatus = 2;
    ObjectBanks& banks = *edit.bench.banks;
    if (banks.bankObjects[bank] == nullptr) {
        return NothingToDo();
    }
    std::unique_ptr<Object3D> copy = DuplicateObject3D(*banks.bankObjects[bank]);
    TakeBooleanSource(*copy, *banks.bankObjects[bank]);
    PutObject(*copy, {});
    copy->status = replicateStatus;
    RememberReplicate(banks, std::move(copy));
    return Done();
}

Outcome EmptyBanks(Edit& edit) {
    edit.bench.banks->bankObjects = {};
    return Done();
}

Outcome EmptyReplicates(Edit& edit) {
    edit.bench.banks->replicateObject = nullptr;
    edit.bench.banks->replicateHistory = {};
    return Done();
}

Outcome CreateFromBank(Edit& edit, int bank) {
    constexpr float viewDistance = 10;
    ObjectBanks& banks = *edit.bench.banks;
    banks.bankChoice = bank;
    if (banks.bankObjects[bank] == nullptr) {
        return NothingToDo();
    }
    std::unique_ptr<Object3D> mesh = DuplicateObjectFlipped(*banks.bankObjects[bank]);
    TakeBooleanSource(*mesh, *banks.bankObjects[bank]);
    if (edit.bench.generateParameters.style != 0) {
        mesh = BevelledShape(std::move(mesh));
    }
    mesh->status = exteriorStatus;
    PutCopy(*mesh, {.position = GetPrimitivePlacementPoint(edit), .rotation = {}});
    for (ObjectFace& face : mesh->faces) {
        face.tag = face.mark = 0;
    }
    for (ObjectVertex& vertex : mesh->vertices) {
        vertex.tag = vertex.keyFlag = 0;
    }
    if (!AddNewObject(edit.scene, false, std::move(mesh))) {
        return TooManyObjects(false);
    }
    edit.scene.orbitAngles.distance = viewDistance;
    return Done("CREATE FROM BANK " + std::to_string(bank + 1));
}
