#pragma once

#include "Entities/Entity.h"

#include <nlohmann/json.hpp>

#include <functional>
#include <set>

namespace Corvane
{

/// All that a script can read of an entity without an argument, by name: getters and fields whose values are plain.
nlohmann::json ReadSettings(const std::shared_ptr<Entity>& entity, const std::set<std::string>& without);

/// Gives the setting of a getter such as "GetFov" the value that `change` makes of its number or boolean, if it has a
/// setter for one.
void ChangeSetting(const std::shared_ptr<Entity>& entity, const std::string& getter,
                   const std::function<void(nlohmann::json&)>& change);

}
