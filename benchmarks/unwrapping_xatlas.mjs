// The peer of unwrapping_bench.cpp: the npm package watlas, which is xatlas as WebAssembly, on one
// thread.
//
// Copy this file to an empty folder, and there:
//
//   npm install watlas && node unwrapping_xatlas.mjs
import * as watlas from "watlas";

await watlas.Initialize();

// The balls of the benchmark.
function makeBall(steps) {
    const rings = 224, segments = 224, positions = [], triangles = [];
    for (let i = 0; i <= rings; i++) {
        for (let j = 0; j < segments; j++) {
            const a = (Math.PI * (i + 0.5)) / (rings + 1), b = (2 * Math.PI * j) / segments;
            const r = steps
                ? 1 + 0.03 * ((Math.floor(i / 8) + Math.floor(j / 8)) % 2)
                : 1 + 0.1 * Math.sin(5 * a) * Math.cos(3 * b);
            positions.push(r * Math.sin(a) * Math.cos(b), -r * Math.cos(a),
                r * Math.sin(a) * Math.sin(b));
        }
    }
    for (let i = 0; i < rings; i++) {
        for (let j = 0; j < segments; j++) {
            const next = (j + 1) % segments, a = i * segments, b = a + segments;
            triangles.push(a + j, b + j, b + next, a + j, b + next, a + next);
        }
    }
    return { positions: new Float32Array(positions), triangles: new Uint32Array(triangles) };
}

for (const steps of [false, true]) {
    const { positions, triangles } = makeBall(steps);
    const atlas = new watlas.Atlas();
    const start = performance.now();
    atlas.addMesh({
        vertexPositionData: positions,
        vertexCount: positions.length / 3,
        vertexPositionStride: 12,
        indexData: triangles,
        indexCount: triangles.length,
    });
    atlas.generate({}, {});
    const seconds = (performance.now() - start) / 1000;
    console.log(`${steps ? "steps" : "smooth"}, ${triangles.length / 3} faces: ` +
        `${seconds.toFixed(1)} s (${atlas.width} x ${atlas.height}, ${atlas.chartCount} charts)`);
    atlas.delete();
}
