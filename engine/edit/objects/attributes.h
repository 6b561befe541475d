#pragma once

// What kind of thing the current object is. Both refuse when there is none.

#include "engine/edit/core/edit.h"

Outcome SetObjectAttribute(Edit& edit, int status);
Outcome SetObjectEnvMapping(Edit& edit, bool isOn);
