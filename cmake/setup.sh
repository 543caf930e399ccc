# Shared by ./run and ./test: sourced from the top of the tree.

say() { printf '== %s\n' "$*"; }

# Ends the command. A full disk may have kept the reason from its log.
fail() {
    [ "$(df --output=avail build | tail -n 1)" -gt 1024 ] || say "The disk is full"
    say "$*"
    exit 1
}

# Installs what cmake/packages.txt names, if any of it is missing.
install_packages() {
    local missing=() package as_root=() packages known
    mapfile -t packages <cmake/packages.txt
    known=$(dpkg-query -W -f '/${Package}:${db:Status-Status}/' "${packages[@]}" 2>/dev/null || true)
    for package in "${packages[@]}"; do
        [[ $known == */"$package":installed/* ]] || missing+=("$package")
    done
    [ ${#missing[@]} = 0 ] && return
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || { say "These packages are missing, and only root can install them: ${missing[*]}"; exit 1; }
        as_root=(sudo)
    fi
    say "Installing ${missing[*]}"
    local log
    log=$(mktemp)
    if ! { "${as_root[@]}" apt-get update &&
        "${as_root[@]}" env DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends "${missing[@]}"; } \
        >"$log" 2>&1 </dev/null; then
        tail -n 20 "$log"
        say "Installing the packages failed"
        exit 1
    fi
    rm -f "$log"
}

# Whether the preset is configured, and for this folder: a tree that was moved or copied would build the old one.
is_configured() {
    [ -f "build/$1/build.ninja" ] &&
        [ "$(sed -n 's/^CMAKE_HOME_DIRECTORY:INTERNAL=//p' "build/$1/CMakeCache.txt")" -ef . ]
}

# build PRESET [TARGET...]: configures what isn't, then builds what has changed.
build() {
    local preset=$1 log=build/$1.log configure=:
    shift
    mkdir -p build
    if is_configured "$preset"; then
        say "Building ($preset)"
    else
        say "Building ($preset): the first time takes some minutes"
        configure="cmake --fresh --preset $preset"
    fi
    if $configure >"$log" 2>&1 && cmake --build --preset "$preset" ${1:+--target "$@"} >>"$log" 2>&1; then
        return
    fi
    # Without progress, and without the command line that follows the name of what failed.
    sed -E '/^(\[[0-9]+\/[0-9]+\]|--) /d; /^FAILED: /{n;d}' "$log" | head -n 60
    fail "Building ($preset) failed; all of its output is in $log"
}
