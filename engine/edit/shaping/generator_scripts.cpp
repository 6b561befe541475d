#include "engine/edit/shaping/generator_scripts.h"

#include <algorithm>
#include <cstdlib>

#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/naming.h"
#include "engine/mesh/face_cleaning.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/subdivision.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/weld.h"
#include "engine/modeller/modelling/bevel.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/script/auxiliary_programs.h"
#include "engine/script/call.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"
#include "platform/basics/utf8.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;

constexpr int maximumElements = 1'000'000;  // vertices, and faces, of an object
constexpr int64_t mostRounds = 100'000'000; // of the script's loops

struct GeneratorRun {
    Edit& edit;
    MeshStroke stroke;
    StrokePoint min, max;
    ObjectId object = 0; // that the functions work on; 0: none yet
    RandomGenerator random = {};
};
thread_local GeneratorRun* currentRun = nullptr;

std::optional<ObjectRef> CurrentRef() {
    return currentRun->object != 0 ? FindObjectById(currentRun->edit.scene, currentRun->object)
                                   : std::nullopt;
}
// Null: the script has made none.
Object3D* Current() {
    const std::optional<ObjectRef> object = CurrentRef();
    return object ? &ObjectOf(currentRun->edit.scene, *object) : nullptr;
}

// ---- Numbers and lines

int32_t Random(ScriptCall& call) {
    return call.Int(0) != 0 ? NextRandom(currentRun->random) % std::abs(int64_t{call.Int(0)}) : 0;
}
template <int remainder>
int32_t HasRemainder(ScriptCall& call) {
    return std::abs(call.Int(0) % 2) == remainder;
}

int32_t Smooth(ScriptCall& call) {
    if (2 * currentRun->stroke.size() > maximumElements) {
        return call.Fail("The line has too many points.", 0);
    }
    currentRun->stroke = SmoothStroke(currentRun->stroke);
    return 0;
}
int32_t StrokeLength(ScriptCall&) {
    return static_cast<int32_t>(currentRun->stroke.size());
}
template <int StrokePoint::*axis>
int32_t StrokeAt(ScriptCall& call) {
    const int index = call.Int(0);
    return index >= 0 && index < StrokeLength(call) ? currentRun->stroke[index].*axis : 0;
}
template <int StrokePoint::*axis>
int32_t StrokeExtent(ScriptCall&) {
    return currentRun->max.*axis - currentRun->min.*axis;
}
template <StrokePoint GeneratorRun::*corner, int StrokePoint::*axis>
int32_t StrokeBound(ScriptCall&) {
    return currentRun->*corner.*axis;
}

template <float Vec3::*axis>
float PathAt(ScriptCall& call) {
    const std::vector<Vec3>& path = currentRun->edit.bench.shapePath;
    const auto count = static_cast<int64_t>(path.size());
    return count > 0 ? path[(call.Int(0) % count + count) % count].*axis : 0;
}
int32_t PathLength(ScriptCall&) {
    return static_cast<int32_t>(currentRun->edit.bench.shapePath.size());
}

// ---- New objects

int32_t Add(const ScriptCall& call, Mesh mesh) {
    Edit& edit = currentRun->edit;
    ClearObjectTags(*mesh);
    PutObject(*mesh, {GetPrimitivePlacementPoint(edit), {}});
    mesh->status = roomStatus;
    mesh->sceneId = edit.scene.currentGroup;
    const int index = AddWorldObject(edit.scene, std::move(mesh));
    if (index < 0) {
        return call.Fail("There is no room for more world objects.", 0);
    }
    currentRun->object = edit.scene.worldStates[index].id;
    return 0;
}

int32_t Init(ScriptCall& call) {
    const int vertices = call.Int(0), faces = call.Int(1);
    if (std::min(vertices, faces) < 0 || std::max(vertices, faces) > maximumElements) {
        return call.Fail("An object can't have so many vertices or faces.", 0);
    }
    auto mesh = std::make_unique<Object3D>();
    AllocateVerticesAndFaces(*mesh, vertices, vertices > 0 ? faces : 0);
    return Add(call, std::move(mesh));
}

template <class Create, class... Sizes>
int32_t AddShape(const ScriptCall& call, Create create, Sizes... sizes) {
    auto mesh = std::make_unique<Object3D>();
    create(*mesh, sizes...);
    return Add(call, std::move(mesh));
}
int Segments(const ScriptCall& call, int argument) {
    constexpr int most = 512;
    return std::clamp(call.Int(argument), 3, most);
}
int32_t Cube(ScriptCall& call) {
    return AddShape(call, CreateBoxMeshShared, call.Float(0), call.Float(1), call.Float(2));
}
template <auto create>
int32_t Round(ScriptCall& call) {
    return AddShape(call, create, call.Float(0), call.Float(1), Segments(call, 2));
}
int32_t Sphere(ScriptCall& call) {
    return AddShape(call, CreateSphereTriangleMesh, call.Float(0), Segments(call, 1));
}
int32_t Prism(ScriptCall& call) {
    constexpr int sides = 3;
    return AddShape(call, CreateCylinderMesh, call.Float(0), call.Float(1), sides);
}

// ---- The current object

// Calls it with the object, if there is one.
template <void (*change)(Object3D&, const ScriptCall&)>
int32_t Change(ScriptCall& call) {
    if (Object3D* mesh = Current()) {
        change(*mesh, call);
        mesh->changed = true;
    }
    return 0;
}
template <void (*change)(ObjectVertex&, const ScriptCall&)>
void ChangeVertex(Object3D& mesh, const ScriptCall& call) {
    if (call.Int(0) >= 0 && call.Int(0) < VertexCount(mesh)) {
        change(mesh.vertices[call.Int(0)], call);
    }
}

Vec3 PointOf(const ScriptCall& call, int argument) {
    return {call.Float(argument), call.Float(argument + 1), call.Float(argument + 2)};
}

void SetName(Object3D& mesh, const ScriptCall& call) {
    mesh.name = CutUtf8(ToUtf8(call.Text(0)), maximumObjectName);
}
void SetPlace(Object3D& mesh, const ScriptCall& call) {
    PutObject(mesh, {PointOf(call, 0), PlaceOf(mesh).rotation});
}
void SetRotation(Object3D& mesh, const ScriptCall& call) {
    PutObject(mesh, {PlaceOf(mesh).position, PointOf(call, 0)});
}
template <float Vec3::*axis>
float Coordinate(ScriptCall&) {
    const Object3D* mesh = Current();
    return mesh != nullptr ? PlaceOf(*mesh).position.*axis : 0;
}

void SetVertexPlace(ObjectVertex& vertex, const ScriptCall& call) {
    SetPosition(vertex, PointOf(call, 1));
}
void SetVertexMap(ObjectVertex& vertex, const ScriptCall& call) {
    vertex.u = call.Float(1);
    vertex.v = call.Float(2);
}
void SetColour(ObjectVertex& vertex, const ScriptCall& call) {
    SetVertexColour(vertex, {call.Float(1), call.Float(2), call.Float(3), 1});
}
void SetFace(Object3D& mesh, const ScriptCall& call) {
    for (int corner = 1; corner <= 3; corner++) {
        if (call.Int(corner) < 0 || call.Int(corner) >= VertexCount(mesh)) {
            return;
        }
    }
    if (call.Int(0) >= 0 && call.Int(0) < FaceCount(mesh)) {
        SetFaceIndices(mesh.faces[call.Int(0)], call.Int(1), call.Int(2), call.Int(3));
    }
}
void SetFaceTag(Object3D& mesh, const ScriptCall& call) {
    if (call.Int(0) >= 0 && call.Int(0) < FaceCount(mesh)) {
        mesh.faces[call.Int(0)].tag = call.Int(1);
    }
}
// Faces have no colour of their own: their corners get it.
void SetFaceColour(Object3D& mesh, const ScriptCall& call) {
    if (call.Int(0) >= 0 && call.Int(0) < FaceCount(mesh)) {
        for (int corner = 0; corner < 3; corner++) {
            SetColour(mesh.vertices[Corner(mesh.faces[call.Int(0)], corner)], call);
        }
    }
}

// New keys have the object's present shape.
void ResizeKeys(Object3D& mesh, int count) {
    count = std::clamp(count, 0, maximumVertexKeys);
    mesh.keys.resize(std::min<size_t>(mesh.keys.size(), count));
    while (KeyCount(mesh) < count) {
        VertexKey& key = mesh.keys.emplace_back();
        for (const ObjectVertex& vertex : mesh.vertices) {
            key.vertices.push_back({Position(vertex), vertex.normal});
        }
    }
}
void InitKey(Object3D& mesh, const ScriptCall& call) {
    if (call.Int(0) >= KeyCount(mesh) && call.Int(0) < maximumVertexKeys) {
        ResizeKeys(mesh, call.Int(0) + 1);
    }
}
void SetKeyCount(Object3D& mesh, const ScriptCall& call) {
    ResizeKeys(mesh, call.Int(0));
}
void SetKeyVertex(Object3D& mesh, const ScriptCall& call) {
    const int key = call.Int(0), vertex = call.Int(1);
    if (key >= 0 && key < KeyCount(mesh) && vertex >= 0 && vertex < VertexCount(mesh)) {
        mesh.keys[key].vertices[vertex].position = PointOf(call, 2);
    }
}

void Turn(Object3D& mesh, const ScriptCall& call) {
    Mat4 matrix;
    Mat4RotateEulerDegrees(matrix, call.Float(0), call.Float(1), call.Float(2));
    BakeMatricesIntoObject(mesh, matrix, matrix);
}
void Scale(Object3D& mesh, const ScriptCall& call) {
    Mat4 matrix;
    Mat4Scale(matrix, call.Float(0), call.Float(1), call.Float(2));
    BakeMatricesIntoObject(mesh, matrix, matrix);
}
void KeepFaces(Object3D&, const ScriptCall&) {} // faces always know their vertices
void ComputeNormals(Object3D& mesh, const ScriptCall&) {
    ComputeVertexNormals(mesh);
}
void ClearTags(Object3D& mesh, const ScriptCall&) {
    ClearObjectTags(mesh);
}
void Invert(Object3D& mesh, const ScriptCall&) {
    InvertFaceOrientationAndNormals(mesh);
}

// ---- Another mesh in its place

template <Mesh (*build)(const Object3D&, const ScriptCall&)>
int32_t Rebuild(ScriptCall& call) {
    const std::optional<ObjectRef> object = CurrentRef();
    if (!object) {
        return 0;
    }
    SceneRecord& scene = currentRun->edit.scene;
    if (4 * FaceCount(ObjectOf(scene, *object)) > maximumElements) {
        return call.Fail("The object has too many faces.", 0);
    }
    Mesh mesh = build(ObjectOf(scene, *object), call);
    if (mesh != nullptr && !mesh->faces.empty()) {
        ReplaceMesh(scene, *object, std::move(mesh), ShapeIs::Other);
    }
    return 0;
}

float RoundAmount(const ScriptCall& call) {
    return static_cast<float>(500 - std::clamp(call.Int(0), -10000, 10000)) * 0.0009999999f;
}
Mesh DivideRoundSelected(const Object3D& mesh, const ScriptCall& call) {
    return TesselateRoundSelected(mesh, RoundAmount(call));
}
Mesh DivideSelected(const Object3D& mesh, const ScriptCall&) {
    return TesselateSelected(mesh, 1);
}
Mesh DivideRound(const Object3D& mesh, const ScriptCall& call) {
    return TesselateRound(mesh, RoundAmount(call));
}
Mesh Divide(const Object3D& mesh, const ScriptCall&) {
    return Tesselate(mesh);
}
Mesh BevelEdges(const Object3D& mesh, const ScriptCall&) {
    constexpr float bevelSize = 0.4f;
    return Bevel(mesh, bevelSize);
}
Mesh Clean(const Object3D& mesh, const ScriptCall&) {
    const Mesh welded = MergeCloseVerticesDefault(mesh);
    Mesh cleaned = welded != nullptr ? WeldAndCleanFaces(*welded) : nullptr;
    if (cleaned != nullptr) {
        ResetFaceMarks(*cleaned);
    }
    return cleaned;
}

constexpr ScriptNameEntry constants[] = {
    {"R", ScriptKind::Float, 1},
    {"PI", ScriptKind::Float, 3.1415927},
    {"X0"},
    {"Y0"},
    {"X1"},
    {"Y1"},
};

constexpr ScriptApiEntry functions[] = {
    {"int rand(int n)", Random},
    {"int pair(int n)", HasRemainder<0>},
    {"int impair(int n)", HasRemainder<1>},
    {"int SmoothShape()", Smooth},
    {"int GetShapeLength()", StrokeLength},
    {"int GetValueShapeX(int n)", StrokeAt<&StrokePoint::x>},
    {"int GetValueShapeY(int n)", StrokeAt<&StrokePoint::y>},
    {"int GetValueShapeMaxX()", StrokeExtent<&StrokePoint::x>},
    {"int GetValueShapeMaxY()", StrokeExtent<&StrokePoint::y>},
    {"float xGetPathCoo(int n)", PathAt<&Vec3::x>},
    {"float yGetPathCoo(int n)", PathAt<&Vec3::y>},
    {"float zGetPathCoo(int n)", PathAt<&Vec3::z>},
    {"int nbGetPathCoo()", PathLength},
    {"int GetValueX0()", StrokeBound<&GeneratorRun::min, &StrokePoint::x>},
    {"int GetValueY0()", StrokeBound<&GeneratorRun::min, &StrokePoint::y>},
    {"int GetValueX1()", StrokeBound<&GeneratorRun::max, &StrokePoint::x>},
    {"int GetValueY1()", StrokeBound<&GeneratorRun::max, &StrokePoint::y>},
    {"int Init(int nv,int nf)", Init},
    {"int SetName(char *s)", Change<SetName>},
    {"int Position(float x,float y,float z)", Change<SetPlace>},
    {"int Rotation(float x,float y,float z)", Change<SetRotation>},
    {"float xCoo()", Coordinate<&Vec3::x>},
    {"float yCoo()", Coordinate<&Vec3::y>},
    {"float zCoo()", Coordinate<&Vec3::z>},
    {"int SetVertices(int n,float x,float y,float z)", Change<ChangeVertex<SetVertexPlace>>},
    {"int SetVerticesMap(int n,float x,float y)", Change<ChangeVertex<SetVertexMap>>},
    {"int SetVerticesColor(int n,float r,float g,float b)", Change<ChangeVertex<SetColour>>},
    {"int SetFaces(int n,int a,int b,int c)", Change<SetFace>},
    {"int SetFacesTag(int n,int tag)", Change<SetFaceTag>},
    {"int SetFacesColor(int n,float r,float g,float b)", Change<SetFaceColour>},
    {"int InitVerticesKeys(int key,int nv)", Change<InitKey>},
    {"int SetKeys(int nkeys)", Change<SetKeyCount>},
    {"int SetKeyVertices(int key,int n,float x,float y,float z)", Change<SetKeyVertex>},
    {"int Apply(float rx,float ry,float rz)", Change<Turn>},
    {"int Scaling(float sx,float sy,float sz)", Change<Scale>},
    {"int SetFacePointers()", Change<KeepFaces>},
    {"int CalculateNormals()", Change<ComputeNormals>},
    {"int SetRefTexture()", Change<ClearTags>},
    {"int InverseOrientation()", Change<Invert>},
    {"int TesselateRoundSelected(int scale)", Rebuild<DivideRoundSelected>},
    {"int TesselateSelected()", Rebuild<DivideSelected>},
    {"int TesselateRound(int scale)", Rebuild<DivideRound>},
    {"int Tesselate()", Rebuild<Divide>},
    {"int Bevel()", Rebuild<BevelEdges>},
    {"int Optimize()", Rebuild<Clean>},
    {"int Cube(float Dx,float Dy,float Dz)", Cube},
    {"int Tore(float R1,float R2,int def)", Round<CreateTorusMesh>},
    {"int Sphere(float R,int def)", Sphere},
    {"int Prism(float l,float m)", Prism},
    {"int Cylinder(float R,float h,int def)", Round<CreateCylinderMesh>},
    {"int Cone(float R,float h,int def)", Round<CreateConeMesh>},
    {"int SphereTriangle(float R,int def)", Sphere},
};

AuxiliaryLanguage& GeneratorLanguage() {
    static AuxiliaryLanguage language(constants, functions);
    return language;
}

} // namespace

MeshStroke SmoothStroke(const MeshStroke& stroke) {
    MeshStroke smooth;
    for (size_t i = 0; i + 1 < stroke.size(); i++) {
        const StrokePoint a = stroke[i], b = stroke[i + 1];
        smooth.push_back({(2 * a.x + b.x) / 3, (2 * a.y + b.y) / 3});
        smooth.push_back({(a.x + 2 * b.x) / 3, (a.y + 2 * b.y) / 3});
    }
    if (!stroke.empty()) {
        smooth.push_back(stroke.back());
    }
    return smooth;
}

struct GeneratorScript::Program {
    ScriptState state;
    AuxiliaryProgram compiled;
    ObjectId object = 0; // that the last run ended with
};

GeneratorScript::GeneratorScript(const std::string& text) : program(std::make_unique<Program>()) {
    program->state.log = [](std::string_view) {};
    // What stands around the text has no line before it, so errors name the lines of the text.
    program->compiled =
        CompileAuxiliaryProgram(GeneratorLanguage(), program->state,
                                "void OPEN() {} void LOOP() { " + text + "\n}\nvoid CLOSE() {}\n");
}

GeneratorScript::~GeneratorScript() = default;

const std::vector<std::string>& GeneratorScript::Errors() const {
    return program->compiled.errors;
}

Outcome GeneratorScript::Run(Edit& edit, const MeshStroke& stroke) {
    if (program->compiled.program == nullptr || stroke.empty()) {
        return NothingToDo();
    }
    constexpr int farthest = 100000;
    GeneratorRun run = {edit, stroke, {farthest, farthest}, {0, 0}, program->object};
    for (const StrokePoint& point : stroke) {
        run.min = {std::min(run.min.x, point.x), std::min(run.min.y, point.y)};
        run.max = {std::max(run.max.x, point.x), std::max(run.max.y, point.y)};
    }
    ScriptNames& names = GeneratorLanguage().names;
    NamedFloat(names, "R") = static_cast<float>(edit.bench.generateParameters.dimX);
    NamedInt(names, "X0") = run.min.x;
    NamedInt(names, "Y0") = run.min.y;
    NamedInt(names, "X1") = run.max.x;
    NamedInt(names, "Y1") = run.max.y;

    const int before = WorldObjectCount(edit.scene);
    ScriptContext context(program->state, nullptr);
    context.roundsLeft = mostRounds;
    currentRun = &run;
    RunScriptFunction(context, *program->compiled.program->LOOP);
    currentRun = nullptr;
    program->object = run.object;
    if (context.failed) {
        return Refused("The script has failed: a function got a wrong value, or it never ended.");
    }
    if (WorldObjectCount(edit.scene) > before) {
        MakeCurrent(edit.scene, {false, WorldObjectCount(edit.scene) - 1});
        edit.scene.sceneLoaded = true;
    }
    return Done();
}
