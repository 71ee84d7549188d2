#pragma once

#include "Core/WString.h"

#include <nlohmann/json_fwd.hpp>

#include <functional>
#include <utility>
#include <vector>

/// Requests to the maker's web service. They wait for the whole reply, so the main thread leaves them to others.
///
///     const auto profile = WebApiGet("/core/me", token);
///     const auto reply = AskBuildsService("listfiles", { { "version", channel }, { "authtoken", token } });
///
/// Certificates are always checked. A token or a password goes to the configured site only, and over plain http only to
/// this machine: any other request fails before it is sent.
namespace Hub
{

using namespace Corvane;

extern int ReplyLimit; // milliseconds after which a request fails, whatever has arrived; an upload may take longer

extern String WebApiBase; // the community's root address
extern String WebApiClientId;
extern String WebApiToken; // the last one that a password gave

/// Scheme, host and port of the web service, without a slash at the end: from CORVANE_SITE, else from Client.json.
String GetSite();

String GetClientId(); ///< of this client, from Client.json

/// Whether requests can reach the site: over the network, or on this machine.
bool IsSiteOnline();

bool InitWebApi(const String& base, const String& clientid);

// The community's API. Null for a reply that is not JSON, and for one that reports an error, which is printed.
nlohmann::json WebApiGet(const String& path, const String& token, const String& query = String());
nlohmann::json WebApiPost(const String& path, const String& token, const String& body);
nlohmann::json WebApiUpload(const String& path, const String& token, const String& filepath, const String& data);

/// Gives an access token for an account; empty when the service refuses.
String RequestAccessToken(const WString& username, const WString& password, const String& scope);

bool UploadGalleryImage(const WString& path);
String UrlEscape(const String& text);

/// The address of a path on the site. Empty, after an error line, when it would be asked over an open connection.
String GetSiteAddress(const String& path);

// The builds service: one address for each action.

using Parameters = std::vector<std::pair<const char*, String>>;

/// The address of an action, with escaped values. Empty when the site may not see a token.
String GetBuildsAddress(const String& action, const Parameters& parameters);

/// The reply to an action. `clientversion` is added to the parameters. With a callback it takes as long as that allows.
nlohmann::json AskBuildsService(const String& action, const Parameters& parameters,
                                const std::function<bool()>& proceed = nullptr);

/// The document at one of these addresses.
nlohmann::json FetchJson(const String& address, const std::function<bool()>& proceed = nullptr);

/// Milliseconds that the main thread waits for a reply, such as before it opens the window. One that comes later counts
/// all the same.
extern int ReplyPatience;

// Addresses that come from replies or lead there.

/// The web address that a reply's text stands for: http or https; "//host/..." gets "https:". Anything else is empty.
WString ToWebAddress(const WString& text);

/// Opens a page of the site in the user's browser.
void OpenSitePage(const String& path);

}
