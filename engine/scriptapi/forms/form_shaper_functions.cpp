// Picking and editing forms with the mouse.

#include <cmath>

#include "engine/scriptapi/forms/form_view.h"
#include "engine/session/game_host.h"

namespace {

// The point nearest to the mouse, of this form or of all if it is null; it selects its form. -1:
// none is near.
int PickNearestFormPoint(const ScriptCall& call, const Form2D* only) {
    constexpr float farthest = 100000; // squared
    FormEditorState& forms = FormsOf(call);
    forms.mouseFormPoint = MouseOnForms(call);
    float best = farthest;
    int picked = -1;
    for (size_t group = 0; group < forms.formGroups.size(); group++) {
        for (const auto& form : forms.formGroups[group]->forms) {
            for (int i = 0; i < form->count && (only == nullptr || only == form.get()); i++) {
                const Vec2 away = form->points[i] + form->position - forms.mouseFormPoint;
                const float distance = away.x * away.x + away.y * away.y;
                if (distance < best) {
                    best = distance;
                    picked = i;
                    forms.grabbedPoint = form->points[i];
                    forms.selectedForm = form.get();
                    forms.selectedGroupNumber = static_cast<int>(group);
                }
            }
        }
    }
    return picked;
}

int32_t PickPoint(ScriptCall& call) {
    return PickNearestFormPoint(call, FormsOf(call).selectedForm);
}

int32_t GetPointedPlace(ScriptCall& call) {
    call.SetVector(0, FlatVector(MouseOnForms(call, true)));
    return 0;
}

// ---- The shaper: one step for each frame

// A click picks a point, and the arrows up and down change its length.
void EditLengths(const ScriptCall& call) {
    constexpr float step = 0.1f, longest = 5;
    FormEditorState& forms = FormsOf(call);
    GameInput& input = HostOf(call).input;
    if (std::exchange(input.mouseButtons[0], 0) != 0) {
        forms.pickedPoint = forms.vertex = PickNearestFormPoint(call, forms.selectedForm);
    }
    for (const auto [key, change] : {std::pair{Key::Up, step}, {Key::Down, -step}}) {
        int& state = input.keys->keyStates[key];
        if (state != 1) {
            continue;
        }
        state = 0;
        Form2D* form = forms.selectedForm;
        if (form != nullptr && forms.pickedPoint >= 0) {
            const float len = FormLen(*form, forms.pickedPoint) + change;
            SetFormLen(*form, forms.pickedPoint, std::clamp(len, 0.0f, longest));
        }
    }
}

// A click gives the form that is drawn another point, or closes it if it is near the first one.
void DrawOn(const ScriptCall& call) {
    constexpr float nearness = 0.01f; // at the distance 1
    FormEditorState& forms = FormsOf(call);
    Form2D* form = forms.selectedForm;
    const Vec2 mouse = MouseOnForms(call);
    if (form != nullptr && form->count > 2) {
        const Vec2 away = form->points[0] - mouse;
        if (std::max(std::abs(away.x), std::abs(away.y)) < forms.zoom * nearness) {
            forms.editing = false;
            FinishForm(*form, 0);
            return;
        }
    }
    if (form != nullptr) {
        AddFormPoint(*form, mouse);
    }
    HostOf(call).input.mouseButtons[0] = 0;
}

void EditShapes(const ScriptCall& call) {
    FormEditorState& forms = FormsOf(call);
    forms.pickedPoint = -1;
    if (HostOf(call).input.mouseButtons[0] == 0) {
        forms.dragging = false;
        return;
    }
    if (!forms.dragging && forms.editing) {
        DrawOn(call);
        return;
    }
    if (!forms.dragging) {
        forms.previousForm = forms.selectedForm;
        forms.vertex = PickNearestFormPoint(call, nullptr);
        forms.dragging = true;
    }
    if (!forms.editing && forms.selectedForm != nullptr) {
        // However fast the mouse moves, it keeps the point that it grabbed.
        forms.mouseFormPoint = MouseOnForms(call);
        forms.selectedForm->position = forms.mouseFormPoint - forms.grabbedPoint;
    }
}

int32_t EditWithMouse(ScriptCall& call) {
    if (FormsOf(call).editNormals) {
        EditLengths(call);
    } else {
        EditShapes(call);
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"formGetCloser", PickPoint},
    {"formGetPointed", GetPointedPlace},
    {"formShaperEdit", EditWithMouse},
};

} // namespace

void BindFormsFormShaperFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
