#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/shader/effect_compiler.h"
#include "engine/shader/glsl_programs.h"
#include "engine/shader/hlsl_programs.h"
#include "engine/shader/tests/opengl_context.h"
#include "platform/gpu/gpu.h"
#include "platform/shaders/hlsl.h"

namespace {

// The code writes to o, which starts as 9 9 9 9.
struct Case {
    const char* code;
    const char* expected;
    const char* expectedInOpenGl = nullptr; // where it differs: drawn pictures stand upside down
};

// The pixel is white where o is what the case expects. {V} stands for code of the vertex program,
// whose o arrives in Tex0, {P} for code of the pixel program.
constexpr std::string_view sourceText = R"(
[VERTEXFORMAT] XYZ
[DEFINES]
  TEXTURE T; TEXTUREVS W; MATRIX M; MATRIX P[2]; VECTOR V[2]; PSVECTOR SIZETEX; PSVECTOR SIZEDEST;
  CONST a=1,2,3,4; CONST b=0.5,-1,2,0.25; CONST c=0,1,-2,3; CONST h=0.2,0.4,0.6,0.8;
  PSCONST a=1,2,3,4; PSCONST b=0.5,-1,2,0.25; PSCONST c=0,1,-2,3; PSCONST h=0.2,0.4,0.6,0.8;
  PSCONST rowA=0,1,2,3; PSCONST rowB=10,11,12,13; PSCONST rowC=20,21,22,23;
  PSCONST rowD=30,31,32,33; PSCONST a0=5,6,7,8; PSCONST up=0,1,0,0; PSCONST near=0.002,0.002,0.002,0.002;
[MACROS]
  twice(x) { x + x; }
  mixed(x, y) { t = x * h.y; t = t + y; if (t.x > 1.0) { t.x = 1.0; } t; }
[TECHNIQUE] Model3 [PASS0]
[POSITION] oPos = iPos; o = vec4(9,9,9,9); {V}
[MAPPING0] oTexture0 = o;
[PSFUNCTIONS]
  float sum(float2 v, float f) { s = v.x + v.y * f; s; };
  float grow(iofloat n) { n += 1.0; n };
  vec4 FSRGatherRed(vec2 m) { g = gatherRed(0,m); g; };
  vec4 FSRGatherGreen(vec2 m) { g = gatherGreen(0,m); g; };
  vec4 FSRGatherBlue(vec2 m) { g = gatherBlue(0,m); g; };
  vec4 FSRSample(vec2 m) { s = sample(0,m); s; };
  vec3 change(iovec4 v) { v.w = 7; w = v.zyx * sum(v.xy, 2); w.xyz; };
[SHADER] {P} o = o - vec4({E}); o = abs(o); Out = slt(o, near);
[RENDER_STATE] Texture[0] T TextureVS[0] W Mip[0] Linear
[END]
)";

constexpr const char* pixelStart = "o = vec4(9,9,9,9); ";

// Constants and the texture that the effect reads.
struct EffectData {
    std::array<float, 4 * 14> constants; // M, P and V: 1 2 3 4, 11 12 13 14, ...
    std::array<float, 8> sizes = {4, 4, 0.25f, 0.25f, 4, 4, 0.25f, 0.25f};
    std::vector<uint8_t> pixels; // red grows to the right and green down, by 0.2 each

    EffectData() {
        for (int i = 0; i < 4 * 14; i++) {
            constants[i] = static_cast<float>(10 * (i / 4) + i % 4 + 1);
        }
        for (int i = 0; i < 16; i++) {
            pixels.insert(pixels.end(), {static_cast<uint8_t>(51 * (i % 4)),
                                         static_cast<uint8_t>(51 * (i / 4)), 255, 51});
        }
    }
};

std::string SourceOf(const Case& c, std::string_view expected, bool inVertexProgram) {
    std::string source(sourceText);
    const auto fill = [&](const char* mark, std::string_view text) {
        source.replace(source.find(mark), 3, text);
    };
    fill("{V}", inVertexProgram ? c.code : "");
    fill("{P}", inVertexProgram ? "o = coord(Tex0);" : std::string(pixelStart) + c.code);
    fill("{E}", expected);
    return source;
}

// As the editor draws.
class HlslValues {
public:
    HlslValues() {
        gpu = CreateGpuDevice({.validation = true,
                               .softwareDriver = true,
                               .onMessage = [this](std::string_view text) { messages += text; }},
                              messages);
        if (gpu) {
            target = gpu->CreateTarget(1, 1);
            texture = gpu->CreateTexture(4, 4);
            EXPECT_TRUE(gpu->UpdateTexture(*texture, 0, {0, 0, 4, 4}, data.pixels));
        }
    }

    std::vector<uint8_t> Draw(const EffectCompilerState& effect) {
        const auto vertex = Compile(ShaderStage::Vertex, WriteHlslVertexShader(effect, 0).text);
        const auto pixel = Compile(ShaderStage::Pixel, WriteHlslPixelShader(effect, 0).text);
        if (!vertex || !pixel) {
            return {};
        }
        GpuPipelineState state;
        state.vertexShader = vertex.get();
        state.pixelShader = pixel.get();
        state.vertexElements = {{.location = VertexSemanticLocation("POSITION")}};
        state.vertexStrides = {12, 0};
        constexpr std::array<float, 9> corners = {-1, 3, 0, 3, -1, 0, -1, -1, 0};
        GpuDraw draw;
        draw.target = target.get();
        draw.pipeline = gpu->FindPipeline(state);
        draw.vertex.constants = gpu->PushData(std::as_bytes(std::span(data.constants)));
        draw.vertex.textures[0] = draw.pixel.textures[0] = texture.get();
        draw.vertex.sampler.filter = draw.pixel.sampler.filter = GpuFilter::Nearest;
        draw.pixel.constants = gpu->PushData(std::as_bytes(std::span(data.sizes)));
        draw.vertices[0] = gpu->PushData(std::as_bytes(std::span(corners)));
        draw.count = 3;
        gpu->Clear(*target, {.color = {{0, 0, 0, 0}}});
        gpu->Draw(draw);
        std::vector<uint8_t> drawn =
            gpu->ReadTexture(*target->color).value_or(std::vector<uint8_t>());
        static_cast<void>(gpu->EndFrame());
        return drawn;
    }

    std::string messages;

private:
    std::unique_ptr<GpuShader> Compile(ShaderStage stage, const std::string& text) {
        const char* entryPoint = stage == ShaderStage::Vertex ? "RenderPassVS0" : "RenderPassPS0";
        const CompiledHlsl compiled = CompileHlsl({stage, text, entryPoint});
        EXPECT_EQ(compiled.messages, "") << text;
        return gpu->CreateShader(compiled.spirv);
    }

    EffectData data;
    std::unique_ptr<GpuDevice> gpu;
    std::unique_ptr<GpuTarget> target;
    std::unique_ptr<GpuTexture> texture;
};

class EffectValues : public ::testing::Test {
protected:
    void SetUp() override {
        ASSERT_EQ(hlsl.messages, "");
        ASSERT_EQ(openGl.error, "");
        MakeOpenGlTexture(4, 4, data.pixels);
    }
    void TearDown() override { EXPECT_EQ(hlsl.messages, ""); }

    void Check(const Case& c, bool inVertexProgram) {
        SCOPED_TRACE(c.code);
        EffectCompilerState effect;
        ASSERT_TRUE(CompileEffectSource(effect, SourceOf(c, c.expected, inVertexProgram),
                                        editorEffectFlags))
            << FormatEffectParseError(effect);
        EXPECT_EQ(hlsl.Draw(effect), std::vector<uint8_t>(4, 255)) << "HLSL";

        ResetEffectCompilerState(effect, -1);
        const char* expected = c.expectedInOpenGl ? c.expectedInOpenGl : c.expected;
        ASSERT_TRUE(
            CompileEffectSource(effect, SourceOf(c, expected, inVertexProgram), playerEffectFlags));
        const std::string fragmentText = WriteGlslFragmentProgram(effect, 0).text;
        const OpenGlProgram program =
            LinkOpenGlProgram(WriteGlslVertexProgram(effect, 0).text, fragmentText);
        ASSERT_EQ(program.messages, "") << fragmentText;
        SetOpenGlMatrices(program, "M", std::span(data.constants).first(16));
        SetOpenGlMatrices(program, "P", std::span(data.constants).subspan(16, 32));
        SetOpenGlVectors(program, "V", std::span(data.constants).subspan(48, 8));
        SetOpenGlVectors(program, "SIZETEX", std::span(data.sizes).first(4));
        SetOpenGlVectors(program, "SIZEDEST", std::span(data.sizes).last(4));
        EXPECT_THAT(DrawOpenGlPixel(program), testing::Each(255)) << "OpenGL\n" << fragmentText;
    }

    EffectData data;
    HlslValues hlsl;
    OpenGlContext openGl;
};

} // namespace

TEST_F(EffectValues, Operators) {
    for (const Case& c : {
             // Sums from the left, everything else from the right
             Case{"o.x = 12/3*2;", "2,9,9,9"},
             Case{"o.x = 10-3+2;", "9,9,9,9"},
             Case{"o.x = a.w*a.z/a.y;", "6,9,9,9"},
             Case{"o.x = -a.y*a.z+1;", "-5,9,9,9"},
             Case{"o.x = a.x; o.x -= a.y+a.z; o.x *= a.x+1; o.x /= a.x+a.z;", "-2,9,9,9"},
             // Products and quotients of different sizes
             Case{"o = a*b;", "0.5,-2,6,1"},
             Case{"o = a*b.x;", "0.5,1,1.5,2"},
             Case{"o = a.y*b.z;", "4,4,4,4"},
             Case{"o = 2.0*a.y;", "4,9,9,9"},
             Case{"o = a.y*b.zw;", "9,9,4,0.5"},
             Case{"o = a.y*b.zyx;", "4,-2,1,9"},
             Case{"o = a.xyz*b.xyz;", "0.5,-2,6,9"},
             Case{"o.yw = a.zx*b.xy;", "9,1.5,9,-1"},
             Case{"o = a/b.zzzz;", "0.5,1,1.5,2"},
             Case{"o = 1/a;", "1,0.5,0.33333,0.25"},
             Case{"o = a.xy+b.xy;", "1.5,1,9,9"},
             Case{"o.xyz = 1-a.xyz;", "0,-1,-2,9"},
             Case{"o = 1-h;", "0.8,0.6,0.4,0.2"},
             Case{"o.xyz = 1.0-a.xyz*b.xyz;", "0.5,3,-5,9"},
             Case{"o = ((a+b))*(a-b);", "0.75,3,5,15.9375"},
             Case{"o = a*(b.x*b.z+b.z);", "3,6,9,12"},
             Case{"o = a*(b.z+b.x*b.z);", "3,6,9,12"},
             Case{"o = a*(b.x*b.z-2);", "-1,-2,-3,-4"},
             // Dot and cross product of three components
             Case{"o = (a|b);", "4.5,4.5,4.5,4.5"},
             Case{"o.y = a|b;", "9,4.5,9,9"},
             Case{"o = a^b;", "7,-0.5,-2,0"},
             Case{"o = -normalize(a);", "-0.26726,-0.53452,-0.80178,0"},
             Case{"o.xy = (a+b).zw;", "5,4.25,9,9"},
             // Variables: numbers, vectors, matrices
             Case{"n = 0.5; n = n*a.z; o.xyz = a.xyz*n;", "1.5,3,4.5,9"},
             Case{"v = 0.0; v.y = 2; o = v;", "0,2,0,0"},
             Case{"m = mat4(1,0,0,0, 0,2); o = a*4m;", "1,4,0,0"},
             Case{"m = mat4(1,2,3,4, 5,6,7,8); o = m[1];", "5,6,7,8"},
             Case{"m = mat4(1,2,3,4, 5,6,7,8); o.xy = m[a.x].wx;", "8,5,9,9"},
             Case{"r9 = a; t = r9.wzyx; r0 = t; o = Out;", "4,3,2,1"},
         }) {
        Check(c, false);
    }
}

TEST_F(EffectValues, FlowAndFunctions) {
    for (const Case& c : {
             Case{"if (a.x<a.y) o.x = 1; else o.x = 2;", "1,9,9,9"},
             Case{"if (a.x>a.y) { o.x = 1; } else if (a.x==1) { o.x = 3; }", "3,9,9,9"},
             Case{"if ((a.x>a.y)||(a.z>=3)&&(a.w!=3)) o.y = 0;", "9,0,9,9"},
             Case{"if (a.x>a.y) if (a.x<5) o.x = 1; o.y = 2;", "9,2,9,9"},
             Case{"o.xy = vec2(0,0); rep(3); rep(2); o.x += 1; o.y += iter(1); endrep; endrep;",
                  "6,3,9,9"},
             Case{"o.x = 0; rep(2); o.x += a0.y; endrep;", "12,9,9,9"},
             Case{"o.x = 0; while (norm(o.xy) < 11); o.x += 1; endwhile;", "7,9,9,9"},
             Case{"o.x = 0; rep(9); if (o.x>3) break; o.x += 1; endrep;", "4,9,9,9"},
             Case{"o.x = 0; while(1); o.x += 1; if (o.x > 3) break; endwhile;", "4,9,9,9"},
             Case{"x = a; while(x.w); x.w -= 1; o.x += 1; endwhile;", "13,9,9,9"},
             Case{"if (a.x>1|a.y>1) o.x = 1; if (a.x>1|(a.y>2)) o.y = 1; if ((a.x>1)|a.y>1) o.z = "
                  "1;",
                  "1,9,1,9"},
             Case{"if (a.x<2|a.y<2&&a.z<2) o.x = 1; if (a.x<2||a.y<2&a.z<2) o.y = 1;", "9,1,9,9"},
             Case{"if (a|b<5) o.x = 1; if (5>a|b) o.y = 1; if (a.x<5&a.y) o.z = 1;", "1,1,1,9"},
             Case{"o.x = sum(a, 10);", "21,9,9,9"},
             Case{"v = a; o.xyz = change(v); o.w = v.w;", "15,10,5,7"},
             Case{"n = 2.0; o.x = grow(n); o.y = n; o.z = grow(a.z); v = b; o.w = grow(v.z) + v.z;",
                  "3,3,4,6"},
             Case{"o = twice(a+b);", "3,2,10,8.5"},
             Case{"t = h; o = mixed(a, b); o.w = t.x;", "0.9,-0.2,3.2,0.9"},
         }) {
        Check(c, false);
    }
}

TEST_F(EffectValues, BuiltInFunctions) {
    for (const Case& c : {
             Case{"o = mul_x2(a,b);", "1,-4,12,2"},
             Case{"o = mul_x4(a,b);", "2,-8,24,4"},
             Case{"o = mul_sat(a,b);", "0.5,0,1,1"},
             Case{"o = mul(a.xyz,b.x);", "0.5,1,1.5,9"},
             Case{"o = rcp(a);", "0.25,0.25,0.25,0.25"},
             Case{"o = dot_sat(a,h);", "1,1,1,1"},
             Case{"o = dotbx2(h,a);", "-0.2,-0.2,-0.2,-0.2"},
             Case{"o = dot4(a,b);", "5.5,5.5,5.5,5.5"},
             Case{"o.x = dot(a,b); o.y = dot(a.xy,b.xy);", "4.5,-1.5,9,9"},
             Case{"o = equation(a,b);", "-5.5,-5.5,-5.5,-5.5"},
             Case{"o.x = plane(a,b);", "5.5,9,9,9"},
             Case{"o = scale(a,b.z);", "2,4,6,1"},
             Case{"o = load(a);", "1,2,3,1"},
             Case{"o = frc(b); o.x = coord(a);", "1,-1,2,0.25"},
             Case{"o = normalise(a);", "0.26726,0.53452,0.80178,0"},
             Case{"o = norm(b); o.x = normecarree(b); o.y = inv(a);",
                  "5.25,0.26726,2.30489,2.30489"},
             Case{"o = HalfScale(h);", "-0.6,-0.2,0.2,0"},
             Case{"o = HalfScaleNorm(h);", "-0.90453,-0.30151,0.30151,0"},
             Case{"o = reflect(b,h);", "0.06,-1.88,0.68,-1.51"},
             Case{"o.x = reflect(b,h); o.yzw = refract(vec3(0.6,-0.8,0),up.xyz,0.5);",
                  "0.06,0.3,-0.95394,0"},
             Case{"o = tangent(a,b);", "8,1,-1.5,0"},
             Case{"o = bx2(h);", "-0.6,-0.2,0.2,0.6"},
             Case{"o = fractionnal(b);", "0.5,0,0,0.25"},
             Case{"o = cmp(b,a,c);", "1,1,3,4"},
             Case{"o.yz = compare(b.xy,a.xy,c.xy); o.w = compare(b.y,1.0,2.0);", "9,1,1,2"},
             Case{"o = sge(a,b+b); o.xy = slt(b.xy,c.xy);", "0,1,0,1"},
             Case{"o = lerp(a,b,h);", "0.9,0.8,2.4,1"},
             Case{"o = mix_sat(a,b,h.x);", "0.9,1,1,1"},
             Case{"o = smoothstep(0.0,1.0,h);", "0.104,0.352,0.648,0.896"},
             Case{"o = max(b,0.0); o.xy = min(a.xy,1.5);", "1,1.5,2,0.25"},
             Case{"o = max(b.x,0.0);", "0.5,9,9,9"},
             Case{"o = clamp(b,-0.5,1.0); o.x = sat(a.z);", "1,-0.5,1,0.25"},
             // What is no number
             Case{
                 "z.x = SIZETEX.x-SIZETEX.y; n.x = z.x/z.x; o.x = max(n.x,a.z); o.y = max(a.z,n.x);"
                 " o.z = min(n.x,a.z); o.w = min(a.z,n.x);",
                 "3,3,3,3"},
             Case{"z.x = SIZETEX.x-SIZETEX.y; n.x = z.x/z.x; o.x = saturate(n.x); o.y = "
                  "clamp(n.x,1.0,2.0); o.z = mul_sat(n.x,a.x); o.w = sge(n.x,0.0)+slt(n.x,0.0);",
                  "0,1,0,0"},
             Case{"z = SIZETEX-SIZETEX.yxwz; n = normalise(z); o.x = slt(n.x,1.0);", "0,9,9,9"},
             Case{"o = borderize(o);", "0.9999,0.9999,0.9999,0.9999"},
             Case{"o = pow(b.xyz,2.0);", "0.25,1,4,9"},
             Case{"o = pow(b.zw,2.0);", "9,9,4,0.0625"},
             Case{"o = log2(h);", "-2.32193,-1.32193,-0.73697,-0.32193"},
             Case{"o = log(h);", "-1.60944,-0.91629,-0.51083,-0.22314"},
             Case{"o = exp2(h);", "1.1487,1.31951,1.51572,1.7411"},
             Case{"o = exp(h);", "1.2214,1.49182,1.82212,2.22554"},
             Case{"o = abs(b); o.xy = mod(b.xy,h.xy);", "0.1,-0.2,2,0.25"},
             Case{"o.x = floor(b.y-0.5); o.y = trunc(b.y-0.5); o.zw = round(a.xy+0.25*h.wx);",
                  "-2,-1,1,2"},
             Case{"o = degrees(h); o.x = radians(a.w*45);", "3.14159,22.91831,34.37747,45.83662"},
             Case{"o = rsq(h); o.x = rsqrt(h.y);", "1.58114,1.58114,1.29099,1.11803"},
             Case{"o = sqrt(h);", "0.44721,0.63246,0.7746,0.89443"},
             Case{"o = atan2(b,a);", "0.46365,-0.46365,0.588,0.06242"},
             Case{"o.x = sin(h.x); o.y = cos(h.y); o.z = tan(h.z); o.w = atan(h.w);",
                  "0.19867,0.92106,0.68414,0.67474"},
             Case{"o.xy = asin(h.xy); o.zw = acos(h.zw);", "0.20136,0.41152,0.9273,0.6435"},
             Case{"o.x = ddx(Position.x); o.yz = ddy(Position.xy);", "1,0,1,9", "1,0,-1,9"},
             Case{"o.x = SCALAR_PI * SCALAR_HALF; o.y = SCALAR_1DIV3;", "1.5708,0.33333,9,9"},
         }) {
        Check(c, false);
    }
}

TEST_F(EffectValues, RangesPackingAndShading) {
    for (const Case& c : {
             // Full up to 1, none beyond 3
             Case{"r = vec4(3,1,0.5,0); o = vec4(0,0,0,2); o = FallOffRange(r);", "0,0,0.5,2"},
             Case{"r = vec4(3,1,0.5,0); o = vec4(0,0,0.5,2); o = FallOffRangeNorm(r);",
                  "0,0,1,0.5"},
             Case{"r = vec4(3,1,0.5,0); o = FallOffRangeValue(a.w,r);", "9,9,0,9"},
             Case{"r = vec4(3,1,0.5,0); t = CompleteFallOffRangeValue(a.y,r,o.x);", "4.5,9,9,9"},
             Case{"r = vec4(3,1,0.5,0); t = a; t = CompleteFallOffRange(r,o.y);", "9,0,9,9"},
             Case{"o = Value16ToRGB(0.201);", "0.255,0.2,0,0"},
             Case{"o = Value16ToRGB.wx(0.201);", "0.2,9,9,0.255"},
             Case{"o.x = RGBToValue16(h); o.y = RGBToValue16.yx(h);", "0.40078,0.20157,9,9"},
             Case{"o = SignedValue16ToRGB(0.3);", "0.75,0.64706,0,0"},
             Case{"o = RGBToSignedValue16(h);", "-0.19843,-0.19843,-0.19843,-0.19843"},
             Case{"o = TwoValue16ToRGB(0.3,-0.7);", "0.75,0.64706,0.25,0.14902"},
             Case{"o = RGBToTwoValue16(h);", "-0.19843,0.60471,0,0"},
             Case{"o = halfValue16ToRGB(0.3,b.y+0.3);", "0.65,0.25,0.14902,1"},
             Case{"o.x = RGBToValue(h); o.y = RGBToSignedValue(h);", "0.80235,0.6047,9,9"},
             Case{"t = ValueToRGB(0.3); o.x = RGBToValue(t); t = SignedValueToRGB(-0.4); "
                  "o.y = RGBToSignedValue(t);",
                  "0.3,-0.4,9,9"},
             Case{"o.x = Quarter(0.3,0.75,rowA,rowB,rowC,rowD);", "31,9,9,9"},
             Case{"o.x = QuarterInterpolate(0.4,0.8,rowA,rowB,rowC,rowD);", "25.21318,9,9,9"},
             Case{"o.x = QuarterInterpolateSin(0.4,0.8,0.1,rowA,rowB,rowC,rowD);",
                  "24.53616,9,9,9"},
             Case{"o = RelativeToNormal(a,h);", "0,0,6,0"},
             Case{"o = EyePositionRelative(a,b,h);", "-0.02028,-0.18658,0.38534,0"},
             Case{"o = EyePositionRelative(a,b,up);", "0.1014,-0.20281,0.60842,0"},
             Case{"o = NormalReflection(a,b,c);", "0.01239,0.31882,-0.46412,0.82632"},
             Case{"o = DisplacementOffset(h,a);", "0.024,0.048,9,9"},
             Case{"o = AddDisplacementOffset(h,a);", "9.024,8.952,9,9"},
             Case{"o = ProcessShadowCoord(a); o.zw = ScaleToSecondary(h);", "0.625,0.25,0.6,0.3",
                  "0.625,0.75,0.6,0.7"},
             Case{"o = BoundsView(h); o.x = BoundsView(a);", "0,9,9,1"},
             Case{"o.x = BoundsViewAffect(h); o.y = BoundsViewIntegrate(c);", "9,1,9,9"},
             Case{"o = a; o = BoundsViewAffect(h); o.zw = BoundsViewAffect(c);", "1,2,0,0"},
             Case{"o.xy = SecondarySign; o.z = ConvertClipZ(h.x);", "-1,-1,0.2,9", "1,1,0.4,9"},
             Case{"o = SecondarySign(); o.x = a.y*SecondarySign();", "-2,-1,-1,-1", "2,1,1,1"},
         }) {
        Check(c, false);
    }
}

TEST_F(EffectValues, Textures) {
    for (const Case& c : {
             Case{"o = sample(0,vec2(0.375,0.625));", "0.2,0.4,1,0.2"},
             Case{"o.x = sampleLOD(0,h); o.yz = sample.yx(0,h.yz);", "0,0.4,0.2,9"},
             Case{"o.xy = sample.xyz(0,h.yz); o.z = RGBToValue(0.5);", "0.2,0.4,0.50196,9"},
             Case{"o.x = sample.y(0,h.xx+h.xy);", "0.4,9,9,9"},
             Case{"o = samplehalf(0,h.yz);", "-0.6,-0.2,1,0.2"},
             Case{"o = samplehalf.xw(0,h.yz);", "-0.6,0.4,1,-0.6"},
             Case{"o = samplesecondaryhalf(0,h.yz);", "-0.6,-0.2,1,-0.6", "-0.6,-0.6,1,-0.6"},
             Case{"o = samplehalf16(0,h.yz);", "-0.6,1.00314,0,0"},
             Case{"o = gatherRed(0,h.yz);", "0,0.2,0.2,0"},
             Case{"o = gatherGreen(0,h.yz); o.x = gatherBlue(0,h.yz);", "1,0.4,0.2,0.2"},
             // Upscaling keeps to the texels around, sharpening leaves even areas alone
             Case{"t = fsrEASU(h.yz); o.x = sge(t.x,0.199); o.y = slt(t.x,0.401); o.zw = t.zw;",
                  "1,1,1,1"},
             Case{"t = fsrRCAS(0.2,h.yz); o.zw = t.zw;", "9,9,1,1"},
             // The alpha of 0.2 is the depth's highest part
             Case{"o = CalculateShadowMapping(h,h.x,0);", "0,9,9,9"},
             Case{"o.y = CalculateShadowMapping(h,0.3,0); o.x = CalculateShadowMapping(c,0.3,0);",
                  "0,1,9,9"},
             Case{"o.x = CalculateShadowMappingIntegrate(h,0.3,0);", "0,9,9,9"},
         }) {
        Check(c, false);
    }
    for (const Case& c : {
             Case{"o = sampleVS(0,h.yz);", "0.2,0.4,1,0.2"},
             Case{"o = samplesecondaryVS(0,h.yz);", "0.2,0.4,1,0.2", "0.2,0.2,1,0.2"},
             Case{"o = sampleVShalf(0,h.yz);", "-0.6,-0.2,1,-0.6"},
             Case{"o = sampleVShalf.x(0,h.yz);", "-0.6,0.4,1,0.2"},
             Case{"o = sampleVShalf16(0,h.yz);", "-0.6,1.00314,0,0"},
             Case{"t.xy = vec2(3,1); s.xy = vec2(0.25,0.25); o = sampleVSOffset(0,t.xy,s.xy);",
                  "0.6,0.2,1,0.2"},
             Case{"t.xy = vec2(1,0); s.xy = vec2(0.25,0.25); o = sampleVSOffsetClamp(0,t.xy,s.xy);",
                  "0.2,0,1,0.2"},
         }) {
        Check(c, true);
    }
}

// M is 1 2 3 4, 11 12 13 14, ...; the rows of P and V go on from there.
TEST_F(EffectValues, MatricesAndVertices) {
    for (const Case& c : {
             Case{"o = a*4M;", "210,220,230,240"},
             Case{"o = a.xyz*4M;", "86,92,98,104"},
             Case{"o = a*3M;", "86,92,98,0"},
             Case{"o = a*2M;", "23,26,0,0"},
             Case{"o.xyz = a*4M;", "210,220,230,9"},
             Case{"o = M[1]; o.xy = V[1].zw;", "133,134,13,14"},
             Case{"i.x = 1; o = a*4P[i.x]; o.x = V[i.x-1].x;", "121,1020,1030,1040"},
             Case{"o = interpolation(a,b,h,c,M);", "-17.2,-18.4,-19.6,-20.8"},
             Case{"o = normal_interpolation(a,b,h,c,M);", "-48.2,-50.4,-52.6,-54.8"},
             Case{"o = interpolate(a,b,h,M);", "91.1,96.2,101.3,106.4"},
             Case{"o = normal_interpolate(a,b,h,M);", "60.1,64.2,68.3,72.4"},
             Case{"o = interpolate_base(a,b,h);", "0.9,0.8,2.4,1"},
             Case{"o = normal_interpolate_base(a,b,h);", "0.9,0.8,2.4,0"},
         }) {
        Check(c, true);
    }
}
