// Runs every row on an instance and on a twin: an object of its own that looks the same. What the
// row says, and what is seen afterwards, must agree. Only where a row changes the mesh of the twin
// the instance has to refuse, as it shows that of its source. For one file or one row see
// command_table_test.cpp.

#include <cmath>

#include "editor/commands/tests/command_fixture.h"
#include "editor/state/chosen_texture.h"
#include "engine/animation/keyframe_track.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/textures/slot_edits.h"
#include "engine/modeller/selecting/selection_queries.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/updating/scene_update.h"
#include "platform/basics/hash.h"
#include "platform/basics/joined_text.h"

namespace {

// Rows that are there for instances, or for what only objects with an own mesh have.
struct Exceptions {
    std::string_view reason;
    std::vector<int> commands;
};
const Exceptions exceptions[] = {
    {"It makes, finds or dissolves instances.", {15007, 15579, 15722, 57003, 57213, 57215}},
    {"It goes by the text, which names the source of an instance.", {641, 646, 15848}},
    {"An instance is named after its source.", {644}},
    {"An instance has no level of detail of its own.",
     {16049, 16050, 16369, 16370, 16371, 16372, 16373, 16374, 15830}},
    {"It walks on the navigation mesh of its source.", {15819, 15820, 15821}},
    {"It covers only objects with a shape of their own.", {15723, 15724, 15725, 15726}},
    {"What is made of the others depends on the number of meshes that change with them.",
     {15688, 15689, 15690, 15691, 16095, 16433, 16467, 40221, 57012}},
};

bool IsException(int command) {
    return std::ranges::any_of(
        exceptions, [&](const Exceptions& row) { return IsAmong(row.commands, command); });
}

constexpr ObjectRef instance = Sample::instance;

// How the instance takes part.
constexpr SampleSelection selections[] = {
    {"current",
     [](SceneRecord& scene) {
         MakeCurrent(scene, Sample::flag);
         MakeCurrent(scene, instance);
     }},
    {"second",
     [](SceneRecord& scene) {
         MakeCurrent(scene, instance);
         MakeCurrent(scene, Sample::follower);
     }},
    {"one of two",
     [](SceneRecord& scene) {
         MakeCurrent(scene, instance);
         MakeCurrent(scene, Sample::follower);
         scene.multiSelectMode = true;
         StateOf(scene, instance).selected = StateOf(scene, Sample::follower).selected = true;
     }},
    {"around", [](SceneRecord&) {}},
};

// What a row said and left.
struct Result {
    std::string boxes, tip;         // messages
    std::vector<std::string> parts; // of the scene
    std::string target;             // the instance or its twin; empty: it is gone
    uint64_t targetMesh = 0;
};

uint64_t HashOfMesh(const Object3D& mesh) {
    const auto rounded = [](float value) { return std::lround(value * 1000); };
    uint64_t hash = HashNumbers(mesh.vertices.size(), mesh.faces.size(), mesh.keys.size());
    for (const ObjectVertex& vertex : mesh.vertices) {
        hash = HashNumbers(hash, rounded(vertex.x), rounded(vertex.y), rounded(vertex.z),
                           rounded(vertex.u), rounded(vertex.v), vertex.keyFlag);
    }
    for (const ObjectFace& face : mesh.faces) {
        hash = HashNumbers(hash, face.n0, face.n1, face.n2, face.nt, face.nt2, face.mark);
    }
    return hash;
}

std::string TextOf(const Vec3& v) {
    const auto rounded = [](float value) { return std::lround(value * 100); };
    return Joined(rounded(v.x), " ", rounded(v.y), " ", rounded(v.z));
}

class InstanceTwins : public CommandTest, public testing::WithParamInterface<CommandFile> {
protected:
    void Start(const SampleSelection& selection, bool isTwin) {
        StartWithSample();
        SceneRecord& scene = Scene();
        ObjectOf(scene, instance).ry = 30;
        for (const ObjectRef object : {Sample::crate, instance}) { // an instance can have no marks
            ClearObjectSelection(ObjectOf(scene, object));
        }
        if (isTwin) {
            KeepShownShape(scene, instance);
        }
        selection.select(scene);
        UpdateScene(scene);
        ResetUndoHistory(program);
        ChosenTexture(program) = 0;
        id = StateOf(scene, instance).id;
    }

    // Each dump gets another one.
    std::string WithoutFolder(const std::string& text) const {
        return text.substr(0, text.find(folder.Path()));
    }

    Result Look() {
        SceneRecord& scene = Scene();
        Result result = {WithoutFolder(TakeMessages()),
                         WithoutFolder(program.statusTip.statusTipText)};
        for (const bool added : {false, true}) {
            for (const ObjectRef object : AllObjects(scene, added)) {
                const ObjectPlace place = PlaceOf(ObjectOf(scene, object));
                std::string text = Joined(
                    ObjectOf(scene, object).name, " at ", TextOf(place.position), " turned ",
                    TextOf(place.rotation), StateOf(scene, object).selected ? " marked" : "");
                const uint64_t mesh = HashOfMesh(MeshOf(scene, object));
                if (StateOf(scene, object).id == id) {
                    const Object3D* const level = MeshOf(scene, object).lod.get();
                    result.target = std::move(text);
                    result.targetMesh =
                        HashNumbers(mesh, level != nullptr ? HashOfMesh(*level) : 0);
                } else {
                    result.parts.push_back(Joined(text, " mesh ", mesh));
                }
            }
        }
        for (const bool isBump : {false, true}) {
            const auto& slots = isBump ? scene.bumpSlots : scene.textureSlots;
            for (int i = 0; i < textureSlotCount; i++) {
                if (slots[i].used) {
                    result.parts.push_back(Joined(isBump ? "bump " : "texture ", i, " ",
                                                  HashBytes(PictureOf(scene, {i, isBump}).pixels)));
                }
            }
        }
        result.parts.push_back(
            Joined("current ", scene.editTargetAdded, " ", scene.selectedObjectIndex[0], " ",
                   scene.selectedObjectIndex[1], " several ", scene.multiSelectMode, " lamps ",
                   scene.lightCount, " distance ", std::lround(scene.orbitAngles.distance * 100)));
        return result;
    }

    Result Run(const Command& command, const SampleSelection& selection, bool isTwin) {
        Start(selection, isTwin);
        (void)TakeMessages();
        RunToItsEnd(command, LeaveBy::Ok);
        return Look();
    }

    std::string FindDifference(const Command& command, const SampleSelection& selection) {
        Start(selection, true);
        const Result before = Look();
        const Result twin = Run(command, selection, true);
        const Result seen = Run(command, selection, false);
        const bool isSame = seen.parts == before.parts && seen.target == before.target;
        const bool isMeshEdit = twin.targetMesh != before.targetMesh && !twin.target.empty();
        const bool isRefused = !seen.boxes.empty() || seen.tip == instanceMessage;
        if (isSame && isRefused && (isMeshEdit || twin.parts == before.parts)) {
            return ""; // refused
        }
        if (isMeshEdit && isSame && std::string_view(selection.name) == "current") {
            return "no refusal";
        }
        if (seen.boxes != twin.boxes || seen.tip != twin.tip) {
            return Joined("says \"", seen.boxes, seen.tip, "\" instead of \"", twin.boxes, twin.tip,
                          "\"");
        }
        if (!isMeshEdit && seen.target != twin.target) {
            return Joined("is ", seen.target, " instead of ", twin.target);
        }
        const auto [a, b] = std::ranges::mismatch(seen.parts, twin.parts);
        return a == seen.parts.end() && b == twin.parts.end()
                   ? ""
                   : Joined("leaves ", a != seen.parts.end() ? *a : "nothing", " instead of ",
                            b != twin.parts.end() ? *b : "nothing");
    }

    ObjectId id = 0;
};

} // namespace

TEST_P(InstanceTwins, DoTheSame) {
    for (const Command& command : GetParam().rows) {
        for (const SampleSelection& selection : selections) {
            if (IsChosen(command) && !IsException(command.id)) {
                EXPECT_EQ(FindDifference(command, selection), "")
                    << command.id << " " << command.text << ", the instance is " << selection.name;
            }
        }
    }
}

INSTANTIATE_TEST_SUITE_P(Rows, InstanceTwins, testing::ValuesIn(CommandFiles()),
                         [](const auto& file) { return std::string(file.param.name); });
