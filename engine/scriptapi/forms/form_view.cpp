#include "engine/scriptapi/forms/form_view.h"

#include "engine/game/game_camera.h"
#include "engine/render/render_device.h"
#include "engine/session/game_host.h"

Mat4 FormViewMatrix(const FormEditorState& forms) {
    Mat4 view;
    Mat4Translate(view, forms.viewX, forms.viewY, forms.zoom);
    return view;
}

Vec2 MouseOnForms(const ScriptCall& call, bool onWholeScreen) {
    const FormEditorState& forms = FormsOf(call);
    const GameInput& input = HostOf(call).input;
    const auto x = static_cast<float>(input.mouseX), y = static_cast<float>(input.mouseY);
    // Whatever was drawn last, the forms are seen as they are drawn.
    RenderDevice& device = DeviceOf(call);
    const Mat4 view = device.viewMatrix;
    SetViewMatrix(device, FormViewMatrix(forms));
    const Vec3 seen = onWholeScreen
                          ? UnprojectScreenPoint(device, x, y)
                          : UnprojectViewportPoint(device, x, y, ViewportWidth(*call.session),
                                                   ViewportHeight(*call.session));
    SetViewMatrix(device, view);
    return {(seen.x + forms.viewX) * forms.zoom - forms.viewX,
            (seen.y + forms.viewY) * forms.zoom - forms.viewY};
}
