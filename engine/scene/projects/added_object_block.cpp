#include "engine/scene/projects/added_object_block.h"

bool ReadAddedObjects(ProjectReader& reader) {
    return reader.project.header.addedObjectsVersion == 0 ||
           RefuseProject(reader, "This version can't read added objects yet.");
}

bool WriteAddedObjects(ProjectWriter& writer) {
    return writer.header.addedObjectsVersion == 0 ||
           FailSaving(writer, "This version can't store added objects yet.");
}
