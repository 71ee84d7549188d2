/*
 * Saves a model by handing a plug-in two descriptions of it: JSON text from Save and a binary GMF
 * block. SaveModelWithPlugin picks the plug-in, fills both from the same object, so that they
 * agree, and writes what comes back. FillGmf walks the hierarchy with a stack of its own, and
 * GmfFiller appends nodes, meshes and materials to three lists whose entries refer to each other
 * by number. Numbers start at 1, which leaves 0 for a missing parent or material.
 */
#include "Loaders/Models/PluginModelWriter.h"

#include "Core/GameEngine.h"
#include "Files/Buffer.h"
#include "Files/JsonFields.h"
#include "Files/Path.h"
#include "Files/System.h"
#include "Graphics/Materials/Material.h"
#include "Loaders/Models/ExportFiles.h"
#include "Loaders/Models/ModelSaving.h"
#include "Loaders/Plugin.h"
#include "Models/Model.h"
#include "PluginSDK/Gmf.h"

#include <unordered_map>

namespace Corvane::Core
{

namespace
{

using nlohmann::json;
using PluginSDK::GMFFile;
using PluginSDK::GMFNode;

std::string ToText(const json& value)
{
    // Invalid UTF-8 is replaced; by default dump would throw on it.
    return value.dump(-1, ' ', false, json::error_handler_t::replace);
}

template<class T, size_t N, class... Values>
void Assign(T (&numbers)[N], Values... values)
{
    static_assert(sizeof...(values) == N);
    std::ranges::copy(std::array<T, N>{ values... }, numbers);
}

/// Each function returns the record's number.
struct GmfFiller
{
    int AddMaterial(const Material* material);
    int AddMesh(const Mesh& mesh);
    int AddNode(const Entity& entity, int parent);

    GMFFile& file;
    // Meshes and materials share this map, as their addresses differ, but each kind counts in its
    // own list.
    std::unordered_map<const Object*, int> numbers = {};
};

int GmfFiller::AddMaterial(const Material* material)
{
    if (!material) return 0;
    if (const auto known = numbers.find(material); known != numbers.end()) return known->second;
    PluginSDK::GMFMaterial& record = file.materials.emplace_back();
    // A material without a path has no file to point to, so its JSON goes into the record itself.
    if (material->path.empty())
    {
        json root;
        material->SaveJson(root["material"], nullptr, SAVE_DEFAULT, WString());
        record.data = ToText(root);
    }
    else
        record.path = RelativePath(material->path);
    return numbers[material] = static_cast<int>(file.materials.size());
}

int GmfFiller::AddMesh(const Mesh& mesh)
{
    if (const auto known = numbers.find(&mesh); known != numbers.end()) return known->second;
    PluginSDK::GMFMesh& record = file.meshes.emplace_back();
    record.type = mesh.type;
    // Appends to another list, so the reference to the record stays valid; adding a mesh at this
    // point could move it.
    record.material = AddMaterial(mesh.materials[0].get());
    static_assert(sizeof record.bounds == sizeof mesh.bounds);
    std::memcpy(record.bounds, &mesh.bounds, sizeof record.bounds);
    record.vertices.resize(mesh.vertices.size());
    // Takes the first sizeof(GMFVertex) bytes of each vertex, so Vertex must begin with the
    // members of GMFVertex in the same layout.
    for (size_t i = 0; i < mesh.vertices.size(); i++)
        std::memcpy(static_cast<void*>(&record.vertices[i]), &mesh.vertices[i], sizeof(PluginSDK::GMFVertex));
    record.indices = mesh.GetUsableIndices();
    return numbers[&mesh] = static_cast<int>(file.meshes.size());
}

int GmfFiller::AddNode(const Entity& entity, int parent)
{
    GMFNode& record = file.nodes.emplace_back();
    record.parent = parent;
    record.flags = GMFNode::POSITION | GMFNode::QUATERNION | GMFNode::SCALE;
    record.name = entity.name;
    Assign(record.position, entity.position.x, entity.position.y, entity.position.z);
    Assign(record.quaternion, entity.quaternion.x, entity.quaternion.y, entity.quaternion.z, entity.quaternion.w);
    Assign(record.scale, entity.scale.x, entity.scale.y, entity.scale.z);
    Assign(record.color, entity.color.x, entity.color.y, entity.color.z, entity.color.w);
    if (const auto model = dynamic_cast<const Model*>(&entity))
    {
        // A level without meshes still gets its entry, so that level numbers match those of the
        // model.
        for (const auto& lod : model->lods)
        {
            std::vector<int32_t>& meshes = record.lods.emplace_back();
            for (const auto& mesh : lod->meshes) meshes.push_back(AddMesh(*mesh));
            if (!meshes.empty()) record.type = GMFNode::MESH;
        }
    }
    return static_cast<int>(file.nodes.size());
}

std::shared_ptr<Model> MakeCollapsedInstance(Model& model)
{
    const auto instance = std::static_pointer_cast<Model>(model.Instantiate(nullptr, true, false));
    instance->Collapse();
    return instance;
}

}

void FillGmf(GMFFile& file, const Entity& model)
{
    GmfFiller filler{ file };
    std::vector<std::pair<const Entity*, int>> waiting{ { &model, 0 } }; // each with the number of its parent
    while (!waiting.empty())
    {
        // A copy, since pop_back destroys the entry.
        const auto [entity, parent] = waiting.back();
        waiting.pop_back();
        const int number = filler.AddNode(*entity, parent);
        const std::vector<Entity*> kids = GetExportedKids(*entity);
        // Pushed last to first, so that the first kid is popped next. A root with kids A and B,
        // where A has a kid C, gives root 1, A 2, C 3 and B 4, with the parents 0, 1, 2 and 1.
        for (auto kid = kids.rbegin(); kid != kids.rend(); ++kid) waiting.emplace_back(*kid, number);
    }
}

bool SaveModelWithPlugin(const std::shared_ptr<Model>& model, const WString& path, int flags,
                         const std::shared_ptr<Object>& extra)
{
    const auto fail = [&](const WString& line)
    {
        if (!(flags & SAVE_QUIET)) Print(line);
        return false;
    };
    const WString extension = ExtractExt(path).Lower();
    // This list shares ownership of the plug-ins, so the chosen one cannot go away during the
    // save.
    const auto plugins = GameEngine::Get()->GetPlugins();
    const auto found =
        std::ranges::find_if(plugins, [&](const auto& plugin) { return plugin->CanSaveModel(extension); });
    if (found == plugins.end()) return fail(u"Error: No plugin found for file extension " + extension + u".");
    Plugin& plugin = **found;

    // Only a JSON true asks for the merged instance; the text "true" or a number does not.
    const auto saved =
        GetMember(plugin.GetInfo(), "collapseSavedModels") == true ? MakeCollapsedInstance(*model) : model;
    json object = json::object();
    if (!saved->Save(object, nullptr, nullptr, flags, extra)) return false;
    GMFFile file;
    FillGmf(file, *saved);
    PluginSDK::MemWriter data;
    file.Write(data);

    // Runs inside SaveModel, while the plug-in's bytes still exist.
    const auto write = [&](std::span<const char> bytes)
    {
        return CreateStaticBuffer(const_cast<char*>(bytes.data()), bytes.size())->Save(path) ||
               fail(u"Error: Failed to write file " + QuotePath(path) + u".");
    };
    const auto written = plugin.SaveModel(ToText(object), { data.GetData(), data.GetSize() }, path, flags, write);
    // Three outcomes: no value means that the plug-in gave no bytes, false that the writing failed
    // and has already been reported, true that the file is written.
    if (!written) return fail(u"Error: The plugin makes no file of model " + QuotePath(path) + u".");
    if (*written) WarnOfOmissions(*saved, path, FORMAT_PLUGIN, flags);
    return *written;
}

}
