#include "editor/state/script_errors.h"

#include <gtest/gtest.h>

#include "engine/script/compiler.h"

TEST(ScriptErrors, OfAFunctionCountFromWhereItBegins) {
    ScriptCompiler compiler;
    compiler.scriptCompileErrors = {"In line 12, In function LOOP, \"a\" -> [Unknown]", "no line",
                                    "In line 3, In function OPEN, \"b\" -> [Unknown]"};
    ScriptErrors errors;
    errors.lines.push_back({"earlier", 1});
    ReportFunctionErrors(errors, compiler.scriptCompileErrors, 300);
    ASSERT_EQ(errors.lines.size(), 3);
    EXPECT_EQ(errors.lines[1].line, 312);
    EXPECT_EQ(errors.lines[1].message, " In function LOOP, \"a\" -> [Unknown]");
    EXPECT_EQ(errors.lines[2].line, 303);
    EXPECT_EQ(errors.firstErrorLine, 312);
    EXPECT_TRUE(compiler.scriptCompileErrors.empty());
}
