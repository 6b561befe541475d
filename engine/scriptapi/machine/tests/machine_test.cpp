#include <atomic>
#include <thread>

#include "engine/game/object_pack_jobs.h"
#include "engine/game/project_scripts.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/testing/tests/test_game.h"

using testing::ElementsAre;

TEST(RuleLines, TestTheLineOfALabel) {
    TestGame game;
    game.scene.addedObjects[1]->objectText =
        "no rule [a]\nOPEN\tKEY: STOP [b]\r\nOPEN KEY: GO [c]\nOPEN DOOR: GO [d]\nINIT: [e]";
    EXPECT_THAT(
        game.Run(R"(LOGerror(gotoLabel("a")); setScriptAdded(1); setScriptAdded(0);
            addCondition("OPEN"); addCondition("KEY"); addAction(3, "GO");
            test("a"); test("b"); test("c"); test("d"); test("e"); test("f");)",
                 "void test(char *label) { LOGall(gotoLabel(label), testCase(), testInit()); }"),
        ElementsAre("0: Number of -Additionnals- is overpassed.", "0 -1 -1", "1 3 -1", "2 1 -1",
                    "3 0 -1", "4 0 3", "5 -1 -1"));
}

TEST(Methods, OfHiddenObjectsRunOnlyAlways) {
    TestGame game;
    game.Compile(R"(int on = 1; void method(int n) { LOGi(on); }
        void LOOP() { registerMethod(0, "method"); on = 259 - on; toggleMethods(on, 0); })");
    game.Start();
    game.scene.addedStates[0].visible = false;
    game.Frames(2);
    EXPECT_THAT(game.logged, ElementsAre("258"));
}

TEST(Methods, WaitForTheirObjects) {
    TestGame game;
    game.Compile(R"(void method(int n) { LOGi(n); }
        void OPEN() { registerMethod(3, "method"); registerWorldMethod(8192, "method");
                      toggleMethods(1, 0); })");
    game.Start();
    game.Frames(1);
    AddAddedObject(game.scene, DuplicateObject3D(*game.scene.addedObjects[0]));
    game.Frames(1);
    EXPECT_THAT(game.logged, ElementsAre("3"));
}

TEST(DrawFunctions, RunAroundTheScene) {
    TestGame game({.picture = true});
    EXPECT_THAT(game.Play(R"(void before() { LOGpixel(32, 32); } void after() { LOGpixel(32, 32); }
        void OPEN() { setPreRenderFunction("before"); setPostRenderFunction("after"); })"),
                ElementsAre("0 0 0", "26 0 0"));
}

TEST(SecondaryScripts, CallTheMainGameAndAreNamedInErrors) {
    TestGame game;
    Session& session = game.session;
    SecondaryScene& secondary = *AddSecondaryScene(*session.scenes);
    secondary.scene = std::make_shared<SceneRecord>();
    secondary.path = "/games/level.ovq";
    secondary.findIndex = 1;
    ASSERT_TRUE(CompileSecondarySceneScript(session, secondary, R"(
        void f() {
            LOGall(executeMainClassFunction("base", 4), isBaseOVQ());
            executeMainClassFunction("keep", 3, 2.5, "text");
            executeMainClassFunction("keep", 4);
        }
        void OPEN() {} void LOOP() {} void CLOSE() {})"));
    game.Run("", R"(int base(int n) { return n + isBaseOVQ(); }
        void keep(int a, float b, char *s) { LOGall(a, b, strlen(s)); })");
    const ScriptCallback callback = secondary.program->functions[0].get();
    RunCallback(session, callback);

    session.game->scripts.shown = 1;
    ASSERT_TRUE(RecompileFunctionText(session, "f", R"(void f() { gotoLabel("x"); })", 2));
    RunCallback(session, callback);
    game.Frames();
    EXPECT_THAT(game.logged, ElementsAre("5 0", "3 2.5 4", "4 2.5 0",
                                         "error: Number of -Additionnals- is overpassed. "
                                         "(gotoLabel) SECONDARY FILE [level.ovq] line 2"));
    EXPECT_EQ(FindSecondaryScene(*session.scenes, 0), nullptr);
}

TEST(TheStop, BringsBackWhatTheProjectStores) {
    TestGame game;
    SceneRecord& scene = game.scene;
    game.Run("");
    scene.addedObjects[0]->vertices.clear();
    scene.addedObjects[0]->faces.clear();
    scene.addedObjects[1]->name = "OTHER";
    scene.worldSkeletons[1]->bones[2].name = "foot";
    RunObjectPackJob(scene, 2, PackJob::PackAdded);
    EXPECT_TRUE(scene.addedObjects[2]->faces.empty());
    scene.packedFiles.push_back({"saved.txt"});
    game.Stop();
    EXPECT_EQ(scene.addedObjects[0]->faces.size(), 12u);
    EXPECT_EQ(scene.addedObjects[1]->name, "BOX1");
    EXPECT_EQ(scene.addedObjects[2]->faces.size(), 12u);
    EXPECT_EQ(scene.worldSkeletons[1]->bones[2].name, "head");
    EXPECT_EQ(scene.packedFiles.size(), 2u);
}

namespace {

// A run share.
struct Visits {
    std::atomic<int> inside = 0;
    int count = 0, overlaps = 0, offInterface = 0;
    std::thread::id interface = std::this_thread::get_id();
};

template <bool isDevice>
int32_t Visit(ScriptCall& call) {
    Visits& visits = RunShare<Visits>(call);
    visits.overlaps += visits.inside++ > 0;
    visits.offInterface += isDevice && std::this_thread::get_id() != visits.interface;
    std::this_thread::yield();
    visits.count++;
    visits.inside--;
    return 0;
}

int32_t ShowProgress(ScriptCall& call) {
    SetProgressCallback(call.context, [&session = *call.session, draw = NamedFunction(call, 0)](
                                          float done) { RunCallback(session, draw, {done}); });
    return 0;
}

void BindVisits(Session& session) {
    constexpr ScriptHandler handlers[] = {{"nbWO", Visit<false>},
                                          {"nbWOADD", Visit<true>, Gate::Device},
                                          {"DrawCustomProgress", ShowProgress}};
    BindTestedFunctions(session);
    BindHandlers(session, handlers);
}

} // namespace

// Threads go on over the frames, between which the engine has the lock.
TEST(Gate, HandlersRunOneAtATimeAndDrawOnTheInterfaceThread) {
    TestGame game({.bind = BindVisits, .scene = TestScene::Empty});
    game.Compile(R"(
        void visit() { int i; for (i = 0; i < 100; i++) { nbWO(); nbWOADD(); } }
        parallel direct() { visit(); }
        parallel nested() { executeFunction("visit"); }
        void OPEN() { nbWO(); direct(); direct(); nested(); nested(); visit(); }
        void LOOP() { if (join()) LOG("done"); })");
    game.Start();
    Visits& visits = RunShare<Visits>(game.session);
    while (game.logged.empty()) {
        game.Frames();
        visits.overlaps += visits.inside;
    }
    EXPECT_THAT(game.logged, ElementsAre("done"));
    EXPECT_EQ(visits.count, 1001);
    EXPECT_EQ(visits.overlaps, 0);
    EXPECT_EQ(visits.offInterface, 0);
}

TEST(Gate, TellsTheProgressOfALongFunction) {
    TestGame game({.bind = BindVisits, .scene = TestScene::Empty});
    EXPECT_THAT(game.Run("load(); LOGall(first > 0, last > first, last <= 1);", R"(
        int calls; float first, last;
        void bar(float done) { if (calls == 0) first = done; last = done; calls++; }
        void load() { DrawCustomProgress("bar"); nbWO(); nbWO(); while (last == first) {} })"),
                ElementsAre("1 1 1"));
}
