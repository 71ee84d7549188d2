/*
 * Checks that a Lua state offers scripts the names they rely on: global functions, members of
 * registered classes, constructors and integer constants. The expectations live in string tables
 * at the top, and the tests at the bottom cut them into words with Split and look each word up
 * through the Lua C API. Class lookups go through PushMembers, which leaves its finds on the Lua
 * stack, so its callers set up a LuaStack before calling it. Failures are reported with EXPECT
 * macros, so one run lists the missing names together instead of ending at the first.
 */
#include "Scripting/Binding/LuaMachine.h"
#include "Scripting/VirtualMachine.h"

#include <gtest/gtest.h>

#include <sstream>

using namespace Corvane;

namespace
{

// Each row holds a label, used only in the failure message, and a list of global names parted by
// spaces. Adjacent literals are joined with nothing between them, so a literal that continues on
// the next line has to end in a space: without it, "Pow2 " and "Seed" would become the single word
// Pow2Seed, and the test would look for that. Lookup is case-sensitive, which is why
// AsyncDownloadFile and ASyncDownloadFile are two separate entries.
constexpr const char* FUNCTIONS[][2] = {
    { "text", "Len Left Right Mid Find StartsWith Match Replace Split Lower Upper Trim Xor Chr WChr Asc Hex Dec Uuid" },
    { "numbers",
      "Ceil Floor Round Clamp Mix Random Abs Sin Cos Tan ASin ACos ATan Radians Degrees Min Max Mod Sign Pow2 "
      "Seed MoveTowards DeltaAngle MoveAngle MixAngle CurveValue CurveAngle" },
    { "values", "Vec2 Vec3 Vec4 dVec3 dVec4 iVec2 iVec3 iVec4 Mat3 Mat4 dMat4 Quat Plane Aabb dAabb" },
    { "transforms", "TransformPoint TransformCoord TransformVector TransformNormal TransformRotation TransformPlane "
                    "TransformAabb" },
    { "paths",
      "CurrentDir ChangeDir AppDir AppPath RealPath CasedPath RelativePath StripDir StripExt StripAll ExtractDir "
      "ExtractExt GetPath" },
    { "files",
      "FileType FileTime FileSize FileHidden HideFile ShowFile CreateFile DeleteFile RenameFile CopyFile CreateDir "
      "DeleteDir CopyDir LoadDir OpenDir RunFile LoadString" },
    { "streams",
      "Stream WriteFile ReadFile OpenFile CreateBufferStream CreateStreamBuffer CreateBuffer CreateStaticBuffer "
      "LoadBuffer" },
    { "navigation", "CreateNavMesh NavMesh CreateNavAgent" },
    { "packages", "CreatePackage LoadPackage Package" },
    { "plug-ins", "LoadPlugin" },
    { "processes", "CreateProcess CreateFileSystemWatcher Command" },
    { "downloads", "DownloadFile FetchUrl AsyncDownloadFile ASyncDownloadFile" },
    { "dialogs", "Notify Confirm Proceed RequestDir RequestFile" },
    { "events", "Event ListenEvent WaitEvent PeekEvent EmitEvent CreateTimer" },
    { "services",
      "Print RuntimeError Assert DebugBreak GetMemoryUsage Millisecs CurrentTime Sleep Input RunScript import "
      "LoadTable ParseTable SaveTable" },
    { "worlds", "CreateWorld CreatePivot PickInfo" },
    { "maps", "LoadMap LoadScene LoadPrefab CreateMap CreateScene" },
    { "kinds", "Camera CreateCamera CreateTile Light PointLight SpotLight BoxLight DirectionalLight CreatePointLight "
               "CreateSpotLight CreateBoxLight CreateDirectionalLight CreateProbe CreateDecal Sprite CreateSprite "
               "Terrain CreateTerrain LoadSprite ParticleEmitter CreateParticleEmitter" },
    { "materials",
      "Texture LoadTexture CreateTexture SaveTexture SetAnisotropicFilter GetAnisotropicFilter LoadMaterial "
      "CreateMaterial LoadShaderFamily LoadPostEffect CreateFramebuffer CreateTextureBuffer" },
    { "brushes", "Brush CreateBrush CreateBoxBrush" },
    { "colliders", "LoadCollider CreateBoxCollider CreateCylinderCollider CreateCapsuleCollider CreateConeCollider "
                   "CreateSphereCollider CreateConvexHullCollider CreateMeshCollider CreateCompoundCollider" },
    { "joints", "CreateHingeJoint CreateSliderJoint CreatePlaneJoint CreateBallAndSocketJoint CreateKinematicJoint" },
    { "headsets", "GetHmd" },
    { "objects", "Object FindCachedAsset" },
    { "sound", "LoadSound CreateSpeaker SetHrtf" },
    { "pictures", "Pixmap LoadPixmap CreatePixmap LoadIcon LoadFont Rgba Red Green Blue Alpha" },
    { "entities", "Entity Component RegisterComponent Tween CreateTween" },
    { "models", "CreateMesh CreateModel LoadModel Model ModelBase CreatePlane CreateBox CreateCylinder CreateCone "
                "CreateSphere CreateCubeSphere" },
    { "windows", "CreateWindow ActiveWindow Window GetDisplays GetGamePads Interface CreateInterface" },
    { "widgets",
      "Widget CreateButton CreateComboBox CreateLabel CreateListBox CreateMenu CreatePanel CreateProgressBar "
      "CreateTabber CreateTextField CreateTextArea CreateTreeView CreateSlider" },
};

// Writes out the six ordered pairs of three different letters: PAIRS("x", "y", "z") becomes "xy xz
// yx yz zx zy ". The joining is done by the compiler on adjacent literals, so the arguments must
// themselves be string literals; a variable would not compile. The space at the end lets another
// literal or macro follow directly. Pairs that repeat a letter, such as xx, are not produced and
// so are not tested.
#define PAIRS(A, B, C) A B " " A C " " B A " " B C " " C A " " C B " "
// The same for all three letters at once, giving the six orders in which each letter occurs once:
// "xyz xzy yxz yzx zxy zyx " for x, y and z. It too ends in a space, so the word that follows it
// in a member list stays separate.
#define TRIPLES(A, B, C) A B C " " A C B " " B A C " " B C A " " C A B " " C B A " "

// Each row holds a class name and the members expected on it. The class name must equal the name
// in the class's type record exactly, which can differ from the global that scripts call: dVec3 is
// a function in the table above, while the class here is dVec3Class. Methods and plain fields are
// mixed freely, because the test asks only that a member is not nil. A list without words would
// still have its class looked up. Literals continued over lines need their separating space here
// as well.
constexpr const char* Members[][2] = {
    { "DirectionalLightClass", "SetShadowCascadeDistance" },
    { "PointLightClass", "SetRange" },
    { "PostEffectClass", "new" },
    { "ShaderFamilyClass", "new" },
    { "HWND", "new" },
    { "SceneClass", "AddEntity GetEntity Reload RemoveEntity Save entities navmeshes path" },
    { "TextureClass", "type format blocksize size mipchain SetPixels SetSubPixels BuildMipmaps SetClampMode "
                      "GetClampMode debug" },
    { "MaterialClass",
      "GetMetalness SetMetalness GetRoughness SetRoughness GetShaderFamily SetShaderFamily SetTextureScrollSpeed "
      "GetTextureScrollSpeed SetBackFaceCullMode GetBackFaceCullMode SetBackFaceLighting GetBackFaceLighting "
      "SetPickMode GetPickMode GetTransparent SetTransparent SetColor GetColor SetShadow GetShadow SetTessellation "
      "GetTessellation SetAlphaMask GetAlphaMask GetTexture SetTexture SetDisplacement Copy textures texture debug" },
    { "VrDeviceClass", "Connected GetPosition GetRotation GetMatrix model" },
    { "HmdClass", "Connected GetPosition SetOffset SetScale GetScale controllers" },
    { "VrControllerClass", "Connected model ButtonDown ButtonHit ButtonTouched GetAxis Rumble" },
    { "PluginClass", "title description" },
    { "ColliderClass", "Collide" },
    { "Joint", "parent child GetParent GetChild SetMaxForce SetMaxTorque SetMotorSpeed SetFriction SetSpring SetLimits "
               "GetLimits GetOffset SetPose" },
    { "FramebufferClass", "size GetSize Capture GetCaptures debug window" },
    { "TextureBufferClass", "size GetSize CountColorAttachments GetColorAttachment SetColorAttachment "
                            "GetDepthAttachment SetDepthAttachment Capture GetCaptures" },
    { "Vec2", "new x y r g xy yx rg gr debug Length Normalize Distance" },
    { "Vec3", "new x y z r g b " PAIRS("x", "y", "z") PAIRS("r", "g", "b") TRIPLES("x", "y", "z")
                  TRIPLES("r", "g", "b") "debug Rgb Hsl Length Cross Dot Normalize Inverse Reflect DistanceToPoint" },
    { "Vec4", "new x y z w r g b a " PAIRS("x", "y", "z") PAIRS("r", "g", "b")
                  TRIPLES("x", "y", "z") "rgb debug Length Distance" },
    { "CameraClass",
      "gamma fov zoom debug SetGamma GetGamma SetSkybox SetProjectionMode SetUniform SetDebugPhysicsMode "
      "GetDebugPhysicsMode SetClearMode GetClearMode AddPostEffect EnablePostEffect DisablePostEffect SetSweptCulling "
      "Unproject Project SetMsaa GetMsaa SetSsr ClearPostEffects Pick SetDepthPrepass GetDepthPrepass SetViewport "
      "SetClearColor SetZoom GetZoom Render SetRealtime GetRealtime SetRefraction GetRefraction SetTessellation SetFog "
      "GetFog SetFogColor GetFogColor SetFogRange GetFogRange SetFogAngle GetFogAngle SetFov GetFov SetWireframe "
      "GetWireframe SetRenderTarget GetRenderTarget SetRange GetRange SetOrder GetOrder" },
    { "TileClass", "SetPosition SetScale SetHandle SetColor GetHandle GetColor GetPosition GetRotation GetScale "
                   "MidHandle SetRotation SetOrder SetClipRegion GetClipRegion SetMaterial" },
    { "LightClass",
      "SetRange GetRange SetFalloff GetFalloff SetShadowmapSize GetShadowmapSize SetShadowCascadeDistance" },
    { "BrushClass", "Slice IntersectsBrush Build IntersectsPoint SetVertexPosition AddVertex AddFace" },
    { "FaceClass", "GetBrush AddIndice SetMaterial GetMaterial SetTextureMappingTranslation SetTextureMappingScale "
                   "SetTextureMappingRotation SetTextureMappingPlane GetTextureMappingTranslation "
                   "GetTextureMappingScale GetTextureMappingRotation GetTextureMappingPlane" },
    { "BoxLightClass", "SetArea GetArea debug" },
    { "SpotLightClass", "SetConeAngles GetConeAngles" },
    { "ProbeClass", "SetFadeDistance" },
    { "MeshLayerClass", "AddVariation Clear Fill GetInstancePosition RemoveVariation SetAlignment SetCollisionType "
                        "SetLodDistance SetNavObstacle SetViewDistance SetSeed SetSpacing SetWeight" },
    { "DecalClass", "material" },
    { "TerrainClass", "AddLayer SetLayerWeight resolution SetHeight GetSlope GetNormal GetHeight GetLayers "
                      "GetLayerWeight GetElevation SetTileHidden Fill SetLayerScale GetLayerScale "
                      "SetLayerSlopeConstraints SetLayerHeightConstraints GetLayerSlopeConstraints "
                      "GetLayerHeightConstraints SetLayerTextureMapping GetLayerTextureMapping LoadHeightmap" },
    { "SpriteClass", "size mesh SetClipRegion SetViewMode SetText SetHandle" },
    { "ParticleEmitterClass",
      "particles material SetParticleCount SetEmissionQuantity SetEmissionFrequency SetParticleTurbulence "
      "SetParticleRandomVelocity SetParticleColor SetParticleRadius SetParticleSize SetEmissionShape SetEmissionArea "
      "SetParticleViewMode SetParticleAcceleration SetParticleVelocity SetParticleRotation SetMaterial GetMaterial "
      "GetParticleViewMode CountParticles GetEmissionQuantity GetEmissionFrequency GetEmissionShape GetEmissionArea "
      "GetParticleTurbulence GetParticleColor SetLooping Pause Play GetParticleSize GetParticleRadius "
      "GetParticleAcceleration GetParticleVelocity" },
    { "ParticleClass", "size active life duration position velocity acceleration startcolor endcolor color radius "
                       "rotation turbulence rotationspeed startradius endradius" },
    { "EntityClass",
      "debug SetPosition GetPosition SetRotation GetRotation GetQuaternion SetScale GetScale SetMatrix GetMatrix Move "
      "Translate Turn Point AlignToVector GetBounds UpdateBounds GetDistance SetParent GetParent FindChild "
      "EmitSound Listen speakers "
      "FindChildren GetWorld Copy Instantiate GetUuid Attach Detach Staticize Sync SetHidden GetHidden SetColor "
      "GetColor SetEmissionColor GetEmissionColor SetMaterial GetMaterial SetTextureOffset SetTextureScale "
      "GetTextureOffet GetTextureScale SetRenderLayers SetDecalLayers GetDecalLayers SetShadows GetShadows "
      "SetReflection SetPickMode GetPickMode SetPhysicsMode GetPhysicsMode SetCollider SetCollisionType "
      "GetCollisionType SetMass GetMass SetVelocity GetVelocity SetAngularVelocity AddForce AddTorque AddPointForce "
      "SetGravity GetGravity SetGravityMode GetGravityMode SetFriction GetFriction SetDamping GetDamping SetElasticity "
      "SetSoftness GetSoftness SetSweptCollision RecordCollisions Collide GetJoints SetInput GetAirborne GetCrouched "
      "SetNavObstacle GetNavObstacle AddComponent GetComponent RemoveComponent ClearComponents AddTag RemoveTag "
      "ClearTags name position rotation scale matrix velocity mass color collisiontype occlusionculling world tags "
      "properties kids components bounds recursivebounds" },
    { "ComponentClass", "new debug Start Copy Load Save Enable Disable GetEnabled Listen FireOutputs entity" },
    { "LuaComponentClass", "new Connect path" },
    { "NavMeshClass", "new IntersectsPoint RandomPoint Build SetDebugging SetRotation SetPosition PlotPath name" },
    { "NavAgentClass", "SetRotation GetQuaternion GetRotation GetPosition Stop SetPosition GetDestination Navigate "
                       "velocity rotation position SetMaxAcceleration SetMaxSpeed" },
    { "TweenClass", "AddProperty Stop" },
    { "VertexClass", "new position normal texcoords debug" },
    { "MeshClass",
      "type extra material bounds name debug AddPrimitive AddVertex Copy CountPrimitives CountVertices GetSkinned "
      "GetMaterial GetPrimitiveVertex SetPrimitiveVertex GetRenderLayers GetVertexPosition GetVertexNormal "
      "GetVertexTexCoords GetVertexDisplacement Recenter Rotate SetSkinned SetVertexPosition SetVertexNormal "
      "SetVertexColor SetVertexTexCoords SetVertexDisplacement SetRenderLayers SetMaterial Scale Transform Translate "
      "UpdateNormals UpdateTangents UpdateBounds" },
    { "LodClass", "meshes debug" },
    { "ModelClass",
      "base GetBase skeleton Clear lods AddLod AddMesh SetLodDistance debug Collapse GetLodDistance SetSkeleton "
      "FindAnimation CountAnimationFrames CountMeshes GetMesh StopAnimation Animate Save" },
    { "ModelBaseClass", "model" },
    { "SkeletonClass", "new bones debug root AddHook FindBone GetBoneMatrix CountBones GetBone" },
    { "BoneClass",
      "name id kids SetPosition SetRotation SetScale GetPosition GetRotation GetScale Turn AlignToVector" },
    { "Sequence", "new keyframes speed debug" },
    { "KeyFrame", "new debug" },
    { "dVec2", "new x y r g Length" },
    { "dVec3Class", "new x y z r g b " PAIRS("x", "y", "z") PAIRS("r", "g", "b") TRIPLES("x", "y", "z")
                        TRIPLES("r", "g", "b") "Length Distance" },
    { "dVec4", "new x y z w" },
    { "iVec2", "new x y r g debug" },
    { "iVec3Class", "new x y z " PAIRS("x", "y", "z") TRIPLES("x", "y", "z") "debug" },
    { "iVec4", "new x y z w width height debug" },
    { "Mat3", "new i j k" },
    { "Mat4", "new i j k t Inverse Determinant GetScale GetQuaternion GetRotation debug" },
    { "dMat4Class", "new i j k t debug" },
    { "QuatClass", "new x y z w Normalize Slerp ToEuler Euler debug" },
    { "dQuat", "new x y z w Normalize Slerp ToEuler debug" },
    { "PlaneClass", "new x y z d Normalize Inverse GetNormal DistanceToPoint debug" },
    { "AABBClass",
      "new min max center size radius Update IntersectsPoint IntersectsAabb IntersectsLine IntersectsPlane "
      "debug" },
    { "dAabbClass", "new min max center size radius Update debug" },
    { "ObjectClass", "AddHook CallHooks debug" },
    { "AssetClass", "path name extra properties Reload SetPath Copy Save debug AddHook" },
    { "EventClass", "new id source data position size extra text debug" },
    { "TimerClass", "Stop debug" },
    { "StreamClass",
      "Align ReadInt ReadByte ReadShort ReadDouble ReadString ReadFloat ReadLine Write GetPosition Close "
      "Flush GetPackage Seek GetSize Eof WriteInt WriteFloat WriteDouble WriteShort WriteByte WriteString "
      "WriteLine" },
    { "BufferStreamClass", "data ReadInt" },
    { "BufferClass", "Data GetSize Resize PokeInt PokeByte PokeFloat PokeShort PokeString PeekInt PeekByte PeekFloat "
                     "PeekShort PeekString Save debug" },
    { "StreamBufferClass", "GetSize" },
    { "PackageClass", "debug Close DeleteFile CountFiles GetFileName GetFileComment GetComment SetComment ExtractFile "
                      "Restrict FileType FileSize LoadDir SetPassword ReadFile AddFile" },
    { "FileSystemWatcherClass", "debug" },
    { "ProcessClass", "Wait Close GetStatus readstream errorstream writestream" },
    { "AsyncDownloadFileInfoClass", "GetStatus GetProgress localpath remotepath" },
    { "PixmapClass", "Save CopyChannel LinearTosRgb sRgbToLinear BuildMipchain Blit Resize Flip WritePixel ReadPixel "
                     "CopyRect Convert Extract Sample Fill pixels size blocksize format debug path" },
    { "IconClass", "GetColor CountShapes SetColor size Rasterize debug path" },
    { "Sound", "Length Play Copy debug" },
    { "Speaker", "Copy Stop Resume Pause GetRange SetRange Play GetState GetLooping SetLooping GetPitch SetPitch "
                 "GetVolume SetVolume SetPosition GetSpatialization SetSpatialization SetFilter SetSound debug" },
    { "FontClass", "GetHeight GetGlyph GetTextWidth" },
    { "DisplayClass", "graphicsmodes scale size position GetScale GetSize GetPosition ClientArea debug" },
    { "GamePadClass", "ButtonDown ButtonHit Flush GetAxisPosition GetConnected Rumble debug" },
    { "WindowClass",
      "GetFramebuffer framebuffer "
      "text display position size parent debug ClientSize GetSize GetParent GetMousePosition GetPosition "
      "GetMouseAxis SetMinSize SetMousePosition SetShape SetCursor SetText GetText KeyHit KeyDown MouseDown "
      "MouseHit FlushKeys FlushMouse HideMouse ShowMouse SetHidden Closed Activate Maximize Maximized "
      "Minimize Minimized Restore GetHandle" },
    { "InterfaceClass", "window font background GetWindow GetScale SetScale SetRenderLayers GetWidgetAtPoint "
                        "LoadColorScheme ProcessEvent SetFocus" },
    { "WidgetBlock", "position size hidden radius color text" },
    { "WidgetItemClass", "text pixmap icon state extra" },
    { "WidgetClass",
      "Toggle Enable Disable GetParent SetRadius SetPadding SetFontScale GetPixmap SetInteractive SetShape "
      "Lock Unlock SetState GetState GetSize Collapsed Expand GetInterface Collapse SelectText SetProgress "
      "SetLayout GetSelectedNode ClearItems SetHidden ClientSize Redraw GetRange SetFontBold Activate "
      "SetValue GetValue style range kids blocks size position tip text pixmap items FindItem FindChild "
      "SetTip GetTip Paint SetRange SetParent SetPixmap SetTexture GetText SetText SetColor GetColor "
      "GetPosition SetCursor SetItemText SetIcon AddNode GetItemText RemoveItem AddItem GetSelectedItem "
      "SelectItem SelectNode GetHidden debug" },
    { "TreeViewClass", "root AddNode" },
    { "ButtonClass", "SetText" },
    { "ComboBoxClass", "AddItem" },
    { "LabelClass", "SetText" },
    { "ListBoxClass", "AddItem" },
    { "MenuClass", "SetText" },
    { "PanelClass", "SetColor" },
    { "ProgressBarClass", "SetProgress" },
    { "SliderClass", "SetValue" },
    { "Tabberlass", "AddItem" },
    { "TextAreaClass", "SetText" },
    { "TextFieldClass", "SetText" },
    { "World", "debug SetShadowQuality ClearCollisionResponses GetAmbientLight GetCollisionResponse GetTaggedEntities "
               "SetIblIntensity GetIblIntensity collisions RecordStats renderstats SetCollisionResponse "
               "SetTessellation animationstats physicsstats GetEntitiesInArea GetEntities GetEntity SetEnvironmentMap "
               "SetAmbientLight GetTime GetSpeed Pause Resume GetPaused Update SetGravity GetGravity Render Pick" },
    { "PivotClass", "SetPosition AddHook" },
    { "PickInfoClass", "new success entity position normal texcoords mesh face" },
    { "CollisionClass", "new entity position normal penetration" },
    { "AnimationStatsClass", "new time threads debug" },
    { "PhysicsStatsClass", "new physicstime substeps iterations collisions activebodies activejoints particletime "
                           "particles threads debug" },
    { "RenderStatsClass", "new meshbatches polygons instances shadows shadowpolygons cullingtime rendertime framerate "
                          "debug" },
    { "quillmere_table", "" },
    { "quillmere_tablekey", "" },
};

/// These too have a "new".
constexpr const char* CONSTRUCTIBLE =
    "BrushClass BufferClass BufferStreamClass ButtonClass ColliderClass ComboBoxClass DisplayClass FaceClass "
    "FileSystemWatcherClass FontClass GamePadClass IconClass InterfaceClass Joint LabelClass ListBoxClass LodClass "
    "MaterialClass MenuClass MeshClass MeshLayerClass ModelBaseClass ObjectClass PackageClass PanelClass ParticleClass "
    "PixmapClass PluginClass ProcessClass ProgressBarClass SceneClass SliderClass Sound Speaker StreamBufferClass "
    "StreamClass Tabberlass TerrainClass TextAreaClass TextFieldClass TextureClass TileClass TimerClass TreeViewClass "
    "TweenClass WidgetBlock WidgetClass WidgetItemClass WindowClass";

/// Names and their values.
constexpr const char* CONSTANTS[][2] = {
    { "headsets", "VRAXIS_TRIGGER 2 VRAXIS_TOUCHPAD 1 VRBUTTON_A 3 VRBUTTON_GRIP 3 VRBUTTON_B 2 VRBUTTON_TOUCHPAD 33 "
                  "VRBUTTON_TRIGGER 34 VRBUTTON_KNUCKLES_A 3 VRBUTTON_KNUCKLES_B 2 VRBUTTON_KNUCKLES_DPAD 33 "
                  "VRBUTTON_KNUCKLES_TRIGGER 34 VRBUTTON_VIVE_MENU 2 VRBUTTON_VIVE_GRIP 3 VRBUTTON_VIVE_TOUCHPAD 33 "
                  "VRBUTTON_VIVE_TRIGGER 34" },
    { "models", "MESH_POINTS 1 MESH_LINES 2 MESH_TRIANGLES 3 MESH_QUADS 4 ANIMATION_LOOP 0 ANIMATION_ONCE 1 "
                "ANIMATION_STOP 2" },
    { "folders", "PATH_DESKTOP 0 PATH_DOCUMENTS 1 PATH_PROGRAMDATA 2" },
    { "pixel formats",
      "TEXTURE_RGB 23 TEXTURE_RGB8 23 TEXTURE_LUMINANCE 9 TEXTURE_RGBA 37 TEXTURE_RGBA8 37 TEXTURE_BGR 30 "
      "TEXTURE_BGR8 30 TEXTURE_BGRA 44 TEXTURE_BGRA8 44 TEXTURE_RGBA16 97 TEXTURE_RGBA32 109 "
      "TEXTURE_R16 76 TEXTURE_BC1 131 TEXTURE_DXT1 131 TEXTURE_BC3 137 TEXTURE_DXT5 137 TEXTURE_BC5 141 "
      "TEXTURE_BC6H 143 TEXTURE_BC7 145 TEXTURE_DEPTH -1002" },
    { "more formats", "VK_FORMAT_R8G8B8A8_UINT 41 VK_FORMAT_R16_SNORM 71 VK_FORMAT_R16_UNORM 70 "
                      "VK_FORMAT_BC3_UNORM_BLOCK 137 VK_FORMAT_BC5_UNORM_BLOCK 141 VK_FORMAT_R8G8B8A8_UNORM 37 "
                      "VK_FORMAT_R8G8B8_UNORM 23 VK_FORMAT_B8G8R8A8_UNORM 44 VK_FORMAT_B8G8R8_UNORM 30 "
                      "VK_FORMAT_R8G8_UNORM 16" },
    { "textures",
      "TEXTURE_DEFAULT 0 TEXTURE_MIPMAPS 2 TEXTURE_2D 1 TEXTURE_3D 2 TEXTURE_CUBE 3 TEXTURE_2D_ARRAY 4 "
      "TEXTURE_BASE 1 TEXTURE_NORMAL 2 TEXTURE_METALLICROUGHNESS 3 TEXTURE_DISPLACEMENT 4 TEXTURE_EMISSION 5 "
      "TEXTURE_OPACITY 6 TEXTUREFILTER_NEAREST 0 TEXTUREFILTER_LINEAR 1 TEXTUREFILTER_CUBIC 1000015000 "
      "TEXTURECLAMP_U 1 TEXTURECLAMP_V 2 TEXTURECLAMP_W 4" },
    { "loading", "LOAD_DEFAULT 0 LOAD_UNMANAGED 1 LOAD_QUIET 4 LOAD_SKIP_SCRIPTS 32 LOAD_SKIP_START_CALL 64 "
                 "LOAD_SKIP_TEXTURES 4096 LOAD_DUMP_INFO 8192 LOAD_NO_OVERRIDE 32768 LOAD_MIPCHAIN 524288" },
    { "saving", "SAVE_DEFAULT 0 SAVE_QUIET 4 SAVE_BUILD_MIPMAPS 512 SAVE_ASCII 16384 SAVE_SKIP_MESHES 32768" },
    { "events",
      "EVENT_NONE 0 EVENT_WINDOWCLOSE 1 EVENT_WINDOWPAINT 2 EVENT_WINDOWSIZE 3 EVENT_QUIT 4 EVENT_MOUSEMOVE 5 "
      "EVENT_MOUSEUP 6 EVENT_MOUSEDOWN 7 EVENT_KEYUP 8 EVENT_KEYDOWN 9 EVENT_WINDOWMOVE 10 EVENT_MOUSEWHEEL 11 "
      "EVENT_KEYCHAR 12 EVENT_TIMERTICK 13 EVENT_DOUBLECLICK 14 EVENT_TRIPLECLICK 15 EVENT_MOUSELEAVE 16 "
      "EVENT_MOUSEENTER 17 EVENT_WIDGETDESELECT 18 EVENT_WIDGETOPEN 19 EVENT_WIDGETCLOSE 20 "
      "EVENT_WIDGETACTION 21 EVENT_WIDGETSELECT 22 EVENT_WIDGETMENU 23 EVENT_ERROR 27 EVENT_EXIT 28 "
      "EVENT_WINDOWSELECT 30 EVENT_WINDOWDESELECT 31 EVENT_WIDGETDROP 38 EVENT_WINDOWDPICHANGED 39 "
      "EVENT_FILECREATE 40 EVENT_FILEDELETE 41 EVENT_FILECHANGE 43 EVENT_PRINT 44 EVENT_STARTRENDERER 45 "
      "HOOK_RENDER 1 HOOK_UPDATE 2" },
    { "scenes", "PHYSICS_DISABLED 0 PHYSICS_RIGIDBODY 1 PHYSICS_PLAYER 2 PHYSICS_SOFTBODY 3 PHYSICS_KINEMATICBODY 4 "
                "COLLISION_NONE 0 COLLISION_PROP 1 COLLISION_SCENE 2 COLLISION_PLAYER 3 COLLISION_TRIGGER 4 "
                "COLLISION_DEBRIS 5 COLLISION_PROJECTILE 6 COLLISION_COLLIDE 1 COLLISION_DETECT 2 PROJECTION_NONE 0 "
                "PROJECTION_ORTHOGRAPHIC 1 PROJECTION_PERSPECTIVE 2 PICK_NONE 0 PICK_MESH 1 PICK_COLLIDER 2 "
                "LIGHTFALLOFF_INVERSESQUARE 0 LIGHTFALLOFF_LINEAR 1" },
    { "worlds", "ENVIRONMENTMAP_BACKGROUND 0 ENVIRONMENTMAP_DIFFUSE 1 ENVIRONMENTMAP_SPECULAR 2" },
    { "drawing", "TEXT_LEFT 0 TEXT_CENTER 1 TEXT_RIGHT 2 TEXT_TOP 0 TEXT_MIDDLE 4 TEXT_BOTTOM 64 PIXMAP_CENTER 0 "
                 "PIXMAP_CONTAIN 1 PIXMAP_COVER 2 PIXMAP_STRETCH 3 PIXMAP_FIT 4" },
    { "downloads and processes", "DOWNLOAD_FAILED -1 DOWNLOAD_INPROGRESS 0 DOWNLOAD_FINISHED 1 PROCESS_RUNNING 0 "
                                 "PROCESS_FINISHED 1" },
    { "widget styles", "BUTTON_DEFAULT 0 BUTTON_TOGGLE 1 BUTTON_RADIO 2 BUTTON_CHECKBOX 4 BUTTON_OK 8 BUTTON_CANCEL 16 "
                       "BUTTON_TOOLBAR 32 LABEL_DEFAULT 0 LABEL_LEFT 0 LABEL_CENTER 1 LABEL_RIGHT 2 LABEL_TOP 0 "
                       "LABEL_MIDDLE 4 LABEL_BOTTOM 64 LABEL_BORDER 128 LABEL_TRUNCATE 256 LISTBOX_DEFAULT 0 "
                       "LISTBOX_MULTISELECT 1 PANEL_DEFAULT 0 PANEL_BORDER 1 PANEL_GROUP 2 PROGRESSBAR_DEFAULT 0 "
                       "SLIDER_DEFAULT 0 SLIDER_HORIZONTAL 0 SLIDER_TRACKBAR 0 SLIDER_SCROLLBAR 1 SLIDER_STEPPER 2 "
                       "SLIDER_VERTICAL 4 TABBER_DEFAULT 0 TEXTAREA_DEFAULT 0 TEXTAREA_WORDWRAP 1 TEXTFIELD_DEFAULT 24 "
                       "TEXTFIELD_READONLY 1 TEXTFIELD_READ_ONLY 1 TEXTFIELD_PASSWORD 64 TREEVIEW_DEFAULT 0 "
                       "TREEVIEW_MULTISELECT 1 TREEVIEW_DRAGANDDROP 2 TREEVIEW_SORT 4 TREEVIEW_DRAGINSERT 8" },
    { "widgets",
      "WIDGETSTATE_SELECTED 1 WIDGETSTATE_UNSELECTED 0 WIDGETSTATE_INDETERMINATE -1 WIDGETCOLOR_BACKGROUND 0 "
      "WIDGETCOLOR_SUNKEN 1 WIDGETCOLOR_BORDER 3 WIDGETCOLOR_FOREGROUND 4 WIDGETCOLOR_SELECTION 5 "
      "WIDGETCOLOR_HIGHLIGHT 6 WIDGETCOLOR_SELECTEDTEXT 7 WIDGETCOLOR_SLIDERARROW 8 WIDGETCOLOR_SLIDERTRACK 9 "
      "WIDGETCOLOR_SLIDERTRACKHOVERED 10 WIDGETCOLOR_MENUBORDER 11 WIDGETCOLOR_POPUP 12" },
    { "windows", "WINDOW_TITLEBAR 1 WINDOW_RESIZABLE 2 WINDOW_HIDDEN 64 WINDOW_ACCEPTFILES 128 WINDOW_CENTER 512 "
                 "WINDOW_FULLSCREEN 1024 WINDOW_CHILD 4096 WINDOW_CLIENTCOORDS 32768 CURSOR_NONE 0 CURSOR_DEFAULT 1 "
                 "CURSOR_HAND 2 CURSOR_CROSS 3 CURSOR_IBEAM 4 CURSOR_SIZENS 5 CURSOR_SIZEWE 6 CURSOR_SIZENESW 7 "
                 "CURSOR_SIZENWSE 8 CURSOR_SIZEALL 9 CURSOR_DRAG 10 CURSOR_DRAGADD 11 CURSOR_NO 12 "
                 "CURSOR_CUSTOM 13" },
    { "sounds",
      "SOUND_MONO8 1 SOUND_STEREO8 2 SOUND_MONO16 3 SOUND_STEREO16 4 SOUND_MONO32 7 SOUND_STEREO32 8 AUDIOFILTER_NONE "
      "0 SPEAKER_STOPPED 0 SPEAKER_PLAYING 1 SPEAKER_PAUSED 2" },
    { "bounds and cameras", "BOUNDS_LOCAL 1 BOUNDS_GLOBAL 2 BOUNDS_RECURSIVE 4 CLEAR_COLOR 1 CLEAR_DEPTH 2" },
    { "cube maps",
      "CUBEMAP_POSITIVEX 0 CUBEMAP_NEGATIVEX 1 CUBEMAP_POSITIVEY 2 CUBEMAP_NEGATIVEY 3 CUBEMAP_POSITIVEZ 4 "
      "CUBEMAP_NEGATIVEZ 5" },
    { "sprites and particles",
      "SPRITEVIEW_DEFAULT 0 SPRITEVIEW_BILLBOARD 1 SPRITEVIEW_XROTATION 2 SPRITEVIEW_YROTATION 3 SPRITEVIEW_ZROTATION "
      "4 PARTICLES_BILLBOARD 0 PARTICLES_VELOCITY 1 PARTICLESHAPE_ELLIPSOID 0 PARTICLESHAPE_BOX 1" },
    { "terrain layers", "TERRAINMAPPING_HORIZONTAL 0 TERRAINMAPPING_VERTICAL 1 TERRAINMAPPING_TRILINEAR 2" },
    { "tweens", "TWEEN_COLOR 0 TWEEN_EMISSIONCOLOR 1 TWEEN_LINEAR 0 EVENT_TWEENEND 46" },
    { "game pads",
      "GAMEPADBUTTON_A 524 GAMEPADBUTTON_B 525 GAMEPADBUTTON_X 526 GAMEPADBUTTON_Y 527 GAMEPADBUTTON_DPADUP 512 "
      "GAMEPADBUTTON_DPADDOWN 513 GAMEPADBUTTON_DPADLEFT 514 GAMEPADBUTTON_DPADRIGHT 515 "
      "GAMEPADBUTTON_START 516 GAMEPADBUTTON_BACK 517 GAMEPADBUTTON_LTHUMB 518 GAMEPADBUTTON_RTHUMB 519 "
      "GAMEPADBUTTON_LSHOULDER 520 GAMEPADBUTTON_RSHOULDER 521 GAMEPADAXIS_RTRIGGER 8 GAMEPADAXIS_LTRIGGER 9 "
      "GAMEPADAXIS_RSTICK 10 GAMEPADAXIS_LSTICK 11" },
    { "mouse and keys",
      "MOUSE_LEFT 1 MOUSE_RIGHT 2 MOUSE_MIDDLE 4 KEY_LBUTTON 1 KEY_RBUTTON 2 KEY_MBUTTON 4 KEY_BACKSPACE 8 "
      "KEY_TAB 9 KEY_ENTER 13 KEY_SHIFT 16 KEY_CONTROL 17 KEY_ALT 18 KEY_CAPSLOCK 20 KEY_ESCAPE 27 "
      "KEY_SPACE 32 KEY_PAGEUP 33 KEY_PAGEDOWN 34 KEY_END 35 KEY_HOME 36 KEY_LEFT 37 KEY_UP 38 "
      "KEY_RIGHT 39 KEY_DOWN 40 KEY_INSERT 45 KEY_DELETE 46 KEY_NUMPADMULTIPLY 106 KEY_NUMPADADDITION 107 "
      "KEY_NUMPADSUBTRACT 109 KEY_NUMPADPERIOD 110 KEY_NUMPADDIVIDE 111 KEY_NUMLOCK 144 KEY_SEMICOLON 186 "
      "KEY_EQUALS 187 KEY_COMMA 188 KEY_SUBTRACT 189 KEY_PERIOD 190 KEY_SLASH 191 KEY_TILDE 192 "
      "KEY_OPENBRACKET 219 KEY_BACKSLASH 220 KEY_CLOSEBRACKET 221 KEY_QUOTES 222" },
};

// Shared by the reverb groups that have the same nine rooms. The order matters, since a reverb's
// expected number comes from its position. The SPACESTATION_ group spells out its own list because
// it has no COURTYARD: using this one there would add a ninth name and raise every number in the
// WOODEN_ group after it by one.
constexpr const char* ROOMS = "SMALLROOM SHORTPASSAGE MEDIUMROOM LARGEROOM LONGPASSAGE HALL CUPBOARD COURTYARD ALCOVE";

/// Numbered from 1, in this order.
constexpr const char* REVERBS[][2] = {
    { "", "GENERIC PADDEDCELL ROOM BATHROOM LIVINGROOM STONEROOM AUDITORIUM CONCERTHALL CAVE ARENA HANGAR "
          "CARPETEDHALLWAY HALLWAY STONECORRIDOR ALLEY FOREST CITY MOUNTAINS QUARRY PLAIN PARKINGLOT SEWERPIPE "
          "UNDERWATER DRUGGED DIZZY PSYCHOTIC" },
    { "CASTLE_", ROOMS },
    { "FACTORY_", ROOMS },
    { "ICEPALACE_", ROOMS },
    { "SPACESTATION_", "SMALLROOM SHORTPASSAGE MEDIUMROOM LARGEROOM LONGPASSAGE HALL CUPBOARD ALCOVE" },
    { "WOODEN_", ROOMS },
};

// Cuts a table entry into words at whitespace, so runs of spaces count as one separator and a text
// without words gives an empty vector. The text must not be null, as it is turned into a
// std::string first.
std::vector<std::string> Split(const char* text)
{
    // The stream has to be a named local because the iterator below keeps a pointer to it and
    // reads from it while the vector is being built.
    std::istringstream words(text);
    // The empty braces stand for a default-constructed istream_iterator, which is the end of the
    // input. The braces around the pair do not make a list of two strings, since an iterator does
    // not convert to std::string; the vector's range constructor is chosen and reads word by word
    // until extraction fails.
    return { std::istream_iterator<std::string>(words), {} };
}

/// Pushes the members that values of a class have: its own global may be a function by now.
bool PushMembers(lua_State* L, const std::string& name)
{
    // Searches the class records kept for this Lua state. Going by the records instead of by
    // global name matters for names such as Vec2, which is listed both as a global function and as
    // a class with members.
    for (const LuaClassRecord& record : LuaMachine::Of(L).classes)
    {
        // The comparison is on the whole name and respects case. The first record that matches
        // decides the result, as the code below returns without looking at later ones.
        if (record.type->name != name) continue;
        // The address of the type is the registry key, so this fetches the entry stored under that
        // very pointer and calls no metamethods. The entry has to exist by now: if it were nil,
        // the lua_getfield that follows would raise a Lua error instead of letting this function
        // return false.
        lua_rawgetp(L, LUA_REGISTRYINDEX, record.type);
        // Index -1 is the registry entry just pushed. The result goes on top of it, so the entry
        // stays on the stack beneath.
        lua_getfield(L, -1, "__index");
        // The members are held as the first upvalue of the __index function and are not reachable
        // as a field. lua_getupvalue pushes that value and returns its name, or pushes nothing and
        // returns null if there is no such upvalue. Only the pointer is turned into a bool: for a
        // C function the name is an empty string, which still counts as true. On success three
        // values are left, from the bottom the registry entry, the __index function and the
        // members, so callers find the members at index -1.
        return lua_getupvalue(L, -1, 1);
    }
    // No record has this name, and nothing has been pushed. Callers must not index the stack after
    // a false result, since index -1 would then be whatever was there before, if anything.
    return false;
}

}

// Every listed name has to be a global whose value is a function. A callable table or userdata
// would fail here even though a script could call it with the same syntax, because the check is on
// the Lua type and not on whether a call works.
TEST(Names, FUNCTIONS)
{
    lua_State* L = GetLuaState();
    for (const auto& [subject, names] : FUNCTIONS)
    {
        // The vector returned by Split is a temporary, but a range-based for keeps it alive until
        // the loop ends, so the reference to each word stays valid.
        for (const std::string& name : Split(names))
        {
            // lua_getglobal returns the type of the value it pushed, so lookup and check fit in
            // one expression. A name that was never defined gives LUA_TNIL and fails with its
            // label, for example "text: Len", and the loop goes on to the next name.
            EXPECT_EQ(lua_getglobal(L, name.c_str()), LUA_TFUNCTION) << subject << ": " << name;
            // The lookup pushes one value even when the global is missing, in which case it is
            // nil. The pop is therefore unconditional and keeps the stack level over the whole
            // table.
            lua_pop(L, 1);
        }
    }
}

// Looks the members up on the class itself, without creating an object of it. This makes it
// possible to cover classes that would need a window, a device or a file to construct, but it
// shows only that a name exists, not that it works or has the right value.
TEST(Names, Members)
{
    lua_State* L = GetLuaState();
    for (const auto& [type, names] : Members)
    {
        // Declared inside the loop and before the first push, so it covers one class at a time.
        // PushMembers leaves up to three values behind and nothing below pops them by hand. Its
        // scope also ends on the continue below, so that path needs no cleanup of its own.
        const LuaStack stack(L);
        const bool found = PushMembers(L, type);
        // Reported separately from the members, so that an unregistered class shows up as one
        // failure with its name instead of one for each member in its list.
        EXPECT_TRUE(found) << type;
        // Without this the loop below would index something other than the members table, or an
        // empty stack, which the Lua API does not allow. Going on to the next class keeps the rest
        // of the table tested.
        if (!found) continue;
        for (const std::string& name : Split(names))
        {
            // The members are on top at the start of each pass, so -1 refers to them before the
            // push. Anything but nil is accepted, even false, because the lists hold fields such
            // as x next to methods such as Normalize. lua_getfield respects metamethods, so a name
            // that the members table itself lacks can still be found through an __index of its
            // own.
            EXPECT_NE(lua_getfield(L, -1, name.c_str()), LUA_TNIL) << type << ": " << name;
            // Removes only the member, which brings the members table back to index -1 for the
            // next name.
            lua_pop(L, 1);
        }
    }
}

// Stricter than the test of the members, which is content with any value for "new": here it has to
// be a function. The constructor is looked up but not called, so no arguments are needed and no
// objects are made.
TEST(Names, Constructors)
{
    lua_State* L = GetLuaState();
    for (const std::string& type : Split(CONSTRUCTIBLE))
    {
        // Again one for each class. It matters more here, because the body has no lua_pop at all:
        // after a successful lookup, the three values from PushMembers and the "new" field are all
        // still on the stack.
        const LuaStack stack(L);
        // The order of the two operands is essential. If the class is not found, && stops before
        // lua_getfield, so index -1 is used only when the members are there. Both causes, a
        // missing class and a "new" that is missing or no function, end in the same failure, which
        // names the class but does not tell them apart.
        EXPECT_TRUE(PushMembers(L, type) && lua_getfield(L, -1, "new") == LUA_TFUNCTION) << type;
    }
}

// Compares constants with fixed numbers, so renumbering one on the engine side fails here even if
// the engine agrees with itself. Several names may share a value, as VRBUTTON_A and VRBUTTON_GRIP
// do with 3. Constants whose numbers follow a regular sequence are computed in the loops at the
// end instead of being listed.
TEST(Names, CONSTANTS)
{
    lua_State* L = GetLuaState();
    // Shared by the table and the computed sequences. It captures the state pointer by value and
    // leaves the Lua stack as it found it.
    const auto expect = [L](const std::string& name, int value)
    {
        lua_getglobal(L, name.c_str());
        // Needed in addition to the comparison below, because lua_tointeger converts: it gives 0
        // for nil, and 1 for the float 1.0 or the string "1". Without this check a missing
        // constant would pass wherever the expected value is 0, as with TEXTURE_DEFAULT, and a
        // constant stored as a float would go unnoticed.
        EXPECT_TRUE(lua_isinteger(L, -1)) << name;
        // Still runs when the type check has failed, so a constant that is missing and should not
        // be 0 is reported twice, the second time with 0 as its actual value.
        EXPECT_EQ(lua_tointeger(L, -1), value) << name;
        lua_pop(L, 1);
    };
    for (const auto& [subject, text] : CONSTANTS)
    {
        // Names and values alternate, so a name sits at each even index and its number right
        // behind it. Line breaks inside the table do not matter: AUDIOFILTER_NONE ends one literal
        // and its 0 begins the next.
        const std::vector<std::string> words = Split(text);
        // Takes two words at a time: "PATH_DESKTOP 0 PATH_DOCUMENTS 1 PATH_PROGRAMDATA 2" is six
        // words, read at i = 0, 2 and 4. Writing the bound as i + 1 < size() avoids subtracting
        // from an unsigned size, which would wrap around for an empty list, and ignores a last
        // name without a number. A number left out in the middle puts a name where std::stoi
        // expects digits; it then throws, which ends the test as failed. Values may be negative,
        // like -1002, but must fit an int, as 1000015000 does.
        for (size_t i = 0; i + 1 < words.size(); i += 2) expect(words[i], std::stoi(words[i + 1]));
    }
    // Declared outside both loops because the numbering runs on from group to group. It starts at
    // 0 and is raised before use, so the first reverb is expected to be 1, next to
    // AUDIOFILTER_NONE, which the table sets to 0.
    int reverb = 0;
    // The first group has 26 names and takes 1 to 26, so AUDIOFILTER_REVERB_CASTLE_SMALLROOM is
    // 27. With nine rooms in a full group, FACTORY_ starts at 36 and ICEPALACE_ at 45;
    // SPACESTATION_ has eight and takes 54 to 61, which leaves 62 to 70 for WOODEN_. Inserting or
    // moving a name shifts all that follow. The parentheses around group + name are required:
    // without them two character pointers would be added, which does not compile.
    for (const auto& [group, names] : REVERBS)
        for (const std::string& name : Split(names)) expect("AUDIOFILTER_REVERB_" + (group + name), ++reverb);
    // KEY_A to KEY_Z are expected to be 65 to 90, the ASCII codes of the capital letters. 'A' + i
    // is an int, so it is cast back to char to be appended as a letter, and the std::string around
    // "KEY_" makes the plus a concatenation instead of pointer arithmetic.
    for (int i = 0; i < 26; ++i) expect(std::string("KEY_") + static_cast<char>('A' + i), 65 + i);
    // The digits of the main keyboard run from KEY_D0 at 48 to KEY_D9 at 57, again their ASCII
    // codes. The D keeps the names valid and apart from KEY_D, the letter, which the loop before
    // has already checked as 68.
    for (int i = 0; i < 10; ++i) expect("KEY_D" + std::to_string(i), 48 + i);
    // KEY_NUMPAD0 to KEY_NUMPAD9 take 96 to 105, ending just below KEY_NUMPADMULTIPLY, which the
    // table lists as 106. They are separate from the digits above, so the same digit has a
    // different code on each part of the keyboard.
    for (int i = 0; i < 10; ++i) expect("KEY_NUMPAD" + std::to_string(i), 96 + i);
    // Counts from 1 because there is no KEY_F0 to test; the offset of 111 then puts KEY_F1 at 112
    // and KEY_F12 at 123. The value 111 itself belongs to KEY_NUMPADDIVIDE in the table.
    for (int i = 1; i <= 12; ++i) expect("KEY_F" + std::to_string(i), 111 + i);
}
