# Makes figure.blend with Blender 3.4:  blender -b -P make_figure.py -- figure.blend
import gzip
import sys
import tempfile

import bpy

bpy.ops.wm.read_factory_settings(use_empty=True)

bpy.ops.object.armature_add(location=(1, 0, 0), enter_editmode=True)
armature = bpy.context.object
lower = armature.data.edit_bones[0]
lower.name, lower.tail = "lower", (0, 0, 2)
upper = armature.data.edit_bones.new("upper")
upper.head, upper.tail, upper.parent = (0, 0, 2), (0, 0, 4), lower
bpy.ops.object.mode_set(mode="OBJECT")

# The cubes' groups have the same number, but name different bones.
for height, bone, picture in ((1, "lower", "wood.oak"), (3.5, "upper", "wood.pine")):
    bpy.ops.mesh.primitive_cube_add(location=(1, 0, height))
    cube = bpy.context.object
    cube.vertex_groups.new(name=bone).add(range(8), 1, "REPLACE")
    cube.modifiers.new("bend", "ARMATURE").object = armature
    material = bpy.data.materials.new(picture)
    material.use_nodes = True
    nodes = material.node_tree.nodes
    node = nodes.new("ShaderNodeTexImage")
    node.image = bpy.data.images.new(picture + ".png", 2, 2)
    node.image.pixels[0] = 1
    node.image.pack()
    material.node_tree.links.new(node.outputs["Color"], nodes["Principled BSDF"].inputs["Base Color"])
    cube.data.materials.append(material)

bpy.ops.mesh.primitive_cylinder_add(vertices=5, location=(5, 0, 0))
prism = bpy.context.object
mirrored = prism.copy()
mirrored.location, mirrored.scale = (-5, 0, 0), (-1, 1, 1)
bpy.context.scene.collection.objects.link(mirrored)

# The prism hangs on a bone, the mirrored one on the prism; then the armature takes a pose.
for child, parent in ((prism, armature), (mirrored, prism)):
    bpy.context.view_layer.update()
    place = child.matrix_world.copy()
    child.parent = parent
    if parent == armature:
        child.parent_type, child.parent_bone = "BONE", "upper"
    bpy.context.view_layer.update()
    child.matrix_world = place
for bone in armature.pose.bones:
    bone.rotation_mode, bone.rotation_euler = "XYZ", (0.7, 0.3, 0.5)
bpy.context.view_layer.update()

with tempfile.NamedTemporaryFile(suffix=".blend") as plain:
    bpy.data.libraries.write(plain.name, set(bpy.data.objects))
    with open(plain.name, "rb") as written, open(sys.argv[-1], "wb") as packed:
        packed.write(gzip.compress(written.read(), mtime=0))
