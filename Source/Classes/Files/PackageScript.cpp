#include "Files/Buffer.h"
#include "Files/Package.h"
#include "Files/Stream.h"
#include "Scripting/Binding/LuaBind.h"

namespace Corvane
{

void Package::BindClass(lua_State* L)
{
    LuaClass<Package, Asset, Object>(L, "PackageClass")
        .Overload("Close", [](Package& package) { return package.Close(); })
        .Overload("DeleteFile", &Package::DeleteFile)
        .Overload("CountFiles", &Package::CountFiles)
        .Overload("GetFileName", &Package::GetFileName)
        .Overload("GetFileComment", &Package::GetFileComment)
        .Overload("GetComment", &Package::GetComment)
        .Overload("SetComment", &Package::SetComment)
        .Overload("ExtractFile", [](Package& package, const WString& path, const WString& destination)
                  { return !package.IsRestricted() && package.ExtractFile(path, destination); })
        .Overload("Restrict", &Package::Restrict)
        .Overload("FileType", &Package::FileType)
        .Overload("FileSize", &Package::FileSize)
        .Overload("LoadDir",
                  [](Package& package, const WString& path)
                  {
                      std::vector<WString> names;
                      package.LoadDir(names, path);
                      return names;
                  })
        .Overload("SetPassword", &Package::SetPassword)
        .Overload("ReadFile", [](Package& package, const WString& path)
                  { return package.IsRestricted() ? nullptr : package.ReadFile(path); })
        .Overload("AddFile", LuaDefaults(&Package::AddFile, -1));

    LuaGlobal(L, "Package", [](LuaCast<Package> object) { return object.object; });
    LuaGlobalOverload(L, "CreatePackage", &CreatePackage);
    LuaGlobalOverload(L, "LoadPackage", LuaDefaults(&LoadPackage, 0));
}

}
