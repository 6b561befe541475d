#include "engine/scene/projects/load_steps.h"

void FinishLoadedProject(SceneRecord&, const ProjectPlacement&) {}
