# Shared by ./run and ./test: installs what tools/packages lists, and builds. Sourced, not run.
cd "$(dirname "$(readlink -f "$0")")" || exit 1
log=${TMPDIR:-/tmp}/quorelreader-$(id -u)-$(basename "$0").log

fail() {
    echo "$(basename "$0"): $*" >&2
    exit 1
}

# install_packages KIND...: those of tools/packages that are missing.
install_packages() {
    local wanted missing sudo=
    wanted=$(awk -v kinds=" $* " '!/^#/ && index(kinds, " " $1 " ") { print $2 }' tools/packages | sort)
    missing=$(comm -23 <(echo "$wanted") \
        <(dpkg-query -W -f '${Package} ${db:Status-Status}\n' $wanted 2>/dev/null | awk '$2 == "installed" { print $1 }' | sort))
    [ -z "$missing" ] && return
    if [ "$(id -u)" != 0 ]; then
        command -v sudo >/dev/null || fail "missing packages, and neither root nor sudo to install them:" $missing
        sudo=sudo
    fi
    echo "Installing $(echo "$missing" | wc -l) packages ..."
    $sudo apt-get update >"$log" 2>&1
    $sudo env DEBIAN_FRONTEND=noninteractive apt-get install -y --no-install-recommends $missing >>"$log" 2>&1 ||
        fail "packages cannot be installed ($(grep -m1 -E '^E: ' "$log" || echo 'no network?')); all of it in $log"
}

# build PRESET [cmake --build arguments]
build() {
    local preset=$1 folder=build notice code
    shift
    [ "$preset" = sanitize ] && folder=build/sanitize
    if [ ! -f "$folder/build.ninja" ]; then
        [ "$(df --output=avail -k . | tail -1)" -gt 1500000 ] || fail "less than 1.5 GB free on the disk of $PWD"
        cmake --preset "$preset" >"$log" 2>&1 ||
            fail "cannot configure: $(grep -m1 -A3 'CMake Error' "$log" | tr '\n' ' ') (all of it in $log)"
    fi
    # Quiet when there is nothing to do.
    (sleep 3 && echo "Building ($preset) ...") &
    notice=$!
    cmake --build "$folder" "$@" >"$log" 2>&1
    code=$?
    kill $notice 2>/dev/null
    [ $code = 0 ] && return
    grep -q 'No space left on device' "$log" && fail "the disk of $PWD is full"
    grep -E -A5 'error:|FAILED|undefined reference' "$log" | head -40 >&2
    fail "does not build; all of it in $log"
}
