/*
 * Turns the description of a level into the bytes of an old map, laid out for a chosen version.
 * Write hands the plain structs to a Writer, whose constructor does all the work: header,
 * properties, terrain from version 17 on, records and strings. Offsets and sizes are filled in
 * once what they refer to is written. Records name their texts by index and add them on the way,
 * so the string table has to come last.
 */
#pragma once

#include "Math/Geometry/Plane.h"
#include "Math/Mat4.h"
#include "Math/Quat.h"
#include "Math/Vectors/Vec2.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <string>
#include <vector>

/// Maps in the old binary format, which the engine only reads.
///
///     Put("level.map", OldMap::Write({ .entities = { OldMap::Box({ 0, -1, 0 }, { 9, 1, 9 }) } }, 43));
namespace Corvane::OldMap
{

// PutRecord writes these numbers into the file, so they can't be renumbered.
enum Kind
{
    PIVOT = 1,
    MODEL = 2,
    CAMERA = 3,
    SUN = 4,
    SPOT = 5,
    LAMP = 6,
    BRUSH = 13,
    OBSOLETE = 18,
    PROBE = 31,
};

struct Face
{
    std::vector<int> corners{};
    std::string material{};
    bool hidden = false;
    Vec2 offset{}, scale{ 0.02f, 0.04f };
    float angle = 0;
    std::array<Plane, 2> planes{ Plane(1, 0, 0, 0), Plane(0, 0, -1, 0) };
};

// The members stay in this order, since designated initializers have to follow it.
struct Record
{
    int kind = PIVOT;
    std::string name{};
    Vec3 position{}, rotation{}, scale{ 1 };
    Vec4 color{ 1, 1, 1, 1 };
    float intensity = 1;
    int flags = 1, collisiontype = 2;
    bool hidden = false, dissolve = false, reference = false, limb = false;
    std::string path{}, material{};
    std::vector<std::string> scripts{};
    std::vector<Vec3> vertices{};
    std::vector<Face> faces{};
    std::vector<Record> kids{};
};

struct Layer
{
    std::string texture{};
    Vec3 slope{ 0, 90, 0 }, height{ -1000, 1000, 0 };
};

struct Level
{
    std::vector<Record> entities{};
    std::string skybox{};
    // At 0 the terrain section is this number alone. Otherwise heights needs resolution *
    // resolution values, as no count is written for them.
    int resolution = 0;
    Vec3 spacing{ 2, 100, 3 };
    std::vector<uint16_t> heights{};
    std::array<Layer, 16> layers{};
    std::array<std::vector<uint8_t>, 4> alphamaps{};
};

/// Its first face is the top.
inline Record Box(const Vec3& position, const Vec3& size = Vec3(1), const std::string& material = "")
{
    // Half sizes, so that the position is the middle: a height of 1 puts corners 0 to 3 at y = 0.5
    // and corners 4 to 7 at -0.5.
    const auto [x, y, z] = std::array{ size.x / 2, size.y / 2, size.z / 2 };
    Record box{ .kind = BRUSH, .position = position };
    box.vertices = { { x, y, z },  { -x, y, z },  { -x, y, -z },  { x, y, -z },
                     { x, -y, z }, { -x, -y, z }, { -x, -y, -z }, { x, -y, -z } };
    for (const auto& corners :
         { std::vector{ 0, 1, 2, 3 }, { 4, 5, 6, 7 }, { 0, 1, 5, 4 }, { 2, 3, 7, 6 }, { 1, 2, 6, 5 }, { 0, 3, 7, 4 } })
        box.faces.push_back({ corners, material });
    // The default planes have normals along x and z, which suits top and bottom. The sides need
    // normals that lie in their own face: x and y for the two z sides, z and y for the two x
    // sides.
    for (int i : { 2, 3 }) box.faces[i].planes = { Plane(1, 0, 0, 0), Plane(0, -1, 0, 0) };
    for (int i : { 4, 5 }) box.faces[i].planes = { Plane(0, 0, 1, 0), Plane(0, -1, 0, 0) };
    return box;
}

class Writer
{
public:
    Writer(const Level& level, int version) : v(version), bytes("SCEN")
    {
        Put(v);
        // Room for the offsets patched below. Version 16 has 3 words, so its properties start at
        // 20; version 43 has 6 and starts them at 32.
        Junk(3 + 2 * (v > 16) + (v > 27));
        Patch(16, bytes.size());
        PutProperties(level);
        // Up to version 16 the header ends at 20, and patching there would overwrite the
        // properties.
        if (v > 16) Patch(20, bytes.size());
        if (v > 16) PutTerrain(level);
        Patch(12, bytes.size());
        PutRecords(level.entities);
        Patch(8, bytes.size());
        Put(int(strings.size()));
        for (const std::string& text : strings) Text(text);
    }

    const int v;
    std::string bytes;

private:
    // Appends raw memory, so the type of an argument sets its width. That is why flags are cast to
    // int: a bool would take 1 byte instead of 4.
    template<class... T>
    void Put(const T&... values)
    {
        (bytes.append(reinterpret_cast<const char*>(&values), sizeof(values)), ...);
    }

    void Junk(int words) { bytes.append(words * 4, '\x77'); } // neither a count nor a string
    void Text(const std::string& text) { bytes.append(text.c_str(), text.size() + 1); }
    void Patch(size_t offset, int value) { bytes.replace(offset, 4, reinterpret_cast<const char*>(&value), 4); }

    // Equal texts share an index: a, b, a gives 0, 1, 0. An empty text is -1 and stays out of the
    // table.
    void Ref(const std::string& text)
    {
        if (text.empty()) return Put(-1);
        const size_t index = std::ranges::find(strings, text) - strings.begin();
        if (index == strings.size()) strings.push_back(text);
        Put(int(index));
    }

    // Reserves a word before the content if asked and patches the size in afterwards. The size
    // leaves out the word itself: 12 bytes of content give 12. Calls can nest, as for kids,
    // because patching never shifts other bytes.
    template<class Function>
    void Sized(bool sized, Function content)
    {
        Junk(sized);
        const size_t start = bytes.size();
        content();
        if (sized) Patch(start - 4, bytes.size() - start);
    }

    void PutProperties(const Level& level)
    {
        Put(3, 1);
        Junk(2 * (9 + 1));
        if (v <= 15) return;
        Put(0.25f, 0.5f, 0.75f, 7.f, 7.f, -20.f);
        Junk(2 + 4 * 9);
        // No zero ends this line, unlike what Text writes.
        if (v > 21) bytes += "a line\r\n";
        if (v == 23 || v == 24) Text("a;b");
        // The commas keep all three calls under the condition.
        if (v > 24) Put(1), Text("effect"), Junk(2);
        if (v > 26) Text(level.skybox), Junk(2);
        if (v > 31) Junk(6);
        if (v > 42) Put(1, Vec4(1, 0, 1, 1), Vec2(5, 15), Vec2(10, 80));
    }

    void PutTerrain(const Level& level)
    {
        Put(level.resolution);
        if (level.resolution <= 0) return;
        if (v > 17) Put(level.spacing);
        for (const uint16_t height : level.heights) Put(height);
        for (const Layer& layer : level.layers)
        {
            Put(7.f, layer.slope, layer.height);
            Junk((v > 35) + 2 * (v > 36));
            for (const std::string& path : { layer.texture, std::string(), std::string() })
                Text(path), Junk(2 * (v > 23));
        }
        if (v == 41) Put(0); // without vegetation, and so without its map
        // Version 40 and those from 42 on come here. The junk is 11 words and then one for each
        // height.
        if (v > 39 && v != 41) Put(1), Text("tree.mdl"), Junk(11 + level.heights.size());
        for (const auto& map : level.alphamaps)
        {
            Put(int(!map.empty()));
            bytes.append(map.begin(), map.end());
        }
    }

    void PutRecords(const std::vector<Record>& records)
    {
        Put(int(records.size()));
        for (const Record& record : records) Sized(v > 9, [&] { PutRecord(record); });
    }

    void PutRecord(const Record& r)
    {
        // Ids count a parent before its kids: a record with one kid gets 1, the kid 2 and the next
        // record 3.
        Put(r.kind, ++id, 7);
        if (v > 8) Put(r.flags);
        // Below 21 there are three vectors and no matrix, from 21 on the matrix. Version 35 adds
        // the rotation as angles and as a quaternion, version 42 the position and the scale.
        if (v < 21) Put(r.position, r.rotation, r.scale);
        if (v > 41) Put(r.position);
        if (v > 34) Put(r.rotation, Quat(r.rotation));
        if (v > 41) Put(r.scale);
        if (v >= 21) Put(Mat4(r.position, Quat(r.rotation), r.scale));
        Put(int(r.reference));
        // A reference has a path in place of settings and kind, and scripts only from version 31
        // on. Its kids follow all the same.
        if (r.reference)
        {
            if (v > 33) Ref("note");
            Junk(2 * (v > 23));
            Ref(r.path);
            if (v > 30) PutScripts(r);
        }
        else
        {
            PutSettings(r);
            PutScripts(r);
            PutKind(r);
        }
        if (v > 32) Ref("group"), Junk(1);
        PutRecords(r.kids);
    }

    void PutSettings(const Record& r)
    {
        Ref(r.name);
        Put(r.color);
        if (v > 11) Put(r.intensity);
        // Junk stands for fields that a Record doesn't offer: here 8 words at version 11 and 11 at
        // version 43.
        Junk(4 + (v > 11) + 4 + 2 * (v > 23));
        Ref(r.material);
        Put(int(r.hidden), 0);
        if (v >= 5) Put(1);
        Junk(1 + 1 + 9 + 2 * (v > 23));
        Ref("shape.phy");
        Put(7, r.collisiontype);
        if (v > 7) Put(1.5f);
        Junk(v > 14);
        if (v > 18) Put(1);
        if (v > 28) Put(int(r.dissolve));
    }

    void PutScripts(const Record& r)
    {
        const auto content = [&]
        {
            Put(int(r.scripts.size()));
            for (const std::string& script : r.scripts)
            {
                Junk(2 * (v > 23));
                Ref(script);
                Put(2), Ref("text"), Put(0), Ref("value"), Ref("target"), Put(1), Junk(1);
            }
            if (v <= 3) return;
            Junk(3);
            Put(int(!r.scripts.empty()));
            // These nine numbers follow only if the flag before them is 1.
            if (!r.scripts.empty()) Put(-1, -1, 99, -1, -1, 1, 99, -1, -1);
        };
        Sized(v > 9, content);
    }

    void PutKind(const Record& r)
    {
        if (r.kind == MODEL) Junk(2 * (v > 23)), Ref(r.path), Put(int(r.limb));
        if (r.kind == OBSOLETE) Junk(4);
        if (r.kind == PROBE) Put(7.f, 1), Junk(6);
        if (r.kind == BRUSH) PutBrush(r);
        if (r.kind == CAMERA)
        {
            Put(55.f, 7.f, 7.f);
            if (v > 22) Put(0, -1);
            if (v > 37) Put(-1);
        }
        // Up to version 10 a light writes nothing of its own.
        if (r.kind == SUN || r.kind == SPOT || r.kind == LAMP)
        {
            if (v > 10) Put(12.f);
            if (v > 10 && r.kind == SPOT) Put(40.f, 30.f);
            Junk(v > 40);
        }
    }

    void PutBrush(const Record& r)
    {
        Put(int(r.vertices.size()));
        for (const Vec3& vertex : r.vertices) Put(vertex);
        Put(int(r.faces.size()));
        for (const Face& face : r.faces)
        {
            Put(int(face.corners.size()));
            // A corner is an index into the vertices written above, so their order matters.
            for (const int corner : face.corners) Put(corner, 7.f, 7.f);
            Put(int(face.hidden), face.offset, face.angle, 7.f, face.scale, 5);
            if (v > 25) Put(face.planes);
            Junk(1 + 2 * (v > 23));
            Ref(face.material);
        }
    }

    std::vector<std::string> strings;
    int id = 0;
};

inline std::string Write(const Level& level, int version = 43)
{
    return Writer(level, version).bytes;
}

}
