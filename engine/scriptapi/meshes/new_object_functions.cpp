// New objects: empty ones, simple shapes, surfaces of script functions, and copies from the banks.

#include "engine/edit/core/workbench.h"
#include "engine/edit/textures/stock_textures.h"
#include "engine/game/run_settings.h"
#include "engine/mesh/transforms.h"
#include "engine/runtime/formulas/equation_surface.h"
#include "engine/runtime/volumes/implicit_surface.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/meshes/added_meshes.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

namespace {

// ---- Empty ones

// With the two counts from this argument on. All faces begin at vertex 0, so they need one.
std::unique_ptr<Object3D> MakeEmpty(const ScriptCall& call, int argument) {
    const int vertices = call.Int(argument), faces = call.Int(argument + 1);
    if (std::min(vertices, faces) < 0 || std::max(vertices, faces) > maximumScriptElements) {
        call.Fail(invalidParameter);
        return nullptr;
    }
    auto object = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*object, vertices, vertices > 0 ? faces : 0);
    return object;
}

template <bool added>
int32_t NewEmpty(ScriptCall& call) {
    std::unique_ptr<Object3D> object = MakeEmpty(call, 0);
    if (object == nullptr) {
        return -1;
    }
    object->sceneId = CurrentScene(call).currentGroup;
    if (added) {
        return AppendAdded(call, std::move(object));
    }
    const int number = AddWorldObject(CurrentScene(call), std::move(object));
    if (number < 0) {
        return call.Fail(noSuchWorldObject);
    }
    CurrentScene(call).worldAnimated[number] = 0; // it has no keys
    return number;
}

int32_t ModifyObject(ScriptCall& call) {
    auto object = FindAddedObject(call, 0) != nullptr ? MakeEmpty(call, 1) : nullptr;
    if (object == nullptr) {
        return -1;
    }
    ReplaceAdded(call, call.Int(0), std::move(object));
    return call.Int(0);
}

// ---- Shapes

template <class Create, class... Sizes>
int32_t AppendShape(const ScriptCall& call, Create create, Sizes... sizes) {
    auto object = std::make_unique<Object3D>();
    create(*object, sizes...);
    InvertFaceOrientationAndNormals(*object);
    return AppendAdded(call, std::move(object));
}

bool CheckSegments(const ScriptCall& call, int argument) {
    constexpr int mostSegments = 1000;
    return call.Int(argument) <= mostSegments || call.Fail(invalidParameter, false);
}

int32_t NewCube(ScriptCall& call) {
    return AppendShape(call, CreateCubeMesh, call.Float(0), call.Float(1), call.Float(2));
}

template <auto create>
int32_t NewOfTwoSizes(ScriptCall& call) {
    return CheckSegments(call, 2)
               ? AppendShape(call, create, call.Float(0), call.Float(1), call.Int(2))
               : -1;
}

int32_t NewSphere(ScriptCall& call) {
    return CheckSegments(call, 1)
               ? AppendShape(call, CreateSphereTriangleMesh, call.Float(0), call.Int(1))
               : -1;
}

// ---- Surfaces of script functions

// A run share: X, Y, Z and NURB are one for all threads, so one makes its surface after the other.
struct SurfaceMaker {
    const ScriptContext* context = nullptr;
};

// By the cell, the level and the function from this argument on. Null: reported.
std::unique_ptr<Object3D> MakeSurface(const ScriptCall& call, int argument) {
    constexpr float cellOfDivision = 7, smallestCell = 0.1f, widest = 16;
    const ScriptCallback function = NamedFunction(call, argument + 2);
    if (!function) {
        call.Fail("Function not referenced.");
        return nullptr;
    }
    const ScriptContext* own = &call.context;
    const ScriptContext*& maker = RunShare<SurfaceMaker>(call).context;
    while (maker != nullptr && maker != own) {
        if (!SleepScript(call.context, 0.001)) {
            return nullptr;
        }
    }
    const ScopedValue turn(maker, own);
    ScriptNames& names = call.context.state.names;
    float &x = NamedFloat(names, "X"), &y = NamedFloat(names, "Y"), &z = NamedFloat(names, "Z");
    const float& value = NamedFloat(names, "NURB");
    const auto sample = [&](std::span<const Vec3> points, std::span<float> values) {
        for (size_t i = 0; i < points.size() && ScriptGoesOn(call.context); i++) {
            x = points[i].x;
            y = points[i].y;
            z = points[i].z;
            RunCallback(*call.session, function);
            values[i] = value;
        }
        return ScriptGoesOn(call.context);
    };
    const auto limited = [=](const Vec3& corner) {
        return Vec3{std::clamp(corner.x, -widest, widest), std::clamp(corner.y, -widest, widest),
                    std::clamp(corner.z, -widest, widest)};
    };
    const NurbsBounds& box = ThreadShare<NurbsBounds>(call);
    const Vec3 a = limited(box.nurbsBoundsMin), b = limited(box.nurbsBoundsMax); // in any order
    std::unique_ptr<Object3D> surface = BuildImplicitSurface(
        {.lowerCorner = {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)},
         .upperCorner = {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)},
         .cellSize = std::max(smallestCell, cellOfDivision * call.Float(argument)),
         .isoLevel = call.Float(argument + 1),
         .surfaceFunction = sample});
    if (surface == nullptr) {
        call.Fail("The surface has too many faces."); // unless the function has failed before
        return nullptr;
    }
    InvertFaceOrientationAndNormals(*surface);
    return surface;
}

int32_t NewSurface(ScriptCall& call) {
    std::unique_ptr<Object3D> surface = MakeSurface(call, 0);
    return surface != nullptr ? AppendAdded(call, std::move(surface)) : -1;
}

int32_t ModifySurface(ScriptCall& call) {
    const int object = call.Int(0);
    auto surface = AddedObjectAt(call, 0) != nullptr ? MakeSurface(call, 1) : nullptr;
    if (surface == nullptr || !IsAddedObject(CurrentScene(call), object)) {
        return -1; // the function may have deleted it
    }
    const bool wasShown = CurrentScene(call).addedStates[object].buffer != nullptr;
    ReplaceAdded(call, object, std::move(surface));
    if (!wasShown) {
        ShowAdded(call, object, object);
    }
    return object;
}

// The surface of an equation, in the place of the added object, or as the next one.
int32_t CreateSurfaceAdded(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const int object = call.Int(0);
    if (!IsAddedObject(scene, object) && object != AddedObjectCount(scene)) {
        return call.Fail(noSuchAddedObject, 0);
    }
    const EquationSurface options = {.equation = std::string(call.Text(5)),
                                     .declarations = std::string(call.Text(6)),
                                     .divisions = call.Int(1),
                                     .threshold = call.Int(2)};
    if (const std::vector<std::string> errors = FindFormulaErrors(options); !errors.empty()) {
        return call.Fail(errors[0], 0);
    }
    const std::unique_ptr<SceneRecord> objects =
        CopyFormulaObjects(scene, options.equation + options.declarations);
    SlotPictures pictures(scene);
    std::unique_ptr<Object3D> surface =
        BuildEquationSurface(options, {.pictures = &pictures, .objects = objects.get()});
    if (surface == nullptr) {
        return call.Fail("The surface has too many faces.", 0);
    }
    PutObject(*surface, {PlaceOf(*surface).position, {}});
    surface->status = 0;
    surface->status2 = 2;
    surface->envMapped = call.Int(4) > 0;
    for (ObjectFace& face : surface->faces) {
        face.nt = static_cast<int16_t>(call.Int(3));
        face.nt2 = static_cast<int16_t>(call.Int(4));
    }
    surface->sceneId = scene.currentGroup;
    if (object < AddedObjectCount(scene)) {
        ReplaceAdded(call, object, std::move(surface));
    } else if (AppendAdded(call, std::move(surface)) < 0) {
        return 0;
    }
    ShowAdded(call, object, object);
    return 0;
}

// ---- Copies

int32_t NewDuplicate(ScriptCall& call) {
    return FindAddedObject(call, 0) != nullptr ? AppendDuplicate(call, call.Int(0)) : -1;
}

constexpr int replicate = -1; // in the place of a bank's number

std::unique_ptr<Object3D>& BankOf(const ScriptCall& call, int bank) {
    ObjectBanks& banks = *call.session->workbench->banks;
    return bank == replicate ? banks.replicateObject : banks.bankObjects[bank];
}

template <int bank>
int32_t NewFromBank(ScriptCall& call) {
    if (BankOf(call, bank) == nullptr) {
        return -1;
    }
    StockScope stock(CurrentScene(call), *call.session->workbench);
    std::unique_ptr<Object3D> copy = DuplicateObject3D(*BankOf(call, bank));
    PutObject(*copy, {});
    ForgetOtherObjects(*copy); // they may be gone
    stock.PlaceTextures(*copy);
    const int object = AppendAdded(call, std::move(copy));
    ParseObjectNameTags(CurrentScene(call), object); // its lamps shine as in the editor
    return object;
}

template <int bank>
int32_t SetBank(ScriptCall& call) {
    if (FindAddedMesh(call, 0) != nullptr) {
        const StockScope stock(CurrentScene(call), *call.session->workbench);
        BankOf(call, bank) = CopyShownMesh(CurrentScene(call), call.Int(0));
        PutObject(*BankOf(call, bank), {});
        if (bank == replicate) {
            call.session->workbench->banks->replicateSources.front() = 0;
        }
    }
    return 0;
}

int32_t SetPropDefaults(ScriptCall& call) {
    ThreadShare<PropDefaults>(call) = {call.Float(0), call.Float(1)};
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"newObject", NewEmpty<true>},
    {"newObjectAdded", NewEmpty<true>},
    {"newObjectWorld", NewEmpty<false>},
    {"modifyObject", ModifyObject, Gate::Device},
    {"newCube", NewCube},
    {"newGrid", NewOfTwoSizes<CreateGridMesh>},
    {"newTore", NewOfTwoSizes<CreateTorusMesh>},
    {"newSphere", NewSphere},
    {"newNurbs", NewSurface},
    {"modifyNurbs", ModifySurface, Gate::Device},
    {"createSurfaceAdded", CreateSurfaceAdded, Gate::Device},
    {"newDuplicate", NewDuplicate},
    {"newObjectBank1", NewFromBank<0>, Gate::Device},
    {"newObjectBank2", NewFromBank<1>, Gate::Device},
    {"newObjectBank3", NewFromBank<2>, Gate::Device},
    {"newObjectBank4", NewFromBank<3>, Gate::Device},
    {"newObjectReplicate", NewFromBank<replicate>, Gate::Device},
    {"setObjectBank1", SetBank<0>, Gate::Device},
    {"setObjectBank2", SetBank<1>, Gate::Device},
    {"setObjectBank3", SetBank<2>, Gate::Device},
    {"setObjectBank4", SetBank<3>, Gate::Device},
    {"setObjectReplicate", SetBank<replicate>, Gate::Device},
    {"setObjParams", SetPropDefaults},
};

} // namespace

void BindMeshesNewObjectFunctions(Session& session) {
    BindHandlers(session, handlers);
}
