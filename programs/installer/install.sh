#!/bin/sh
# Puts this version in the place of an older one. Until the last step the old one stands as it was, and after it
# the new one is whole: whenever this is broken off, the next one cleans up.
prefix='@prefix@' root=lib/quorel/reader
home=$prefix/lib/quorel old=$prefix/$root

fail() {
    printf '%s\n' "$*" >&2
    exit 1
}
if [ "$(id -u)" != 0 ] && ! { mkdir -p "$home" && [ -w "$home" ]; } 2>/dev/null; then
    command -v pkexec >/dev/null || fail "无法写入 $prefix，请由管理员安装。"
    exec pkexec sh "$(readlink -f "$0")"
fi
umask 022
export LC_ALL=C # an administrator's files may have names in any encoding
mkdir -p "$home" && exec 9<"$home" || fail "无法写入 $prefix"
flock -n 9 || fail "另一个安装程序正在运行，请稍后再试。"

# Programs that run go on with the version they were started from.
for left in "$home"/.new-*; do
    grep -qsF "$left/" /proc/[0-9]*/maps || rm -rf "$left"
done
new=$(mktemp -d "$home/.new-XXXXXX") && chmod 755 "$new" || fail "无法写入 $home"
trap 'rm -rf "$new"' EXIT
trap 'exit 1' HUP INT TERM
command -v xz >/dev/null || fail "没有改动任何文件。请先安装这个软件包：
apt install xz-utils"
tail -n +@lines@ "$0" | tar -xJ --no-same-owner -C "$new" 2>/dev/null || fail "无法解开安装包，请检查磁盘空间。"

needed=$(find "$new/$root" -type f \( -perm -100 -o -name '*.so' \) -exec ldd {} + 2>&1)
old_system=$(echo "$needed" | sed -n "s/.* version .\(.*\)' not found.*/\1/p" | sort -u | tr '\n' ' ')
[ -z "$old_system" ] || fail "本机系统过旧，没有改动任何文件。缺少：$old_system"
missing=$(echo "$needed" | awk '/=> not found/ { print $1 }' | sort -u)
if [ -n "$missing" ]; then
    packages=$(echo "$missing" | awk 'NR == FNR { of[$1] = $2; next } { print $1 in of ? of[$1] : $1 }' \
        "$new/$root/libraries" - | sort -u | tr '\n' ' ')
    fail "缺少运行库，没有改动任何文件。请先安装这些软件包：
apt install $packages"
fi

if [ -d "$old" ]; then
    # What no version has brought is the administrator's: certificates, providers of seals. The first versions
    # left no list of their files.
    (cd "$prefix" && if [ -f "$old/files" ]; then
        find -H "$root" ! -type d | grep -vxFf "$old/files"
    else
        find -H "$root" \( -type l -o -type f ! -perm /111 ! -name '*.so' \)
        find "$root/plugins" -name '*.so'
    fi) | while IFS= read -r file; do
        [ -e "$new/$file" ] || { mkdir -p "$new/${file%/*}" && cp -pP "$prefix/$file" "$new/$file"; } || exit 1
    done && "$new/$root/bin/installer" settle "$new/$root/defaults" "$old" "$new/$root" ||
        fail "无法保留原有设置，没有改动任何文件。"
fi

# What desktops and other programs look for; it serves both versions.
grep -v "^$root/" "$new/$root/files" | while IFS= read -r file; do
    mkdir -p "$prefix/${file%/*}" && mv -fT "$new/$file" "$prefix/$file" || exit 1
done || fail "无法写入 $prefix"

mkdir -p "$old" && "$new/$root/bin/installer" exchange "$old" "$new/$root" || fail "无法替换 $old"
if [ -f "$new/$root/files" ]; then # now the former version's
    grep -v "^$root/" "$new/$root/files" | grep -vxFf "$old/files" | while IFS= read -r file; do
        rm -f "$prefix/$file"
    done
fi
update-desktop-database "$prefix/share/applications" 2>/dev/null
update-mime-database "$prefix/share/mime" 2>/dev/null
gtk-update-icon-cache --quiet --ignore-theme-index "$prefix/share/icons/hicolor" 2>/dev/null

if grep -qsF "$new/" /proc/[0-9]*/maps; then
    trap - EXIT # the updater ends soon; what a reader uses for longer goes with the next installation
    (sleep 20; grep -qsF "$new/" /proc/[0-9]*/maps || rm -rf "$new") </dev/null >/dev/null 2>&1 9>&- &
fi
exit 0
