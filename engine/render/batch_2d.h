#pragma once

// Pictures, colours and lines in pixels of the viewport, y downwards. They are collected and drawn
// together: when there are enough of them, and before any state changes that they depend on.
// Colours run from 0 to 1.

#include <memory>
#include <span>

#include "engine/math/vectors.h"
#include "engine/render/vertex_buffer.h"

struct ObjectVertex; // engine/mesh
struct RenderDevice;

constexpr int batchQuadCount = 1024;
constexpr int batchLineVertices = 128;

// The device's share. The batches' vertices are always locked.
struct Batch2D {
    bool output2DEnabled = true; // off: nothing is queued, and nothing at all is drawn
    std::shared_ptr<VertexBuffer> quadBatch;
    std::shared_ptr<VertexBuffer> extQuadBatch; // with two more pairs of coordinates
    std::shared_ptr<VertexBuffer> lineBatch2D;
    std::shared_ptr<VertexBuffer> lineBatch3D;
    std::shared_ptr<VertexBuffer> quadBuffer3D;
    std::shared_ptr<VertexBuffer> texturedQuadBuffer;
    int quadCount = 0;
    int extQuadCount = 0;
    int lineCount2D = 0; // vertices
    int lineCount3D = 0;
    bool quadBatchDepth = false;                  // the queued quads have depths of their own
    std::shared_ptr<VertexBuffer> custom2DEffect; // draws the quads instead of a built-in effect
    Vec2 origin2D;                                // added to every quad's place
    Vec2 lineOffset;                              // added to lines
    Mat4 projection2D;                            // by Build2DProjection
    bool flushingLines = false;                   // the current buffer is drawn as lines
};

// Called when the device is created.
void CreateBatch2D(RenderDevice& device);

// Draws what is queued. Cheap when nothing is.
void Flush2DBatch(RenderDevice& device);
void FlushLineBatch(RenderDevice& device);

void Set2DBatchEffect(RenderDevice& device, std::shared_ptr<VertexBuffer> effect);
void Set2DOrigin(RenderDevice& device, float x, float y);

// ---- Quads with the current texture. Those outside the viewport are left out. Numbers called w1
// are those that projections give; they are not used.

void DrawQuad2D(RenderDevice& device, float x, float y, float w, float h, float u0, float v0,
                float u1, float v1, float r, float g, float b);
void DrawQuad2DAlpha(RenderDevice& device, float x, float y, float w, float h, float u0, float v0,
                     float u1, float v1, float r, float g, float b, float a);
// From colour A to colour B: downwards, or to the right.
void DrawQuad2DColors(RenderDevice& device, float x, float y, float w, float h, float u0, float v0,
                      float u1, float v1, float rA, float gA, float bA, float aA, float rB,
                      float gB, float bB, float aB, bool horizontal);
// Around its centre, by half its size.
void DrawQuad2DRotated(RenderDevice& device, float cx, float cy, float hw, float hh,
                       float angleDegrees, float u0, float v0, float u1, float v1, float r, float g,
                       float b, float a);
void DrawQuad2DSlanted(RenderDevice& device, float x, float y, float slant, float w, float h,
                       float u0, float v0, float u1, float v1, float r, float g, float b, float a);
void DrawQuad2DDepth(RenderDevice& device, float z, float w1, float x, float y, float w, float h,
                     float u0, float v0, float u1, float v1, float r, float g, float b);
void DrawQuad2DDepthAlpha(RenderDevice& device, float z, float w1, float x, float y, float w,
                          float h, float u0, float v0, float u1, float v1, float r, float g,
                          float b, float a);
void DrawQuad2DRotatedDepth(RenderDevice& device, float z, float w1, float cx, float cy, float hw,
                            float hh, float angleDegrees, float u0, float v0, float u1, float v1,
                            float r, float g, float b, float a);
void DrawQuad2DNow(RenderDevice& device, int x, int y, float w, float h, float u0, float v0,
                   float u1, float v1, float r, float g, float b);
// Only drawn by an effect of Set2DBatchEffect, which gets the vector and s as coordinates.
void DrawQuad2DWithVector(RenderDevice& device, const Vec3& vector, float s, float z, float w1,
                          float x, float y, float w, float h, float u0, float v0, float u1,
                          float v1, float r, float g, float b, float a);

// ---- Lines

void DrawLine2D(RenderDevice& device, float x1, float y1, float x2, float y2, float r, float g,
                float b);
void DrawLine2DAlpha(RenderDevice& device, float x1, float y1, float x2, float y2, float r, float g,
                     float b, float a);
void DrawLine2DDepth(RenderDevice& device, float x1, float y1, float z1, float w1, float x2,
                     float y2, float z2, float w2, float r, float g, float b);
// Points in the space of the world matrix. The first form makes a 2D line of them, whose depth is
// always the same.
void DrawLine3DProjected(RenderDevice& device, const Vec3& point1, const Vec3& point2, float r,
                         float g, float b);
void DrawLine3D(RenderDevice& device, const Vec3& point1, const Vec3& point2, float r, float g,
                float b);
// Three pixels wide. What lies behind the eye is cut off.
void DrawProjectedLine(RenderDevice& device, const Vec3& point1, const Vec3& point2, float r,
                       float g, float b);

// ---- Shapes that are drawn at once: the first one over all quads so far, the others below those
// that are still queued

void DrawQuad3D(RenderDevice& device, std::span<const Vec3, 4> corners, float r, float g, float b);
void DrawTexturedQuad4(RenderDevice& device, std::span<const ObjectVertex* const, 4> corners,
                       float r, float g, float b, float a);
void DrawTriangle2D(RenderDevice& device, float x0, float y0, float x1, float y1, float x2,
                    float y2, float u0, float v0, float u1, float v1, float u2, float v2, float r,
                    float g, float b, float a);
void DrawTriangle3D(RenderDevice& device, std::span<const Vec3, 3> corners, float r, float g,
                    float b);
void DrawTriangle2DColors(RenderDevice& device, float x0, float y0, float x1, float y1, float x2,
                          float y2, std::span<const Vec3, 3> colors);

// A glow over the current texture, gathered in n steps (1 to 4,096).
void DrawParamQuad(RenderDevice& device, float x, float y, float w, float h, float step, int n,
                   float intensity, float aspect);
void DrawParamQuad2(RenderDevice& device, float x, float y, float w, float h, float step, int n,
                    float intensity, float aspect);

// Makes the effect for point clouds the current one; the caller draws his buffer.
void PreparePointSpriteEffect(RenderDevice& device, int texture, const Vec3& size);
