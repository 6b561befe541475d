// Forms as objects of the main scene, and as the path from which the editor shapes objects.

#include "engine/edit/core/workbench.h"
#include "engine/runtime/forms/form_meshes.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/updating/scene_update.h"
#include "engine/scriptapi/forms/form_arguments.h"

namespace {

void CopyToShapePath(const ScriptCall& call, Form2D& form) {
    Workbench& workbench = *call.session->workbench;
    workbench.shapePath.clear();
    for (const Vec2& point : PointsOf(form)) {
        workbench.shapePath.emplace_back(point.x, 0.0f, point.y);
    }
    if (form.tag == 0 && form.count > 0) {
        workbench.shapePath.push_back(Vec3(workbench.shapePath.front()));
    }
    workbench.shapePathSelection.assign(workbench.shapePath.size(), 0);
}

// The new world object's number; -1: there is no mesh, or no place for it.
int32_t AddToScene(const ScriptCall& call, std::unique_ptr<Object3D> mesh) {
    SceneRecord& scene = *call.session->scenes->mainScene;
    const int object = mesh != nullptr ? AddWorldObject(scene, std::move(mesh)) : -1;
    if (object >= 0) {
        scene.worldAnimated[object] = 0; // it has no keys
        UpdateScene(scene);
    }
    return object;
}

int32_t ExtrudeSelected(ScriptCall& call) {
    const Form2D* form = FormsOf(call).selectedForm;
    return AddToScene(call, form != nullptr ? ExtrudeForm(*form) : nullptr);
}

int32_t ExtrudeAll(ScriptCall& call) {
    return AddToScene(call, ExtrudeAllForms(FormsOf(call)));
}

int32_t Sweep(ScriptCall& call) {
    const FormEditorState& forms = FormsOf(call);
    const bool hasBoth = forms.selectedForm != nullptr && forms.previousForm != nullptr;
    return AddToScene(call,
                      hasBoth ? SweepForm(*forms.selectedForm, *forms.previousForm) : nullptr);
}

constexpr ScriptHandler handlers[] = {
    {"formsUploadShape", WithSelectedForm<CopyToShapePath>},
    {"formsUploadObjectExtrude", ExtrudeSelected, Gate::Device},
    {"formsUploadObjectExtrudeAll", ExtrudeAll, Gate::Device},
    {"formsUploadObjectRev", Sweep, Gate::Device},
};

} // namespace

void BindFormsFormObjectFunctions(Session& session) {
    BindHandlers(session, handlers);
}
