/*
 * Decodes the part of an entity record that all kinds share, in file order, with the version
 * deciding which fields are there. Kind, flags and transform come first, then either a prefab
 * reference or the full settings, and last the scripts. Fields that nobody needs must still be
 * skipped at their exact width, since each read starts where the one before it ended.
 */
#include "World/Scenes/LegacyRecord.h"

#include "World/Scenes/LegacyReader.h"

namespace Corvane::Core
{

namespace
{

/// Scripts have moved since. Without its first letter, the folder matches in either case.
constexpr std::pair<const char16_t*, const char16_t*> SCRIPT_FOLDERS[] = {
    { u"cripts/Objects/", u"cripts/Components/" },
    { u"cripts\\Objects\\", u"cripts\\Components\\" },
    { u"cripts/objects/", u"cripts/Components/" },
    { u"cripts\\objects\\", u"cripts\\Components\\" },
};

// A property takes at least 12 bytes: a string reference, a type word and a value. Type 0 has
// another string reference as its value, which is checked against the table; other types have a
// plain word.
void SkipScriptProperties(LegacyReader& file)
{
    for (int n = file.ReadCount(12); n > 0; n--)
    {
        file.SkipStringRefs(1);
        if (file.ReadInt() == 0)
            file.SkipStringRefs(1);
        else
            file.SkipWords(1);
    }
}

/// The path of the last one.
std::optional<WString> ReadScripts(LegacyReader& file)
{
    // Pointing into the string table is enough, as the table no longer changes once the reader is
    // constructed.
    const WString* last = nullptr;
    for (int n = file.ReadCount(8); n > 0; n--)
    {
        file.SkipWordsSince(24, 2);
        last = &file.ReadStringRef();
        SkipScriptProperties(file);
    }
    if (!last) return std::nullopt;
    WString path = *last;
    // For example, Scripts/Objects/Door.lua becomes Scripts/Components/Door.lua. Paths with
    // backslashes keep them.
    for (const auto& [former, present] : SCRIPT_FOLDERS) path = path.Replace(former, present);
    return path;
}

// An entry takes at least 24 bytes: two string references (8), a first target (12) and the count
// of further targets (4).
void SkipConnections(LegacyReader& file)
{
    const auto skiptarget = [&]
    {
        file.SkipWords(1);
        file.SkipStringRefs(2);
    };
    file.SkipWords(3);
    for (int n = file.ReadCount(24); n > 0; n--)
    {
        file.SkipStringRefs(2);
        skiptarget();
        for (int targets = file.ReadCount(12); targets > 0; targets--) skiptarget();
    }
}

}

LegacyRecord::LegacyRecord(LegacyReader& file, bool scripts)
{
    // The enum has a fixed underlying type, so a number that it does not name is kept as it is.
    kind = Kind(file.ReadInt());
    file.SkipWords(2); // the first is the id, which only connections name
    if (file.version >= 9) flags = file.ReadInt();
    ReadTransform(file);
    reference = file.ReadBool();
    if (reference)
        ReadReference(file);
    else
        ReadSettings(file);
    // Before version 31 a reference has no script block, and trying to read one would consume the
    // data behind the record.
    if (!reference || file.version >= 31) ReadScriptBlock(file, scripts);
}

void LegacyRecord::ReadTransform(LegacyReader& file)
{
    // This gives four layouts. Up to version 20: position, rotation, scale. From 21 to 34: the
    // matrix alone. From 35 to 41: rotation, quaternion, matrix. From 42: position, rotation,
    // quaternion, scale, matrix.
    const bool hasmatrix = file.version >= 21, hasquaternion = file.version >= 35;
    const bool hasparts = !hasmatrix || file.version >= 42;
    if (hasparts) position = file.Read<Vec3>();
    if (!hasmatrix || hasquaternion) rotation = file.Read<Vec3>();
    if (hasquaternion) quaternion = file.Read<Quat>();
    if (hasparts) scale = file.Read<Vec3>();
    if (hasmatrix) matrix = file.Read<Mat4>();
}

void LegacyRecord::ReadReference(LegacyReader& file)
{
    if (file.version >= 34) file.SkipStringRefs(1);
    file.SkipWordsSince(24, 2);
    prefabpath = file.ReadStringRef();
}

void LegacyRecord::ReadSettings(LegacyReader& file)
{
    name = file.ReadStringRef();
    color = file.Read<Vec4>();
    if (file.version >= 12) intensity = file.ReadFloat();
    file.SkipWords(file.version >= 12 ? 9 : 8);
    file.SkipWordsSince(24, 2);
    material = file.ReadStringRef();
    hidden = file.ReadBool();
    navobstacle = file.ReadBool();
    if (file.version >= 5) physicsmode = file.ReadInt();
    file.SkipWords(11);
    file.SkipWordsSince(24, 2);
    file.SkipStringRefs(1); // a collider's file
    file.SkipWords(1);
    collisiontype = file.ReadInt();
    if (file.version >= 8) floatvalue = file.ReadFloat();
    file.SkipWordsSince(15, 1);
    if (file.version >= 19) occlusionculling = file.ReadBool();
    if (file.version >= 29) dissolve = file.ReadBool();
}

/// Before version 10 the block has no size: the only way past it is to read it.
void LegacyRecord::ReadScriptBlock(LegacyReader& file, bool scripts)
{
    const auto block = file.version >= 10 ? std::optional(file.EnterBlock()) : std::nullopt;
    // A block with a size is opened only if scripts are wanted and it is not empty. One without a
    // size is read in any case, and its path is dropped when scripts are not wanted.
    if (!block || (scripts && !file.IsAtEnd()))
    {
        auto path = ReadScripts(file);
        if (scripts) script = std::move(path);
        if (file.version >= 4) SkipConnections(file);
    }
    if (block) file.LeaveBlock(*block);
}

}
