#include "engine/scene/projects/keyframe_block.h"

bool ReadKeyframes(ProjectReader& reader) {
    return reader.project.header.keyframesVersion == 0 ||
           RefuseProject(reader, "This version can't read keyframes yet.");
}

bool WriteKeyframes(ProjectWriter& writer) {
    return writer.header.keyframesVersion == 0 ||
           FailSaving(writer, "This version can't store keyframes yet.");
}

void PlaceKeyframes(SceneRecord&, Project&, const ProjectPlacement&) {}
