/*
 * Defines CreateContext but no GetPluginInfo, so loading it must fail.
 */
#include "PluginSDK/Plugin.h"

void* PluginSDK::CreateContext()
{
    return nullptr;
}
