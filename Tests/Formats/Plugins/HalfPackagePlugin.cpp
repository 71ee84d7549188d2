/*
 * Defines LoadPackage and ReadStream without FreePackage, so loading it must fail.
 */
#include "PluginSDK/Plugin.h"

uint64_t PluginSDK::LoadPackage(const char16_t*)
{
    return 1;
}

int PluginSDK::ReadStream(uint64_t, const char16_t*, void*, uint64_t)
{
    return 0;
}
