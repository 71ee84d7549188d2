/*
 * Checks which hosts are asked for the files that a map, a material, a shader family or an effect
 * names. Local HTTP servers answer with documents whose paths point at a chosen address and note
 * each path they are asked for. A test loads such a document from disk or from a server and
 * compares the noted paths with the expected set. The web cache is emptied between loads, or an
 * earlier download could hide a request.
 */
#include "Files/Download.h"
#include "Graphics/Materials/Material.h"
#include "Graphics/Materials/PostEffect.h"
#include "Graphics/Materials/ShaderFamily.h"
#include "Tests/Maps/MapTest.h"
#include "Tests/Support/Http.h"

#include <mutex>
#include <set>

namespace Corvane
{

namespace
{

/// Answers everything with one document, but for what has moved to another place, and notes what it is asked.
class Site : public Service<httplib::Server>
{
public:
    Site() : Service("http")
    {
        // Runs on the server's threads while the test changes the answer or takes the requests,
        // hence the lock.
        server.Get(".*",
                   [this](const httplib::Request& request, httplib::Response& response)
                   {
                       const std::lock_guard guard(mutex);
                       requests.insert(request.path);
                       if (request.path.starts_with("/moved"))
                           response.set_redirect(goal);
                       else
                           response.set_content(document, "text/plain");
                   });
        server.set_keep_alive_max_count(1); // an idle connection would hold up the end
        Start();
    }

    void Answer(const std::string& text, const std::string& address)
    {
        const std::lock_guard guard(mutex);
        document = text, goal = address;
    }

    // Empties the set as well, so a check sees only what was asked since the one before. A path
    // asked for twice counts once.
    std::set<std::string> TakeRequests()
    {
        const std::lock_guard guard(mutex);
        return std::exchange(requests, {});
    }

private:
    std::mutex mutex;
    std::string document, goal;
    std::set<std::string> requests;
};

/// A map that names files of every kind on a site.
std::string MakeMap(const std::string& site)
{
    std::string map = R"({ "scene": {
        "environment": { "skybox": { "path": "@/sky.dds" }, "effects": [ { "path": "@/bloom.fx" } ] },
        "materials": [ { "texture0": "@/wood.dds", "shaderfamily": "@/wood.fam" } ],
        "entities": [
            { "model": { "path": "@/car.mdl" } }, { "prefab": { "path": "@/house.pfb" } },
            { "decal": { "material": "@/stain.mat" } }, { "sprite": { "material": { "path": "@/smoke.mat" } } },
            { "name": "a", "components": { "Fetcher": {} } } ] } })";
    // The search goes on at the start of the inserted text, so `site` must not contain an '@' or
    // the loop would not end.
    for (size_t place = 0; (place = map.find('@', place)) != map.npos;) map.replace(place, 1, site);
    return map;
}

/// A game's own script asks for what it likes.
struct Fetcher : Component
{
    // Static, because the factory creates the component without arguments.
    static inline WString address;

    void Start() override { ReadFile(address); }
};

}

TEST_F(MapTest, WhatAMapNamesComesFromItsOwnHostAlone)
{
    Site own, other;
    ComponentFactories()[u"Fetcher"] = [] { return std::make_shared<Fetcher>(); };
    Fetcher::address = other.address + "/script";
    // A script may ask any host, so its request is expected in each round. The other set holds the
    // eight files that the map names and the map itself.
    const std::set<std::string> script = { "/script" },
                                all = { "/sky.dds",   "/bloom.fx",  "/wood.dds",  "/wood.fam", "/car.mdl",
                                        "/house.pfb", "/stain.mat", "/smoke.mat", "/start.map" };

    Put("start.map", MakeMap(other.address));
    EXPECT_TRUE(LoadMap(world, u"start.map"));
    // The map lies on disk, so of its names none may reach the server; the one request shows that
    // the component did start.
    EXPECT_EQ(other.TakeRequests(), script);

    // In turn the map names files of a foreign host, files of its own host that redirect to the
    // foreign one, and files of its own host. Only the last round may fetch them all.
    for (const std::string& site : { other.address, own.address + "/moved", own.address })
    {
        ClearWebCache();
        own.Answer(MakeMap(site), other.address + "/goal");
        EXPECT_TRUE(LoadMap(world, own.address + "/start.map")) << site;
        EXPECT_EQ(other.TakeRequests(), script) << site;
        const std::set<std::string> asked = own.TakeRequests();
        EXPECT_EQ(asked == all, site == own.address) << testing::PrintToString(asked);
    }
    ClearWebCache();
}

TEST_F(MapTest, WhatAMaterialOrAnEffectNamesComesFromItsOwnHostAlone)
{
    Site site;
    const auto load = [](const WString& place)
    {
        LoadMaterial(place + u"wood.mat");
        LoadShaderFamily(place + u"wood.fam");
        LoadPostEffect(place + u"bloom.fx");
    };
    // One document serves the three loaders: it has a key for each of them.
    std::string document = R"({
        "material": { "texture0": "@/wood.dds", "shaderfamily": "@/plain.fam" },
        "shaderfamily": { "static": { "float": { "opaque": { "default": { "base": { "vertex": "@/wood.vert" } } } } } },
        "posteffect": { "subpasses": [ { "shader": { "float32": { "fragment": "@/bloom.frag" } } } ] } })";
    for (size_t place = 0; (place = document.find('@', place)) != document.npos;)
        document.replace(place, 1, site.address);

    for (const char* const name : { "wood.mat", "wood.fam", "bloom.fx" }) Put(name, document);
    load(u"");
    // Loaded from disk, the three files ask the server for nothing.
    EXPECT_EQ(site.TakeRequests(), std::set<std::string>());

    ClearWebCache();
    site.Answer(document, "");
    load(site.address + "/");
    // The three documents and the four files that they name.
    const std::set<std::string> all = { "/wood.mat",  "/wood.dds", "/plain.fam", "/wood.fam",
                                        "/wood.vert", "/bloom.fx", "/bloom.frag" };
    EXPECT_EQ(site.TakeRequests(), all);
    ClearWebCache();
}

}
