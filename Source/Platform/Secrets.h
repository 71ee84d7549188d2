#pragma once

#include <optional>
#include <string>

/// The desktop's keeper of secrets: what lies in it opens with the user's session. Names and texts are UTF-8.
namespace Corvane::Platform
{

/// Nothing when there is no keeper, when it has no secret of this name, or when the user keeps it locked.
std::optional<std::string> FindSecret(const std::string& name);

/// Replaces a secret of the same name. The label is what the user reads in the keeper's list.
bool StoreSecret(const std::string& name, const std::string& label, const std::string& secret);

}
