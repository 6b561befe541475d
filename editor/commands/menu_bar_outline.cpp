#include "editor/commands/menu_outlines.h"

const std::string_view menuBarOutline = R"menu(
Files
  __O.V.Q.__________
  40084 New...
  40003 Load
  40004 Save
  __Exporter________
  Export
    __File Format____
    40161 .3D Export
    238 .3DS Export
    236 .ASC Export
    494 .PCB Export
    588 .X Export
    649 .XML Export
    673 .MESH Export
    689 .SCN Export
    57008 .STL Export
    15770 .GLTF Export
    15858 .FBX Export
    16408 .PLY Export
    524 .OBJ Export
    16498 .OBJ Textures
    __Others_________
    502 .ERL Export
    508 .TRI Export
    510 .SWF Export
    532 .MAP Export
    15565 .AGAM Export
    16409 .PLY Point Cloud
  __Screenshots____
  Images
    __Screen______
    565 .PNG RayCast
    575 .PNG Normals
    574 .PNG Zbuffer
    578 .PNG Mapping
    579 .PNG Colors
    633 .PNG 3D Bicolored (green)
    634 .PNG 3D Bicolored (blue)
  __Export VIDEO___
  612 .MOVIE Rendering
  57208 Generate .MOVIE
  __Importer________
  40121 Import
  16325 Import Multiple
  __Android_________
  57110 Generate .APK
  __Inside .OVQ______
  Inside Files
    __Inside Files___
    57202 Add/Remove Data Files
    16014 Clear Data Files List
    16015 Load All Data Files From Script
  __Recents_________
  Recent Files
    __ten last recent files______________________________
    1464 File1
    1465 File2
    1466 File3
    1467 File4
    1468 File5
    1469 File6
    1470 File7
    1471 File8
    1472 File9
    1473 File10
  __Quit_____________
  40001 Exit
Edition
  __Select World___
  470 World by Name
  639 World Exterior
  640 World Interior
  46016 World by Texture
  516 All World
  __Select Added___
  602 Added by Name
  15578 Added by Name(strict)
  509 Added by Script
  641 Added by Script less
  646 Added without Script
  46018 Added by Texture
  15009 Added by Morphing
  515 All Added
  __Impostors____
  57215 Relative Impostors
  15579 Select Base from Impostor
  __Referents___
  15007 Impostors Referents
  15008 Morph Impostors Referents
  __LOD___
  16049 Added with LOD
  16050 Referents with LOD
  __Misc___
  628 Invert Selection
  __Various______
  15011 Set Base Name
Viewing
  __Toggles________
  569 Don't Draw above
  570 Don't Draw behind
  15002 Don't Draw impostors
  571 Draw All
  __Camera_________
  587 Fit Object
  615 Fit Scene
  __Rendering______
  604 Wireframe
  603 Solid
  __Options________
  57017 Details
  70000 Action List
World Objects
  __General_____
  301 Set Names
  __Misc______________
  Create Grid
    __Bank_________
    680 From Bank1
    681 From Bank2
    682 From Bank3
    683 From Bank4
    _______
    16343 From Selected
  Create Shaped
    __Bank_________
    534 From Bank1
    535 From Bank2
    536 From Bank3
    537 From Bank4
    16344 From Selected
    __Sampled___
    15869 From Bank1
    15870 From Bank2
    15871 From Bank3
    15872 From Bank4
    16345 From Selected
    __Sections___
    15873 With Line
    15874 With Triangle
    15875 With Quad
    15876 With Circle 8
    15877 With Circle 16
  Create Fractalized
    __Bank_________
    692 From Bank1
    693 From Bank2
    694 From Bank3
    695 From Bank4
    _______
    16346 From Selected
  Create Populated
    __Bank_________
    57101 From Bank1
    57102 From Bank2
    57103 From Bank3
    57104 From Bank4
    _______
    16347 From Selected
  Create Impostors
    __Bank_________
    57161 From Bank1
    57162 From Bank2
    57163 From Bank3
    57164 From Bank4
  Create Vertical Impostors
    __Bank_________
    15606 From Bank1
    15607 From Bank2
    15608 From Bank3
    15609 From Bank4
  Create Vertical Single Impostors
    __Bank_________
    15616 From Bank1
    15617 From Bank2
    15618 From Bank3
    15619 From Bank4
  700 Create Equation Surfaces
  __Special Processing______
  549 Replace by Bounded Grid of Bank1
  Specific Processing
    __Process Functions____
    57132 Warp Object With Shaper
    15400 Cutting /XZ Vertical Planes
  __Generation Functions______
  Various Generations
    __Break Object_________
    57024 Create Broken Objects
    57217 Create Broken Object Patch
    __Functions____________
    57150 Create Added Impostors
    57133 Generate Oriented Fur
    57170 Create Hazard For Impostors Morph
  __Metaballs____
  Conversions
    __To Metaballs_____
    16331 Convert Objects to Positive Metaballs
    16332 Convert Objects to Negative Metaballs
    __To Objects_____
    16333 Convert Metaballs to Objects
  __Object Cleaning Functions___
  Cleaning Functions
    __Functions_________
    302 (DEF) Degenerated Face Elimination
    304 (OEF) Normal
    315 (OEF) Large
    316 (OEF) Extra Large
    57105 (CLEAN) Buggy Faces for Degenerated
  __Properties______
  543 Set Plane Objects to Reflection
  40166 Reset Reflexion Planes
  __Texture mapping______
  441 Set Texture
  40088 Automatic Mapper
  __Object stuffs________
  57140 Recenter Scene
  Replace Object Index
    57278 Exchange World Object Index
    382 Change World Object Index to First
    383 Change World Object Index to Last
    384 Change World Object Index to Number
  __Misc Functions______
  15003 Get Edit Names
Additionnals
  __Added spec._______
  644 Set Names
  15004 Add tag to Anim Script
  Setup Lights
    __Auto Anim Script Lighting____
    15201 Light (top)
    15202 Light (bottom)
    15203 Light (center)
    15204 Self-Light (top)
    15205 Self-Light (bottom)
    15206 Self-Light (center)
    15207 Lowdetails-Light (top)
    15208 Lowdetails-Light (bottom)
    15209 Lowdetails-Light (center)
    __Auto Anim Script Spot Lighting____
    15210 SpotLight (top)
    15211 SpotLight (bottom)
    15212 Lowdetails-SpotLight (top)
    15213 Lowdetails-SpotLight (bottom)
    15214 Self SpotLight (top)
    15215 Self SpotLight (bottom)
    15216 Lowdetails-Self SpotLight (top)
    15217 Lowdetails-Self SpotLight (bottom)
    __Auto Anim Script Spot Texture____
    15218 SpotLight Texture
    15219 Lowdetails-SpotLight Texture
  __Added script_________
  513 Reset all Added scripts
  642 Quick Script Set
  __Level of Detail____
  Manage L.O.D.
    __Create________
    Full
      __Full Reduce__
      15828 Depth Half
      16405 Depth Third
      15829 Depth Fourth
      16051 Depth Sixth
      16052 Half from Actual
    Edges
      __Reduce Preserving Edges__
      16089 Depth Half
      16406 Depth Third
      16090 Depth Fourth
      16091 Depth Sixth
      16092 Half from Actual
    Bank
      __Set as L.O.D.__
      15832 From Bank 1
      15833 From Bank 2
      15834 From Bank 3
      15835 From Bank 4
    __More__
    15830 Delete L.O.D.
    All L.O.D.
      __Delete__
      16369 Delete All Added with L.O.D.
      __Delete and Replace__
      16370 Replace All Added with L.O.D.
      16371 Replace All with L.O.D. and Replace By Half
      16372 Replace All with L.O.D. and Replace By Fourth
      __Delete and Replace without Alpha__
      16373 Replace All with L.O.D. and Replace By Half (no alpha)
      16374 Replace All with L.O.D. and Replace By Fourth (no alpha)
  __Highlights_______
  Generate Hightlights
    __Generate__________
    15630 from DayLight
    15631 from Closer Light
    15632 from Second Closer Light
  __Added Impostors______
  15722 Grouping All for Impostors
  57213 Grouping Selected for Impostors
  57003 Restore Impostors
  15005 Select Linked Impostors
  15657 Select Grouping for Similars
  15721 Set Impostors To Ground
  __Added Stuffs______
  Specific Processing
    __Specific Functions____
    46100 Sort objects by texture
    __Morph Functions___
    15001 Generate Morph Wind
    15664 Generate Morph Wind Unphased
    15006 UnKeys Morph Object(s)
  Replace Object Index
    57278 Exchange Added Object Index
    385 Change Additionnal Index to First
    386 Change Additionnal Index to Last
    387 Change Additionnal Index to Number
  __Misc Functions________
  15003 Get Selected Edit Names
Textures
  __Import______
  40082 Load Texture
  40118 Load Bumpmap
  __Textures______
  40083 Texture Modifier
  16567 Full Texture Gallery
  _Huge JPEG2000_____
  Pack Textures to JPEG2000
    57027 Pack Textures to 20%
    57002 Pack Textures to 10%
    57023 Pack Textures to 7%
    57022 Pack Textures to 5%
  57277 Pack Textures to PNG
  __Texture Functions__
  57012 Pack Textures to single
  Pack Textures
    __Resolutions___
    15791 Pack to 4096x4096
    15792 Pack to 2048x2048
    57123 Pack to 1024x1024
    57120 Pack to 512x512
    57121 Pack to 256x256
    57122 Pack to 128x128
    __Selected Object Textures__
    15824 Pack to 4096x4096
    15825 Pack to 2048x2048
    15826 Pack to 1024x1024
    15827 Pack to 512x512
    __Scale Dimensions____
    15793 Pack Half-size > 4096
    15794 Pack Half-size > 2048
    15795 Pack Half-size > 1024
    15796 Pack Half-size > 512
  57285 Suppress Unused Textures
  15010 Reorder Textures
  __Bump Functions_____
  Generate Bump Maps
    __Bump Mapping___
    57200 Normal Relief
    15321 Low Relief
    15322 Mini Relief
  57016 Suppress Bump Maps
  __Env Functions_____
  15727 Load Probe Textures
  16076 Load Probe Texture As Cylindrical
  __Textures Lights Functions__
  Finetune Textures
    __Finetune___
    15817 from Actual Daylight
    15818 from Backup Colors
  __Textures Upscale__
  Upscale Textures
    __Upscale 2x___
    16056 Textures Only <= 256x256
    16057 Bumps Only <= 256x256
    16058 Textures and Bumps <= 256x256
    16059 Textures Only <= 512x512
    16060 Bumps Only <= 512x512
    16061 Textures and Bumps <= 512x512
  __Procedural__
  16410 Create Procedural Texture Mapping
  __Normal Maps__
  16234 Extend Scene to Separate Normal Maps
Lighting
  __Colors____
  40171 Ambient
  647 Interior Ambient
  __Default_____
  40178 Light Color
  __Directionnal light__
  40207 Day Light Color
  40228 Set Day Light Vector
  15587 Set Day Light Fall Off
  __Daylight Vector___
  319 Backup Vector
  320 Restore Vector
  322 Replace Camera Vector
  __Colors state____
  15811 Backup Colors
  15812 Restore Colors
  16375 Color Default
  16376 Color at Loading
  __Colors Presets__
  Load Colors
    16100 Color Preset 1
    16101 Color Preset 2
    16102 Color Preset 3
    16103 Color Preset 4
  Save Colors
    16104 Color Preset 1
    16105 Color Preset 2
    16106 Color Preset 3
    16107 Color Preset 4
Bank & Replicates
  __Get__________
  254 Get Object 1 from Selected
  258 Get Object 2 from Selected
  259 Get Object 3 from Selected
  260 Get Object 4 from Selected
  __Replicate____
  15600 Get Object 1 from Replicate
  15601 Get Object 2 from Replicate
  15602 Get Object 3 from Replicate
  15603 Get Object 4 from Replicate
  __Get__________
  15878 Get Object 1 from L.O.D.
  15879 Get Object 2 from L.O.D.
  15880 Get Object 3 from L.O.D.
  15881 Get Object 4 from L.O.D.
  ______________
  15610 Set Object 1 to Replicate
  15611 Set Object 2 to Replicate
  15612 Set Object 3 to Replicate
  15613 Set Object 4 to Replicate
  ______________
  15845 View Replicates
  15846 View Bank Objects
Miscellaneous
  __Transparency and Sets___
  46012 Set Texture Transparency
  40156 Reset Ref Face Tag of Object
  __Specific Functions____
  Remeshing
    __Remeshing____
    57286 Generate Unit Remeshing
    16094 Generate Negative Radial Remeshing
    __More____
    15775 (CLEAN) Suppress unused Vertices
    614 PACK pre-Processing
    15659 ReModelize Mesh among Textures
  Orientation
    __Orientation__
    15842 Back to Orientation Base
    16241 Back to Orientation Planar
    16363 Inside Orientation Vertical
    16505 Back to Orientation View
    16506 Mapping Depth Orientation
    __Fitting__
    16243 Fit to Cloudly Orientation
    16292 Fit to Cloudly Translation
    __Fitting Frustum__
    16295 Fit to Cloudly Transformation with Colors
    16296 Fit to Cloudly Translation only Frustum
  Accessories
    __Doublons Selection__
    16365 Select Disciminate Doubles
    16535 Select Group Doublons
    __Misc Selection__
    16407 Select Deeper Following
    __Isolated Selection__
    16470 Select Isolated Faces
    16471 Select Isolated Faces (x2)
    16472 Select Isolated Faces (x4)
    __Basic Functions__
    16018 Interpolate two Objects
    16035 Booby Flatten
    __Exceptionnal__
    16412 Make Dirty with Texture
    __Smooth__
    16447 Vertical Mesh Smooth
    __Vertices__
    16448 Make Fit To Close Vertices
    16449 Fit Previous Object Vertices
    __Misc__
    16606 Fix Decalage
  __Transforms____
  Stretch
    __Stretch Objects__
    16010 Stretch Up from Selected
    16011 Stretch Down from Selected
  Flatten Edges
    __Edges of Objects__
    15843 Flatten Edges
    16485 Flatten Edges (half)
    16486 Flatten Edges (quart)
    16009 Flatten Edges Average
    15844 Flatten Edges Oriented
  Borders Quad
    __Objects Borders__
    16016 Make Edges Raccordable
    16064 Make Borders Fit
    16327 Make Borders Fit Average
    16328 Make Borders Fit after Delaunay
    16329 Make Borders Fit without replace Edges
  Delete Unseen
    __Basic Delete Unseen__
    16069 Delete Unseen Vertical Upper
    16077 Delete Unseen 360 Interior
    16078 Delete Unseen 360 Exterior
    __Axis Relative Unseen__
    16070 Delete Unseen /x Negative
    16071 Delete Unseen /x Positive
    16072 Delete Unseen /y Negative
    16073 Delete Unseen /y Positive
    16074 Delete Unseen /z Negative
    16075 Delete Unseen /z Positive
    __More Unseen__
    16215 Delete Unseen / View
    16244 Delete Unseen / Around
    16216 Delete Unseen / Orientation
  Sorting
    __Sorting Faces__
    16245 Sorting Faces from Selected
    16246 Sorting Faces from Selected (variations XZ)
    16247 Sorting Faces from Selected (recursive)
  Alteration
    __Translation Inside/Selected__
    16270 Trouble Position Object
    16271 Trouble Position Div
    16272 Trouble Position Mul
    16273 Trouble Position /y Object
    16274 Trouble Position /y Div
    16275 Trouble Position /y Mul
    __Scale Inside/Selected__
    16276 Trouble Scale Object
    16277 Trouble Scale Div
    16278 Trouble Scale Mul
    16279 Trouble Scale /y Object
    16280 Trouble Scale /y Div
    16281 Trouble Scale /y Mul
  Random Perturbation
    __Perturbation______
    15691 Randomize Vertices /2
    15688 Randomize Vertices
    15689 Randomize Vertices x2
    15690 Randomize Vertices x4
  Inside Faces
    __Scale Inside___
    15683 Scale Objects Inside
    16081 Scale Objects Inside (Mapping Coord Up)
    16377 Scale Objects Inside (Base Vertical Down)
    16378 Scale Objects Inside (Base Vertical Up)
    16431 Scale Objects Inside (Fur)
    16445 Scale Objects Inside (Group)
    __Scale Inside Randomly___
    15720 Scale Objects Inside (Randomly)
    16082 Scale Objects Inside (Randomly Mapping Coord Up)
    16379 Scale Objects Inside (Randomly Base Vertical Down)
    16380 Scale Objects Inside (Randomly Base Vertical Up)
    16432 Scale Objects Inside (Randomly Fur)
    16444 Scale Objects Inside (Randomly Group)
    15837 Rotation Objects Inside (Randomly)
    __Replace Inside___
    16390 Replace Face Groups Inside By Quads
    16391 Replace Face Groups Inside By Quads (Randomly)
    16388 Replace Face Groups Inside By Replicate
    16389 Replace Face Groups Inside By Replicate (Randomly)
    __Others_____
    15838 Rotation Selected Objects (Randomly)
    16424 Horizontal Objects Inside (Mapping Coord Up)
  __Process Functions____
  Dissociate
    __Dissociate Objects____
    15658 Create Grid of Partials
    15682 Dissociate Coplanars
    15717 Dissociate Object to Elements
    __Select Functions____
    15718 Get Relative Exterior of Object
  15767 Junction Edges Closing
  __Others_____
  667 Bounding Scene
  668 Scene Displace
  15641 Re-organize to grid
  Selection Apply Group
    __Apply__
    16003 Set Same Center
    16004 Set Same Bound Center
    16005 Set Same Ground Base
    16006 Set Same Upper Base
  __Special Functions____
  Create Ribbon
    __Ribbon__________
    15865 By a Factor One
    15866 By a Factor Two
    15867 By a Factor Three
    __Ribbon Shape__
    15868 Create Shape
  Generate Quick Overdose
    __Bank_______
    15723 From Bank1
    15724 From Bank2
    15725 From Bank3
    15726 From Bank4
  Shape the Texture
    __Shaping Colors____
    16568 Shape the Texture from Basic Colors x1
    16569 Shape the Texture from Basic Colors x2
    16570 Shape the Texture from Basic Colors x3
  __Navigation Meshes____
  57005 Create Nav Meshes
  57006 Create Nav Meshes Texture
  Generate Oriented Boxes
    __Oriented Boxes Nav Mesh_________
    15819 Create Oriented Boxes Nav Mesh (low)
    15820 Create Oriented Boxes Nav Mesh (high)
    15821 Create Oriented Boxes Nav Mesh (meta)
  Generate Voxels
    __Voxel Nav Mesh_________
    15660 Create Voxel Nav Mesh (low)
    15661 Create Voxel Nav Mesh (medium)
    15662 Create Voxel Nav Mesh (high)
    15663 Create Voxel Nav Mesh (very high)
    __Horizontal Voxel Nav Mesh___
    16020 Create Horizontal Voxel Nav Mesh (low)
    16021 Create Horizontal Voxel Nav Mesh (medium)
    16022 Create Horizontal Voxel Nav Mesh (high)
    16023 Create Horizontal Voxel Nav Mesh (very high)
  __Populate Replicated_____
  Fit Mesh with Scaled Replicates
    __Fit Scale______
    15670 By a Factor One
    15671 By a Factor Two
    15672 By a Factor Three
  Fit Mesh with Size Replicates
    __Fit Scale______
    15673 By a Factor One
    15674 By a Factor Two
    15675 By a Factor Three
  __Texture Impostors_____
  Visual Impostors
    __Recursive Bounding Boxes____
    16338 Bounding Boxes Impostor Texture (128)
    16339 Bounding Boxes Impostor Texture (256)
    16340 Bounding Boxes Impostor Texture (512)
    16341 Bounding Boxes Impostor Texture (1024)
    __Star Sprites____
    16334 Star Impostor Texture (128)
    16335 Star Impostor Texture (256)
    16336 Star Impostor Texture (512)
    16337 Star Impostor Texture (1024)
    __Star Bones Sprites____
    16501 Star Bones Impostor Texture (256)
    16502 Star Bones Impostor Texture (512)
    16503 Star Bones Impostor Texture (1024)
    16504 Star Bones Impostor Texture (1536)
More Metry
  __Orvalen____
  15851 Fitness Processing for Orvalen
  15860 Extract Image Impostors
  __Point Cloud____
  16294 Fit Sequential Point Cloud
  16293 Fit Sequential Translate Point Cloud
  16481 Fit Color Translate Point Cloud
  __Point Cloud & Stuffs____
  16593 Point Zero with Camera
  16594 Point Zero with Target
  __Model__
  Remodelize by Voxels
    16235 Remodelize Voxel Surfaces(low)
    16236 Remodelize Voxel Surfaces(average)
    16237 Remodelize Voxel Surfaces(high)
    16238 Remodelize Voxel Surfaces(very high)
    _
    16287 Remodelize Surfaces with Texture(low)
    16288 Remodelize Surfaces with Texture(average)
    16289 Remodelize Surfaces with Texture(high)
    16290 Remodelize Surfaces with Texture(very high)
    _
    16316 Remodelize Surfaces with Color Mapping(low)
    16317 Remodelize Surfaces with Color Mapping(average)
    16318 Remodelize Surfaces with Color Mapping(high)
    16319 Remodelize Surfaces with Color Mapping(very high)
  Remodelize by Delaunay
    16300 Remodelize Delaunay(low)
    16301 Remodelize Delaunay(average)
    16302 Remodelize Delaunay(high)
    16303 Remodelize Delaunay(very high)
    16397 Remodelize Delaunay(ultra)
    16398 Remodelize Delaunay(ultra max)
    _
    16304 Remodelize Color Delaunay(low)
    16305 Remodelize Color Delaunay(average)
    16306 Remodelize Color Delaunay(high)
    16307 Remodelize Color Delaunay(very high)
    16401 Remodelize Color Delaunay(ultra)
    16402 Remodelize Color Delaunay(ultra max)
    _
    16308 Remodelize Remap Delaunay(low)
    16309 Remodelize Remap Delaunay(average)
    16310 Remodelize Remap Delaunay(high)
    16311 Remodelize Remap Delaunay(very high)
    16403 Remodelize Remap Delaunay(ultra)
    16404 Remodelize Remap Delaunay(ultra max)
    _
    16312 Remodelize Color Mapping Delaunay(low)
    16313 Remodelize Color Mapping Delaunay(average)
    16314 Remodelize Color Mapping Delaunay(high)
    16315 Remodelize Color Mapping Delaunay(very high)
    16399 Remodelize Color Mapping Delaunay(ultra)
    16400 Remodelize Color Mapping Delaunay(ultra max)
  Remodelize by Ball Pivoting
    16539 Remodelize Surfaces(low)
    16540 Remodelize Surfaces(average)
    16541 Remodelize Surfaces(high)
    16542 Remodelize Surfaces(very high)
  Remodelize by Reduce
    __Reduce Texture keeping Edges__
    16457 Remodelize Reduce(minimum)
    16456 Remodelize Reduce(fraction)
    16455 Remodelize Reduce(half)
    16454 Remodelize Reduce(half more)
    16453 Remodelize Reduce(agressive)
    16452 Remodelize Reduce(agressive max)
    __Reduce Texture with Edges__
    16463 Remodelize Reduce Edges(minimum)
    16462 Remodelize Reduce Edges(fraction)
    16461 Remodelize Reduce Edges(half)
    16460 Remodelize Reduce Edges(half more)
    16459 Remodelize Reduce Edges(agressive)
    16458 Remodelize Reduce Edges(agressive max)
  __Thickness___
  Basic Thickness
    15885 Add Thickness to Object /4
    15884 Add Thickness to Object /2
    15886 Add Thickness to Object
    15887 Add Thickness to Object x2
  Volum Thickness
    16255 Thickness /x
    16256 Thickness /y
    16257 Thickness /z
    _
    16258 Thickness Border /x
    16259 Thickness Border /y
    16260 Thickness Border /z
    _
    16261 Complete Thickness /x
    16262 Complete Thickness /y
    16263 Complete Thickness /z
  __Transforming___
  Modelize
    __Cylindrical Warp__
    16381 Cylindrical 90° (Up as the Normal)
    16382 Cylindrical 180° (Up as the Normal)
    16383 Cylindrical 360° (Up as the Normal)
  __Colorimetry___
  Select Continuous Faces
    15882 from Color
    15883 from Color with Same Normals
    16028 from Color (partial)
    16029 from Color with Same Normals (partial)
  Select Faces
    16026 from Color
    16027 from Color with Same Normals
    16030 from Color (partial)
    16031 from Color with Same Normals (partial)
  __Functions__
  16039 Triangulate Close Selected Topology
  16043 Remove Double Face Artefact Topology
  Remove Toplogy with Edges Cut
    16041 Single Iteration
    16042 Until None
  __Linearization__
  Linearize
    __Linearize Mapping Large__
    16297 Linearize Approximate
    16298 Linearize Approximate More
  __Textures__
  Textures from
    __Optimize Textures from Indexing__
    15839 Separate Textures Plain Object and Pack
    16046 Separate Multi Textures Plain Object and Pack
    16291 Separate Multi Textures Plain Object and Pack (plain)
    __Correction of Empty Artefact__
    16037 Correct Compose Texture for Reduce
    __Texture Rebuild__
    16324 Compose Texture from Object Mapping Coordinates
    16480 Calculate Texture from Object Topology
    __Texture Combine____
    16507 ReModelize Mesh Combine Planar XZ Texture
    16497 ReModelize Mesh Combine Cylindrical Texture
  16490 Texturing Selected From Previous
  16601 Texturing Selected From Additionnals
  Impostor Fake
    __Impostor Projection__
    16320 Projection Fake 128 pixels
    16321 Projection Fake 256 pixels
    16322 Projection Fake 512 pixels
    16323 Projection Fake 1024 pixels
  SnapShots
    __Snapshot Options__
    16033 Shot Selected Object
    16034 Shot Selected Object /XYZ
    16079 Shot Bounded Selected Object
    16080 Shot Bounded Selected Object /XYZ
Scripting
  __Generation Scripts_
  40002 Edit
  __Scene info___
  451 Comment
  __Scene Script____
  453 Edit
  616 Compile
  601 Debug
  541 Parameters
  __Base Scripts_____
  Written Script Templates
    15101 FPS auto script
    15106 FPS with VR auto script
    15107 FPS with networking auto script
    15108 Open World auto script
    15103 ShaderToy style auto script
    15104 Alpha-Beta auto script
    15102 Simple Physic auto script
    16367 Additionnals class auto script
    16423 Network class auto script
    16368 Dialog Load/Save class auto script
    15105 Module auto script
  __Shaders____
  705 Edit Shaders
  15850 Create a Shader
  __Artish Mesh Scripts______
  492 Config
  __Misc______
  523 General View
  __Log______
  15841 General Information File
  16492 All Include Files Informations
  __Prepare___
  16493 Copy All Files to Release
?
  __Configuration___________
  296 Settings
  __Infos___________________
  635 Tutorials
  555 Advises
  _
  57004 Brackfen Online
  _
  380 Donate
  _
  686 Version
  40229 About
)menu";
