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
    40161
    238
    236
    494
    588
    649
    673
    689
    57008
    15770
    15858
    16408
    524
    16498
    __Others_________
    502
    508
    510
    532
    15565
    16409
  __Screenshots____
  Images
    __Screen______
    565
    575
    574
    578
    579
    633
    634
  __Export VIDEO___
  612
  57208
  __Importer________
  40121 Import
  16325
  __Android_________
  57110
  __Inside .OVQ______
  Inside Files
    __Inside Files___
    57202
    16014
    16015
  __Recents_________
  Recent Files
    __ten last recent files______________________________
    1464
    1465
    1466
    1467
    1468
    1469
    1470
    1471
    1472
    1473
  __Quit_____________
  40001 Exit
Edition
  __Select World___
  470
  639
  640
  46016
  516
  __Select Added___
  602
  15578
  509
  641
  646
  46018
  15009
  515
  __Impostors____
  57215
  15579
  __Referents___
  15007
  15008
  __LOD___
  16049
  16050
  __Misc___
  628
  __Various______
  15011
Viewing
  __Toggles________
  569
  570
  15002
  571
  __Camera_________
  587
  615
  __Rendering______
  604
  603
  __Options________
  57017
  70000
World Objects
  __General_____
  301
  __Misc______________
  Create Grid
    __Bank_________
    680
    681
    682
    683
    _______
    16343
  Create Shaped
    __Bank_________
    534
    535
    536
    537
    16344
    __Sampled___
    15869
    15870
    15871
    15872
    16345
    __Sections___
    15873
    15874
    15875
    15876
    15877
  Create Fractalized
    __Bank_________
    692
    693
    694
    695
    _______
    16346
  Create Populated
    __Bank_________
    57101
    57102
    57103
    57104
    _______
    16347
  Create Impostors
    __Bank_________
    57161
    57162
    57163
    57164
  Create Vertical Impostors
    __Bank_________
    15606
    15607
    15608
    15609
  Create Vertical Single Impostors
    __Bank_________
    15616
    15617
    15618
    15619
  700
  __Special Processing______
  549
  Specific Processing
    __Process Functions____
    57132
    15400
  __Generation Functions______
  Various Generations
    __Break Object_________
    57024
    57217
    __Functions____________
    57150
    57133
    57170
  __Metaballs____
  Conversions
    __To Metaballs_____
    16331
    16332
    __To Objects_____
    16333
  __Object Cleaning Functions___
  Cleaning Functions
    __Functions_________
    302
    304
    315
    316
    57105
  __Properties______
  543
  40166
  __Texture mapping______
  441
  40088
  __Object stuffs________
  57140
  Replace Object Index
    57278
    382
    383
    384
  __Misc Functions______
  15003
Additionnals
  __Added spec._______
  644
  15004
  Setup Lights
    __Auto Anim Script Lighting____
    15201
    15202
    15203
    15204
    15205
    15206
    15207
    15208
    15209
    __Auto Anim Script Spot Lighting____
    15210
    15211
    15212
    15213
    15214
    15215
    15216
    15217
    __Auto Anim Script Spot Texture____
    15218
    15219
  __Added script_________
  513
  642
  __Level of Detail____
  Manage L.O.D.
    __Create________
    Full
      __Full Reduce__
      15828
      16405
      15829
      16051
      16052
    Edges
      __Reduce Preserving Edges__
      16089
      16406
      16090
      16091
      16092
    Bank
      __Set as L.O.D.__
      15832
      15833
      15834
      15835
    __More__
    15830
    All L.O.D.
      __Delete__
      16369
      __Delete and Replace__
      16370
      16371
      16372
      __Delete and Replace without Alpha__
      16373
      16374
  __Highlights_______
  Generate Hightlights
    __Generate__________
    15630
    15631
    15632
  __Added Impostors______
  15722
  57213
  57003
  15005
  15657
  15721
  __Added Stuffs______
  Specific Processing
    __Specific Functions____
    46100
    __Morph Functions___
    15001
    15664
    15006
  Replace Object Index
    57278 Exchange Added Object Index
    385
    386
    387
  __Misc Functions________
  15003 Get Selected Edit Names
Textures
  __Import______
  40082
  40118
  __Textures______
  40083
  16567
  _Huge JPEG2000_____
  Pack Textures to JPEG2000
    57027
    57002
    57023
    57022
  57277
  __Texture Functions__
  57012
  Pack Textures
    __Resolutions___
    15791
    15792
    57123
    57120
    57121
    57122
    __Selected Object Textures__
    15824
    15825
    15826
    15827
    __Scale Dimensions____
    15793
    15794
    15795
    15796
  57285
  15010
  __Bump Functions_____
  Generate Bump Maps
    __Bump Mapping___
    57200
    15321
    15322
  57016
  __Env Functions_____
  15727
  16076
  __Textures Lights Functions__
  Finetune Textures
    __Finetune___
    15817
    15818
  __Textures Upscale__
  Upscale Textures
    __Upscale 2x___
    16056
    16057
    16058
    16059
    16060
    16061
  __Procedural__
  16410
  __Normal Maps__
  16234
Lighting
  __Colors____
  40171
  647
  __Default_____
  40178
  __Directionnal light__
  40207
  40228
  15587
  __Daylight Vector___
  319
  320
  322
  __Colors state____
  15811
  15812
  16375
  16376
  __Colors Presets__
  Load Colors
    16100
    16101
    16102
    16103
  Save Colors
    16104
    16105
    16106
    16107
Bank & Replicates
  __Get__________
  254
  258
  259
  260
  __Replicate____
  15600
  15601
  15602
  15603
  __Get__________
  15878
  15879
  15880
  15881
  ______________
  15610
  15611
  15612
  15613
  ______________
  15845
  15846
Miscellaneous
  __Transparency and Sets___
  46012
  40156
  __Specific Functions____
  Remeshing
    __Remeshing____
    57286
    16094
    __More____
    15775
    614
    15659
  Orientation
    __Orientation__
    15842
    16241
    16363
    16505
    16506
    __Fitting__
    16243
    16292
    __Fitting Frustum__
    16295
    16296
  Accessories
    __Doublons Selection__
    16365
    16535
    __Misc Selection__
    16407
    __Isolated Selection__
    16470
    16471
    16472
    __Basic Functions__
    16018
    16035
    __Exceptionnal__
    16412
    __Smooth__
    16447
    __Vertices__
    16448
    16449
    __Misc__
    16606
  __Transforms____
  Stretch
    __Stretch Objects__
    16010
    16011
  Flatten Edges
    __Edges of Objects__
    15843
    16485
    16486
    16009
    15844
  Borders Quad
    __Objects Borders__
    16016
    16064
    16327
    16328
    16329
  Delete Unseen
    __Basic Delete Unseen__
    16069
    16077
    16078
    __Axis Relative Unseen__
    16070
    16071
    16072
    16073
    16074
    16075
    __More Unseen__
    16215
    16244
    16216
  Sorting
    __Sorting Faces__
    16245
    16246
    16247
  Alteration
    __Translation Inside/Selected__
    16270
    16271
    16272
    16273
    16274
    16275
    __Scale Inside/Selected__
    16276
    16277
    16278
    16279
    16280
    16281
  Random Perturbation
    __Perturbation______
    15691
    15688
    15689
    15690
  Inside Faces
    __Scale Inside___
    15683
    16081
    16377
    16378
    16431
    16445
    __Scale Inside Randomly___
    15720
    16082
    16379
    16380
    16432
    16444
    15837
    __Replace Inside___
    16390
    16391
    16388
    16389
    __Others_____
    15838
    16424
  __Process Functions____
  Dissociate
    __Dissociate Objects____
    15658
    15682
    15717
    __Select Functions____
    15718
  15767
  __Others_____
  667
  668
  15641
  Selection Apply Group
    __Apply__
    16003
    16004
    16005
    16006
  __Special Functions____
  Create Ribbon
    __Ribbon__________
    15865
    15866
    15867
    __Ribbon Shape__
    15868
  Generate Quick Overdose
    __Bank_______
    15723
    15724
    15725
    15726
  Shape the Texture
    __Shaping Colors____
    16568
    16569
    16570
  __Navigation Meshes____
  57005
  57006
  Generate Oriented Boxes
    __Oriented Boxes Nav Mesh_________
    15819
    15820
    15821
  Generate Voxels
    __Voxel Nav Mesh_________
    15660
    15661
    15662
    15663
    __Horizontal Voxel Nav Mesh___
    16020
    16021
    16022
    16023
  __Populate Replicated_____
  Fit Mesh with Scaled Replicates
    __Fit Scale______
    15670
    15671
    15672
  Fit Mesh with Size Replicates
    __Fit Scale______
    15673
    15674
    15675
  __Texture Impostors_____
  Visual Impostors
    __Recursive Bounding Boxes____
    16338
    16339
    16340
    16341
    __Star Sprites____
    16334
    16335
    16336
    16337
    __Star Bones Sprites____
    16501
    16502
    16503
    16504
More Metry
  __Orvalen____
  15851
  15860
  __Point Cloud____
  16294
  16293
  16481
  __Point Cloud & Stuffs____
  16593
  16594
  __Model__
  Remodelize by Voxels
    16235
    16236
    16237
    16238
    _
    16287
    16288
    16289
    16290
    _
    16316
    16317
    16318
    16319
  Remodelize by Delaunay
    16300
    16301
    16302
    16303
    16397
    16398
    _
    16304
    16305
    16306
    16307
    16401
    16402
    _
    16308
    16309
    16310
    16311
    16403
    16404
    _
    16312
    16313
    16314
    16315
    16399
    16400
  Remodelize by Ball Pivoting
    16539
    16540
    16541
    16542
  Remodelize by Reduce
    __Reduce Texture keeping Edges__
    16457
    16456
    16455
    16454
    16453
    16452
    __Reduce Texture with Edges__
    16463
    16462
    16461
    16460
    16459
    16458
  __Thickness___
  Basic Thickness
    15885
    15884
    15886
    15887
  Volum Thickness
    16255
    16256
    16257
    _
    16258
    16259
    16260
    _
    16261
    16262
    16263
  __Transforming___
  Modelize
    __Cylindrical Warp__
    16381
    16382
    16383
  __Colorimetry___
  Select Continuous Faces
    15882
    15883
    16028
    16029
  Select Faces
    16026
    16027
    16030
    16031
  __Functions__
  16039
  16043
  Remove Toplogy with Edges Cut
    16041
    16042
  __Linearization__
  Linearize
    __Linearize Mapping Large__
    16297
    16298
  __Textures__
  Textures from
    __Optimize Textures from Indexing__
    15839
    16046
    16291
    __Correction of Empty Artefact__
    16037
    __Texture Rebuild__
    16324
    16480
    __Texture Combine____
    16507
    16497
  16490
  16601
  Impostor Fake
    __Impostor Projection__
    16320
    16321
    16322
    16323
  SnapShots
    __Snapshot Options__
    16033
    16034
    16079
    16080
Scripting
  __Generation Scripts_
  40002
  __Scene info___
  451
  __Scene Script____
  453
  616
  601
  541
  __Base Scripts_____
  Written Script Templates
    15101
    15106
    15107
    15108
    15103
    15104
    15102
    16367
    16423
    16368
    15105
  __Shaders____
  705
  15850
  __Artish Mesh Scripts______
  492
  __Misc______
  523
  __Log______
  15841
  16492
  __Prepare___
  16493
?
  __Configuration___________
  296
  __Infos___________________
  635
  555 Advises
  _
  57004
  _
  380
  _
  686
  40229
)menu";
