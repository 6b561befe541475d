#include "editor/commands/menu_outlines.h"

const std::string_view createMenuOutline = R"menu(
40086 Undo
__Objects_________
Create
  __Primitives______
  40069
  40070
  40071
  40072
  40073
  40074
  342
  15110
  40203
  40170
  592
  593
  40212
  626
  678
  15615
  __Owned_________
  40100
  40101
  40102
  40103
  15320
  __Vegetaux_______
  40206
  __Added__________
  40215
  15831 [added cloud]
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
  490
Point Cloud [cloud]
  ___Conversions__
  Triangulate
    ___Delaunay to Mesh____
    Quick Mesh
      16509
      16510
      16563
    Projection
      16514
      16515
      16564
    Quads (Pellimo)
      16598
      16599
      16600
    ___Ball Pivoting to Mesh____
    Jungle Sided
      16524
      16526
      16528
      16530
      16532
      16561
    Point Normals Sided
      16549
      16551
      16553
      16555
      16557
      16559
    ___Project to Mesh____
    Jungle Sided
      16525
      16527
      16529
      16531
      16533
      16562
    Point Normals Sided
      16550
      16552
      16554
      16556
      16558
      16560
    ___Project from Quads (Pellimo)____
    Jungle Quads Normals Sided
      16586
      16587
      16588
      16589
      16590
      16591
  Marching Cubes
    ___Projection Mapping____
    16518
    16519
    16520
    16521
    ___Projection Mapping from Quads____
    16602
    16603
    16604
    16605
  ___Functions___
  Reduce Density
    ___Reduce____
    16511
    16512
    16513
    16522
    16545
  ___Normals___
  16548
  16516
  Opposites
    ___Reverted Normals___
    16537
    16544
    16547
  16538
  16543
  Intensity
    ___Selected Under__
    16576
    16577
    16578
    16579
  ___Normals Correction___
  16517
  16536
  16546
Edition [mesh cloud]
  __Transformations__
  Rotation
    __Commands___
    292
    293
    __Usefull___
    40024
    40020
    40022
    40112
    40092
    40093
    __Usefull too___
    40195
    40196
    40197
    40198
    40199
    40200
    __Misc___
    Rotate 180
      __180 degrees____
      16067
      40026
      16068
  Scale
    __Commands___
    40038
    661
    16001
    16002
    15113
    15114
    40168
    16000
    15112
    40123
    40125
    40124
    448
    __Misc___
    Partial
      __Horizontal___
      16084
      16085
      16282
      16086
      16066
      16065
  Align
    __Commands___
    40225
    40226
    40227
    347
    348
    349
  Flip
    __Commands___
    246
    247
    248
    16266
    16267
    16268
  Point to
    __Commands___
    15317
    15318
    15319
  Twist
    __Commands___
    15797
    15798
    15799
    15800
    15801
    15802
    15803
    15804
    15805
  Correction
    ___Vertices___
    16583
    16584
    16585
    ___Normals___
    16580
    16581
    16582
  ___Misc__________
  40166 Reset reflection
  287
  ___Setup____
  15583
  15605
Operations [mesh cloud]
  Basics
    __General_____
    40126 [mesh]
    16523 [cloud]
    250
    40089
    486
    16017
    15769
    __Linear______
    40153 [mesh]
    263 [mesh]
    265 [mesh]
    __Selection___
    351 [mesh]
    687 [mesh]
    264 [mesh]
    15656 [mesh]
    __Misc________
    285 [mesh]
    325 [mesh]
    __Cleaning____
    305 [mesh]
  Selection [added several]
    __General_____
    15669 [added]
    40119 Merge All [several]
    16342
  Volumes [pair]
    __Topology_____
    Boolean
      __Fast Boolean__
      40034
      40035
      324
      16242
    Full Boolean
      __Full Boolean__
      16358
      16359
      16360
      16361
    40119
    15806
    629
    16450
    15816
    16342
  Tesselations [mesh]
    __Topology_____
    40085
    16062
    __Tesselate____
    40151
    15861
    46011
    46010
    40210
    57130
    704
    __Nurbs_______
    57011
    57013
    __Stuffs______
    519
  Replace [mesh]
    __Replacement by Bank__
    307
    308
    309
    310
    __Replacement by Replicate__
    15580
    15715
    15716
  Reduce [mesh]
    __Reduce Preserving Edges____
    297
    15729
    15836
    __Full Reduce___
    16093
    16045
  40119 [cloud]
  40165
Apply [mesh cloud]
  __Apply transformation__
  40150
  16024
  15585
  15586
  __Tranformation__
  16484
Procedural Mesh [world]
  __Procedure_____
  504
  505
  506
  507
40110 [mesh cloud]
__Selection_______
Face ops [mesh]
  Set Tags
    46015
    57211
    15774
    57220
    57221
    16466
    57276
    15859
    16038
    16232
    16233
    _
    Depth Selection
      16487
      16488
    Closing and Groups
      15766
      16240
      16425
      16597
    Doublons
      16007
      16008
      16362
    Basic Topology
      15650
      15651
      15652
      15653
      15654
      15655
      _
      15676
      15678
      15680
      15677
      15679
      15681
      _
      15646
      15647
      15648
      15649
      _
      16446
      16451
  57212
  16228
  ___Faces________
  40152
  608
  15695
  57009
  57000
  57001
  Junction Faces
    16413
    16414
    16415
    16416
    16417
    16418
  Replace Faces
    ___Replace____
    15696
    15697
    15698
    15699
    16200
    ___Insiding Groups____
    16201
    16202
    16203
    16204
    16205
    ___Insiding Map Coord.__
    16206
    16207
    16208
    16209
    16210
    ___Pasta Box__
    16571
    16572
  Replace Quads
    16250
    16251
    16252
    16253
    16254
  ___Misc____
  57204
  16357
  15000
  __Set__
  40117
  40183
  40155
  230
  __Misc____
  15111
Vertex ops [mesh cloud]
  Set Tags
    __Selection____
    15694
    15768 [mesh]
    16012 [mesh]
    16013
    16248
    15862 [mesh]
    15863 [mesh]
    16214 [mesh]
    16229 [mesh]
    __Mapping__
    16429 [mesh]
    16430 [mesh]
    __Volum__
    16230
    16231
    __Symetric__
    16478
    16479
  __Basic__
  16025
  16227
  ___Vertices_______
  16508 [cloud]
  40208
  16366
  266 [mesh]
  15773
  57287 [mesh]
  268
  15685 [mesh]
  15714
  Impostors
    ___Populate____
    15888
    15807
    15808
    15809
    15810
    ___Populate Horizontal____
    16392
    16393
    16394
    16395
    16396
  ___Global____
  15116
  15693
40120 [mesh cloud]
__Texture_________
40116 [mesh]
Mapper [mesh]
  __ General ______
  40157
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
    15620
    16044
    __Misc__
    16433
    16467
  __Object specific__
  40216
  40220
  15692 Cylindrical Ortho
  Planar
    __Planar__
    40217 Planar
    15560 Planar Close
    16428
    15644 Planar Vertical Radial
    15645 Planar Vertical Close Radial
    40221 Planar mapping bound
    16442
    57214 Planar mapping bound Ortho
  Oriented Axe Relative
    __Oriented Axe__
    15711
    15710
    15712
    15713
    16489
  15115 Dozozir Eruvizur
  15771
  16330
  270
  16032
  Unwarp
    __Unwarp Linear__
    16356
    16348
    16349
    16350
    16351
    __Unwarp Continuous__
    16352
    16353
    16354
    16355
    __Unwarp Coordinates__
    16384
    16385
    16386
    16387
  Butcher
    __Butcher__
    15822
    15823
  __Operations____
  276
  289
  __Special__
  15772
  249
Painter [pair]
  __ General ______
  271
__Animation_______
Biped / Quadriped [world]
  __Bones________
  40148
  550
  40137
  284
  338
269 [alike several]
239 [added keyed]
15331 [keyed addedKeyed]
241 [keyedPair]
46103 [keyedSingle]
__Additionnal______
Convert to Added [world]
  __Convert________
  261
  378
277 [added]
45100 [added]
45101 [added]
Store [added]
  __ General ______
  40184
  40185
  40186
  40187
Read [added]
  __ General ______
  40189
  40190
  40191
  40192
Script [added]
  __ General ______
  354
Physic [added]
  __ General ______
  243
  15574
  15575
  15576
  15577
  244
  15570
  15571
  15572
  15573
  281
  282
40121 Importer [empty world]
__Misc____________
304 (OEF) Object Epuration Function [keyed]
315 (OEF) "Large" [keyed]
316 (OEF) "Extra Large" [keyed]
16534 [world]
496 [mesh]
57018 [mesh cloud]
__Parameters_____
Set [world]
  __ Sets___
  557
  558
  559
  665
  666
  _Toggle Temporary__
  57108
  57109
Set [added]
  __ Sets__________
  46000
  46001
  46002
  46004
  46005
  57218
  57219
  46020
  46021
  57019
  57216
  __ Set Physic____
  46008
  46006
  46007
  46009
  __ Sets__________
  557
  558
  559
  __Rendering__
  16299
40055 [mesh cloud]
40098
)menu";

const std::string_view renderedMenuOutline = R"menu(
__Infos___________
40055
__Special_________
16299 [added]
15109
__Setup____
15583 [added]
15605 [added]
__Additionnals_____
Store [added]
  __ General ______
  40184
  40185
  40186
  40187
Read [added]
  __General ______
  40189
  40190
  40191
  40192
)menu";

const std::string_view vegetalMenuOutline = R"menu(
40086 Undo
__Vegetaux__
40206
327
478
40110
__Additionnal______
40121 Importer
__Parameters_____
40098
)menu";

const std::string_view lightMenuOutline = R"menu(
__Lights______
40110
0 Parameters
)menu";

const std::string_view textureMenuOutline = R"menu(
__Texture___
15757
15758
15759
Resize
  __Resize Texture___
  16047
  15789
  16434
  15783
  16468
  15782
  16464
  15781
  15780
  16264
  16499
  16595
  16053
__Texture Alpha___
Set Alpha
  __Alpha___
  15751
  15752
  16040
  15755
  16019
  16063
  16364
__Bump Map___
15754
15756
16427
16443
15753
Bump
  __Relief______
  16220
  16436
  16221
  16437
  16426
  __Misc______
  16226
  16222
  16491
  16223
  16475
Resize
  __Resize Bump___
  16048
  15790
  16435
  15787
  16469
  15786
  16465
  15785
  15784
  16265
  16500
  16596
  16054
__Functions___
Texture
  __Colors___
  15760
  15778
  15761
  15779
  __Saturation___
  15864
  16573
  Saturate
    __R G B___
    16217
    16218
    16219
  Colors
    __Colors___
    25100
    25101
    25102
    25103
    25104
    25105
    25110
    25111
    25112
    25113
    25114
    25115
  __Contrast___
  16224
  16225
  __Equation___
  16574
  16575
  __Misc___
  16592
  16473
  16474
  16565
  16566
15788
16055
16095
__Ops___
15776
15777
15849
16088
15889
16087
)menu";

const std::string_view scriptMenuOutline = R"menu(
__Edit____________
58002 [marked]
58003 [marked]
58004 [marked]
__Special_________
58004 [unmarked]
58000 [name]
58001 [file]
__Move____________
16482 [text]
16483 [text]
__Quick paste_____
Initialization [text]
  __Init___
  15300
  15301
Sound and Music [text]
  __Sound___
  15762
  15763
  15764
  15765
Specific [text]
  __Parts___
  15302
  15303
  15634
  15314
  15315
  15316
  15700
  15701
  15702
  15633
  15635
  15719
  16083
  16239
  16421
  16438
  16213
  15730
  15731
  16422
  __Shaders___
  15728
  16476
  16477
Special Effects [text]
  __FX___
  15665
  15666
  15667
  15668
  16036
  16211
  16212
  16494 [marked]
  16495 [marked]
  16496 [marked]
Shaders [text]
  __Shaders___
  15304
  15305
  15306
  15307
  15308
  15309
  15310
  15323
  15324
Clones [text]
  __Clones Setup___
  15311
  15312
  15313
Secondary Scenes [text]
  __Secondary Scene___
  16439
  16441
  16440
Draw [text]
  __Drawing___
  15325
  15326
  15327
  15328
  15329
  15330
Camera [text]
  __Focus___
  16283
  16284
  16285
  16286
States [text]
  __Toggle Visible___
  15515
  15516
  15505
  15506
  15517
  15518
  15507
  15508
Values [text]
  __Edition___
  15847
  15848
  15704
  15705
  15703
  15581
  15582
  15813
  15814
  15815
)menu";

const std::string_view shaderMenuOutline = R"menu(
__Edit______
15854
15855
15856
__Shader____
15852
__File____
15857
15853
)menu";
