#include "platform/shaders/hlsl_text.h"

#include <gtest/gtest.h>

TEST(HlslText, ChangesOnlyWhatGlslangTakesOtherwise) {
    struct Case {
        const char* text;
        const char* changed = nullptr; // null: it stays as it is
    };
    for (const Case& c : {
             // Values to start from
             Case{"static int4 WInd;\nfloat4 main() : SV_Target { float4 r0; P o;; return r0; }",
                  "static int4 WInd = (int4)0;\n"
                  "float4 main() : SV_Target { float4 r0 = (float4)0; P o;; return r0; }"},
             Case{"struct P { float4 a; };\nP main() { P o; float4x4 m; return o; }",
                  "struct P { float4 a; };\nP main() { P o = (P)0; float4x4 m = (float4x4)0; "
                  "return o; }"},
             Case{"cbuffer c : register(b0) { float4 a; };\nfloat4 main() { float4 r0 = a; return "
                  "r0; }"},
             // Vectors where a number is taken
             Case{"float f(float2 a,float b,inout float c) { return b; }\n"
                  "float main() { return f(a,f(a,b+c,d),d) + f(a, max(b,c), d); }",
                  "float f(float2 a,float b,inout float c) { return b; }\n"
                  "float main() { return f(a,float(f(a,float(b+c),d)),d) + f(a, float(max(b,c)), "
                  "d); }"},
             Case{"float main() { return refract(a,b,c); }",
                  "float main() { return refract(a,b,float(c)); }"},
             Case{"float f(float a) { return a; }\nfloat f(float2 a) { return a.x; }\n"
                  "float main() { return f(a); }"},
             // Discarded pixels
             Case{"// discard\nvoid f() { discard; }\n"
                  "float4 main() { if (a) discard; if (b) return c; return d; }",
                  "// discard\nstatic bool brackfenDiscarded = false; "
                  "void f() { brackfenDiscarded = true; }\n"
                  "float4 main() { if (a) brackfenDiscarded = true; "
                  "if (b) { if (brackfenDiscarded) discard; return c; } "
                  "{ if (brackfenDiscarded) discard; return d; } }"},
             Case{"void main(out float4 c : SV_Target) { discard; }",
                  "static bool brackfenDiscarded = false; void main(out float4 c : SV_Target) "
                  "{ brackfenDiscarded = true; if (brackfenDiscarded) discard; }"},
             Case{"void discard(float a) { }\nfloat main() { return 0; }"},
             Case{"#define A discard; \\\n  float4 r0;\nfloat main() { /* float x; */ return 1.5f; "
                  "}"},
         }) {
        const PreparedHlsl prepared = PrepareHlsl({ShaderStage::Pixel, c.text, "main"});
        EXPECT_EQ(prepared.message, "") << c.text;
        EXPECT_EQ(prepared.text, c.changed ? c.changed : c.text);
    }
}
