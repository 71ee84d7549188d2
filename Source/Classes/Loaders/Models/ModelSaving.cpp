/*
 * Wraps the writing of a model so that every format reports failure and loss alike. SaveGuarded
 * runs the writer and turns a std::exception or a false into an error line; after a success a
 * Survey walks the hierarchy. The walk goes from entity to model to mesh and gathers feature names
 * in one set, which is printed at the end.
 */
#include "Loaders/Models/ModelSaving.h"

#include "Brushes/Brush.h"
#include "Core/Asset.h"
#include "Entities/Cameras/Camera.h"
#include "Entities/Lights/Decal.h"
#include "Entities/Lights/Light.h"
#include "Entities/Sprites/ParticleEmitter.h"
#include "Entities/Sprites/Sprite.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Loaders/Models/ExportFiles.h"
#include "Loaders/Models/ModelLoading.h"
#include "Models/Animation/Skeleton.h"
#include "Models/Model.h"
#include "Terrain/Terrain.h"

#include <algorithm>

namespace Corvane::Core
{

namespace
{

/// Collects what a hierarchy has and a format does not keep.
class Survey
{
public:
    explicit Survey(ModelFormat format) : format(format) {}

    void Add(const Entity& entity);

    std::set<std::string> omissions;

private:
    void Add(const Model& model);
    void Add(const Mesh& mesh);

    /// `keepers` are the formats that have a place for it.
    void Note(bool present, const char* feature, unsigned keepers)
    {
        // Formats are single bits, so keepers can name several: points have 2 | 8 = 10, which
        // shares no bit with FORMAT_OBJ (4) and is noted, but does with FORMAT_MDL (2). With 0 no
        // format keeps the feature. The set holds a name once, however many entities have it.
        if (present && !(keepers & format)) omissions.insert(feature);
    }

    const ModelFormat format;
};

void Survey::Add(const Entity& entity)
{
    Note(dynamic_cast<const Brush*>(&entity), "brushes", FORMAT_GLTF);
    Note(dynamic_cast<const Light*>(&entity), "lights", 0);
    Note(dynamic_cast<const Camera*>(&entity), "cameras", 0);
    Note(dynamic_cast<const Decal*>(&entity), "decals", 0);
    Note(dynamic_cast<const ParticleEmitter*>(&entity), "particles", 0);
    Note(dynamic_cast<const Sprite*>(&entity), "sprites", 0);
    Note(dynamic_cast<const Terrain*>(&entity), "terrains", 0);
    Note(!entity.components.empty(), "components", 0);
    if (const auto model = dynamic_cast<const Model*>(&entity)) Add(*model);
    // Each kid arrives as an Entity, so this calls the general overload again, and models further
    // down are found by their dynamic type.
    for (const Entity* kid : GetExportedKids(entity)) Add(*kid);
}

void Survey::Add(const Model& model)
{
    const Skeleton* const skeleton = model.skeleton.get();
    Note(skeleton && skeleton->CountBones() > 0, "bones", FORMAT_MDL);
    Note(skeleton && skeleton->CountAnimations() > 0, "animations", FORMAT_MDL);
    // A single level is no loss, so only a second one counts.
    Note(model.lods.size() > 1, "further levels of detail", FORMAT_MDL | FORMAT_PLUGIN);
    for (const auto& lod : model.lods)
        for (const auto& mesh : lod->meshes) Add(*mesh);
}

void Survey::Add(const Mesh& mesh)
{
    Note(mesh.type == MESH_POINTS, "points", FORMAT_MDL | FORMAT_PLUGIN);
    Note(mesh.type == MESH_LINES, "lines", FORMAT_MDL | FORMAT_PLUGIN);
    // The first material is skipped, which needs a list of at least one entry. Used as the test,
    // std::identity yields the pointer itself, so empty slots do not count.
    Note(std::any_of(mesh.materials.begin() + 1, mesh.materials.end(), std::identity()), "second materials", 0);
    if (format & (FORMAT_MDL | FORMAT_PLUGIN)) return; // which keep whole vertices
    const auto mapstwice = [](const Vertex& vertex) { return vertex.texcoords.z != 0 || vertex.texcoords.w != 0; };
    // White counts as uncolored: one vertex of another color is enough for a note.
    const auto iscolored = [](const Vertex& vertex) { return vertex.color != Vec4(1, 1, 1, 1); };
    Note(std::ranges::any_of(mesh.vertices, mapstwice), "second texture coordinates", 0);
    Note(std::ranges::any_of(mesh.vertices, iscolored), "vertex colors", 0);
}

}

void WarnOfOmissions(const Entity& model, const WString& path, ModelFormat format, int flags)
{
    // Tested before the survey, which may look through all vertices of the hierarchy.
    if (flags & SAVE_QUIET) return;
    Survey survey(format);
    survey.Add(model);
    PrintOmissions(path, survey.omissions);
}

bool SaveGuarded(const Entity& model, const WString& path, ModelFormat format, int flags,
                 const std::function<bool()>& write)
{
    try
    {
        // Throwing here sends a plain false down the same path as the writer's own exceptions.
        if (!write()) RefuseModel("its files cannot be written");
    }
    catch (const std::exception& error)
    {
        if (!(flags & SAVE_QUIET))
            Print(u"Error: Cannot save model " + DescribeModelFile(path) + u": " + error.what() + u".");
        return false;
    }
    // Outside the try block, so that an exception from the survey is not reported as a failed
    // save.
    WarnOfOmissions(model, path, format, flags);
    return true;
}

}
