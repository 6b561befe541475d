// To scripts an object is what is seen of it, where it stands: each function answers alike for an
// instance and an object that looks the same, and for one that was placed and one that physics has
// carried there, and changes the same.

#include <map>
#include <sstream>

#include "engine/animation/keyframe_track.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scriptapi/all/script_functions.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "engine/shapes/primitives.h"

namespace {

constexpr int source = 3, twin = 4; // behind the boxes of the test scene
constexpr int environment = 0;

// The functions whose answers differ, or what they change, and why.
using Exceptions = std::map<std::string_view, std::string_view>;
const Exceptions ofInstances = {
    {"isAddedImpostor", "tells which object an instance shows"},
    {"addedImpostor", "the same"},
    {"AddedSleep", "puts away an instance's own box, not its source"},
    {"AddedPack", "the same"},
    {"newDuplicate", "the copy of an instance is one, and is drawn at once"},
    {"isAddedMorph", "counts an instance's own vertex keys, of which it has none"},
    {"setAddedMorph", "poses an instance only where it is drawn, not its source's vertices"},
    {"ballAdded", "meets the box; ballTaggedAdded meets what is seen"},
};

constexpr std::string_view readsFields = "gives the position and rotation that were set last";
const Exceptions ofCarriedObjects = {
    {"getAddX", readsFields},
    {"getAddY", readsFields},
    {"getAddZ", readsFields},
    {"getAddRX", readsFields},
    {"getAddRY", readsFields},
    {"getAddRZ", readsFields},
    {"getAddedXYZ", readsFields},
    {"getAddedRXYZ", readsFields},
    {"addedMatrix", readsFields},
    {"addedOrientationMatrix", readsFields},
    {"getRotationAnimAdded", readsFields},
    {"toggleAddedMatrices", "puts the object where they say"},
    {"setAddedXYZ", "puts up again what has fallen"},
    {"setAddedVectorXYZ", "the same"},
    {"setObjectAddedPosition", "the same"},
};

struct Box {
    std::string name, text;
    Vec3 size, position;
    float turn = 0;
};

// With two vertex keys and a version of lower detail.
void AddBox(SceneRecord& scene, const Box& box) {
    auto mesh = std::make_unique<Object3D>();
    CreateBoxMesh(*mesh, box.size.x, box.size.y, box.size.z);
    SetAllFaceTextures(*mesh, 1);
    mesh->lod = CopyWholeObject(*mesh);
    for (const float stretch : {1.0f, 1.5f}) {
        VertexKey& key = mesh->keys.emplace_back();
        for (const ObjectVertex& vertex : mesh->vertices) {
            key.vertices.push_back({Position(vertex) * stretch, vertex.normal});
        }
    }
    mesh->name = box.name;
    mesh->objectText = box.text;
    PutObject(*mesh, {box.position, {0, box.turn, 0}});
    AddAddedObject(scene, std::move(mesh));
}

// A block beside one that looks the same, which is its instance or not.
void AddTwins(SceneRecord& scene, bool isInstance) {
    const Vec3 size = {2, 4, 3};
    AddBox(scene, {"BLOCK", "", size, {20, 0, 20}, 75});
    if (isInstance) {
        AddBox(scene, {"TWIN", "IMPOSTORNAME \"BLOCK\"", size * 0.25f, {5, 0, 1}, 30});
        scene.addedObjects[twin]->keys.clear();
    } else {
        AddBox(scene, {"TWIN", "NOTHING", size, {5, 0, 1}, 30});
    }
    ParseAllNameTags(scene);
    (void)CreateObjectBuffers(scene);
    RebuildObjectBuffersAll(scene);
}

std::string Rounded(const Vec3& v) {
    const auto round = [](float value) { return std::lround(100 * value); };
    std::ostringstream text;
    text << " " << round(v.x) << " " << round(v.y) << " " << round(v.z);
    return text.str();
}

// What an object is drawn from.
std::string DescribedBuffer(const VertexBuffer* buffer) {
    if (buffer == nullptr) {
        return "nothing";
    }
    const auto& bytes = buffer->retainedVertices;
    std::ostringstream text;
    text << std::hash<std::string_view>()(
        {reinterpret_cast<const char*>(bytes.data()), bytes.size()});
    for (const DrawRange& range : buffer->drawRanges) {
        text << " " << range.indexStart << " to " << range.indexEnd;
    }
    return text.str();
}

// What is seen of the last objects, which scripts have changed.
std::string Described(const SceneRecord& scene) {
    std::ostringstream text;
    for (ObjectRef object = {true, source}; ObjectExists(scene, object); object.index++) {
        const Object3D& mesh = MeshOf(scene, object);
        const AddedObjectState& state = scene.addedStates[object.index];
        const Mat4 placement = StandingPlacement(ObjectOf(scene, object));
        text << "\nobject " << object.index << (state.visible ? " shown" : " hidden")
             << (mesh.envMapped ? " reflecting" : "") << (IsGlass(mesh) ? " glass" : "")
             << (state.impostor ? " with a body" : "") << ", drawn from "
             << DescribedBuffer(state.buffer.get()) << ":";
        for (const ObjectVertex& vertex : mesh.vertices) {
            text << Rounded(Transformed(Position(vertex), placement))
                 << Rounded({vertex.u, vertex.v, 0});
        }
        for (const ObjectFace& face : mesh.faces) {
            text << " " << face.nt << " " << face.nt2;
        }
    }
    return text.str();
}

// A session share.
struct CalledFunction {
    const ScriptFunction* function = nullptr;
    std::vector<int> numbers; // for its whole numbers; the last one for all that follow
    std::string answer;
};

// Its vectors are points in the twin and ways through it. `call` lends a text.
int32_t CallFunction(ScriptCall& call) {
    CalledFunction& called = SessionShare<CalledFunction>(call);
    std::array<std::array<float, 16>, maximumParameters> structures = {};
    std::vector<ScriptArgument> arguments;
    size_t numbers = 0, vectors = 0, floats = 0;
    for (const ScriptParameter& parameter : called.function->parameters) {
        constexpr Vec3 values[] = {{5.1f, -2.5f, 1.2f}, {0, 1, 0}, {5, -0.7f, 1},
                                   {0, 0, 1},           {3, 0, 0}, {4, 4, 4}};
        std::array<float, 16>& structure = structures[arguments.size()];
        if (parameter.kind == ScriptKind::Int) {
            arguments.emplace_back(called.numbers[std::min(numbers++, called.numbers.size() - 1)]);
        } else if (parameter.kind == ScriptKind::String) {
            arguments.emplace_back(call, 0);
        } else if (parameter.kind == ScriptKind::Structure) {
            const Vec3& value = values[vectors++ % std::size(values)];
            structure = {value.x, value.y, value.z};
            arguments.emplace_back(structure.data(), 16);
        } else {
            // Mostly a point of the twin, and a radius.
            constexpr float values[] = {5, 1.8f, 1, 0.5f};
            arguments.emplace_back(values[floats++ % std::size(values)]);
        }
    }
    std::ostringstream answer;
    if (called.function->floatHandler != nullptr) {
        answer << std::lround(100 *
                              RunScriptFunctionFloat(call.context, *called.function, arguments));
    } else {
        answer << RunScriptFunction(call.context, *called.function, arguments);
    }
    for (size_t i = 0; i < arguments.size(); i++) {
        answer << Rounded({structures[i][0], structures[i][1], structures[i][2]});
    }
    answer << " " << call.Text(0) << " " << call.context.scriptErrorMessage;
    called.answer = answer.str();
    ClearScriptError(call.context);
    return 0;
}

enum class Twin { Plain, Instance, PlacedByMatrix, Carried };

struct TwinGame {
    explicit TwinGame(Twin itsKind) : kind(itsKind), game({.bind = BindScriptFunctions}) {
        static constexpr ScriptApiEntry entry[] = {{"int callFunction(...)", CallFunction}};
        AddScriptFunctions(game.session.script->api, entry);
        AddTwins(game.scene, kind == Twin::Instance);
        game.Compile(R"(string text[64]; int n;
            void OPEN() { createEnvPhysicVoid(0); }
            void LOOP() { selectObject(4); callFunction(text); })");
    }

    std::string AnswerOf(size_t function, const std::vector<int>& numbers) {
        SessionShare<CalledFunction>(game.session) = {
            &game.session.script->api.functions[function], numbers, {}};
        game.Start();
        if (kind == Twin::PlacedByMatrix || kind == Twin::Carried) {
            PlaceByMatrix(*game.scene.addedObjects[twin]);
        }
        game.Frames();
        const std::string answer =
            SessionShare<CalledFunction>(game.session).answer + Described(game.scene);
        game.Stop();
        return answer;
    }

    // As physics does, which leaves the position and rotation behind.
    void PlaceByMatrix(Object3D& object) const {
        object.placementMatrix = StandingPlacement(object);
        Mat4RotationPart(object.placementMatrix, object.placementRotation);
        object.placedByMatrix = true;
        for (float* field : {&object.x, &object.y, &object.z, &object.rx, &object.ry, &object.rz}) {
            *field += kind == Twin::Carried ? 50 : 0;
        }
    }

    const Twin kind;
    TestGame game;
};

int CountNumbers(const ScriptFunction& function) {
    return static_cast<int>(
        std::ranges::count(function.parameters, ScriptKind::Int, &ScriptParameter::kind));
}

void ExpectTwinsAlike(Twin first, Twin second, const Exceptions& exceptions) {
    TwinGame plain(first), other(second);
    const ScriptApi& api = plain.game.session.script->api;
    const std::string notWalked = " " NOT_WALKED " getRealRandom "; // never answers alike
    Exceptions unused = exceptions;
    for (size_t i = 0; i < api.functions.size(); i++) {
        const ScriptFunction& function = api.functions[i];
        const bool isOtherName = api.handlerOwners[i] != static_cast<int>(i);
        if (isOtherName || function.isVariadic || function.name.starts_with("LOG") ||
            notWalked.find(" " + function.name + " ") != std::string::npos) {
            continue;
        }
        for (const std::vector<int>& numbers :
             {std::vector{twin}, {twin, 0}, {environment, twin}}) {
            if (CountNumbers(function) < std::ssize(numbers)) {
                continue;
            }
            const std::string expected = plain.AnswerOf(i, numbers),
                              answer = other.AnswerOf(i, numbers);
            if (answer != expected && unused.erase(function.name) == 0 &&
                !exceptions.contains(function.name)) {
                ADD_FAILURE() << function.signature << " of " << testing::PrintToString(numbers)
                              << "\nAn object: " << expected << "\nIts twin: " << answer;
            }
        }
    }
    EXPECT_THAT(unused, testing::IsEmpty()) << "These answer alike.";
}

TEST(TwinObjects, InstancesAreWhatIsSeenOfThem) {
    ExpectTwinsAlike(Twin::Plain, Twin::Instance, ofInstances);
}

TEST(TwinObjects, CarriedOnesAreWhereTheyStand) {
    ExpectTwinsAlike(Twin::PlacedByMatrix, Twin::Carried, ofCarriedObjects);
}

} // namespace
