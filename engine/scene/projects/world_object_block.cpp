#include "engine/scene/projects/world_object_block.h"

bool ReadWorldObjects(ProjectReader& reader) {
    return reader.project.header.worldObjectsVersion == 0 ||
           RefuseProject(reader, "This version can't read world objects yet.");
}

bool WriteWorldObjects(ProjectWriter& writer) {
    return writer.header.worldObjectsVersion == 0 ||
           FailSaving(writer, "This version can't store world objects yet.");
}
