#include "platform/shaders/hlsl.h"

#include <gtest/gtest.h>
#include <glslang/SPIRV/spirv.hpp>

#include <atomic>
#include <filesystem>
#include <map>
#include <set>
#include <spirv-tools/libspirv.hpp>
#include <thread>

#include "platform/shaders/tests/sample_texts.h"

namespace {

CompiledHlsl Compile(ShaderStage stage, std::string_view text, const std::string& folder = {}) {
    const bool isVertex = stage == ShaderStage::Vertex;
    return CompileHlsl({stage, text, isVertex ? "RenderPassVS0" : "RenderPassPS0"}, folder);
}

// What the SPIR-V says about its names: "i.v0 Location" is 0, "WORLD ColMajor" 1.
std::map<std::string, uint32_t> Decorations(const std::vector<uint32_t>& spirv) {
    std::map<std::pair<uint32_t, uint32_t>, std::string> names; // by id and member
    std::map<std::string, uint32_t> decorations;
    const std::map<uint32_t, std::string> kinds = {
        {spv::DecorationLocation, " Location"},  {spv::DecorationBinding, " Binding"},
        {spv::DecorationDescriptorSet, " Set"},  {spv::DecorationColMajor, " ColMajor"},
        {spv::DecorationRowMajor, " RowMajor"},  {spv::DecorationOffset, " Offset"},
        {spv::DecorationInvariant, " Invariant"}};
    const uint32_t whole = UINT32_MAX;
    for (size_t at = 5; at < spirv.size(); at += spirv[at] >> spv::WordCountShift) {
        const uint32_t* words = &spirv[at];
        const size_t count = words[0] >> spv::WordCountShift;
        const uint32_t operation = words[0] & spv::OpCodeMask;
        if (operation == spv::OpName) {
            names[{words[1], whole}] = reinterpret_cast<const char*>(words + 2);
        } else if (operation == spv::OpMemberName) {
            names[{words[1], words[2]}] = reinterpret_cast<const char*>(words + 3);
        } else if (operation == spv::OpDecorate && kinds.contains(words[2])) {
            decorations[names[{words[1], whole}] + kinds.at(words[2])] = count > 3 ? words[3] : 1;
        } else if (operation == spv::OpMemberDecorate && kinds.contains(words[3])) {
            decorations[names[{words[1], words[2]}] + kinds.at(words[3])] =
                count > 4 ? words[4] : 1;
        }
    }
    return decorations;
}

} // namespace

TEST(Hlsl, TextsOfTheEffectCompilerGiveValidSpirv) {
    for (const SampleText& sample : sampleTexts) {
        const CompiledHlsl compiled = Compile(sample.stage, sample.text);
        ASSERT_FALSE(compiled.spirv.empty()) << sample.name << "\n" << compiled.messages;
        EXPECT_EQ(compiled.messages, "") << sample.name;
        EXPECT_TRUE(spvtools::SpirvTools(SPV_ENV_VULKAN_1_3).Validate(compiled.spirv))
            << sample.name;
    }
}

// The second text has other members in another order; what they share must stay in its place.
TEST(Hlsl, InputsAndOutputsAreFoundByTheirSemantic) {
    const CompiledHlsl vertex = Compile(ShaderStage::Vertex, R"(
struct In { float2 map : TEXCOORD1; float4 colour : COLOR0; float3 normal : NORMAL; float3 place : POSITION0; };
struct Out { float4 v0 : COLOR0; float4 t0 : TEXCOORD0; float4 t5 : TEXCOORD5; float4 p0 : SV_POSITION; };
Out RenderPassVS0(In i)
{
  Out o;
  o.p0 = float4(i.place, 1);
  o.v0 = i.colour;
  o.t0 = float4(i.normal, 0);
  o.t5 = i.map.xyxy;
  return o;
})");
    const CompiledHlsl pixel = Compile(ShaderStage::Pixel, R"(
struct In { float4 t5 : texcoord5; float4 v0 : Color; };
float4 RenderPassPS0(In i) : SV_Target { return i.t5 + i.v0; })");
    ASSERT_FALSE(vertex.spirv.empty()) << vertex.messages;
    ASSERT_FALSE(pixel.spirv.empty()) << pixel.messages;

    const auto inVertex = Decorations(vertex.spirv);
    EXPECT_EQ(inVertex.at("i.place Location"), VertexSemanticLocation("POSITION"));
    EXPECT_EQ(inVertex.at("i.normal Location"), VertexSemanticLocation("normal0"));
    EXPECT_EQ(inVertex.at("i.colour Location"), VertexSemanticLocation("COLOR0"));
    EXPECT_EQ(inVertex.at("i.map Location"), VertexSemanticLocation("TEXCOORD1"));
    EXPECT_TRUE(inVertex.contains("@entryPointOutput.p0 Invariant"));
    const auto inPixel = Decorations(pixel.spirv);
    EXPECT_EQ(inPixel.at("i.t5 Location"), inVertex.at("@entryPointOutput.t5 Location"));
    EXPECT_EQ(inPixel.at("i.v0 Location"), inVertex.at("@entryPointOutput.v0 Location"));

    std::set<int> locations;
    for (const char* semantic :
         {"POSITION0", "POSITION1", "NORMAL0", "NORMAL1", "BLENDWEIGHT", "BLENDINDICES", "COLOR0",
          "COLOR1", "TEXCOORD0", "TEXCOORD1", "TEXCOORD2", "TEXCOORD3", "TEXCOORD4", "TEXCOORD5",
          "TEXCOORD6", "TEXCOORD7"}) {
        locations.insert(VertexSemanticLocation(semantic));
    }
    EXPECT_EQ(locations.size(), 16u);
    EXPECT_EQ(*locations.begin(), 0);
    EXPECT_EQ(*locations.rbegin(), 15);
    for (const char* semantic : {"", "POSITION2", "TEXCOORD8", "TEXCOORD10", "PSIZE", "7"}) {
        EXPECT_EQ(VertexSemanticLocation(semantic), -1) << semantic;
    }
}

TEST(Hlsl, RegistersOfTheStagesStayApart) {
    const char* text = R"(
cbuffer constants : register(b0) { float4x4 M; float4 C[3]; float4x4 N; };
Texture2D A : register(t0);
Texture2D B : register(t15);
SamplerState S : register(s0);
float4 RenderPassVS0(float4 p : POSITION) : SV_POSITION { return mul(p, M) + mul(p, N) + C[2] + A.SampleLevel(S, p.xy, 0) + B.SampleLevel(S, p.xy, 0); }
float4 RenderPassPS0(float4 t : TEXCOORD0) : SV_Target { return mul(t, M) + mul(t, N) + C[2] + A.Sample(S, t.xy) + B.Sample(S, t.xy); })";
    for (const ShaderStage stage : {ShaderStage::Vertex, ShaderStage::Pixel}) {
        const CompiledHlsl compiled = Compile(stage, text);
        ASSERT_FALSE(compiled.spirv.empty()) << compiled.messages;
        auto decorations = Decorations(compiled.spirv);
        for (const char* name : {"A", "B", "S", ""}) {
            EXPECT_EQ(decorations.at(std::string(name) + " Set"), stage == ShaderStage::Pixel);
        }
        EXPECT_EQ(decorations.at(" Binding"), 0u);
        EXPECT_EQ(decorations.at("A Binding"), textureBinding);
        EXPECT_EQ(decorations.at("B Binding"), textureBinding + 15);
        EXPECT_EQ(decorations.at("S Binding"), samplerBinding);
        // A row of the engine's matrix is a column to SPIR-V, which multiplies from the other side.
        EXPECT_TRUE(decorations.contains("M ColMajor"));
        EXPECT_EQ(decorations.at("C Offset"), 64u);
        EXPECT_EQ(decorations.at("N Offset"), 112u);
    }
}

TEST(Hlsl, MessagesNameThePlace) {
    const std::string head = "Texture2D Tex : register(t0);\nSamplerState smp : register(s0);\n";
    struct Case {
        const char* text;
        const char* message; // its start
    };
    for (const Case& c : {
             Case{"float4 RenderPassPS0(float4 t : TEXCOORD0) : SV_Target\n{\n  discard;\n"
                  "  float4 r0;\n  r0 = t + missing;\n  return r0;\n}",
                  "(7,12): 'missing' : "},
             Case{"float4 RenderPassPS0(float4 t : TEXCOORD0) : SV_Target\n{\n  return t.xyzwx;\n}",
                  "(5,12): invalid subscript 'xyzwx'\n"},
             Case{"static float4x4 M;\nfloat4 RenderPassPS0(float4 t : TEXCOORD0) : SV_Target\n{\n"
                  "  M.x = t;\n  return t;\n}",
                  "(6,5): invalid subscript 'x'\n"},
             Case{"float4 f(inout float4 a) { return a; }\n"
                  "float4 RenderPassPS0(float4 t : TEXCOORD0) : SV_Target\n{\n  float4 r0;\n"
                  "  r0 = f(-t);\n  return r0;\n}",
                  "(7,1): "},
             Case{"cbuffer C { float4 RenderPassPS0; };\nfloat4 RenderPassPS0(float4 t : "
                  "TEXCOORD0) : "
                  "SV_Target\n{\n  return t;\n}",
                  "(3,20): 'RenderPassPS0' : the entry point's name\n"},
             Case{"float4 RenderPassPS0(float4 t : FOG) : SV_Target\n{\n  return t;\n}",
                  "(3,29): 't' : unknown semantic\n"},
             Case{"Texture2D A;\nfloat4 RenderPassPS0(float4 t : TEXCOORD0) : SV_Target\n{\n"
                  "  return A.Sample(smp, t.xy);\n}",
                  "(6,10): 'A' : needs a register"},
             Case{"float4 C;\nfloat4 RenderPassPS0() : SV_Target { return C; }", "(3,1): "},
             Case{"float4 RenderPassPS1() : SV_Target { return 0; }", "(1,1): 'RenderPassPS0'"},
             Case{"float4 RenderPassPS0() : SV_Target { return (0; }", "(3,49): '}' : unexpected"},
         }) {
        const CompiledHlsl compiled = Compile(ShaderStage::Pixel, head + c.text);
        EXPECT_TRUE(compiled.spirv.empty()) << c.text;
        EXPECT_TRUE(compiled.messages.starts_with(c.message)) << c.text << "\n"
                                                              << compiled.messages;
    }
}

TEST(Hlsl, HostileTextsEndInAMessage) {
    const auto repeat = [](const std::string& text, int count) {
        std::string all;
        for (int k = 0; k < count; ++k) {
            all += text;
        }
        return all;
    };
    const int many = 20000;
    for (const std::string& statement : std::initializer_list<std::string>{
             "t = " + repeat("(", many) + "t" + repeat(")", many) + ";",
             "t = t" + repeat("+t", many) + ";",
             "t = " + repeat("- ", many) + "t;",
             repeat("{", many) + repeat("}", many),
             repeat("if (t.x>1) ", many) + "t = t;",
             repeat("if (t.x>1) { t = t; } else ", many) + "t = t;",
             "float4 q = " + repeat("{", 40) + "t" + repeat("}", 40) + ";",
             "t = RenderPassPS0(t);",
             repeat("t = t;", 300000),
             "t = t /* ",
             std::string("t = \0 t;", 8),
         }) {
        const CompiledHlsl compiled = Compile(
            ShaderStage::Pixel, "float4 RenderPassPS0(float4 t : TEXCOORD0) : SV_Target { " +
                                    statement + " return t; }");
        EXPECT_TRUE(compiled.spirv.empty()) << statement.substr(0, 50);
        EXPECT_TRUE(compiled.messages.starts_with("(1,"))
            << statement.substr(0, 50) << compiled.messages;
    }
    EXPECT_FALSE(Compile(ShaderStage::Pixel, "").messages.empty());
}

TEST(Hlsl, CompilesOnManyThreads) {
    std::vector<std::vector<uint32_t>> expected;
    for (const SampleText& sample : sampleTexts) {
        expected.push_back(Compile(sample.stage, sample.text).spirv);
    }
    std::atomic<int> differences = 0;
    std::vector<std::thread> threads;
    for (int thread = 0; thread < 8; ++thread) {
        threads.emplace_back([&, thread] {
            for (size_t k = 0; k < 5 * expected.size(); ++k) {
                const size_t which = (k + static_cast<size_t>(thread)) % expected.size();
                const SampleText& sample = sampleTexts[which];
                differences += Compile(sample.stage, sample.text).spirv != expected[which];
                differences += Compile(sample.stage, "float4 broken").messages.empty();
            }
        });
    }
    for (std::thread& thread : threads) {
        thread.join();
    }
    EXPECT_EQ(differences, 0);
}

TEST(Hlsl, ResultsAreKeptInTheCacheFolder) {
    const std::filesystem::path folder =
        std::filesystem::path(testing::TempDir()) / ("hlsl_" + std::to_string(getpid()));
    std::filesystem::create_directory(folder);
    const SampleText& sample = sampleTexts[0];
    const CompiledHlsl first = Compile(sample.stage, sample.text, folder);
    Compile(ShaderStage::Pixel, "float4 broken", folder);

    std::vector<std::filesystem::path> files;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        files.push_back(entry.path());
    }
    ASSERT_EQ(files.size(), 1u);
    EXPECT_EQ(Compile(sample.stage, sample.text, folder).spirv, first.spirv);
    // A damaged file is compiled anew and replaced.
    std::filesystem::resize_file(files[0], std::filesystem::file_size(files[0]) / 2);
    EXPECT_EQ(Compile(sample.stage, sample.text, folder).spirv, first.spirv);
    EXPECT_GT(std::filesystem::file_size(files[0]), first.spirv.size() * 4);
    std::filesystem::remove_all(folder);
}
