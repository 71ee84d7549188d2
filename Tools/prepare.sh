# Shared by the commands at the top: installs what is missing, then builds. Sourced, never run.

build_packages=(g++ cmake ninja-build pkg-config ccache lld nlohmann-json3-dev liblua5.4-dev libcurl4-openssl-dev libssl-dev
    libzip-dev zlib1g-dev libfreeimage-dev libfreetype-dev librsvg2-dev libcairo2-dev libpango1.0-dev libfribidi-dev libpugixml-dev
    libstb-dev libx11-dev libxext-dev libxi-dev libxrandr-dev libxcursor-dev libxres-dev libevdev-dev libsecret-1-dev libglib2.0-dev
    libglew-dev libspirv-cross-c-shared-dev spirv-tools libdraco-dev libvorbis-dev libmpg123-dev librecast-dev libopenal-dev
    libbullet-dev)
run_packages=(zenity xdg-utils pkexec libarchive-tools perl ca-certificates fonts-dejavu-core libgl1 libglx-mesa0 libgl1-mesa-dri)
test_packages=(libgtest-dev libgmock-dev libbenchmark-dev libglm-dev libcpp-httplib-dev libxtst-dev xvfb xauth openbox
    x11-xserver-utils python3 openssl curl fonts-lohit-deva glslang-tools lame vorbis-tools)

say() { printf '%s\n' "$*" >&2; }

# Nothing ends without a word: a command that fails unexpectedly is named.
set -E
trap 'say "${BASH_SOURCE[0]:-$0}, line $LINENO: this ended with code $?: $BASH_COMMAND"' ERR

# progress LOG: appends its input to a file and shows how far the work has come, from apt's status lines and Ninja's
# counts. On a terminal that is one line which is rewritten, elsewhere a line for each tenth.
progress() {
    local line step percent shown= open=
    while IFS= read -r line; do
        printf '%s\n' "$line" >&3
        if [[ $line =~ ^\[([0-9]+)/([0-9]+)\] ]] && ((BASH_REMATCH[2] >= 10)); then
            step=Compiling percent=$((100 * BASH_REMATCH[1] / BASH_REMATCH[2]))
        elif [[ $line =~ ^dlstatus:[0-9]+:([0-9]+) ]]; then
            step=Downloading percent=${BASH_REMATCH[1]}
        elif [[ $line =~ ^pmstatus:[^\ ]*:([0-9]+)\.[0-9]+: ]]; then
            step=Installing percent=${BASH_REMATCH[1]}
        else
            continue
        fi
        if [ -t 2 ]; then
            printf '\r  %s: %d %%\033[K' "$step" "$percent" >&2
            open=1
        elif ((percent >= 10)) && [ "$shown" != "$step $((percent / 10))" ]; then
            shown="$step $((percent / 10))"
            say "  $step: $((percent / 10 * 10)) %"
        fi
    done 3>>"$1"
    [ -z "$open" ] || printf '\r\033[K' >&2
}

install_packages() {
    local missing=() name apt installed log
    # The query fails for a package that it has never heard of, and still lists the others.
    installed=" $(dpkg-query -W -f='${db:Status-Status}:${Package} ' "$@" 2>/dev/null || true) "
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
    log=$(mktemp)
    if ! "${apt[@]}" -o APT::Status-Fd=1 install --no-install-recommends "${missing[@]}" </dev/null 2>&1 | progress "$log"; then
        grep -vE '^(dl|pm)status:' "$log" | tail -n 10 >&2 || true
        rm -f "$log"
        say "The packages could not be installed. By hand:"
        say "  apt-get install --no-install-recommends ${missing[*]}"
        exit 1
    fi
    rm -f "$log"
}

# As many compilers as there are cores, but no more than the memory holds.
build_jobs() {
    local cores memory
    cores=$(nproc)
    memory=$(awk '/MemAvailable/ { print int($2 / 800000) }' /proc/meminfo)
    [ "$memory" -lt 1 ] && memory=1
    echo $((cores < memory ? cores : memory))
}

# build FOLDER [TARGET...]: configures when it must, builds, and shows the compiler's words only when something went wrong.
build() {
    local folder=$1 log=$1/build.log options=() cache
    shift
    mkdir -p "$folder"
    export CCACHE_BASEDIR=$PWD CCACHE_NOHASHDIR=1
    cache=$(ccache -k cache_dir)
    mkdir -p "$cache" 2>/dev/null && [ -w "$cache" ] || export CCACHE_DISABLE=1 # it would end each compilation
    [ -n "${SANITIZER:-}" ] && options=("-DSANITIZER=$SANITIZER")
    say "Building in $folder ..."
    exec 9>"$folder/lock" # two builds at once would spoil each other's files
    flock 9
    : >"$log"
    if ! { cmake -S . -B "$folder" -G Ninja "${options[@]}" &&
        cmake --build "$folder" --parallel "${CMAKE_BUILD_PARALLEL_LEVEL:-$(build_jobs)}" ${1:+--target "$@"}; } 2>&1 |
        progress "$log"; then
        grep -nE -m 40 'error|Error|FAILED' "$log" >&2 || true
        say "The build failed. All of its output: $PWD/$log"
        exit 1
    fi
    exec 9>&-
}
