# Shared by the commands at the top: installs what is missing, then builds. Sourced, never run.

build_packages=(g++ cmake ninja-build pkg-config ccache lld nlohmann-json3-dev liblua5.4-dev libcurl4-openssl-dev libssl-dev
    libzip-dev zlib1g-dev libfreeimage-dev libfreetype-dev librsvg2-dev libcairo2-dev libpango1.0-dev libpugixml-dev
    libstb-dev libx11-dev libxext-dev libxi-dev libxrandr-dev libxcursor-dev libxres-dev libevdev-dev libsecret-1-dev libglib2.0-dev)
run_packages=(zenity xdg-utils pkexec libarchive-tools ca-certificates fonts-dejavu-core)
test_packages=(libgtest-dev libgmock-dev libbenchmark-dev libglm-dev libcpp-httplib-dev libxtst-dev xvfb xauth openbox
    x11-xserver-utils python3 openssl curl)

say() { printf '%s\n' "$*" >&2; }

install_packages() {
    local missing=() name apt
    local installed
    installed=" $(dpkg-query -W -f='${db:Status-Status}:${Package} ' "$@" 2>/dev/null) "
    for name; do [[ $installed == *" installed:$name "* ]] || missing+=("$name"); done
    [ ${#missing[@]} -eq 0 ] && return
    apt=(env DEBIAN_FRONTEND=noninteractive apt-get -o DPkg::Lock::Timeout=600 -qq)
    if [ "$(id -u)" -ne 0 ]; then
        if ! command -v sudo >/dev/null || { ! sudo -n true 2>/dev/null && [ ! -t 0 ]; }; then
            say "These packages are missing. Please install them, then run this again:"
            say "  apt-get install --no-install-recommends ${missing[*]}"
            exit 1
        fi
        apt=(sudo "${apt[@]}")
    fi
    say "Installing ${#missing[@]} packages: ${missing[*]}"
    "${apt[@]}" update >/dev/null || say "The package lists could not be renewed; going on with the old ones."
    "${apt[@]}" install --no-install-recommends "${missing[@]}" </dev/null >/dev/null || {
        say "The packages could not be installed. By hand:"
        say "  apt-get install --no-install-recommends ${missing[*]}"
        exit 1
    }
}

# As many compilers as there are cores, but no more than the memory holds.
build_jobs() {
    local cores memory
    cores=$(nproc)
    memory=$(awk '/MemAvailable/ { print int($2 / 800000) }' /proc/meminfo)
    [ "$memory" -lt 1 ] && memory=1
    echo $((cores < memory ? cores : memory))
}

# build FOLDER [TARGET...]: configures when it must, builds, and shows the output only when something went wrong.
build() {
    local folder=$1 log=$1/build.log options=()
    shift
    mkdir -p "$folder"
    export CCACHE_BASEDIR=$PWD CCACHE_NOHASHDIR=1
    [ -n "${SANITIZER:-}" ] && options=("-DSANITIZER=$SANITIZER")
    say "Building in $folder ..."
    exec 9>"$folder/lock" # two builds at once would spoil each other's files
    flock 9
    if ! { cmake -S . -B "$folder" -G Ninja "${options[@]}" &&
        cmake --build "$folder" --parallel "${CMAKE_BUILD_PARALLEL_LEVEL:-$(build_jobs)}" ${1:+--target "$@"}; } >"$log" 2>&1; then
        grep -nE 'error|Error|FAILED' "$log" | head -n 40 >&2
        say "The build failed. All of its output: $PWD/$log"
        exit 1
    fi
    exec 9>&-
}
