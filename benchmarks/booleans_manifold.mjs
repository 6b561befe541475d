// The peer of booleans_bench.cpp that runs as WebAssembly: the npm package manifold-3d.
//
// Copy this file to an empty folder, and there:
//
//   npm install manifold-3d && node booleans_manifold.mjs
import Module from "manifold-3d";

const wasm = await Module();
wasm.setup();

// The bodies of the benchmark: spheres with this many rings and segments.
function makeSphere(rings, segments) {
    const vertices = [0, 0, -1], triangles = [];
    for (let i = 1; i < rings; i++) {
        const a = (Math.PI * i) / rings;
        for (let j = 0; j < segments; j++) {
            const b = (2 * Math.PI * j) / segments;
            vertices.push(Math.sin(a) * Math.cos(b), Math.sin(a) * Math.sin(b), -Math.cos(a));
        }
    }
    vertices.push(0, 0, 1);
    const last = vertices.length / 3 - 1;
    const at = (i, j) => 1 + (i - 1) * segments + (j % segments);
    for (let j = 0; j < segments; j++) {
        triangles.push(0, at(1, j + 1), at(1, j), last, at(rings - 1, j), at(rings - 1, j + 1));
        for (let i = 1; i < rings - 1; i++) {
            triangles.push(at(i, j), at(i + 1, j + 1), at(i + 1, j));
            triangles.push(at(i, j), at(i, j + 1), at(i + 1, j + 1));
        }
    }
    return new wasm.Mesh({
        numProp: 3,
        vertProperties: new Float32Array(vertices),
        triVerts: new Uint32Array(triangles),
    });
}

for (const rings of [100, 316]) {
    const mesh = makeSphere(rings, rings);
    let joining = Infinity, withMeshes = Infinity;
    for (let round = 0; round < 15; round++) {
        const start = performance.now();
        const first = new wasm.Manifold(mesh);
        const second = new wasm.Manifold(mesh).rotate([20, 10, 0]).translate([0.7, 0, 0]);
        first.numTri() + second.numTri(); // the work is put off until somebody asks
        const ready = performance.now();
        const joined = first.add(second);
        if (joined.numTri() <= 0) {
            throw new Error("nothing is left");
        }
        const done = performance.now();
        joined.getMesh();
        joining = Math.min(joining, done - ready);
        withMeshes = Math.min(withMeshes, performance.now() - start);
        [first, second, joined].forEach((body) => body.delete());
    }
    console.log(`${mesh.triVerts.length / 3} faces each: ${joining.toFixed(1)} ms, ` +
        `${withMeshes.toFixed(1)} ms with reading and writing the meshes`);
}
