/*
 * Writes model files to a folder, loads them and makes the result easy to compare. A test puts
 * text or a Document there and gets a model from Load; what the loader reports stays in log until
 * TakeErrors empties it or the destructor finds it. GetColor reduces a texture to one pixel, and
 * GetTriangles flattens a hierarchy into the list that AreAlike compares.
 */
#pragma once

#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/Texture.h"
#include "Models/Model.h"
#include "Tests/Files/Folder.h"
#include "Tests/Gltf/Document.h"
#include "Tests/Support/PrintLog.h"

namespace Corvane
{

using Triangle3 = std::array<Vec3, 3>;

inline const unsigned RED = Rgba(255, 0, 0, 255), GREEN = Rgba(0, 255, 0, 255), BLUE = Rgba(0, 0, 255, 255);

/// Loads and saves models in a folder of its own. A line "Error: " that the test does not take fails it.
class ModelFiles : public FolderTest
{
protected:
    ~ModelFiles() override { EXPECT_THAT(log.GetErrors(), testing::IsEmpty()); }

    // Flags that are passed replace LOAD_QUIET, while LOAD_UNMANAGED is added in either case.
    static std::shared_ptr<Model> Load(const std::string& path, int flags = LOAD_QUIET)
    {
        return LoadModel(nullptr, WString(path), flags | LOAD_UNMANAGED);
    }

    static std::shared_ptr<Model> Load(const Document& document, int flags = LOAD_QUIET)
    {
        Put("model.glb", document.ToGlb());
        return Load("model.glb", flags);
    }

    std::vector<std::string> TakeErrors()
    {
        const std::vector<std::string> errors = log.GetErrors();
        log.Clear();
        return errors;
    }

    /// Cut at every byte, and with every byte changed: it loads, or is refused with one line at the most.
    void Damage(const std::string& bytes, const WString& path)
    {
        const auto attempt = [&](const std::string& damaged)
        {
            const auto model = LoadModel(nullptr, CreateBufferStream(MakeBuffer(damaged), path), LOAD_QUIET);
            // Only a refusal is held to one line. Clearing the log lets each attempt count from
            // zero.
            EXPECT_TRUE(model || log.Count("Cannot read model") <= 1);
            log.Clear();
        };
        for (size_t i = 0; i < bytes.size(); i++)
        {
            attempt(bytes.substr(0, i));
            std::string changed = bytes;
            // A digit becomes another digit, so the number still reads as one: at i = 4 a 7 gives
            // (7 + 1 + 4) % 10 = 2. The step is 1 to 9, so the digit does change. Other bytes have
            // all bits flipped.
            changed[i] =
                std::isdigit(uint8_t(bytes[i])) ? char('0' + (bytes[i] - '0' + 1 + i % 9) % 10) : char(~bytes[i]);
            attempt(changed);
        }
    }

    PrintLog log;
};

inline std::shared_ptr<Pixmap> MakePixmap(unsigned color)
{
    const auto pixmap = CreatePixmap(4, 4);
    pixmap->Fill(color);
    return pixmap;
}

inline unsigned GetColor(const std::shared_ptr<Texture>& texture)
{
    if (!texture) return 0;
    const auto pixmap = texture->mipchain.empty() ? LoadPixmap(texture->path, LOAD_QUIET) : texture->mipchain[0];
    return pixmap->Convert(TEXTURE_RGBA)->ReadPixel(0, 0);
}

/// The faces of a hierarchy in the world, each wound as it is seen.
inline std::vector<Triangle3> GetTriangles(const Entity& entity)
{
    std::vector<Triangle3> triangles;
    const auto model = dynamic_cast<const Model*>(&entity);
    // An entity that is no model adds no faces, but its kids are still visited.
    for (int i = 0; model && i < model->CountMeshes(); i++)
    {
        const Mesh& mesh = *model->GetMesh(i);
        const std::vector<uint32_t> corners = mesh.GetUsableIndices();
        // Quads are stored with the opposite winding to triangles, and a mirroring matrix turns
        // either round. A plain quad gives corners 0 2 1 and 0 3 2, a mirrored one 0 1 2 and 0 2
        // 3.
        const bool turned = (mesh.type == MESH_QUADS) != (entity.matrix.Determinant() < 0);
        for (size_t first = 0; first < corners.size(); first += mesh.type)
        {
            const auto at = [&](int k) { return entity.matrix * mesh.vertices[corners[first + k]].position; };
            for (int k = 2; k < mesh.type; k++) triangles.push_back({ at(0), at(k - !turned), at(k - turned) });
        }
    }
    for (const auto& kid : entity.kids)
        for (const Triangle3& triangle : GetTriangles(*kid)) triangles.push_back(triangle);
    return triangles;
}

/// In any order, and from any corner on, but facing the same way.
inline testing::AssertionResult AreAlike(std::vector<Triangle3> found, const std::vector<Triangle3>& expected,
                                         float tolerance = 1e-3f)
{
    if (found.size() != expected.size())
        return testing::AssertionFailure() << found.size() << " triangles in place of " << expected.size();
    for (const Triangle3& sought : expected)
    {
        const auto matches = [&](const Triangle3& triangle)
        {
            const auto isnear = [&](int k, int shift)
            { return sought[k].DistanceToPoint(triangle[(k + shift) % 3]) <= tolerance; };
            return std::ranges::any_of(std::array{ 0, 1, 2 },
                                       [&](int s) { return isnear(0, s) && isnear(1, s) && isnear(2, s); });
        };
        const auto match = std::ranges::find_if(found, matches);
        if (match == found.end())
            return testing::AssertionFailure() << "none like triangle " << &sought - expected.data();
        // A found triangle answers for one expected triangle only, so duplicates must occur
        // equally often. As the sizes agree, none is left over.
        found.erase(match);
    }
    return testing::AssertionSuccess();
}

}
