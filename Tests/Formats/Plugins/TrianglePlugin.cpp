// A model format in a few lines: "TRI" and the three corners of a triangle.
#include "PluginSDK/Gmf.h"
#include "PluginSDK/Plugin.h"

#include <cstdio>

int PluginSDK::GetPluginInfo(char* buffer, int capacity)
{
    return std::snprintf(buffer, capacity + 1,
                         R"({"plugin": {"title": "Dreiecke für alle", "description": "One at a time",
                                                   "loadModelExtensions": [{"extension": "tri,triangle"}]}})");
}

void* PluginSDK::LoadModel(void*, void* data, uint64_t size, const char16_t*, uint64_t* resultsize)
{
    // The copy ends in a null character, which sscanf needs and the bytes in data need not have.
    const std::string text(static_cast<char*>(data), size);
    GMFMesh mesh{ .vertices = std::vector<GMFVertex>(3), .indices = { 0, 1, 2 } };
    float *a = mesh.vertices[0].position, *b = mesh.vertices[1].position, *c = mesh.vertices[2].position;
    // Six numbers give x and y of the corners; with fewer the answer is null before a file is
    // built.
    if (std::sscanf(text.c_str(), "TRI %f %f %f %f %f %f", a, a + 1, b, b + 1, c, c + 1) != 6) return nullptr;

    GMFFile file;
    file.meshes = { mesh };
    file.nodes = { { .type = GMFNode::MESH, .lods = { { 1 } } } };
    // The returned pointer leads into this writer, so it has to outlive the call. The next load
    // replaces its contents, and the old bytes must no longer be used then.
    static MemWriter result;
    file.Write(result = MemWriter());
    *resultsize = result.GetSize();
    return const_cast<char*>(result.GetData());
}
