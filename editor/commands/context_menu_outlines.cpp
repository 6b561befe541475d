#include "editor/commands/menu_outlines.h"

const std::string_view createMenuOutline = R"menu(
40086 Undo
__Objects_________
Create
  __Primitives______
  40069 Cube
  40070 Cylinder
  40071 Tunnel
  40072 Stairs
  40073 Turning stairs
  40074 Sphere
  342 Sphere Triangle
  15110 Sphere Enviro
  40203 Grid
  40170 Prism
  592 Torus
  593 Half-pipe
  40212 Arc
  626 Cone
  678 Clouds
  15615 LandScape
  __Owned_________
  40100 Object Bank 1
  40101 Object Bank 2
  40102 Object Bank 3
  40103 Object Bank 4
  15320 Object Replicate
  __Vegetaux_______
  40206 Add
  __Added__________
  40215 Tag
  15831 Impostor [added cloud]
  __Special________
  Elements
    1500 object
    1501 object
    1502 object
    1503 object
    1504 object
    1505 object
    1506 object
    1507 object
    1508 object
    1509 object
    1510 object
    1511 object
    1512 object
    1513 object
    1514 object
    1515 object
    1516 object
    1517 object
    1518 object
    1519 object
    1520 object
    1521 object
    1522 object
    1523 object
    1524 object
    1525 object
    1526 object
    1527 object
    1528 object
    1529 object
    1530 object
    1531 object
  __Other________
  490 Artist Mesh
Point Cloud [cloud]
  ___Conversions__
  Triangulate
    ___Delaunay to Mesh____
    Quick Mesh
      16509 Convert to Mesh by Delaunay
      16510 Convert to Mesh by Delaunay (x2)
      16563 Convert to Mesh by Delaunay (x3)
    Projection
      16514 Projection to Mesh by Delaunay
      16515 Projection to Mesh by Delaunay (x2)
      16564 Projection to Mesh by Delaunay (x3)
    Quads (Pellimo)
      16598 Quads Projection to Mesh by Delaunay
      16599 Quads Projection to Mesh by Delaunay (x2)
      16600 Quads Projection to Mesh by Delaunay (x3)
    ___Ball Pivoting to Mesh____
    Jungle Sided
      16524 Convert to Mesh by Ball Pivoting (low)
      16526 Convert to Mesh by Ball Pivoting (medium)
      16528 Convert to Mesh by Ball Pivoting (average)
      16530 Convert to Mesh by Ball Pivoting (normal)
      16532 Convert to Mesh by Ball Pivoting (high)
      16561 Convert to Mesh by Ball Pivoting (ultra)
    Point Normals Sided
      16549 Convert to Mesh by Ball Pivoting (low)
      16551 Convert to Mesh by Ball Pivoting (medium)
      16553 Convert to Mesh by Ball Pivoting (average)
      16555 Convert to Mesh by Ball Pivoting (normal)
      16557 Convert to Mesh by Ball Pivoting (high)
      16559 Convert to Mesh by Ball Pivoting (ultra)
    ___Project to Mesh____
    Jungle Sided
      16525 Projection to Mesh by Ball Pivoting (low)
      16527 Projection to Mesh by Ball Pivoting (medium)
      16529 Projection to Mesh by Ball Pivoting (average)
      16531 Projection to Mesh by Ball Pivoting (normal)
      16533 Projection to Mesh by Ball Pivoting (high)
      16562 Projection to Mesh by Ball Pivoting (ultra)
    Point Normals Sided
      16550 Projection to Mesh by Ball Pivoting (low)
      16552 Projection to Mesh by Ball Pivoting (medium)
      16554 Projection to Mesh by Ball Pivoting (average)
      16556 Projection to Mesh by Ball Pivoting (normal)
      16558 Projection to Mesh by Ball Pivoting (high)
      16560 Projection to Mesh by Ball Pivoting (ultra)
    ___Project from Quads (Pellimo)____
    Jungle Quads Normals Sided
      16586 Quads Projection to Mesh by Ball Pivoting (very low)
      16587 Quads Projection to Mesh by Ball Pivoting (low)
      16588 Quads Projection to Mesh by Ball Pivoting (average)
      16589 Quads Projection to Mesh by Ball Pivoting (normal)
      16590 Quads Projection to Mesh by Ball Pivoting (high)
      16591 Quads Projection to Mesh by Ball Pivoting (ultra)
  Marching Cubes
    ___Projection Mapping____
    16518 Projection to Mesh by Marching Cubes (low)
    16519 Projection to Mesh by Marching Cubes (average)
    16520 Projection to Mesh by Marching Cubes (high)
    16521 Projection to Mesh by Marching Cubes (ultra)
    ___Projection Mapping from Quads____
    16602 Projection to Mesh by Marching Cubes (low)
    16603 Projection to Mesh by Marching Cubes (average)
    16604 Projection to Mesh by Marching Cubes (high)
    16605 Projection to Mesh by Marching Cubes (ultra)
  ___Functions___
  Reduce Density
    ___Reduce____
    16511 Reduce 3/4
    16512 Reduce 1/2
    16513 Reduce 1/3
    16522 Reduce 1/5
    16545 Reduce 1/10
  ___Normals___
  16548 Reset Normals
  16516 Estimate Normals
  Opposites
    ___Reverted Normals___
    16537 Select Opposites Normals
    16544 Select Opposites Normals (meshing)
    16547 Select Opposites Normals (meshing x2)
  16538 Select Vertices Density
  16543 Select Vertices Density (x2)
  Intensity
    ___Selected Under__
    16576 Intensity 0.1
    16577 Intensity 0.25
    16578 Intensity 0.4
    16579 Intensity 0.55
  ___Normals Correction___
  16517 By Voxel Neighborhood
  16536 By Meshing Steps
  16546 By Meshing Steps (slim)
Edition [mesh cloud]
  __Transformations__
  Rotation
    __Commands___
    292 Free
    293 Reset
    __Usefull___
    40024 Rotation 90° /x
    40020 Rotation 90° /y
    40022 Rotation 90° /z
    40112 Rotation 45° /x
    40092 Rotation 45° /y
    40093 Rotation 45° /z
    __Usefull too___
    40195 Rotation -90° /x
    40196 Rotation -90° /y
    40197 Rotation -90° /z
    40198 Rotation -45° /x
    40199 Rotation -45° /y
    40200 Rotation -45° /z
    __Misc___
    Rotate 180
      __180 degrees____
      16067 Rotation 180° /x
      40026 Rotation 180° /y
      16068 Rotation 180° /z
  Scale
    __Commands___
    40038 Scale x2
    661 Scale /2
    16001 Scale x3
    16002 Scale /3
    15113 Scale x4
    15114 Scale /4
    40168 Scale 3/4
    16000 Scale 3/2
    15112 Scale x10
    40123 Scale /10
    40125 Scale x100
    40124 Scale /100
    448 Radial Scale
    __Misc___
    Partial
      __Horizontal___
      16084 Scale Horizontal x2
      16085 Scale Horizontal x3/2
      16282 Scale Horizontal x3/4
      16086 Scale Horizontal /2
      16066 Scale Vertical x2
      16065 Scale Vertical /2
  Align
    __Commands___
    40225 Axis X
    40226 Axis Y
    40227 Axis Z
    347 Axis - X
    348 Axis - Y
    349 Axis - Z
  Flip
    __Commands___
    246 Flip /x
    247 Flip /y
    248 Flip /z
    16266 Flip Basic /x
    16267 Flip Basic /y
    16268 Flip Basic /z
  Point to
    __Commands___
    15317 Point /x
    15318 Point /y
    15319 Point /z
  Twist
    __Commands___
    15797 Twist up -90° /x
    15798 Twist up -90° /y
    15799 Twist up -90° /z
    15800 Twist up -45° /x
    15801 Twist up -45° /y
    15802 Twist up -45° /z
    15803 Twist +-25° /x
    15804 Twist +-25° /y
    15805 Twist +-25° /z
  Correction
    ___Vertices___
    16583 Invert X Vertices
    16584 Invert Y Vertices
    16585 Invert Z Vertices
    ___Normals___
    16580 Invert X Normals
    16581 Invert Y Normals
    16582 Invert Z Normals
  ___Misc__________
  40166 Reset reflection
  287 Full Scene Scaling
  ___Setup____
  15583 Set Coordinates
  15605 Set Dimensions X/Z
Operations [mesh cloud]
  Basics
    __General_____
    40126 Invert Normals [mesh]
    16523 Invert Normals [cloud]
    250 Smooth Normals
    40089 Center
    486 Bound
    16017 Bound Horizontal
    15769 Orientation
    __Linear______
    40153 Linear [mesh]
    263 Linear Approx [mesh]
    265 Linear Mesh [mesh]
    __Selection___
    351 Merge Closer Vertices [mesh]
    687 Extract [mesh]
    264 Detach [mesh]
    15656 Detach All Close [mesh]
    __Misc________
    285 Add to selected [mesh]
    325 Close [mesh]
    __Cleaning____
    305 Rebuild [mesh]
  Selection [added several]
    __General_____
    15669 Merge [added]
    40119 Merge All [several]
    16342 Fit Selected
  Volumes [pair]
    __Topology_____
    Boolean
      __Fast Boolean__
      40034 Add Boolean
      40035 Sub Boolean
      324 Split/Cut Boolean
      16242 Cut Selected
    Full Boolean
      __Full Boolean__
      16358 Add Boolean
      16359 Sub Boolean
      16360 Split/Cut Boolean
      16361 Cut Selected
    40119 Merge
    15806 Fusion Merge
    629 Flatten
    16450 Flatten Impostors
    15816 Substract Diff
    16342 Fit Selected
  Tesselations [mesh]
    __Topology_____
    40085 Optimize
    16062 Coplanars
    __Tesselate____
    40151 Tesselate
    15861 Tesselate 2x
    46011 Tesselate Map Coord
    46010 Tesselate Length
    40210 Tesselate Round
    57130 Tesselate Bump
    704 RTPatch
    __Nurbs_______
    57011 Quick Nurbs
    57013 Quick Nurbs Simple
    __Stuffs______
    519 Bevel
  Replace [mesh]
    __Replacement by Bank__
    307 Replace Object Bank 1
    308 Replace Object Bank 2
    309 Replace Object Bank 3
    310 Replace Object Bank 4
    __Replacement by Replicate__
    15580 Replace by Replicate
    15715 Replace by Replicate (Up)
    15716 Replace by Replicate (Down)
  Reduce [mesh]
    __Reduce Preserving Edges____
    297 Reduce
    15729 Reduce More
    15836 Reduce More Aggressive
    __Full Reduce___
    16093 Reduce with Edges
    16045 Reduce with Edges More
  40119 Merge [cloud]
  40165 Duplicate
Apply [mesh cloud]
  __Apply transformation__
  40150 Apply
  16024 Apply Rotation
  15585 Apply to Ground
  15586 Apply to Top
  __Tranformation__
  16484 Apply to Origin
Procedural Mesh [world]
  __Procedure_____
  504 Add Bank 1 details
  505 Add Bank 2 details
  506 Add Bank 3 details
  507 Add Bank 4 details
40110 Delete [mesh cloud]
__Selection_______
Face ops [mesh]
  Set Tags
    46015 Set Tag Texture
    57211 Set Tag Alpha
    15774 Set Tag Full Alpha
    57220 Set Tag 1/5
    57221 Set Tag 1/10
    16466 Set Tag 1/25
    57276 Set Tag Normal Radius
    15859 Set Tag Mapping Coord.
    16038 Set Tag Under Length
    16232 Set Tag Volum Interior
    16233 Set Tag Volum Exterior
    _
    Depth Selection
      16487 Precalculate Depth Selection
      16488 Set Tag Depth Selection
    Closing and Groups
      15766 Set Tag Closing Faces
      16240 Set Tag Closing Mapping Coord.
      16425 Set Tag Closing Groups
      16597 Set Tag Closing Forms
    Doublons
      16007 Set Tag Doublons
      16008 Set Tag Doublons Alpha
      16362 Set Tag Doublons Up/Down
    Basic Topology
      15650 Set Tag X Positive
      15651 Set Tag Y Positive
      15652 Set Tag Z Positive
      15653 Set Tag X Negative
      15654 Set Tag Y Negative
      15655 Set Tag Z Negative
      _
      15676 Set Tag NX Positive
      15678 Set Tag NY Positive
      15680 Set Tag NZ Positive
      15677 Set Tag NX Negative
      15679 Set Tag NY Negative
      15681 Set Tag NZ Negative
      _
      15646 Set Tag U Less Half
      15647 Set Tag U More Half
      15648 Set Tag V Less Half
      15649 Set Tag V More Half
      _
      16446 Set Tag Mapping Close
      16451 Set Tag Same Normals
  57212 Invert Tags
  16228 Reset Tags
  ___Faces________
  40152 Delete Faces
  608 Extrude Faces
  15695 Duplicate Faces
  57009 Tesselate Faces
  57000 Alpha Tess Faces
  57001 Alpha Tess(hi) Faces
  Junction Faces
    16413 With Bank 1
    16414 With Bank 2
    16415 With Bank 3
    16416 With Bank 4
    16417 With Replicate
    16418 With Selected
  Replace Faces
    ___Replace____
    15696 With Bank 1
    15697 With Bank 2
    15698 With Bank 3
    15699 With Bank 4
    16200 With Replicate
    ___Insiding Groups____
    16201 With Bank 1
    16202 With Bank 2
    16203 With Bank 3
    16204 With Bank 4
    16205 With Replicate
    ___Insiding Map Coord.__
    16206 With Bank 1
    16207 With Bank 2
    16208 With Bank 3
    16209 With Bank 4
    16210 With Replicate
    ___Pasta Box__
    16571 Replace by Box
    16572 Replace by Oriented Box
  Replace Quads
    16250 With Bank 1
    16251 With Bank 2
    16252 With Bank 3
    16253 With Bank 4
    16254 With Replicate
  ___Misc____
  57204 Dissociate Group
  16357 Merge Group
  15000 Double Faces
  __Set__
  40117 Set Texture to Faces
  40183 Set Texture Ground
  40155 Set reflection
  230 Set Transparency
  __Misc____
  15111 Reflection Texture
Vertex ops [mesh cloud]
  Set Tags
    __Selection____
    15694 Tag Close Vertices
    15768 Select Unclosed [mesh]
    16012 Select on Edges [mesh]
    16013 Select Just Close
    16248 Select Only Close
    15862 Same from Selected [mesh]
    15863 Same from Selected Full [mesh]
    16214 Only Edges from Selected [mesh]
    16229 Close Selected Faces [mesh]
    __Mapping__
    16429 Select Mapping Coord. Up [mesh]
    16430 Select Mapping Coord. Down [mesh]
    __Volum__
    16230 Set Tag Volum Interior
    16231 Set Tag Volum Exterior
    __Symetric__
    16478 Select /X symetrics
    16479 Select /Z symetrics
  __Basic__
  16025 Invert Tags
  16227 Reset Tags
  ___Vertices_______
  16508 Delete Selected [cloud]
  40208 Merge Vertices to Single
  16366 Close Vertices
  266 Split Edges [mesh]
  15773 Double Vertices
  57287 Dispatch Vertices [mesh]
  268 Duplicate
  15685 Extrude Edges [mesh]
  15714 Set To Upper
  Impostors
    ___Populate____
    15888 from Replicate 5/100
    15807 from Replicate 10/100
    15808 from Replicate 25/100
    15809 from Replicate 50/100
    15810 from Replicate 80/100
    ___Populate Horizontal____
    16392 from Replicate 5/100
    16393 from Replicate 10/100
    16394 from Replicate 25/100
    16395 from Replicate 50/100
    16396 from Replicate 80/100
  ___Global____
  15116 Re-Center
  15693 Re-Center with Position
40120 Reset Tags [mesh cloud]
__Texture_________
40116 Set Texture [mesh]
Mapper [mesh]
  __ General ______
  40157 Automatic mapper
  Quick Functions
    __Invert____
    15520 Invert Horizontal Mapping
    15521 Invert Vertical Mapping
    15556 Invert Horizontal Local Mapping
    15557 Invert Vertical Local Mapping
    __Rotate____
    15510 Rotate Mapping Left
    15511 Rotate Mapping Right
    15561 Rotate Local Mapping Left
    15562 Rotate Local Mapping Right
    15567 Rotate Half Local Mapping Left
    15568 Rotate Half Local Mapping Right
    __Bounding____
    15500 Bound /XZ Mapping
    15501 Bound /YZ Mapping
    15502 Bound /XY Mapping
    __Scale____
    15550 Scale Mapping x2
    15551 Scale Mapping x4
    15552 Scale Mapping x8
    15553 Scale Mapping /2
    __Scale One Axis__
    15554 Scale Y Mapping x2
    15555 Scale Y Mapping /2
    15684 Scale Y Mapping /2 plus Half
    __Adapt to thresold__
    15620 Adapt to clamp
    16044 Clamp to 0..1
    __Misc__
    16433 Dispatch Coord.
    16467 Dispatch Coord. +1
  __Object specific__
  40216 Spherical
  40220 Cylindrical
  15692 Cylindrical Ortho
  Planar
    __Planar__
    40217 Planar
    15560 Planar Close
    16428 Planar Close Fur
    15644 Planar Vertical Radial
    15645 Planar Vertical Close Radial
    40221 Planar mapping bound
    16442 Planar mapping bound (XZ)
    57214 Planar mapping bound Ortho
  Oriented Axe Relative
    __Oriented Axe__
    15711 Oriented Box
    15710 Oriented Cylindrical
    15712 Oriented Cylindrical Depth
    15713 Oriented Cylindrical Depth More
    16489 Oriented Normals
  15115 Dozozir Eruvizur
  15771 Mapping Heavenly
  16330 Mapping Dissociate
  270 Mapping for Painting
  16032 Mapping for Forms
  Unwarp
    __Unwarp Linear__
    16356 Mapping Unwarp
    16348 Mapping Unwarp 0.5
    16349 Mapping Unwarp 0.7
    16350 Mapping Unwarp 0.9
    16351 Mapping Unwarp 0.95
    __Unwarp Continuous__
    16352 Mapping Unwarp 0.5
    16353 Mapping Unwarp 0.7
    16354 Mapping Unwarp 0.9
    16355 Mapping Unwarp 0.95
    __Unwarp Coordinates__
    16384 Mapping Unwarp Plain 0.5
    16385 Mapping Unwarp Plain 0.7
    16386 Mapping Unwarp Plain 0.9
    16387 Mapping Unwarp Plain 0.95
  Butcher
    __Butcher__
    15822 Mapping Butcher
    15823 Mapping Butcher 6 Faces
  __Operations____
  276 Projection
  289 Full Scene Scaling
  __Special__
  15772 Organize Mapping
  249 Dump Texture Mapping
Painter [pair]
  __ General ______
  271 Paste Texture
__Animation_______
Biped / Quadriped [world]
  __Bones________
  40148 New Biped
  550 New Quadriped
  40137 Tree weights
  284 Poke
  338 Delete
269 Compile to Morph Object [alike several]
239 Get Key Morph [added keyed]
15331 Expand Morph [keyed addedKeyed]
241 Convert to bones [keyedPair]
46103 Align Ground [keyedSingle]
__Additionnal______
Convert to Added [world]
  __Convert________
  261 To Last Added
  378 To First Added
277 Convert to World [added]
45100 Link [added]
45101 Unlink [added]
Store [added]
  __ General ______
  40184 Store position 1
  40185 Store position 2
  40186 Store position 3
  40187 Store position 4
Read [added]
  __ General ______
  40189 Read position 1
  40190 Read position 2
  40191 Read position 3
  40192 Read position 4
Script [added]
  __ General ______
  354 Selection Context
Physic [added]
  __ General ______
  243 Vertices Static Physic Link
  15574 Vertices Static Physic Pivot X
  15575 Vertices Static Physic Pivot Y
  15576 Vertices Static Physic Pivot Z
  15577 Vertices Static Physic Spring
  244 Vertices Physic Link
  15570 Vertices Physic Pivot X
  15571 Vertices Physic Pivot Y
  15572 Vertices Physic Pivot Z
  15573 Vertices Physic Spring
  281 Deformable
  282 Deformable Wind
40121 Importer [empty world]
__Misc____________
304 (OEF) Object Epuration Function [keyed]
315 (OEF) "Large" [keyed]
316 (OEF) "Extra Large" [keyed]
16534 Convert Point Cloud [world]
496 Get this to Replicate [mesh]
57018 Set to Scene [mesh cloud]
__Parameters_____
Set [world]
  __ Sets___
  557 Set Interior Empty
  558 Set Interior Plain
  559 Set Exterior
  665 Set to Smooth
  666 Unset to smooth
  _Toggle Temporary__
  57108 Nurbs
  57109 Nurbs low
Set [added]
  __ Sets__________
  46000 Set Dynamic
  46001 Set Unbreakable
  46002 Set Fixed
  46004 Set Env Mapping
  46005 Set Non Env Mapping
  57218 Set Full Normals
  57219 Unset Full Normals
  46020 Set Cast shadow
  46021 Set Do not cast shadows
  57019 Set Glass
  57216 Set Non Glass
  __ Set Physic____
  46008 Set Full Mesh
  46006 Set Mesh
  46007 Set Box
  46009 Set Sphere
  __ Sets__________
  557 Set Interior Empty
  558 Set Interior Plain
  559 Set Exterior
  __Rendering__
  16299 Toggle Draw Flat
40055 Attributes [mesh cloud]
40098 Generate
)menu";

const std::string_view renderedMenuOutline = R"menu(
__Infos___________
40055 Attributes
__Special_________
16299 Toggle Draw Flat [added]
15109 Create Probe Image
__Setup____
15583 Set Coordinates [added]
15605 Set Dimensions X/Z [added]
__Additionnals_____
Store [added]
  __ General ______
  40184 Store position 1
  40185 Store position 2
  40186 Store position 3
  40187 Store position 4
Read [added]
  __General ______
  40189 Read position 1
  40190 Read position 2
  40191 Read position 3
  40192 Read position 4
)menu";

const std::string_view vegetalMenuOutline = R"menu(
40086 Undo
__Vegetaux__
40206 Add
327 Detach leaves
478 Get Vegetal to Pose
40110 Delete
__Additionnal______
40121 Importer
__Parameters_____
40098 Generate
)menu";

const std::string_view lightMenuOutline = R"menu(
__Lights______
40110 Delete
0 Parameters
)menu";

const std::string_view textureMenuOutline = R"menu(
__Texture___
15757 Flip Horizontal
15758 Flip Vertical
15759 Rotate
Resize
  __Resize Texture___
  16047 Resize 8192px
  15789 Resize 4096px
  16434 Resize 3072px
  15783 Resize 2048px
  16468 Resize 1536px
  15782 Resize 1024px
  16464 Resize 768px
  15781 Resize 512px
  15780 Resize 256px
  16264 Resize /2
  16499 Resize 3/4
  16595 Resize 5/6
  16053 Upscale 2x
__Texture Alpha___
Set Alpha
  __Alpha___
  15751 White Alpha
  15752 Black Alpha
  16040 Intensity Alpha
  15755 Clear Alpha
  16019 Extend Alpha
  16063 Extend Alpha More
  16364 3/4 Alpha More
__Bump Map___
15754 Edit
15756 Generate
16427 Generate (low)
16443 Generate (edges)
15753 Suppress
Bump
  __Relief______
  16220 Height x2
  16436 Height /1.5
  16221 Height /2
  16437 Height /3
  16426 Height /4
  __Misc______
  16226 Invert
  16222 Smooth
  16491 Big Smooth
  16223 Noise
  16475 Noise Mod
Resize
  __Resize Bump___
  16048 Resize 8192px
  15790 Resize 4096px
  16435 Resize 3072px
  15787 Resize 2048px
  16469 Resize 1536px
  15786 Resize 1024px
  16465 Resize 768px
  15785 Resize 512px
  15784 Resize 256px
  16265 Resize /2
  16500 Resize 3/4
  16596 Resize 5/6
  16054 Upscale 2x
__Functions___
Texture
  __Colors___
  15760 Lighter
  15778 Lighter Soft
  15761 Darker
  15779 Darker Soft
  __Saturation___
  15864 Saturation Less
  16573 Saturation More
  Saturate
    __R G B___
    16217 Saturate Red
    16218 Saturate Green
    16219 Saturate Blue
  Colors
    __Colors___
    25100 Add Red
    25101 Add Green
    25102 Add Blue
    25103 Add Yellow
    25104 Add Cyan
    25105 Add Magenta
    25110 Sub Red
    25111 Sub Green
    25112 Sub Blue
    25113 Sub Yellow
    25114 Sub Cyan
    25115 Sub Magenta
  __Contrast___
  16224 Less Contrast
  16225 More Contrast
  __Equation___
  16574 Polynomial
  16575 Organic
  __Misc___
  16592 Outline
  16473 Repeat x2
  16474 Repeat x2 (flip)
  16565 Bluring
  16566 Bluring (x2)
15788 Raccordable
16055 Upscale Both 2x
16095 Dispath Map Coord x4
__Ops___
15776 Copy
15777 Paste
15849 Paste Alpha
16088 Duplicate
15889 Delete Duplicates
16087 Undo
)menu";

const std::string_view scriptMenuOutline = R"menu(
__Edit____________
58002 Cut [marked]
58003 Copy [marked]
58004 Paste [marked]
__Special_________
58004 Paste [unmarked]
58000 Go to Definition [name]
58001 Open File... [file]
__Move____________
16482 Prev [text]
16483 Next [text]
__Quick paste_____
Initialization [text]
  __Init___
  15300 Init OPEN Params
  15301 Init OPEN No Env
Sound and Music [text]
  __Sound___
  15762 Init Sound
  15763 Init Sound and MOD Player
  15764 Init Sound and OGG
  15765 Kill Sound
Specific [text]
  __Parts___
  15302 Physics
  15303 Dynamic Lights
  15634 Particles Dynamic Lights
  15314 Alpha Beta
  15315 A Star
  15316 Sound/Musics
  15700 FPS Keys
  15701 Collided tags
  15702 Fading
  15633 Particles QuickBalls
  15635 DOF
  15719 Animated Water + Env
  16083 Luminosity/Contrast
  16239 Volumetric Fog
  16421 Draw highlight
  16438 Manage Sprite Objects
  16213 Object Method Function
  15730 Door's Interactions
  15731 Object Interactions
  16422 Draw Sprite Object
  __Shaders___
  15728 Shaders Quads (clipboard)
  16476 Shaders XYZ Quads (clipboard)
  16477 Shaders Shadowed XYZ Quads (clipboard)
Special Effects [text]
  __FX___
  15665 Bloody
  15666 WaterFalls
  15667 Plasma
  15668 Fired
  16036 Foggy
  16211 Load/Play .MOVIE
  16212 Load/Play .GIF
  16494 Physics from Height Map [marked]
  16495 IA for Bees [marked]
  16496 IA for Fishes [marked]
Shaders [text]
  __Shaders___
  15304 Init Shaders
  15305 Init Shaders Env
  15306 Init Shaders Shadow
  15307 Init Shaders Env Shadow
  15308 Init Shaders Shadow Fourty
  15309 Init Shaders Env Shadow Fourty
  15310 Shaders Proc
  15323 Shaders Proc One
  15324 Shaders Proc Fourty
Clones [text]
  __Clones Setup___
  15311 Clones from Added
  15312 Clones from World
  15313 Clones from Morph
Secondary Scenes [text]
  __Secondary Scene___
  16439 Secondary Scene
  16441 Secondary Scene Shared
  16440 Secondary Scene Script
Draw [text]
  __Drawing___
  15325 drawAdded Added
  15326 drawAdded World
  15327 drawAdded Tree
  15328 drawAdded Added Anim
  15329 drawAdded World Anim
  15330 drawAdded Tree Anim
Camera [text]
  __Focus___
  16283 Focus Added
  16284 Focus XYZ
  16285 Position
  16286 Track
States [text]
  __Toggle Visible___
  15515 Toggle Visible World ON
  15516 Toggle Visible Added ON
  15505 Toggle Visible World OFF
  15506 Toggle Visible Added OFF
  15517 Toggle Anim World ON
  15518 Toggle Anim Added ON
  15507 Toggle Anim World OFF
  15508 Toggle Anim Added OFF
Values [text]
  __Edition___
  15847 Object Name
  15848 Object Anim Script
  15704 Selected Coordinates
  15705 Selected Rotation
  15703 Camera Values
  15581 Day Light Vector Values
  15582 Day Light RGB Values
  15813 Ambient RGB Values
  15814 Interior Ambient RGB Values
  15815 Selected Light RGB Values
)menu";

const std::string_view shaderMenuOutline = R"menu(
__Edit______
15854 Cut
15855 Copy
15856 Paste
__Shader____
15852 Compile
__File____
15857 Load Shader
15853 Save Shader
)menu";
