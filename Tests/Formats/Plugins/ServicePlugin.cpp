// Offers every service. The environment holds its description, so that one library can play many.
#include "PluginSDK/Plugin.h"
#include "PluginSDK/Texture.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <cstdlib>
#include <cstring>
#include <deque>
#include <filesystem>
#include <fstream>
#include <map>
#include <set>
#include <thread>
#include <vector>

namespace
{

std::atomic<int> opened = 0, mostopened = 0; // contexts and packages

// Owns the results of one call. The pointers it hands out hold until FreeContext.
struct Context
{
    void* Return(std::string bytes, uint64_t* size)
    {
        *size = bytes.size();
        return blocks.emplace_back(std::move(bytes)).data();
    }

    // A deque, as growing a vector would move short strings, whose characters lie inside them, and
    // break pointers already returned.
    std::deque<std::string> blocks;
};

// An open package. Its handle is its address, good until FreePackage.
struct Archive
{
    std::map<std::u16string, std::string> files;
    // Names from the last ListFiles or LoadDir, for GetLoadedFile to index.
    std::vector<std::u16string> list;
};

Archive& GetArchive(uint64_t handle)
{
    return *reinterpret_cast<Archive*>(handle);
}

// Copies the record's memory as it is, so T must be trivially copyable.
template<class T>
std::string ToBytes(const T& record)
{
    return { reinterpret_cast<const char*>(&record), sizeof record };
}

/// What follows "ECHO" comes back as it is.
void* Echo(void* context, void* data, uint64_t size, uint64_t* resultsize)
{
    const std::string_view file(static_cast<char*>(data), size);
    if (!file.starts_with("ECHO")) return nullptr;
    // ECHOECHO comes back whole, so that the engine receives its own input again.
    return static_cast<Context*>(context)->Return(std::string(file.substr(file.starts_with("ECHOECHO") ? 0 : 4)),
                                                  resultsize);
}

}

extern "C" int CountOpened()
{
    return opened;
}

extern "C" int CountMostOpened()
{
    return mostopened;
}

int PluginSDK::GetPluginInfo(char* buffer, int capacity)
{
    const std::string_view text = std::getenv("PLUGIN_INFO");
    // Copies no more than fits and adds no zero. The full length is returned, so a caller can tell
    // that its buffer was too short. A text of length-5 returns -5 instead.
    text.copy(buffer, capacity);
    return text.starts_with("length") ? std::atoi(text.data() + 6) : static_cast<int>(text.size());
}

void* PluginSDK::CreateContext()
{
    mostopened = std::max<int>(mostopened, ++opened);
    // Gives other threads a chance to open a context while this one counts, so that overlapping
    // calls show in mostopened.
    std::this_thread::yield();
    return new Context;
}

void PluginSDK::FreeContext(void* context)
{
    opened--;
    delete static_cast<Context*>(context);
}

void* PluginSDK::LoadModel(void* context, void* data, uint64_t size, const char16_t*, uint64_t* resultsize)
{
    return Echo(context, data, size, resultsize);
}

void* PluginSDK::LoadMaterial(void* context, void* data, uint64_t size, const char16_t*, uint64_t* resultsize)
{
    return Echo(context, data, size, resultsize);
}

/// "CUBE" is one of 8 x 8 with all levels, whose bytes are 10 times the level plus the face. "CUBE?" lies about a size.
void* PluginSDK::LoadTexture(void* context, void* data, uint64_t size, const char16_t*, uint64_t* resultsize)
{
    const std::string_view file(static_cast<char*>(data), size);
    if (!file.starts_with("CUBE")) return Echo(context, data, size, resultsize);
    Context& memory = *static_cast<Context*>(context);
    std::string result =
        ToBytes(TextureHeader{ .width = 8, .height = 8, .format = 37, .mipmaps = 4, .faces = 6, .type = 4 });
    // Level 0 of the six faces comes first, then level 1 and so on, which makes 24 records behind
    // the header.
    for (int level = 0; level < 4; level++)
    {
        for (int face = 0; face < 6; face++)
        {
            // Four bytes per pixel make 256, 64, 16 and 4 bytes for the levels. The size stays in
            // resultsize for the record below, until the final Return overwrites it.
            void* const pixels = memory.Return(std::string(256 >> 2 * level, char(10 * level + face)), resultsize);
            result +=
                ToBytes(TextureLevel{ .size = uint32_t(*resultsize + (file == "CUBE?")), .pixels = uint64_t(pixels) });
        }
    }
    return memory.Return(result, resultsize);
}

/// Writes what its own `LoadModel` reads, or the text for a path that ends in "text".
void* PluginSDK::SaveModel(void* context, const char* text, uint64_t textsize, void* data, uint64_t size,
                           const char16_t* path, uint64_t* resultsize, int)
{
    const std::u16string_view name = path;
    if (name.ends_with(u"nothing")) return nullptr;
    const std::string file =
        name.ends_with(u"text") ? std::string(text, textsize) : "ECHO" + std::string(static_cast<char*>(data), size);
    return static_cast<Context*>(context)->Return(file, resultsize);
}

void* PluginSDK::SaveTexture(void* context, const char16_t* extension, int type, int width, int height, int format,
                             void**, int* imagesizes, int imagecount, int quality, uint64_t* resultsize, int flags)
{
    std::string line = std::filesystem::path(extension);
    // Needs at least one image, as the last one's size is read.
    for (const int number : { type, width, height, format, imagecount, imagesizes[imagecount - 1], quality, flags })
        line += " " + std::to_string(number);
    return static_cast<Context*>(context)->Return(line, resultsize);
}

/// From RGBA to BC7, by repeating the first byte.
int PluginSDK::ConvertPixmap(int, int, int sourceformat, void* source, uint64_t, int format, void* destination,
                             uint64_t destinationsize)
{
    if (sourceformat != 37 || format != 145) return 0;
    // With a null destination it only answers whether it can convert.
    if (destination) std::memset(destination, *static_cast<char*>(source), destinationsize);
    return 1;
}

int PluginSDK::FilterMesh(void* context, const char* name, void*, void** vertices, int* vertexcount, uint32_t** indices,
                          int* indexcount, int corners)
{
    // The first vertex is changed whatever the outcome, so a caller that must keep its mesh on
    // failure has to pass a copy.
    const std::string_view filter = name;
    *static_cast<float*>(*vertices) = 9;
    uint64_t size = 0;
    // For triangles the first three entries count: 2, 1, 0, or 2, 1, 1000 for stray, which points
    // beyond the vertices.
    const std::array<uint32_t, 8> own = { 2, 1, filter == "stray" ? 1000u : 0u };
    *indices = static_cast<uint32_t*>(static_cast<Context*>(context)->Return(ToBytes(own), &size));
    *indexcount = corners;
    *vertexcount = filter == "overlong" ? *vertexcount + 1 : 3;
    return filter != "failing";
}

/// The line "PAK", then lines of a path and its content.
int PluginSDK::PackageValid(const char16_t* path)
{
    std::string line;
    return std::getline(std::ifstream(std::filesystem::path(path)), line) && line == "PAK";
}

uint64_t PluginSDK::LoadPackage(const char16_t* path)
{
    auto* const archive = new Archive;
    std::ifstream file{ std::filesystem::path(path) };
    std::string name, content;
    // The first word, PAK, is skipped. Then words are read in pairs, so neither a path nor its
    // content may hold spaces.
    for (file >> name; file >> name >> content;) archive->files[{ name.begin(), name.end() }] = content;
    opened++;
    return reinterpret_cast<uint64_t>(archive);
}

void PluginSDK::FreePackage(uint64_t package)
{
    opened--;
    delete &GetArchive(package);
}

int PluginSDK::FileType(uint64_t package, const char16_t* path)
{
    // 1 is a file, 2 a folder with something in it, 0 neither. Asking about a folder refills the
    // list.
    return GetArchive(package).files.contains(path) ? 1 : LoadDir(package, path, 3) > 0 ? 2 : 0;
}

int PluginSDK::FileSize(uint64_t package, const char16_t* path)
{
    // Looking up an unknown path adds it as an empty file and gives 0.
    return static_cast<int>(GetArchive(package).files[path].size());
}

int PluginSDK::ReadStream(uint64_t package, const char16_t* path, void* data, uint64_t size)
{
    const std::string& content = GetArchive(package).files[path];
    // The copy returns the smaller of both lengths, so content shorter than the size asked for
    // counts as failure.
    return content != "unreadable" && content.copy(static_cast<char*>(data), size) == size;
}

int PluginSDK::WriteStream(uint64_t package, const char16_t* path, void* data, uint64_t size)
{
    // Only the archive in memory changes, so the new content is lost when the package is freed.
    GetArchive(package).files[path].assign(static_cast<char*>(data), size);
    return 1;
}

int PluginSDK::ListFiles(uint64_t package)
{
    Archive& archive = GetArchive(package);
    archive.list.clear();
    for (const auto& file : archive.files) archive.list.push_back(file.first);
    return static_cast<int>(archive.list.size());
}

int PluginSDK::LoadDir(uint64_t package, const char16_t* path, int)
{
    Archive& archive = GetArchive(package);
    // The slash keeps Data from matching Database/x. An empty path lists the top.
    const std::u16string folder = *path ? path + std::u16string(u"/") : u"";
    std::set<std::u16string> names;
    // Keeps the part up to the next slash, so Data/sub/x gives sub for Data, and the set merges
    // repeated folders.
    for (const auto& [name, content] : archive.files)
        if (name.starts_with(folder))
            names.insert(name.substr(0, name.find(u'/', folder.size())).substr(folder.size()));
    archive.list.assign(names.begin(), names.end());
    return static_cast<int>(names.size());
}

const char16_t* PluginSDK::GetLoadedFile(uint64_t package, int index)
{
    // The pointer holds until the list is refilled or the package freed. The index must be below
    // the count that the last listing returned.
    return GetArchive(package).list[index].c_str();
}
