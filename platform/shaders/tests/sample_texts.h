#pragma once

// Shader texts as the effect compiler writes them, from simple to rich. Every entry point is
// RenderPassVS0 or RenderPassPS0.

#include "platform/shaders/hlsl.h"

struct SampleText {
    const char* name;
    ShaderStage stage;
    const char* text;
};

constexpr SampleText sampleTexts[] = {
    {"coloured and textured", ShaderStage::Vertex, R"(cbuffer vs_constants : register(b0)
{
  float4x4 WORLD;
  float4x4 VIEWPROJ;
};


struct VS_INPUT
{
  float4 v0 : POSITION;
  float4 v5 : COLOR0;
  float2 v7 : TEXCOORD0;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 v0 : COLOR0;
  float4 t0 : TEXCOORD0;
};


VS_OUTPUT0 RenderPassVS0(VS_INPUT i)
{
  VS_OUTPUT0 o;

  float4 r0;
  o.v0 = float4(0.0f,0.0f,0.0f,0.0f);
  o.t0 = float4(0.0f,0.0f,0.0f,0.0f);



  r0 = mul(i.v0,WORLD);
  o.p0 = mul(r0,VIEWPROJ);
  o.v0 = i.v5;
  o.t0.xy = i.v7.xy;

  o.v0 = clamp( o.v0, 0.0f, 1.0f);
  return o;
}

)"},
    {"alpha test", ShaderStage::Pixel, R"(Texture2D Tex : register(t0);

struct PS_OUTPUT
{
  float4 Out : SV_Target;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 v0 : COLOR0;
  float4 t0 : TEXCOORD0;
};

SamplerState smp : register(s0);


PS_OUTPUT RenderPassPS0(VS_OUTPUT0 i)
{
  PS_OUTPUT o;

  float4 r0;

  r0 = Tex.Sample(smp, i.t0.xy);
  if (r0.a<0.0625f) discard;
  r0 = r0 * i.v0;
  if (r0.a<0.063f)
  {
    discard;
  }
  o.Out = r0;
  return o;
}

)"},
    {"two lights with highlights", ShaderStage::Vertex, R"(cbuffer vs_constants : register(b0)
{
  float4x4 WORLD;
  float4x4 VIEWPROJ;
  float4 LIGHT1;
  float4 LIGHT2;
  float4 COUL1;
  float4 COUL2;
  float4 AMBIENT;
  float4 CAMERA;
  float4 POWER;
};

static const float4 trigo_cst = { 0.00000000f,1.57079637f,1.00000000f,3.14159274f };
static const float4 zero = { 0.00000000f,0.00000000f,0.00000000f,0.00000000f };


struct VS_INPUT
{
  float4 v0 : POSITION;
  float3 v3 : NORMAL;
  float2 v7 : TEXCOORD0;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 v0 : COLOR0;
  float4 v1 : COLOR1;
  float4 t0 : TEXCOORD0;
};


VS_OUTPUT0 RenderPassVS0(VS_INPUT i)
{
  VS_OUTPUT0 o;

  float4 r0;
  float4 r1;
  float4 r2;
  float4 r3;
  float4 r4;
  float4 r5;
  float4 r6;
  float4 r7;
  float4 r8;
  o.v0 = float4(0.0f,0.0f,0.0f,0.0f);
  o.v1 = float4(0.0f,0.0f,0.0f,0.0f);
  o.t0 = float4(0.0f,0.0f,0.0f,0.0f);



  r0 = mul(i.v0,WORLD);
  r1 = float4( i.v3.xyz , 0.0f);
  r1 = mul(r1,WORLD);
  r1.w = 0.0f;
  r2 = CAMERA - r0;
  r2.xyz = normalize( r2.xyz );
  r2.w = 0.0f;
  r8 = 2.0f * r1;
  r2 = r8 + r2;
  r2.xyz = normalize( r2.xyz );
  r2.w = 0.0f;
  r3.z = 0.0f;
  r4 = LIGHT1 - r0;
  r4.xyz = normalize( r4.xyz );
  r4.w = 0.0f;
  r5.x = dot(r4.xyz,r1.xyz);
  r6 = COUL1 * r5.xxxx;
  r7 = max( r6 , zero );
  r5.x = dot(r2.xyz,r4.xyz);
  r8.x = r5.x * COUL1.a;
  r3.x = max( r8.x , 0.0f );
  r3.x = pow( abs(r3.x) , POWER.x );
  r3.z = r3.z + r3.x;
  r4 = LIGHT2 - r0;
  r4.xyz = normalize( r4.xyz );
  r4.w = 0.0f;
  r5.x = dot(r4.xyz,r1.xyz);
  r6 = COUL2 * r5.xxxx;
  r8 = max( r6 , zero );
  r7 = r7 + r8;
  r3 = clamp( r3.zzzz , 0.0f , trigo_cst.z );
  r7 = max( r7 , AMBIENT );
  o.p0 = mul(r0,VIEWPROJ);
  o.v0 = r7;
  o.v1 = r3;
  o.t0.xy = i.v7.xy;

  o.v0 = clamp( o.v0, 0.0f, 1.0f);
  return o;
}

)"},
    {"skinning", ShaderStage::Vertex, R"(cbuffer vs_constants : register(b0)
{
  float4x4 VIEWPROJ;
  float4x4 BONES[60];
  float4 OFFSETS[4];
};


static int4 WInd;
static float4 Weights;

struct VS_INPUT
{
  float4 v0 : POSITION;
  float4 v1 : BLENDWEIGHT;
  float3 v3 : NORMAL;
  float2 v7 : TEXCOORD0;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 v0 : COLOR0;
  float4 t0 : TEXCOORD0;
  float4 t4 : TEXCOORD4;
};


VS_OUTPUT0 RenderPassVS0(VS_INPUT i)
{
  VS_OUTPUT0 o;

  float4 r0;
  float4 r1;
  float4 r2;
  o.v0 = float4(0.0f,0.0f,0.0f,0.0f);
  o.t0 = float4(0.0f,0.0f,0.0f,0.0f);
  o.t4 = float4(0.0f,0.0f,0.0f,0.0f);



  float4 IWeights = i.v1;
  WInd.w  = int(IWeights.w/2.0);
  Weights.w = IWeights.w - (float(WInd.w)*2.0);
  WInd.z  = int(IWeights.z/2.0);
  Weights.z = IWeights.z - (float(WInd.z)*2.0);
  WInd.y  = int(IWeights.y/2.0);
  Weights.y = IWeights.y - (float(WInd.y)*2.0);
  WInd.x  = int(IWeights.x/2.0);
  Weights.x = IWeights.x - (float(WInd.x)*2.0);

  r0 = mul(i.v0,BONES[WInd.x]);
  r0 = r0 * Weights.x;
  r1 = mul(i.v0,BONES[WInd.y]);
  r1 = r1 * Weights.yyyy;
  r0 = r0 + r1;
  r1 = float4( i.v3.xyz , 0.0f);
  r1 = mul(r1,BONES[WInd.x]);
  r1.w = 0.0f;
  r2.x = Weights.x * 3.0f;
  r0 = r0 + OFFSETS[r2.x];
  o.p0 = mul(r0,VIEWPROJ);
  o.v0 = r1;
  o.t0.xy = i.v7;
  o.t4 = Weights;

  o.v0 = clamp( o.v0, 0.0f, 1.0f);
  return o;
}

)"},
    {"morphing shadow volume", ShaderStage::Vertex, R"(cbuffer vs_constants : register(b0)
{
  float4 Light;
  float4 VAR;
  float4x4 VIEWPROJ;
  float4x4 VIEW;
  float4x4 WORLD;
  float4x4 PROJNEARPLANE;
  float4 Interpolant;
};

static const float4 zero = { 0.00000000f,0.00000000f,0.00000000f,0.00000000f };


struct VS_INPUT
{
  float4 v0 : POSITION0;
  float3 v3 : NORMAL0;
  float2 v7 : TEXCOORD0;
  float4 v1 : POSITION1;
  float3 v4 : NORMAL1;
  float2 v8 : TEXCOORD1;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
};


VS_OUTPUT0 RenderPassVS0(VS_INPUT i)
{
  VS_OUTPUT0 o;

  float4 r0;
  float4 r1;
  float4 r2;
  float4 r3;
  float4 r4;
  float4 r5;



  r4.xyz = i.v1.xyz - i.v0.xyz;
  r4.xyz = Interpolant.xyz * r4.xyz + i.v0.xyz;
  r4.w = 1.0f;
  r0 = mul( r4 , WORLD );
  r5.xyz = i.v4.xyz - i.v3.xyz;
  r5.xyz = r5.xyz * Interpolant.xyz + i.v3.xyz;
  r5.w = 0.0f;
  r1 = mul( r5 , WORLD);
  r2 = r0 - Light;
  r2.xyz = normalize( r2.xyz );
  r2.w = 0.0f;
  r2.w = zero.x;
  r3.x = dot(r2.xyz,r1.xyz);
  r3.x = ( r3.x < VAR.y ) ? 1.0f : 0.0f;
  r4.x = i.v7.x * VAR.x;
  r3.x = r3.x * r4.x;
  r4 = r3.xxxx * r2;
  r2 = r0 + r4;
  r3 = mul(r2,VIEW);
  r4 = r2;
  if (r3.z>VAR.z)
  {
    r4 = r2;
  }
  else
  {
    r4 = mul(r2,PROJNEARPLANE);
  }
  o.p0 = mul(r4,VIEWPROJ);

  return o;
}

)"},
    {"height map read by vertices", ShaderStage::Vertex, R"(cbuffer vs_constants : register(b0)
{
  float4x4 MODEL;
  float4 SIZE;
  float4 WAVES[8];
};

static const float4 trigo_mod = { 3.14159274f,0.15915494f,6.28318548f,4.71238899f };

Texture2D Height : register(t0);
Texture2D Flow : register(t1);

SamplerState smpvs : register(s0);


struct VS_INPUT
{
  float4 v0 : POSITION;
  float4 v5 : COLOR0;
  float2 v7 : TEXCOORD0;
  float2 v8 : TEXCOORD1;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 t5 : TEXCOORD5;
};

float4 wave(float4 position,float phase)
{
  float4 r0;
  r0 = position;
  r0.y = sin( phase );
  r0.y = r0.y * trigo_mod.x;
  return r0;
}

VS_OUTPUT0 RenderPassVS0(VS_INPUT i)
{
  VS_OUTPUT0 o;

  float4 r0;
  float4 r1;
  float4 r2;
  o.t5 = float4(0.0f,0.0f,0.0f,0.0f);



  r2.xy = (i.v7.xy+float2(0.5f,0.5f)) * SIZE.zw;
  r2.x = clamp(r2.x, 0.0f, 1.0f);
  r2.y = clamp(r2.y, 0.0f, 1.0f);
  r0 = Height.SampleLevel(smpvs, r2.xy,0);
  r0.x = 2.0f * r0.x - 1.0f;
  r0.y = 2.0f*(255.0f * r0.z + r0.y)/255.0f - 1.0f;
  r0.zw = float2(0.0f,0.0f);
  r1 = Flow.SampleLevel(smpvs, i.v8,0);
  r1 = 2.0f * r1 - float4(1.0f,1.0f,1.0f,1.0f);
  [loop] for (int a0=0;a0<4;a0++)
  {
    r2.x = (float) a0;
    r1 = r1 + WAVES[r2.x];
  }
  r0 = wave(i.v0,r1);
  o.p0 = mul(r0,MODEL);
  o.t5 = r1;

  return o;
}

)"},
    {"glow", ShaderStage::Pixel, R"(cbuffer ps_constants : register(b0)
{
  float4 PARAM;
};

Texture2D Tex : register(t0);

struct PS_OUTPUT
{
  float4 Out : SV_Target;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 v0 : COLOR0;
  float4 t0 : TEXCOORD0;
};

SamplerState smp : register(s0);

static const float4  pszero = { 0.00000000f,0.00000000f,0.00000000f,0.00000000f };
static const float4  psone = { 1.00000000f,1.00000000f,1.00000000f,1.00000000f };


PS_OUTPUT RenderPassPS0(VS_OUTPUT0 i)
{
  PS_OUTPUT o;

  float4 r0;
  float4 r1;
  float4 r2;
  float4 r3;
  float4 r4;
  float4 r5;
  float4 r6;

  r1 = i.t0;
  r2 = PARAM;
  r3 = pszero;
  r4 = pszero;
  [loop] while (r4.x<1.0f)
  {
    r4.w = r4.z * r2.w;
    r6.xy = psone.xy - r4.zw;
    r5.xy = r1.xy * r6.xy;
    r4.y = 1.0f - r4.x;
    r4.y = r2.z * r4.y;
    r6.xy = r4.zw + r5.xy;
    r0 = Tex.SampleLevel(smp, r6.xy,0);
    r6 = Tex.SampleLevel(smp, r5.xy,0);
    r0 = r0 + r6;
    r6.rgb = r0.rgb * r4.yyy;
    r3.rgb = r3.rgb + r6.rgb;
    r4.xz = r4.xz + r2.yx;
  }
  r0.rgb = r3.rgb;
  r0.a = 1.0f;
  o.Out = r0;
  return o;
}

)"},
    {"bumps", ShaderStage::Pixel, R"(Texture2D tex : register(t0);
Texture2D lightmap : register(t1);
Texture2D vectors : register(t2);
Texture2D bump : register(t4);

struct PS_OUTPUT
{
  float4 Out : SV_Target;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 v0 : COLOR0;
  float4 t0 : TEXCOORD0;
  float4 t1 : TEXCOORD1;
  float4 t3 : TEXCOORD3;
};

SamplerState smp : register(s0);

static const float4  c0 = { 0.04000000f,0.04000000f,0.04000000f,0.04000000f };
static const float4  cc2 = { 0.00000000f,0.00000000f,0.00000000f,0.00000000f };
static const float4  cc3 = { 1.00000000f,1.00000000f,1.00000000f,1.00000000f };
static const float4x4  turn = { 0.0f,1.0f,0.0f,0.0f,-1.0f,0.0f,0.0f,0.0f,0.0f,0.0f,1.0f,0.0f,0.0f,0.0f,0.0f,1.0f };


PS_OUTPUT RenderPassPS0(VS_OUTPUT0 i)
{
  PS_OUTPUT o;

  float4 r0;
  float4 r1;
  float4 r2;
  float4 r3;
  float4 r4;
  float4 r5;
  float4 r6;
  float4 r7;

  r1 = vectors.Sample(smp, i.t0.xy);
  r5 = i.t0;
  r2.x = 2.0f * (r1.a - 0.5f);
  r1.a = c0.x * r2.x;
  r5.r = r5.r + r1.a;
  r5.xy = frac( r5.xy );
  r7 = tex.Sample(smp, r5.xy);
  r1 = lightmap.SampleLevel(smp, i.t1.xy,0);
  r4 = bump.Sample(smp, r5.xy);
  r7 = r7 * i.v0;
  r2.xyz = r4.xyz - float3( 0.5f, 0.5f, 0.5f);
  r3.xyz = r1.xyz - float3( 0.5f, 0.5f, 0.5f);
  r1.x = dot( r2.xyz , r3.xyz );
  r1 = 4.0f * r1.xxxx;
  r3 = saturate( r3.xxxx );
  r3 = mul(r3,turn);
  r7.rgb = 2.0f * r7.rgb * r1.xxx;
  r1.a = -r1.g;
  r3 = r1 - r7;
  r3 = ( r3 >= 0.0f ) ? cc3 : cc2;
  r6.a = dot( c0 , r3 );
  r0.rgb = lerp( r7.rgb , cc2.rgb , r6.aaa);
  r0.a = r7.a;
  o.Out = r0;
  return o;
}

)"},
    {"shadow map", ShaderStage::Pixel, R"(Texture2D Tex : register(t0);
Texture2D Shadow : register(t1);

struct PS_OUTPUT
{
  float4 Out : SV_Target;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 t0 : TEXCOORD0;
  float4 t1 : TEXCOORD1;
};

SamplerState smp : register(s0);


PS_OUTPUT RenderPassPS0(VS_OUTPUT0 i)
{
  PS_OUTPUT o;

  float4 r0;
  float4 r1;
  float4 r2;
  float4 r3;

  r0 = Tex.Sample(smp, i.t0.xy);
  r3.w = 1.0f / i.t1.w;
  r1.xy = i.t1.xy * r3.ww;
  r1.xy = float2(0.5f,0.5f) + float2(0.5f,-0.5f) * r1.xy;
  r1.z = i.t1.z / i.t1.w;
  r2 = Shadow.SampleLevel(smp, r1.xy,0);
  r2.x = dot(r2 , float4(1.0f/(256.0f*256.0f*256.0f), 1.0f/(256.0f*256.0f), 1.0f/256.0f, 1.0f));
  r2.x = ( r1.z >= r2.x ) ? 1.0f : 0.0f;
  if (r1.x < 0.001f) r2.x = 0.0f;
  if (r1.y < 0.001f) r2.x = 0.0f;
  if (r1.x > 0.999f) r2.x = 0.0f;
  if (r1.y > 0.999f) r2.x = 0.0f;
  if (r1.z < 0.001f) r2.x = 0.0f;
  r3.x = r2.x;
  r2.x =  0.5f * (1.0f + r1.z);
  r1 = frac(r2.x * float4(256.0f*256.0f*256.0f, 256.0f*256.0f, 256.0f, 1.0f));
  r1.yzw -= r1.xyz * float3(1.0f/256.0f, 1.0f/256.0f, 1.0f/256.0f);
  r0 = r0 * r3.x;
  o.Out = r0;
  return o;
}

)"},
    {"functions that read the stage's inputs", ShaderStage::Pixel,
     R"(cbuffer ps_constants : register(b0)
{
  float4 PARAM;
  float4 COLOR;
};

Texture2D Tex : register(t0);

struct PS_OUTPUT
{
  float4 Out : SV_Target;
  float Depth : SV_Depth;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 v0 : COLOR0;
  float4 t0 : TEXCOORD0;
  float4 t7 : TEXCOORD7;
};

SamplerState smp : register(s0);

static float4 it7;
static float4 it0;
static float4 iv0;
static float4 ip0;

float4 blend(inout float4 a,float4 b,float amount)
{
  float4 r0;
  float4 r1;
  r0 = Tex.Sample(smp, it0.xy);
  r1 = lerp( a , b , amount);
  a = r1;
  if (r1.a<PARAM.x) discard;
  return r0;
}

float fog(float2 range)
{
  float x;;
  x = ip0.z / range.x;
  return x;
}

PS_OUTPUT RenderPassPS0(VS_OUTPUT0 i)
{
  PS_OUTPUT o;
  ip0 = i.p0;
  iv0 = i.v0;
  it0 = i.t0;
  it7 = i.t7;

  float4 r0;
  float4 r1;
  float4 r2;

  r1 = COLOR;
  r0 = blend(r1,i.v0,PARAM);
  r2.x = fog(i.t7);
  float far;;
  far = r2;
  r0 = fmod( r0 , r2 );
  r0 = refract( r0 , r1 , PARAM);
  o.Depth = r2;
  if ((r0.x<far)&&(r0.y>=1.0f))
  {
    r0.x = far;
  }
  else
  {
    r0 = r0 + r1;
  }
  o.Out = r0;
  return o;
}

)"},
    {"colours of a pass without a program", ShaderStage::Pixel, R"(Texture2D Tex : register(t0);
Texture2D Light : register(t1);

struct PS_OUTPUT
{
  float4 Out : SV_Target;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 v0 : COLOR0;
  float4 v1 : COLOR1;
  float4 t0 : TEXCOORD0;
  float4 t1 : TEXCOORD1;
};

SamplerState smp : register(s0);


PS_OUTPUT RenderPassPS0(VS_OUTPUT0 i)
{
  PS_OUTPUT o;

  float4 r0;
  float4 r1;
  float4 r2;
  float4 r3;
  float4 r4;

  r1 = Tex.Sample(smp, i.t0.xy);
  r2 = i.v0;
  r0.xyz = r1.xyz * r2.xyz;
  r1 = Light.Sample(smp, i.t1.xy);
  r2 = r0;
  r3 = r1 - float4(0.5f,0.5f,0.5f,0.0);
  r4 = r2 - float4(0.5f,0.5f,0.5f,0.0);
  r0.x = 2.0 * dot(r3.xyz,r4.xyz);
  r0.xyz = r0.xxx;
  o.Out = r0;
  return o;
}

)"},
    {"sharpening with macros and whole numbers", ShaderStage::Pixel,
     R"(cbuffer ps_constants : register(b0)
{
  float4 SIZETEX;
  float4 SIZEDEST;
};

Texture2D Tex : register(t0);

struct PS_OUTPUT
{
  float4 Out : SV_Target;
};

struct VS_OUTPUT0
{
  float4 p0 : SV_POSITION;
  float4 t0 : TEXCOORD0;
};

SamplerState smp : register(s0);

#define AF1 float
#define AF3 float3
#define AU1 uint
#define AU2 uint2
#define AF1_AU1(x) asfloat(AU1(x))
#define AU1_AF1(x) asuint(AF1(x))
AF1 ARcp(AF1 a){return AF1_AU1(AU1(0x7ef07ebb)-AU1_AF1(a));}
static uint4 con;
void SetUp(AF1 sharpness)
{
  sharpness=exp2(-sharpness);
  con[0]=AU1_AF1(sharpness);
}
AF3 Sharpen(AU2 ip)
{
  AF3 a=Tex.SampleLevel(smp, float2(ip)*SIZEDEST.zw,0).rgb;
  AF1 peak=min(a.r,min(a.g,a.b))*ARcp(max(a.r,0.001))*AF1_AU1(con[0]);
  return a*peak;
}

PS_OUTPUT RenderPassPS0(VS_OUTPUT0 i)
{
  PS_OUTPUT o;

  float4 r0;
  float4 r1;

  SetUp(0.2f);
  AU2 gxy = AU2(i.t0.xy * SIZEDEST.xy);
  AF3 col = Sharpen(gxy);
  r0 = float4(col.xyz,1.0f);
  float4 gth;
  gth.xy = floor(i.t0.xy * SIZETEX.xy) +float2(-0.5,0.5);
  r1.x = Tex.Sample(smp, gth.xy * SIZETEX.zw).r;
  r0.x = r0.x + r1.x;
  o.Out = r0;
  return o;
}

)"},
};
