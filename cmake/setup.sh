# Shared by ./run and ./test: sourced from the top of the tree.

say() { printf '== %s\n' "$*"; }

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

# build PRESET [TARGET...]: configures when that was never done, then builds what has changed.
build() {
    local preset=$1 log=build/$1.log
    shift
    mkdir -p build
    if [ -f "build/$preset/build.ninja" ]; then say "Building ($preset)"; else say "Building ($preset): the first time takes some minutes"; fi
    if { [ -f "build/$preset/build.ninja" ] || cmake --preset "$preset"; } >"$log" 2>&1 &&
        cmake --build --preset "$preset" ${1:+--target "$@"} >>"$log" 2>&1; then
        return
    fi
    grep -E -A12 'error|Error|FAILED|warning:' "$log" | head -n 60
    say "Building ($preset) failed; all of its output is in $log"
    exit 1
}
