# Sourced by ./test: gets the Mesa 25 that Tests/Environment/bindless needs. Where the system's is older, that is
# unpacked in build/mesa, from the backports on the system's own mirror.

get_mesa() {
    local work=build/mesa.new release mirror suite apt package
    release=$(. /etc/os-release && echo "${VERSION_CODENAME:-}")
    mirror=$(apt-get indextargets --no-release-info --format '$(REPO_URI)' "Release: $release" 'Component: main' |
        sed -n 1p)
    rm -rf "$work"
    mkdir -p "$work"/{root,none,lists/partial,cache/archives/partial}
    for suite in "$release" "$release-backports"; do
        echo "deb [signed-by=/usr/share/keyrings/debian-archive-keyring.gpg] $mirror $suite main"
    done >"$work/sources"
    apt=(apt-get -qq -o "Dir::Etc::SourceList=$PWD/$work/sources" -o "Dir::Etc::SourceParts=$PWD/$work/none"
        -o "Dir::State::Lists=$PWD/$work/lists" -o "Dir::Cache=$PWD/$work/cache" -o Debug::NoLocking=1
        -o APT::Sandbox::User=root)
    "${apt[@]}" update --error-on=any || return
    # With all that they need and the system lacks.
    "${apt[@]}" install --download-only --reinstall --no-install-recommends -t "$release-backports" \
        mesa-libgallium libglx-mesa0 mesa-vulkan-drivers libvulkan1 || return
    for package in "$work"/cache/archives/*.deb; do dpkg-deb -x "$package" "$work/root" || return; done
    mv "$work/root" build/mesa
    rm -rf "$work"
}

if dpkg --compare-versions "$(dpkg-query -W -f='${Version}' libgl1-mesa-dri)" ge 25; then
    install_packages mesa-vulkan-drivers
elif [ ! -d build/mesa ]; then
    say "Fetching Mesa 25 into build/mesa ..."
    mkdir -p build
    if ! get_mesa >build/mesa.log 2>&1; then
        tail -n 5 build/mesa.log >&2
        say "There are no bindless textures here: they need Mesa 25, which could not be fetched."
        exit 1
    fi
fi
