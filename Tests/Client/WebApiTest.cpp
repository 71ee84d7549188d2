#include "Client/Client.h"
#include "Client/WebApi.h"
#include "Tests/Client/ClientFixture.h"
#include "Tests/Files/Folder.h"
#include "Tests/Support/Http.h"
#include "Tests/Support/PrintLog.h"

#include <nlohmann/json.hpp>

#include <cstdlib>

using namespace Corvane;
using namespace Hub;
using nlohmann::json;
using testing::ElementsAre;
using testing::IsEmpty;

/// A server that writes down what it is asked and answers what a test wants.
class WebApiTest : public FolderTest
{
protected:
    WebApiTest()
    {
        const auto answer = [this](const httplib::Request& request, httplib::Response& response)
        {
            std::string line = request.method + " " + request.target;
            for (const char* header : { "Authorization", "Content-Type" })
                if (request.has_header(header)) line += "\n" + (header + (": " + request.get_header_value(header)));
            for (const auto& [name, part] : request.files)
                line += "\n" + name + " (" + part.filename + "): " + part.content;
            requests.push_back(request.body.empty() ? line : line + "\n" + request.body);
            response.status = status;
            response.set_header("Location", "/elsewhere");
            response.set_content(reply, "application/json");
        };
        server.Get(".*/endless", SendEndlessly);
        server.Get(".*", answer);
        server.Post(".*", answer);
        server.set_keep_alive_max_count(1); // else it waits for open connections at the end
        const int port = server.bind_to_any_port("127.0.0.1");
        thread = std::thread([this] { server.listen_after_bind(); });
        while (!server.is_running()) std::this_thread::yield();
        SetSite("http://127.0.0.1:" + std::to_string(port) + "/");
    }

    ~WebApiTest() override
    {
        server.stop();
        thread.join();
    }

    static void SetSite(const std::string& address)
    {
        setenv("CORVANE_SITE", address.c_str(), 1);
        InitWebApi(GetSite() + "/community/", "0123456789abcdef0123456789abcdef");
    }

    std::vector<std::string> Take() { return std::exchange(requests, {}); }

    httplib::Server server;
    std::thread thread;
    std::vector<std::string> requests; // the client waits for its reply before a test looks here
    std::string reply = "{}";
    int status = 200;
};

TEST_F(WebApiTest, RequestsHaveTheFormThatTheServiceKnows)
{
    WebApiGet("/core/me", "T");
    WebApiGet("/core/me", "", "a=b");
    WebApiPost("/posts", "T", "a=b&c=d");
    WebApiPost("/posts", "T", "");
    AskBuildsService("listfiles", { { "version", "Beta 2+é/x&y" }, { "authtoken", "a-b_c.d~e" } });
    const std::string form = "\nAuthorization: Bearer T\nContent-Type: application/x-www-form-urlencoded";
    EXPECT_THAT(Take(),
                ElementsAre("GET /community/api/core/me\nAuthorization: Bearer T",
                            "GET /community/api/core/me?a=b\nAuthorization: Bearer",
                            "POST /community/api/posts" + form + "\na=b&c=d", "POST /community/api/posts" + form,
                            "GET /appdata/taldric/?action=listfiles&version=Beta%202%2B%C3%A9/x%26y"
                            "&authtoken=a-b_c.d~e&clientversion=25"));

    reply = R"({"access_token": "new"})";
    EXPECT_EQ(RequestAccessToken(u"a+b@x.org", u"p&=Ж", "profile"), "new");
    EXPECT_EQ(WebApiToken, "new");
    EXPECT_THAT(Take(), ElementsAre("POST /community/oauth/token/\nContent-Type: application/x-www-form-urlencoded\n"
                                    "username=a%2Bb%40x.org&password=p%26%3D%D0%96&client_id="
                                    "0123456789abcdef0123456789abcdef&grant_type=password&scope=profile"));
}

TEST_F(WebApiTest, RepliesAreJsonWithoutAnError)
{
    const struct
    {
        const char* reply;
        json value;
    } cases[] = {
        { R"({"id": 7})", { { "id", 7 } } },
        { R"([1, 2])", { 1, 2 } },
        { R"({"errorMessage": "NO", "id": 7})", nullptr },
        { R"({"errorMessage": 5})", { { "errorMessage", 5 } } },
        { R"({"id": 7)", nullptr },
        { "", nullptr },
        { "7", nullptr },
    };
    for (const auto& one : cases)
    {
        reply = one.reply;
        EXPECT_EQ(WebApiGet("/x", "T"), one.value) << one.reply;
    }
    const PrintLog log;
    reply = R"({"errorMessage": "a\u001b]0;title\u0007\u009b2J\r\nforged ü"})";
    WebApiGet("/x", "T");
    EXPECT_THAT(log.GetErrors(), ElementsAre("Error: a?]0;title??2J??forged ü")) << "nothing that steers a terminal";
    EXPECT_EQ(WebApiGet("/endless", "T"), nullptr);
    reply = "[" + std::string(9 << 20, ' ') + "]"; // could hold millions of values
    EXPECT_EQ(WebApiGet("/x", "T"), nullptr);
    EXPECT_EQ(AskBuildsService("listfiles", {}), nullptr);
    Take();
    reply = R"({"error": "of a form of its own"})";
    for (const int refusal : { 302, 401, 503 }) // following the first one would carry the token along
    {
        status = refusal;
        EXPECT_EQ(WebApiGet("/x", "T"), nullptr) << refusal;
        EXPECT_THAT(Take(), testing::SizeIs(1));
    }
}

TEST_F(WebApiTest, UploadsTellWhetherTheyWorked)
{
    EXPECT_FALSE(UploadGalleryImage(u"missing.png"));
    EXPECT_THAT(Take(), IsEmpty());
    Put("a & b.png", "\xFF\xFE");
    EXPECT_TRUE(UploadGalleryImage(u"a & b.png"));
    EXPECT_THAT(Take(), ElementsAre(testing::EndsWith("\ncategory=1&caption=MyDescription&title=a%20%26%20b&author=1"
                                                      "&filename=a%20%26%20b.png&image=%2F%2F4%3D")));
    reply = R"({"errorMessage": "FULL"})";
    EXPECT_FALSE(UploadGalleryImage(u"a & b.png"));

    Take();
    reply = "{}";
    WebApiUpload("/files", "T", "a & b.png", "{}");
    EXPECT_THAT(Take(), ElementsAre(testing::EndsWith("\ndata (): {}\nfiles[Bamboo001A.zip] (a & b.png): \xFF\xFE")));
}

TEST_F(WebApiTest, SecretsStayOnThisMachineOrBehindACertificate)
{
    const String port = GetSite().substr(GetSite().rfind(':'));
    setenv("http_proxy", GetSite().c_str(), 1); // such a request would arrive here
    for (const char* site : { "http://192.0.2.1", "http://localhost.example", "http://127.0.0.1@192.0.2.1",
                              "http://127.0.0.1.example", "ftp://127.0.0.1", "file:///etc", "" })
    {
        SetSite(site + std::string(port));
        EXPECT_EQ(RequestAccessToken(u"a", u"b", "profile"), "") << site;
        EXPECT_EQ(WebApiGet("/x", "T"), nullptr) << site;
        EXPECT_EQ(AskBuildsService("getversions", { { "authtoken", "T" } }), nullptr) << site;
    }
    EXPECT_THAT(Take(), IsEmpty());
    unsetenv("http_proxy");
    SetSite("http://LOCALHOST" + port);
    EXPECT_EQ(WebApiGet("/x", "T"), json::object());

    MakeCertificate();
    ServiceContent content;
    content.accounts = { { .email = "a", .password = "b", .name = "A" } };
    WebService service(content, 0, "certificate.pem", "key.pem");
    SetSite(service.GetAddress());
    EXPECT_EQ(RequestAccessToken(u"a", u"b", "profile"), "");
    EXPECT_EQ(AskBuildsService("getversions", { { "authtoken", "token-of-a" } }), nullptr);
    EXPECT_THAT(service.TakeLog(), IsEmpty());
    setenv("SSL_CERT_FILE", (folder / "certificate.pem").c_str(), 1);
    EXPECT_EQ(RequestAccessToken(u"a", u"b", "profile"), "token-of-a");
    EXPECT_TRUE(AskBuildsService("getversions", { { "authtoken", "token-of-a" } }).is_object());
    SetSite("https://127.0.0.1" + service.GetAddress().substr(service.GetAddress().rfind(':')));
    EXPECT_EQ(RequestAccessToken(u"a", u"b", "profile"), ""); // the certificate is another host's
    unsetenv("SSL_CERT_FILE");
}

TEST(WebAddressTest, OnlyWebAddressesAreOpened)
{
    const std::pair<const char16_t*, const char16_t*> cases[] = {
        { u"https://a.org/b", u"https://a.org/b" },
        { u"HTTP://a.org", u"HTTP://a.org" },
        { u"//a.org/b", u"https://a.org/b" },
        { u"file:///etc/passwd", u"" },
        { u"/usr/bin/rm", u"" },
        { u"javascript:alert(1)", u"" },
        { u"--help", u"" },
        { u"", u"" },
    };
    for (const auto& [text, address] : cases) EXPECT_EQ(ToWebAddress(text), WString(address)) << WString(text).ToUtf8();
}
