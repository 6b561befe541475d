#include "engine/mesh/corner_maps.h"

#include "engine/mesh/normals.h"

void CopyVertexMapsToFaces(Object3D& object) {
    for (ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& vertex = object.vertices[Corner(face, corner)];
            face.map[corner] = {vertex.u, vertex.v};
        }
    }
}

void SplitVerticesByFaceMaps(Object3D& object) {
    std::vector<bool> hasMap(object.vertices.size());
    for (ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            int& number = Corner(face, corner);
            const Vec2 map = face.map[corner];
            const Vec2 apart = map - Vec2{object.vertices[number].u, object.vertices[number].v};
            if (hasMap[number] &&
                apart.x * apart.x + apart.y * apart.y > TINY_EPSILON * TINY_EPSILON) {
                const ObjectVertex copy = object.vertices[number];
                object.vertices.push_back(copy);
                for (VertexKey& key : object.keys) {
                    const KeyVertex keyCopy = key.vertices[number];
                    key.vertices.push_back(keyCopy);
                }
                number = VertexCount(object) - 1;
            } else {
                hasMap[number] = true;
            }
            object.vertices[number].u = map.x;
            object.vertices[number].v = map.y;
        }
    }
    object.sortWindow = -1;
    ComputeVertexNormals(object);
}
