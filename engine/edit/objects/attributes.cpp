#include "engine/edit/objects/attributes.h"

Outcome SetObjectAttribute(Edit& edit, int status) {
    JournalCommandInt(edit, "ATTR", status);
    return ChangeMeshes(edit, CurrentTarget(edit.scene),
                        [&](Object3D& mesh) { mesh.status = status; });
}

Outcome SetObjectEnvMapping(Edit& edit, bool isOn) {
    JournalCommandInt(edit, "ENV", isOn ? 1 : 0);
    return ChangeMeshes(edit, CurrentTarget(edit.scene),
                        [&](Object3D& mesh) { mesh.envMapped = isOn; });
}
