#pragma once

// The editor's share of the session.

#include "editor/viewport/object_view.h"

struct EditorState {
    ObjectView view;
};
