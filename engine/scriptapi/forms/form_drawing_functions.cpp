// Forms and the grid behind them, as lines.

#include "engine/render/render_device.h"
#include "engine/scriptapi/forms/form_view.h"

namespace {

constexpr int whiteTexture = 1023;

void SetFormView(const ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    SetRenderState(device, renderCull, cullForget);
    SetRenderState(device, renderCull, cullBack);
    SetViewMatrix(device, FormViewMatrix(FormsOf(call)));
    ResetWorldMatrix(device);
    SetRenderState(device, renderDepth, depthOff);
    SetCurrentTexture(device, whiteTexture);
}

void Line(RenderDevice& device, Vec2 from, Vec2 to, const Vec3& color) {
    DrawLine3D(device, FlatVector(from), FlatVector(to), color.x, color.y, color.z);
}

void DrawPointSquare(RenderDevice& device, Vec2 point, const Vec3& color) {
    constexpr float size = 0.1f;
    constexpr Vec2 corners[] = {{-size, -size}, {size, -size}, {size, size}, {-size, size}};
    for (int i = 0; i < 4; i++) {
        Line(device, point + corners[i], point + corners[(i + 1) % 4], color);
    }
}

// So that the selected form stands out on any ground.
void DrawDarkOutline(RenderDevice& device, Vec2 from, Vec2 to, float zoom) {
    for (const float width : {0.02f / zoom, 0.01f / zoom}) {
        for (const Vec2 shift : {Vec2{width, 0}, {0, width}, {-width, 0}, {0, -width}}) {
            Line(device, from + shift, to + shift, {});
        }
    }
    Line(device, from, to, {});
}

void DrawForm(RenderDevice& device, const FormEditorState& forms, const Form2D& form) {
    const std::span<const Vec2> points = PointsOf(form);
    const bool isSelected = &form == forms.selectedForm;
    const Vec3 lineColor = isSelected                    ? Vec3{1, 1, 1}
                           : &form == forms.previousForm ? Vec3{1, 0, 1}
                                                         : Vec3{0, 1, 1};
    const auto pointColor = [&](size_t i) {
        return !isSelected                           ? Vec3{}
               : static_cast<int>(i) == forms.vertex ? Vec3{1, 0, 0}
                                                     : Vec3{0, 0, 1};
    };
    Mat4 world;
    Mat4Translate(world, form.position.x, form.position.y, 0);
    SetWorldMatrix(device, world);
    for (size_t i = 0; i < points.size(); i++) {
        const Vec2 from = points[i], to = points[(i + 1) % points.size()];
        if (forms.drawPoints) {
            DrawPointSquare(device, from, pointColor(i));
        }
        if (form.tag == openForm && i + 1 == points.size()) {
            break;
        }
        if (isSelected && forms.drawCrosses) {
            DrawDarkOutline(device, from, to, forms.zoom);
        }
        Line(device, from, to, lineColor);
        if (forms.drawNormals) {
            Vec2 normal = {to.y - from.y, from.x - to.x};
            Vec2Normalize(normal);
            const Vec2 middle = (from + to) * 0.5f;
            Line(device, middle, middle + normal * form.len[i], {0, 0.5f, 0});
        }
    }
}

int32_t DrawOneForm(ScriptCall& call) {
    const FormEditorState& forms = FormsOf(call);
    if (const Form2D* form = FindForm(forms, call.Int(0), call.Int(1))) {
        SetFormView(call);
        DrawForm(DeviceOf(call), forms, *form);
    }
    return 0;
}

int32_t DrawGroup(ScriptCall& call) {
    const FormEditorState& forms = FormsOf(call);
    if (const FormGroup* group = FindFormGroup(forms, call.Int(0))) {
        SetFormView(call);
        for (const auto& form : group->forms) {
            DrawForm(DeviceOf(call), forms, *form);
        }
    }
    return 0;
}

int32_t DrawGrid(ScriptCall& call) {
    constexpr int halfCount = 32;
    constexpr float distance = 1.5f, end = halfCount * distance;
    constexpr Vec3 grey = {0.2f, 0.2f, 0.2f};
    SetFormView(call);
    for (int i = -halfCount; i <= halfCount; i++) {
        const float place = static_cast<float>(i) * distance;
        Line(DeviceOf(call), {place, -end}, {place, end}, grey);
        Line(DeviceOf(call), {-end, place}, {end, place}, grey);
    }
    return 0;
}

int32_t SetView(ScriptCall& call) {
    FormEditorState& forms = FormsOf(call);
    forms.viewX = call.Float(0);
    forms.viewY = call.Float(1);
    forms.zoom = call.Float(2);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"formDraw", DrawOneForm},
    {"formsDraw", DrawGroup},
    {"formDrawGrid", DrawGrid},
    {"formsSetView", SetView},
};

} // namespace

void BindFormsFormDrawingFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
}
