# What ./run and ./check share: the Debian packages and the configured build folder.
# Sourced by them from the top of the tree.

install_packages() {
    cmp -s packages.txt build/packages.installed && return
    wanted=$(sed 's/#.*//' packages.txt | awk 'NF {print $1}')
    missing=
    for package in $wanted; do
        dpkg-query -W -f '${Status}' "$package" 2>/dev/null | grep -q ' installed$' ||
            missing="$missing $package"
    done
    if [ -n "$missing" ]; then
        echo "Installing Debian packages:$missing" >&2
        as_root=
        [ "$(id -u)" -eq 0 ] || as_root=sudo
        $as_root apt-get update -qq >&2 &&
            $as_root env DEBIAN_FRONTEND=noninteractive \
                apt-get install -y -qq --no-install-recommends $missing >&2 || {
            echo "These packages could not be installed:$missing" >&2
            exit 1
        }
    fi
    mkdir -p build
    cp packages.txt build/packages.installed
}
