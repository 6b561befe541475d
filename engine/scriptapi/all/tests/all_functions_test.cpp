#include "engine/scriptapi/all/script_functions.h"

#include "engine/scriptapi/testing/tests/subject_tests.h"

// What one subject has left behind meets the functions of all others.
TEST(AllFunctions, TakeAnyArgumentsInAnEmptyScene) {
    WalkScriptFunctions({.bind = BindScriptFunctions, .notWalked = NOT_WALKED}, TestScene::Empty);
}

TEST(AllFunctions, TakeAnyArgumentsInAFullScene) {
    WalkScriptFunctions({.bind = BindScriptFunctions, .notWalked = NOT_WALKED}, TestScene::Full);
}

TEST(AllFunctions, ExamplesOfTheIntroduction) {
    CheckPageExamples("README.md", BindScriptFunctions);
}
