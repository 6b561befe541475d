#include "engine/script/text_evaluation.h"

#include <gtest/gtest.h>

#include <string>

#include "engine/math/vectors.h"

TEST(ScriptTextEvaluation, WholeNumbers) {
    struct Case {
        const char* text;
        int value;
    };
    for (const Case& c :
         {Case{"1+2*3", 7}, Case{"(1+2)*3", 9}, Case{"10-2-3", 5}, Case{"10-2+3", 11},
          Case{"8/2*2", 2}, Case{"6/2/3", 99999999}, Case{"2*-3", -6}, Case{"3--2", 5},
          Case{"-5+3", -2}, Case{"7/0", 99999999}, Case{"-12", -12}, Case{"1.5", 0}, Case{"", 0},
          Case{"((3))", 3}, Case{"(3", 0}, Case{"12 ", 0}, Case{"+5", 5}, Case{"2*+3", 6}}) {
        EXPECT_EQ(EvaluateIntText(c.text), c.value) << c.text;
    }
    EXPECT_EQ(EvaluateIntText(std::string(100000, '(')), 0);
    EXPECT_EQ(EvaluateIntText(std::string(100000, '-')), 0);
    std::string sum = "0";
    for (int i = 0; i < 1000; i++) {
        sum += "+-1";
    }
    EXPECT_EQ(EvaluateIntText(sum), -1000);
}

TEST(ScriptTextEvaluation, Fractions) {
    struct Case {
        const char* text;
        float value;
    };
    for (const Case& c :
         {Case{"cos(60)", 0.5f}, Case{"atn(1)", 45}, Case{"abs(-3)", 3}, Case{"-2.5", -2.5f},
          Case{"7/2.5", 2.8f}, Case{"1/0", 100000000}, Case{"2*sin(90)+1", 3}, Case{"(cos(0))", 1},
          Case{"3.1415926535", 3.1415927f}, Case{"x", 0}, Case{"+0.5", 0.5f}}) {
        EXPECT_NEAR(EvaluateFloatText(c.text, degreesToRadians), c.value, 1e-5) << c.text;
    }
}

TEST(ScriptTextEvaluation, Conditions) {
    struct Case {
        const char* text;
        bool plain, basic;
    };
    for (const Case& c :
         {Case{"1<2", true, true}, Case{"1.5==1", true, false}, Case{"1>=2", false, false},
          Case{"3>=3", true, true}, Case{"0", true, true}, Case{"", false, false},
          Case{"1>2&&1>0||1>0", false, false}, Case{"(1>2&&1>0)||1>0", true, false},
          Case{"1=1", false, true}, Case{"1=1&2=3", false, false}, Case{"1&0", false, true},
          Case{"(1+2)*2>5", true, true}, Case{"x>1", false, false}, Case{"+1>0", true, true}}) {
        EXPECT_EQ(EvaluateConditionText(c.text), c.plain) << c.text;
        EXPECT_EQ(EvaluateConditionTextBasic(c.text), c.basic) << c.text;
    }
}
