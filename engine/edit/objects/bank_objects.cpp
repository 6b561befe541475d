#include "engine/edit/objects/bank_objects.h"

#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/creation.h"

Outcome StoreIntoBank(Edit& edit, int bank) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!current) {
        return NothingToDo();
    }
    // Banks hold their objects turned as rooms are.
    const Object3D& mesh = MeshOf(edit.scene, *current);
    const bool isSeenFromOutside = !current->added && mesh.status != roomStatus;
    std::unique_ptr<Object3D> copy =
        isSeenFromOutside ? DuplicateObjectFlipped(mesh) : DuplicateObject3D(mesh);
    if (isSeenFromOutside) {
        copy->status = roomStatus;
    }
    PutObject(*copy, {});
    edit.bench.banks->bankChoice = bank;
    edit.bench.banks->bankObjects[bank] = std::move(copy);
    return Done("GET FOR BANK " + std::to_string(bank + 1));
}

Outcome CreateFromBank(Edit& edit, int bank) {
    constexpr float viewDistance = 10;
    ObjectBanks& banks = *edit.bench.banks;
    banks.bankChoice = bank;
    if (banks.bankObjects[bank] == nullptr) {
        return NothingToDo();
    }
    std::unique_ptr<Object3D> mesh = DuplicateObjectFlipped(*banks.bankObjects[bank]);
    if (edit.bench.generateParameters.style != 0) {
        mesh = BevelledShape(std::move(mesh));
    }
    mesh->status = exteriorStatus;
    PutObject(*mesh, {.position = GetPrimitivePlacementPoint(edit), .rotation = {}});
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
