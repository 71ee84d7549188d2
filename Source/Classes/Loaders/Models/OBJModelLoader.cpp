#include "Loaders/Models/OBJModelLoader.h"

#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Loaders/Models/ModelLoading.h"
#include "Math/Math.h"
#include "Models/Model.h"
#include "Models/ModelBase.h"

#include <algorithm>
#include <charconv>
#include <deque>
#include <map>
#include <numeric>

namespace Corvane::Core
{

namespace
{

using namespace std::string_view_literals;

/// Grows without moving: for the millions of entries of a large file, fresh memory costs more than parsing them.
template<class T>
using LongList = std::deque<T>;

using Words = std::vector<std::string_view>;
using Materials = std::map<std::string, std::shared_ptr<Material>>;

constexpr std::pair<std::string_view, int> TEXTURE_KEYWORDS[] = {
    { "map_Kd", SLOT_BASE }, { "map_Ke", SLOT_EMISSION }, { "map_Bump", SLOT_NORMAL }, { "map_Kn", SLOT_NORMAL }
};

constexpr std::string_view COMMENT_OR_LINE_END("#\n\r\0", 4), LINE_ENDS = COMMENT_OR_LINE_END.substr(1);

/// Calls the function with the words of each line that has any. The text ends with a line end.
template<class Function>
void SplitLines(std::string_view text, Function& function)
{
    Words words;
    for (const char *next = text.data(), *end = next + text.size(); next != end; next++)
    {
        const char* const first = next;
        while (static_cast<unsigned char>(*next) > ' ') next++;
        if (next != first) words.emplace_back(first, next);
        if (*next == ' ' || words.empty() || LINE_ENDS.find(*next) == LINE_ENDS.npos) continue;
        function(words);
        words.clear();
    }
}

/// A line that ends with a backslash goes on in the next one, but for a comment: it may end with a folder's path. Up to
/// `plain` the last line is known to have no comment.
void JoinLines(std::string& text, size_t first, size_t& plain)
{
    for (size_t i = text.find('\\', first); i < text.size() - 1; i = text.find('\\', i + 1))
    {
        if (text[i + 1] != '\n' && text[i + 1] != '\r') continue;
        const std::string_view line = std::string_view(text).substr(plain, i - plain);
        const size_t mark = line.find_last_of(COMMENT_OR_LINE_END);
        if (mark != line.npos && line[mark] == '#') continue;
        std::fill_n(text.begin() + i, text.compare(i + 1, 2, "\r\n") == 0 ? 3 : 2, ' ');
        plain = i;
    }
}

/// Block by block: the text is much larger than the model that it describes.
template<class Function>
void ForEachLine(Stream& stream, Function function)
{
    constexpr uint64_t BLOCK = 1 << 18;
    constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF";
    if (StartsWith(stream, BYTE_ORDER_MARK)) stream.Seek(stream.GetPosition() + BYTE_ORDER_MARK.size());

    std::string text;
    size_t plain = 0;
    for (uint64_t left = stream.GetSize() - std::min(stream.GetPosition(), stream.GetSize()); left > 0;)
    {
        const size_t kept = text.size();
        const auto read = [&](uint64_t size)
        {
            text.resize(text.size() + size);
            stream.Read(text.data() + text.size() - size, size);
            left -= size;
        };
        read(std::min(left, BLOCK));
        if (left > 0 && text.back() == '\r') read(1); // the two characters of a line end stay together
        JoinLines(text, std::max<size_t>(kept, 1) - 1, plain);
        if (left == 0) text += '\n';
        const size_t last = std::string_view(text).substr(kept).find_last_of(LINE_ENDS);
        if (last == text.npos) continue;
        SplitLines(std::string_view(text).substr(0, kept + last + 1), function);
        text.erase(0, kept + last + 1);
        plain -= std::min(plain, kept + last + 1);
    }
}

/// The text of a line from a word on, as it stands there.
std::string_view GetRest(const Words& words, size_t first)
{
    return { words[first].begin(), words.back().end() };
}

void CutComment(Words& words)
{
    const std::string_view line = GetRest(words, 0);
    const size_t place = line.find('#');
    if (place == line.npos) return;
    const char* const mark = line.data() + place;
    std::erase_if(words, [&](std::string_view word) { return word.data() >= mark; });
    if (!words.empty()) words.back() = words.back().substr(0, mark - words.back().data());
}

std::string JoinArguments(const Words& words)
{
    std::string text;
    for (size_t i = 1; i < words.size(); i++) text.append(i > 1 ? " " : "").append(words[i]);
    return text;
}

/// Without the options that may come first, such as "-bm 0.5" and "-clamp on".
std::string GetValue(Words words)
{
    const auto isvalue = [](std::string_view word)
    { return word == "on"sv || word == "off"sv || word.find_first_not_of("+-.0123456789") == word.npos; };
    while (words.size() > 2 && words[1].starts_with('-'))
        words.erase(words.begin() + 1, std::find_if_not(words.begin() + 2, words.end() - 1, isvalue));
    return std::string(GetRest(words, 1));
}

/// 0 for what is no number.
float ParseFloat(std::string_view word)
{
    double value = 0;
    std::from_chars(word.data() + word.starts_with('+'), word.data() + word.size(), value);
    return static_cast<float>(value);
}

Vec3 ParseVector(const Words& words)
{
    return { ParseFloat(words[1]), ParseFloat(words[2]), ParseFloat(words[3]) };
}

void SetOpacity(Material& material, float opacity)
{
    material.SetColor(Vec4(material.GetColor().xyz(), opacity));
    material.SetTransparent(opacity < 1);
}

void ReadMaterialLine(const Words& words, Material& material, const WString& modelpath)
{
    const std::string_view keyword = words[0];
    const Vec4 color = material.GetColor();
    if (keyword == "Kd"sv && words.size() > 3) material.SetColor(Vec4(ParseVector(words), color.w));
    if (keyword == "Ke"sv && words.size() > 3) material.SetEmission(ParseVector(words));
    if (keyword == "d"sv) SetOpacity(material, ParseFloat(GetValue(words)));
    if (keyword == "Tr"sv) SetOpacity(material, 1 - std::clamp(ParseFloat(words[1]), 0.0f, 1.0f));
    for (const auto& [name, slot] : TEXTURE_KEYWORDS)
    {
        if (keyword != name) continue;
        const WString file = GetValue(words);
        material.SetNamedTexture(LoadModelTexture(modelpath, file), ResolveModelFile(modelpath, file), slot);
    }
}

/// False when there is no such file.
bool ReadLibrary(const WString& modelpath, const WString& name, Materials& materials)
{
    const WString path = ResolveModelFile(modelpath, name);
    const auto file = path.empty() ? nullptr : ReadFile(path);
    if (!file) return false;
    std::shared_ptr<Material> material;
    bool hasopacity = false; // then "Tr" does not count: some programs mean the opacity by it
    const auto read = [&](const Words& words)
    {
        if (words.size() < 2) return;
        if (words[0] == "newmtl"sv)
        {
            materials[JoinArguments(words)] = material = CreateMaterial();
            material->name = JoinArguments(words);
            hasopacity = false;
        }
        if (material && !(hasopacity && words[0] == "Tr"sv)) ReadMaterialLine(words, *material, modelpath);
        if (words[0] == "d"sv) hasopacity = true;
    };
    ForEachLine(*file, read);
    return true;
}

/// The numbers of a corner's position, texture coordinates and normal, from 0. Without a normal it has its face's.
struct Corner
{
    static constexpr int MISSING = -1;

    auto operator<=>(const Corner&) const = default;

    int position = MISSING, texcoords = MISSING, normal = MISSING, facenormal = MISSING;
};

/// A mesh in the making.
struct Surface
{
    int type;
    std::shared_ptr<Material> material;
    LongList<Corner> vertices = {};
    std::vector<uint32_t> indices = {};
};

/// Finds the vertex that a surface has for a corner. The first uses of each position hang on it in a short chain, which
/// is quick and holds nearly all; the rest go to a map.
class VertexTable
{
public:
    uint32_t FindOrAdd(const Corner& corner, int surface, LongList<Corner>& vertices)
    {
        if (size_t(corner.position) >= heads.size()) heads.resize(corner.position + size_t(1));
        const Link*& head = heads[corner.position];
        int length = 0;
        for (const Link* link = head; link; link = link->next, length++)
            if (link->surface == surface && vertices[link->vertex] == corner) return link->vertex;

        const auto vertex = static_cast<uint32_t>(vertices.size());
        if (length < LONGEST_CHAIN)
            head = &links.emplace_back(Link{ surface, vertex, head });
        else if (const auto [entry, added] = rest.emplace(std::pair(surface, corner), vertex); !added)
            return entry->second;
        vertices.push_back(corner);
        return vertex;
    }

private:
    static constexpr int LONGEST_CHAIN = 12;

    struct Link
    {
        int surface;
        uint32_t vertex;
        const Link* next;
    };

    LongList<const Link*> heads;
    LongList<Link> links;
    std::map<std::pair<int, Corner>, uint32_t> rest;
};

class ObjReader
{
public:
    explicit ObjReader(const WString& path) : path(path) {}

    std::shared_ptr<Model> Read(Stream& stream);

    std::set<std::string> omissions;

private:
    void ReadLine(Words& words);
    void UseMaterial(const std::string& name);
    bool UseLibrary(const Words& words);
    bool ParseCorner(std::string_view word, Corner& corner) const;
    Vec3 SumNormals() const;
    void AddFaceNormal();
    int FindNotch() const;
    std::vector<uint32_t> CutEars() const;
    void AddFace(Words& words);
    std::shared_ptr<Mesh> MakeMesh(Surface& surface) const;

    const WString path;
    LongList<Vec3> positions, normals, facenormals;
    LongList<Vec2> texcoords;
    Materials materials;
    std::shared_ptr<Material> material;
    LongList<Surface> surfaces;
    std::map<std::pair<const Material*, int>, int> open; // the surfaces of the current object, by material and type
    VertexTable table;
    std::vector<Corner> corners; // of the current face, the last one first
    std::vector<uint32_t> face;  // their vertices
};

bool IsKeyword(std::string_view word, std::string_view lower)
{
    return std::ranges::equal(word, lower, [](char given, char letter) { return (given | 0x20) == letter; });
}

void ObjReader::ReadLine(Words& words)
{
    // The names of materials and files may have a "#".
    if (IsKeyword(words[0], "usemtl") && materials.contains(JoinArguments(words)))
        return UseMaterial(JoinArguments(words));
    if (IsKeyword(words[0], "mtllib") && UseLibrary(words)) return;
    CutComment(words);
    const auto is = [&](std::string_view keyword, size_t arguments)
    { return words.size() > arguments && IsKeyword(words[0], keyword); };
    const auto mirror = [](const Vec3& v) { return Vec3(-v.x, v.y, v.z); };

    if (is("v", 3))
    {
        if (!IsFinite(positions.emplace_back(mirror(ParseVector(words))))) RefuseModel("a position is not finite");
    }
    else if (is("vn", 3))
        normals.push_back(mirror(ParseVector(words)));
    else if (is("vt", 2))
        texcoords.emplace_back(ParseFloat(words[1]), 1 - ParseFloat(words[2]));
    else if (is("f", 2))
        AddFace(words);
    else if (is("o", 0))
        open.clear();
    else if (is("usemtl", 1))
        UseMaterial(JoinArguments(words));
    else if (is("mtllib", 1))
        UseLibrary(words);
}

void ObjReader::UseMaterial(const std::string& name)
{
    material = materials[name];
    if (!material) Print(u"Error: Material \"" + WString(name) + u"\" not found");
}

bool ObjReader::UseLibrary(const Words& words)
{
    material = nullptr;
    if (words.size() < 2) return false;
    bool found = ReadLibrary(path, std::string(GetRest(words, 1)), materials);
    if (!found && words.size() > 2) // several names
        for (size_t i = 1; i < words.size(); i++) found |= ReadLibrary(path, std::string(words[i]), materials);
    return found;
}

/// False when a number lies outside its list. Negative ones count back from the list's end.
bool ObjReader::ParseCorner(std::string_view word, Corner& corner) const
{
    const char *next = word.data(), *const end = next + word.size();
    const auto take = [&](size_t count, int& index)
    {
        const char* const first = next;
        int number = 0;
        if (next != end) next = std::from_chars(next + (*next == '+'), end, number).ptr;
        while (next != end && *next != '/') next++;
        const bool empty = next == first;
        if (next != end) next++;
        if (empty) return true;
        index = number < 0 ? static_cast<int>(count) + number : number - 1;
        return index >= 0 && size_t(index) < count;
    };
    return take(positions.size(), corner.position) && take(texcoords.size(), corner.texcoords) &&
           take(normals.size(), corner.normal) && corner.position != Corner::MISSING;
}

/// The face's normal, as long as the face is large.
Vec3 ObjReader::SumNormals() const
{
    const auto edge = [this](size_t i) { return positions[corners[i].position] - positions[corners[0].position]; };
    Vec3 sum;
    for (size_t i = 2; i < corners.size(); i++) sum += edge(i - 1).Cross(edge(i));
    return sum;
}

/// For corners that have none. Neighbours in one plane share it, and with it their vertices.
void ObjReader::AddFaceNormal()
{
    const Vec3 normal = SumNormals().Normalize();
    if (normal != Vec3() && (facenormals.empty() || normal != facenormals.back())) facenormals.push_back(normal);
    for (Corner& corner : corners)
        if (corner.normal == Corner::MISSING) corner.facenormal = static_cast<int>(facenormals.size()) - 1;
}

/// Positive where three corners of a face turn as the face does.
float GetTurn(const Vec3& a, const Vec3& b, const Vec3& c, const Vec3& normal)
{
    return (b - a).Cross(c - b).Dot(normal);
}

/// A corner at which the face turns the other way, so that triangles might reach beyond it; -1 when there is none.
int ObjReader::FindNotch() const
{
    const Vec3 normal = SumNormals();
    const size_t count = corners.size();
    const auto place = [&](size_t i) -> const Vec3& { return positions[corners[i % count].position]; };
    for (size_t i = 0; i < count; i++)
        if (GetTurn(place(i), place(i + 1), place(i + 2), normal) < 0) return static_cast<int>((i + 1) % count);
    return -1;
}

/// Cuts triangles off that have no other corner in them, until none is left. Gives their vertices.
std::vector<uint32_t> ObjReader::CutEars() const
{
    const Vec3 normal = SumNormals();
    std::vector<size_t> ring(corners.size());
    std::iota(ring.begin(), ring.end(), 0);
    const auto place = [&](size_t i) -> const Vec3& { return positions[corners[ring[i % ring.size()]].position]; };
    const auto isear = [&](size_t i)
    {
        const Vec3 &a = place(i - 1), &b = place(i), &c = place(i + 1);
        const auto lieswithin = [&](size_t other)
        {
            const Vec3& p = positions[corners[other].position];
            return GetTurn(a, b, p, normal) > 0 && GetTurn(b, c, p, normal) > 0 && GetTurn(c, a, p, normal) > 0;
        };
        return GetTurn(a, b, c, normal) >= 0 && std::ranges::none_of(ring, lieswithin);
    };
    std::vector<uint32_t> triangles;
    for (size_t ear = 1; ring.size() > 2; ear = std::min(ear, ring.size()))
    {
        for (size_t tries = ring.size(); tries > 0 && !isear(ear); tries--) // a face that crosses itself may have none
            ear = ear % ring.size() + 1;
        for (const size_t i : { ear + 1, ear - 1, ear }) triangles.push_back(face[ring[i % ring.size()]]);
        ring.erase(ring.begin() + ear % ring.size());
    }
    return triangles;
}

void ObjReader::AddFace(Words& words)
{
    constexpr size_t MOST_EARS = 128; // cutting takes long: a larger face becomes a fan in any case
    words.erase(std::unique(words.begin() + 1, words.end()), words.end()); // some triangles name a corner twice
    if (words.back() == words[1]) words.pop_back();
    const int type = words.size() == 5 ? MESH_QUADS : MESH_TRIANGLES;
    const auto [entry, added] = open.try_emplace({ material.get(), type }, int(surfaces.size()));
    if (added) surfaces.push_back({ type, material });
    Surface& surface = surfaces[entry->second];

    corners.clear();
    for (size_t i = words.size() - 1; i > 0; i--)
        if (Corner corner; ParseCorner(words[i], corner))
            corners.push_back(corner);
        else
            omissions.insert("corners with numbers that name nothing");
    const auto isbare = [](const Corner& corner) { return corner.normal == Corner::MISSING; };
    if (std::ranges::any_of(corners, isbare)) AddFaceNormal();
    face.clear();
    for (const Corner& corner : corners) face.push_back(table.FindOrAdd(corner, entry->second, surface.vertices));

    const auto add = [&](std::initializer_list<uint32_t> primitive)
    {
        for (auto corner = primitive.begin(); corner != primitive.end(); ++corner)
            if (std::find(primitive.begin(), corner, *corner) != corner) return;
        for (const uint32_t corner : primitive) surface.indices.push_back(corner);
    };
    if (type == MESH_QUADS && face.size() == 4)
    {
        // Its two triangles share the first and the third corner, and its normal is that of all but the third.
        if (const int notch = FindNotch(); notch != -1)
            std::rotate(face.begin(), face.begin() + (notch + 3) % 4, face.end());
        add({ face[3], face[2], face[1], face[0] });
    }
    if (type == MESH_TRIANGLES && face.size() > 3 && face.size() <= MOST_EARS && FindNotch() != -1)
    {
        const std::vector<uint32_t> ears = CutEars();
        for (size_t i = 0; i < ears.size(); i += 3) add({ ears[i], ears[i + 1], ears[i + 2] });
        return;
    }
    for (size_t i = 2; type == MESH_TRIANGLES && i < face.size(); i++) add({ face[i], face[0], face[i - 1] });
}

std::shared_ptr<Mesh> ObjReader::MakeMesh(Surface& surface) const
{
    const auto find = []<class T>(const LongList<T>& list, int number)
    { return number == Corner::MISSING ? T() : list[number]; };
    std::vector<Vertex> vertices;
    vertices.reserve(surface.vertices.size());
    for (const Corner& corner : surface.vertices)
        vertices.emplace_back(positions[corner.position],
                              corner.normal == Corner::MISSING ? find(facenormals, corner.facenormal)
                                                               : normals[corner.normal],
                              find(texcoords, corner.texcoords), 1.0f);
    const auto mesh = CreateMesh(surface.type, std::move(vertices), std::move(surface.indices));
    mesh->SetMaterial(surface.material);
    return mesh;
}

std::shared_ptr<Model> ObjReader::Read(Stream& stream)
{
    ForEachLine(stream, [this](Words& words) { ReadLine(words); });
    const auto model = CreateModel(nullptr);
    for (Surface& surface : surfaces)
        if (!surface.indices.empty()) model->AddMesh(MakeMesh(surface)); // else its vertices would count as corners
    return model;
}

}

bool OBJModelLoader::Load(const std::shared_ptr<Stream>& stream, const std::shared_ptr<Object>& asset, int flags)
{
    const auto base = std::dynamic_pointer_cast<ModelBase>(asset);
    if (!base || ExtractExt(stream->path).Lower() != "obj") return false;
    ObjReader reader(stream->path);
    if (!BuildModel(*base, stream->path, [&] { return reader.Read(*stream); })) return false;
    if (!(flags & LOAD_QUIET)) PrintOmissions(stream->path, reader.omissions);
    return true;
}

}
