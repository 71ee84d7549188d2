/*
 * Decides whether a stream holds glTF, keeps its bytes and serves the data behind the document.
 * Accept parses plain text at once; Open must follow, since it splits a binary container into
 * chunks and refuses unfit versions and extensions. After that GetAccessor goes from accessor to
 * view to buffer, loading outside buffers on first use. Accessors over a view point straight into
 * bytes that the File owns, so they must not outlive it. Running totals over the whole file limit
 * how much a small file can claim.
 */
#include "Loaders/Models/Gltf/GltfFile.h"

#include "Core/Asset.h"
#include "Core/Base64.h"
#include "Files/Buffer.h"
#include "Files/Json.h"
#include "Files/Path.h"
#include "Files/Stream.h"
#include "Files/System.h"
#include "PluginSDK/Memory.h"

#include <charconv>

namespace Corvane::Gltf
{

namespace
{

using namespace std::string_view_literals;

constexpr std::string_view BYTE_ORDER_MARK = "\xEF\xBB\xBF", BLANKS = " \t\r\n";
// Also the allowance that Charge grants whatever the file's size. GetAccessor holds the sum over
// all accessors without a view to it, not each one alone.
constexpr uint64_t MOST_UNBACKED = 1 << 24; // they cost the file no bytes
// Counted in elements per byte: a file of 1,000,000 bytes without side buffers may copy 16,777,216
// + 8,000,000 = 24,777,216 elements.
constexpr uint64_t MOST_USES_OF_A_BYTE = 8;

constexpr std::string_view READ_EXTENSIONS[] = { DRACO_EXTENSION, "KHR_mesh_quantization", TRANSFORM_EXTENSION,
                                                 DDS_EXTENSION,   BASIS_EXTENSION,         DISPLACEMENT_EXTENSION };

constexpr std::pair<std::string_view, int> WIDTHS[] = {
    { "SCALAR", 1 }, { "VEC2", 2 }, { "VEC3", 3 }, { "VEC4", 4 }, { "MAT4", 16 }
};

bool StartsLikeObject(Stream& stream)
{
    // The position is put back at the end, as Accept still has to take the text from its start.
    const uint64_t start = stream.GetPosition();
    if (Core::StartsWith(stream, BYTE_ORDER_MARK)) stream.Seek(start + BYTE_ORDER_MARK.size());
    // Starting with a blank gets the loop going; an empty or all-blank stream leaves a blank here
    // and so gives false.
    char first = ' ';
    while (BLANKS.find(first) != BLANKS.npos && !stream.Eof()) first = static_cast<char>(stream.ReadByte());
    stream.Seek(start);
    return first == '{';
}

/// Null when it is broken. Some programs pad their text with zeros.
json Parse(std::string_view text)
{
    if (text.starts_with(BYTE_ORDER_MARK)) text.remove_prefix(BYTE_ORDER_MARK.size());
    // For text of nothing but zeros find_last_not_of gives npos, and npos + 1 wraps to 0, so an
    // empty string is parsed.
    return ParseJson(std::string(text.substr(0, text.find_last_not_of('\0') + 1)));
}

std::string DecodePercents(std::string_view text)
{
    std::string decoded;
    for (size_t i = 0; i < text.size(); i++)
    {
        const char* const digits = text.data() + i + 1;
        uint8_t value = 0;
        // An escape needs two hexadecimal digits inside the text: "a%20b" becomes "a b", while
        // "50%" and "%2G" stay as they are.
        const bool escape =
            text[i] == '%' && i + 2 < text.size() && std::from_chars(digits, digits + 2, value, 16).ptr == digits + 2;
        decoded += escape ? static_cast<char>(value) : text[i];
        if (escape) i += 2;
    }
    return decoded;
}

bool Exists(const WString& path)
{
    return !path.empty() && (IsUrl(path) ? ReadFile(path) != nullptr : FileType(path) == 1);
}

// Gives 0 for a type outside the table, such as MAT3, which GetAccessor refuses whenever a width
// of at least 1 is asked for.
int GetWidth(const json& accessor)
{
    const std::string_view type = GetString(accessor, "type");
    const auto entry = std::ranges::find(WIDTHS, type, &std::pair<std::string_view, int>::first);
    return entry == std::end(WIDTHS) ? 0 : entry->second;
}

}

std::shared_ptr<Buffer> DecodeDataUri(const std::string& uri)
{
    if (!uri.starts_with("data:")) return nullptr;
    // Without a comma this is the last character, which leaves no text after it. The subtraction
    // cannot wrap, as the uri holds at least "data:".
    const size_t comma = std::min(uri.find(','), uri.size() - 1);
    const std::string text = uri.substr(comma + 1);
    const std::string content = uri.substr(0, comma).ends_with(";base64") ? Base64Decode(text) : DecodePercents(text);
    const auto buffer = CreateUnfilledBuffer(content.size());
    std::ranges::copy(content, buffer->Data());
    return buffer;
}

bool File::Accept(const std::shared_ptr<Stream>& stream)
{
    container = Core::StartsWith(*stream, "glTF");
    if (!container && !StartsLikeObject(*stream)) return false;
    bytes = Core::TakeRest(stream);
    if (container) return true;
    document = Parse({ bytes->Data(), bytes->GetSize() });
    // Broken text still counts when the file is named .gltf, so that Open can refuse it with a
    // reason. Other text needs an "asset".
    return document.contains("asset") || (document.is_null() && ExtractExt(path).Lower() == "gltf");
}

void File::ReadContainer()
{
    PluginSDK::MemReader reader(bytes->Data(), bytes->GetSize());
    const auto read = [&reader]<class T>(T value)
    {
        if (reader.GetRemaining() < sizeof(value)) RefuseModel("it is cut off");
        return reader.Read<T>();
    };
    const auto [magic, version, length] = read(std::array<uint32_t, 3>());
    if (version != GLB_VERSION) RefuseModel("only version 2 of glTF is supported");
    if (length > reader.GetSize()) RefuseModel("it is cut off");

    // Each round uses up at least the 8 bytes of a chunk header, so even chunks of size 0 bring
    // the loop to its end.
    while (reader.GetPosition() < length)
    {
        const auto [size, type] = read(std::array<uint32_t, 2>());
        if (size > reader.GetRemaining()) RefuseModel("a chunk is longer than the file");
        const std::string_view chunk(reader.Take(size), size);
        // The first JSON chunk that parses and the first binary chunk with content count; other
        // kinds are skipped. The binary chunk stays a view into bytes.
        if (type == JSON_CHUNK && document.is_null()) document = Parse(chunk);
        if (type == BINARY_CHUNK && binarychunk.empty()) binarychunk = chunk;
    }
}

void File::Open()
{
    if (container) ReadContainer();
    if (!document.is_object()) RefuseModel("its JSON text is broken");
    const json& asset = GetObject(document, "asset");
    // The added dot lets "2" and "2.0" pass but not "20", which becomes "20.".
    if (!(GetString(asset, "version") + ".").starts_with("2.")) RefuseModel("only version 2 of glTF is supported");
    ownexport = GetString(asset, "generator") == GENERATOR;
    CheckExtensions();
}

void File::CheckExtensions()
{
    for (const json& entry : GetAll("extensionsRequired"))
    {
        if (!entry.is_string()) RefuseModel("\"extensionsRequired\" holds something else than names");
        const std::string_view name = entry.get_ref<const std::string&>();
        // Without these extensions the shapes can still be read and only the look suffers, so
        // needing them is no ground for refusal.
        const bool looksonly = name.starts_with("KHR_materials_") || name == "KHR_lights_punctual"sv;
        if (!looksonly && std::ranges::count(READ_EXTENSIONS, name) == 0)
            RefuseModel("it needs the extension " + entry.dump());
    }
}

const json& File::GetEntry(const json& object, const char* key, const char* list) const
{
    const json& entries = GetAll(list);
    const auto index = GetIndex(object, key, entries.size());
    // GetIndex is empty only when the member is absent or null, so the second branch hands back
    // that null value.
    return index ? entries[*index] : GetValue(object, key);
}

WString File::FindName(const std::string& uri) const
{
    const WString given = uri, decoded = DecodePercents(uri);
    if (given == decoded || IsUrl(path)) return given; // on the web the server decodes it
    const auto exists = [this](const WString& name) { return Exists(Core::ResolveModelFile(path, name)); };
    // The decoded name wins unless the raw one alone exists: "a%20b.bin" means "a b.bin" when both
    // files are there, and also when neither is.
    return exists(given) && !exists(decoded) ? given : decoded;
}

std::shared_ptr<Buffer> File::LoadUri(const std::string& uri) const
{
    if (auto content = DecodeDataUri(uri)) return content;
    const WString name = FindName(uri), file = Core::ResolveModelFile(path, name);
    const auto content = Exists(file) ? LoadBuffer(file) : nullptr;
    if (!content) RefuseModel("the buffer " + std::string(QuotePath(name).ToUtf8()) + " is missing");
    return content;
}

std::string_view File::GetBuffer(size_t index)
{
    const std::string& uri = GetString(GetAll("buffers")[index], "uri");
    if (uri.empty() && (index > 0 || !container)) RefuseModel("a buffer has no data");
    if (uri.empty()) return binarychunk;
    // Kept by index, so that a buffer is loaded and added to sidebytes once, and views into it
    // stay valid.
    std::shared_ptr<Buffer>& buffer = buffers[index];
    if (!buffer)
    {
        buffer = LoadUri(uri);
        sidebytes += buffer->GetSize();
    }
    return { buffer->Data(), buffer->GetSize() };
}

std::string_view File::GetView(const json& object)
{
    const json& views = GetAll("bufferViews");
    const json& view = views[RequireIndex(object, "bufferView", views.size())];
    const std::string_view buffer = GetBuffer(RequireIndex(view, "buffer", GetAll("buffers").size()));
    const uint64_t offset = GetCount(view, "byteOffset"), length = GetCount(view, "byteLength");
    // The sum cannot wrap, because GetCount refuses numbers from 2^48 on.
    if (offset + length > buffer.size()) RefuseModel("a buffer view is longer than its buffer");
    return buffer.substr(offset, length);
}

/// Points the accessor at the object's "bufferView" and "byteOffset". A stride of 0 means no gaps.
void File::Locate(Accessor& accessor, const json& object, uint64_t stride)
{
    const std::string_view view = GetView(object);
    const uint64_t offset = GetCount(object, "byteOffset"), size = accessor.GetElementSize();
    accessor.stride = stride > 0 ? stride : size;
    if (accessor.stride < size) RefuseModel("the elements of an accessor overlap");
    // Has to come before the next test, which takes 1 from the count. The data stays as it was.
    if (accessor.count == 0) return;
    // Dividing avoids a product that could overflow. The last element needs no full stride behind
    // it: with size 12, stride 16 and a view of 28 bytes, (28 - 12) / 16 = 1, so two elements fit.
    if (offset + size > view.size() || accessor.count - 1 > (view.size() - offset - size) / accessor.stride)
        RefuseModel("an accessor is longer than its buffer view");
    accessor.data = view.data() + offset;
}

void File::ApplySparse(Accessor& accessor, const json& sparse)
{
    // The values start as a copy of the accessor to share its component and width; their own place
    // and tight stride come from Locate.
    Accessor places, values = accessor;
    places.count = values.count = GetCount(sparse, "count");
    places.width = 1;
    places.component = ToComponent(GetCount(GetObject(sparse, "indices"), "componentType"));
    Locate(places, GetObject(sparse, "indices"), 0);
    Locate(values, GetObject(sparse, "values"), 0);

    Charge(accessor.count);
    // Keeps the old data pointer and stride for the copying loop, since the accessor itself is
    // about to get storage of its own.
    const Accessor dense = accessor;
    char* const target = accessor.Allocate();
    const size_t size = accessor.stride;
    for (size_t i = 0; i < dense.count; i++) std::memcpy(target + i * size, dense.data + i * dense.stride, size);
    // Value i goes to the element that place i names: places 4 and 7 take values 0 and 1. If a
    // place is repeated, its last value stays.
    for (size_t i = 0; const uint32_t place : places.GetIntegers())
    {
        if (place >= accessor.count) RefuseModel("a sparse accessor replaces an element that it does not have");
        std::memcpy(target + place * size, values.data + size * i++, size);
    }
}

Accessor File::GetAccessor(const json& object, const char* key, int leastwidth, int mostwidth)
{
    Accessor accessor;
    if (GetValue(object, key).is_null()) return accessor;
    const json& entry = GetEntry(object, key, "accessors");
    accessor.width = GetWidth(entry);
    if (accessor.width < leastwidth || accessor.width > mostwidth)
        RefuseModel("the accessor of \"" + std::string(key) + "\" has the wrong type");
    accessor.component = ToComponent(GetCount(entry, "componentType"));
    accessor.normalized = GetFlag(entry, "normalized");
    accessor.count = GetCount(entry, "count");

    // The stride belongs to the view and not to the accessor; without one, 0 tells Locate that the
    // elements are packed tightly.
    if (!GetValue(entry, "bufferView").is_null())
        Locate(accessor, entry, GetCount(GetEntry(entry, "bufferView", "bufferViews"), "byteStride"));
    else if ((unbacked += accessor.count) <= MOST_UNBACKED)
        accessor.Allocate();
    else
        RefuseModel("accessors without data claim too many elements");
    // Comes last because the replacements go on top of either base, located or allocated.
    if (const json& sparse = GetObject(entry, "sparse"); !sparse.is_null()) ApplySparse(accessor, sparse);
    return accessor;
}

// Has to be called before the copying it pays for. The limit grows when GetBuffer loads a side
// buffer, so the accessor should be fetched first.
void File::Charge(uint64_t elements)
{
    charged += elements;
    if (charged > MOST_UNBACKED + MOST_USES_OF_A_BYTE * (bytes->GetSize() + sidebytes))
        RefuseModel("it uses the same data too many times");
}

// The omissions are a set, so a feature that many primitives lose is listed once.
void File::ReportOmissions() const
{
    if (!(flags & LOAD_QUIET)) Core::PrintOmissions(path, omissions);
}

}
