#pragma once

// What operations on scenes rely on, for their asserts.

struct SceneRecord;

// The lists of each table are equally long, and whatever names objects by their number names ones
// that are there. Prints the first fault that it finds.
bool CheckScene(const SceneRecord& scene);
