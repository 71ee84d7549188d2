/*
 * Keeps secrets in the desktop's secret service through libsecret, found again by one "name"
 * attribute. Both public functions ask HasBus first, so without a session bus nothing is found or
 * stored. The calls block until the service answers.
 */
#include "Platform/Secrets.h"

#include <libsecret/secret.h>

#include <cstdlib>

namespace Corvane::Platform
{

static const SecretSchema* GetSchema()
{
    static const SecretSchema* schema =
        secret_schema_new("org.corvane.Secret", SECRET_SCHEMA_NONE, "name", SECRET_SCHEMA_ATTRIBUTE_STRING, nullptr);
    return schema;
}

static bool HasBus()
{
    return getenv("DBUS_SESSION_BUS_ADDRESS"); // glib would start a bus of its own
}

std::optional<std::string> FindSecret(const std::string& name)
{
    char* text = nullptr;
    if (HasBus()) text = secret_password_lookup_sync(GetSchema(), nullptr, nullptr, "name", name.c_str(), nullptr);
    // No error is asked for, so a failed lookup looks the same as a missing secret.
    if (!text) return std::nullopt;
    std::string secret = text;
    secret_password_free(text); // wipes it
    return secret;
}

bool StoreSecret(const std::string& name, const std::string& label, const std::string& secret)
{
    return HasBus() && secret_password_store_sync(GetSchema(), SECRET_COLLECTION_DEFAULT, label.c_str(), secret.c_str(),
                                                  nullptr, nullptr, "name", name.c_str(), nullptr);
}

}
