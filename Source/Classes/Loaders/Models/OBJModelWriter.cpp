/*
 * Turns a collapsed instance of a model into the text of an OBJ file and of its MTL library.
 * ObjWriter::Write drives the work: it checks positions and reserves textures, gives each distinct
 * material a name, adds the library to the ExportFiles, then writes the meshes one after another.
 * The names must be chosen before any mesh is written, since AddMesh looks them up and takes an
 * empty map to mean that there is no library. Commit comes last, once both texts have been added.
 */
#include "Loaders/Models/OBJModelWriter.h"

#include "Files/Path.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Loaders/Loader.h"
#include "Loaders/Models/ExportFiles.h"
#include "Loaders/Models/ModelLoading.h"
#include "Loaders/Models/ModelSaving.h"
#include "Math/Math.h"
#include "Models/Model.h"

#include <algorithm>
#include <charconv>
#include <set>

namespace Corvane::Core
{

namespace
{

// Meshes without a material use this name, so the set of taken names starts with it: a material
// called "default" is written as "default2".
constexpr std::string_view DEFAULT_MATERIAL = "default";
constexpr std::pair<int, const char*> TEXTURE_KEYWORDS[] = { { SLOT_BASE, "map_Kd" }, { SLOT_NORMAL, "map_Kn" } };

/// The lines of an OBJ or MTL file.
struct Text
{
    void AddLine(std::string_view keyword, std::string_view argument)
    {
        bytes.append(keyword).append(" ").append(argument).append("\r\n");
    }

    void AddNumbers(std::string_view keyword, std::initializer_list<float> numbers)
    {
        bytes.append(keyword);
        for (const float number : numbers)
        {
            // The space stays in front as the separator and to_chars writes behind it, with a
            // decimal point in any locale. Six significant digits turn 1/3 into " 0.333333".
            char digits[32] = " ";
            bytes.append(digits,
                         std::to_chars(digits + 1, std::end(digits), number, std::chars_format::general, 6).ptr);
        }
        bytes.append("\r\n");
    }

    /// Position, texture coordinates and normal of a corner have the same number.
    void AddFace(std::span<const uint32_t> corners, uint64_t firstvertex)
    {
        bytes += 'f';
        for (const uint32_t corner : corners)
        {
            // Twenty digits are the most that a 64-bit number needs.
            char digits[24];
            char* const end = std::to_chars(digits, std::end(digits), firstvertex + corner).ptr;
            for (const char separator : { ' ', '/', '/' }) bytes.append(1, separator).append(digits, end);
        }
        bytes.append("\r\n");
    }

    std::string bytes = "# Exported from Corvane\r\n# https://corvane.example\n\r\n";
};

/// Under another name, such as ".profile", a copy could come to life where it lands.
bool HasPictureName(const WString& path)
{
    const WString extension = ExtractExt(path).Lower();
    return std::ranges::any_of(GameEngine::Get()->textureloaders, [&](const std::shared_ptr<Loader>& loader)
                               { return std::ranges::count(loader->extensions, extension) > 0; });
}

std::string RemoveBlanks(const WString& text)
{
    std::string name = text.ToUtf8();
    // White space would end a name early in these formats. The bytes of a multi-byte UTF-8
    // character all lie outside both tests, so none is cut apart.
    std::erase_if(name, [](char character) { return character == ' ' || (character >= '\t' && character <= '\r'); });
    return name;
}

class ObjWriter
{
public:
    explicit ObjWriter(const WString& path) : path(path), files(path) {}

    bool Write(const std::vector<std::shared_ptr<Mesh>>& meshes);

private:
    std::string ChooseName(const Material& material);
    void AddMaterial(const Material& material);
    void AddMesh(const Mesh& mesh, int number);

    const WString path;
    ExportFiles files;
    Text geometry, library;
    std::map<const Material*, std::string> names;
    std::set<std::string> taken{ std::string(DEFAULT_MATERIAL) };
    // OBJ counts vertices from 1 and through the whole file, not per object.
    uint64_t firstvertex = 1;
};

// Tries the material's name, then that of its file, then a number. A second "Wood" cannot enter
// the set of taken names and becomes "Wood2", a third "Wood3"; the loop ends with the first name
// that the set accepts.
std::string ObjWriter::ChooseName(const Material& material)
{
    std::string stem = RemoveBlanks(material.name);
    if (stem.empty()) stem = RemoveBlanks(StripAll(material.path));
    if (stem.empty()) stem = "material" + std::to_string(names.size() + 1);
    std::string name = stem;
    for (int number = 2; !taken.insert(name).second; number++) name = stem + std::to_string(number);
    return name;
}

void ObjWriter::AddMaterial(const Material& material)
{
    const std::string name = ChooseName(material);
    names[&material] = name;
    library.AddLine("newmtl", name);
    const Vec4 color = material.GetColor();
    if (color.xyz() != Vec3(1)) library.AddNumbers("Kd", { color.x, color.y, color.z });
    if (color.w != 1 && material.GetTransparent()) library.AddNumbers("d", { color.w });

    for (const auto& [slot, keyword] : TEXTURE_KEYWORDS)
    {
        if (const auto lost = material.losttextures.find(slot); lost != material.losttextures.end())
            library.AddLine(keyword, files.GetName(lost->second.path).ToUtf8());
        const Texture* const texture = material.textures[slot].get();
        if (!texture) continue;
        const WString own = GetOwnFile(*texture);
        const bool copied = HasPictureName(own);
        WString file = copied ? files.AddCopy(*texture) : files.AddImage(*texture, slot);
        // Without a copy the line still names the texture's own file, but an image that could not
        // be added gets no line.
        if (file.empty() && copied) file = files.GetName(own);
        if (!file.empty()) library.AddLine(keyword, file.ToUtf8());
    }
}

void ObjWriter::AddMesh(const Mesh& mesh, int number)
{
    geometry.AddLine("o", "Mesh" + std::to_string(number));
    if (!names.empty())
        geometry.AddLine("usemtl", mesh.materials[0] ? names[mesh.materials[0].get()] : DEFAULT_MATERIAL);
    // Mirrors the x axis. Subtracting from 0 instead of negating keeps a zero from being written
    // as "-0".
    for (const Vertex& v : mesh.vertices) geometry.AddNumbers("v", { 0 - v.position.x, v.position.y, v.position.z });
    for (const Vertex& v : mesh.vertices) geometry.AddNumbers("vn", { 0 - v.normal.x, v.normal.y, v.normal.z });
    // The second coordinate runs the other way in OBJ: 0.25 becomes 0.75.
    for (const Vertex& v : mesh.vertices) geometry.AddNumbers("vt", { v.texcoords.x, 1 - v.texcoords.y });

    Mesh::Corners corners;
    // The type doubles as the number of corners. Types below triangles get their vertices written
    // but no faces.
    for (int primitive = 0; mesh.type >= MESH_TRIANGLES && primitive < mesh.CountPrimitives(); primitive++)
    {
        if (!mesh.GetCorners(primitive, corners)) continue;
        // Mirroring turns a triangle inside out, so its order is reversed: 0 1 2 becomes 2 1 0.
        if (mesh.type == MESH_TRIANGLES) std::swap(corners[0], corners[2]); // quads run the other way already
        geometry.AddFace(std::span(corners).first(mesh.type), firstvertex);
    }
    // Counts the vertices written above, used or not: after a first mesh of 24, corner 0 of the
    // next one is written as 25/25/25.
    firstvertex += mesh.vertices.size();
}

bool ObjWriter::Write(const std::vector<std::shared_ptr<Mesh>>& meshes)
{
    const auto isfinite = [](const Vertex& vertex) { return IsFinite(vertex.position); };
    // Runs over all meshes before the first material is written, so the textures of both slots are
    // reserved before any of them is added.
    for (const auto& mesh : meshes)
    {
        if (!std::ranges::all_of(mesh->vertices, isfinite)) RefuseModel("a position is not finite");
        for (const auto& [slot, keyword] : TEXTURE_KEYWORDS)
            if (const auto& material = mesh->materials[0]; material && material->textures[slot])
                files.Reserve(*material->textures[slot]);
    }

    library.AddLine("newmtl", DEFAULT_MATERIAL);
    for (const auto& mesh : meshes)
        if (mesh->materials[0] && !names.contains(mesh->materials[0].get())) AddMaterial(*mesh->materials[0]);
    if (!names.empty())
    {
        const WString name = StripAll(path) + u".mtl";
        geometry.AddLine("mtllib", name.ToUtf8());
        if (!files.Add(name, { library.bytes })) return false;
    }

    int number = 0;
    for (const auto& mesh : meshes) AddMesh(*mesh, ++number);
    return files.Add(StripDir(path), { geometry.bytes }) && files.Commit();
}

}

bool SaveObjFile(Model& model, const WString& path, int flags)
{
    const auto write = [&]
    {
        // Collapse changes what it is called on, so it works on an instance and the caller's model
        // keeps its hierarchy.
        const auto copy = std::static_pointer_cast<Model>(model.Instantiate(nullptr, true, false));
        copy->Collapse();
        return ObjWriter(path).Write(copy->lods[0]->meshes);
    };
    return SaveGuarded(model, path, FORMAT_OBJ, flags, write);
}

}
