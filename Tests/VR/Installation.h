/*
 * Runs the test program again from a folder of its own, where the simulator takes the place of the
 * runtime library. The "Installed" folder tells the copy which one it is. Simulate works only
 * there, because it opens the library beside the program.
 */
#pragma once

#include "Tests/VR/Simulation.h"

#include <dlfcn.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <filesystem>

namespace Corvane
{

inline std::filesystem::path GetProgramFolder()
{
    return std::filesystem::read_symlink("/proc/self/exe").parent_path();
}

inline bool IsInstalledCopy()
{
    return std::filesystem::exists(GetProgramFolder() / "Installed");
}

/// Runs a copy of this program in a new folder, with the simulator as its runtime. Whether it ended with 0.
inline bool RunInstalledCopy(std::vector<std::string> arguments)
{
    namespace fs = std::filesystem;
    const fs::path home = GetProgramFolder(), folder = fs::temp_directory_path() / ("vr-" + std::to_string(getpid()));
    fs::create_directories(folder / "Installed");
    for (const auto& entry : fs::directory_iterator(home))
        if (entry.is_directory()) fs::create_directory_symlink(entry, folder / entry.path().filename());
    fs::copy_file(home / "VrSimulator.so", folder / "openvr_api.so");
    // A real copy: through a link, /proc/self/exe would lead back to the original folder.
    fs::copy_file("/proc/self/exe", folder / "Program");

    arguments.insert(arguments.begin(), folder / "Program");
    std::vector<char*> list;
    for (std::string& argument : arguments) list.push_back(argument.data());
    list.push_back(nullptr);

    pid_t process = 0;
    // Stays nonzero if the program cannot be started, which counts as failure.
    int status = -1;
    if (posix_spawn(&process, list[0], nullptr, nullptr, list.data(), environ) == 0) waitpid(process, &status, 0);
    // Removes the links to the program's folders, not what they point to.
    fs::remove_all(folder);
    return status == 0;
}

/// In an installed copy: calls the function with the simulator's state, locked.
template<class Function>
auto Simulate(Function function)
{
    // The loader returns the library already loaded from this path, so test and engine share one
    // state.
    static void* const library = dlopen((GetProgramFolder() / "openvr_api.so").c_str(), RTLD_NOW);
    static Simulation& simulation = *reinterpret_cast<decltype(&GetSimulation)>(dlsym(library, "GetSimulation"))();
    // The lock is not recursive: the function must not call Simulate again.
    const std::lock_guard guard(simulation.lock);
    return function(simulation);
}

}
