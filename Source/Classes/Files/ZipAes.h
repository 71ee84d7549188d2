#pragma once

#include <zip.h>

#include <string>

/// Entries that are encrypted with AES in the form "AE-2" have an authentication code in place of a checksum. libzip
/// compares the empty checksum all the same, and reports a forged entry with the same error.
namespace Corvane::Core
{

bool LacksChecksum(const zip_stat_t& entry);

/// Whether the authentication code of such an entry fits its bytes and the password.
bool IsAuthentic(zip_t* zip, const zip_stat_t& entry, const std::string& password);

}
