# Installs the server's program: by a download on the host, or by an upload from the application.

vmr_prepare_binary() {
  if [ -z "$vmr_serverpath" ]; then
    mkdir -p "$vmr_bindir" 2>/dev/null || vmr_fail INSTALL_FAILED "cannot create $vmr_bindir"
    vmr_install
    return
  fi
  [ -e "$vmr_bin" ] || vmr_fail INSTALL_FAILED "$vmr_bin does not exist"
  [ -f "$vmr_bin" ] && vmr_is_program "$vmr_bin" ||
    vmr_fail INSTALL_FAILED "$vmr_bin is not a linux-$vmr_arch executable"
  [ -x "$vmr_bin" ] || vmr_fail INSTALL_FAILED "$vmr_bin is not executable"
}

# Whether a file is a 64-bit ELF program for this processor, by its first 20 bytes.
vmr_is_program() {
  # shellcheck disable=SC2046 # numbers, to be split
  set -- $(od -A n -v -t u1 -N 20 "$1" 2>/dev/null)
  [ $# -eq 20 ] && [ "$1 $2 $3 $4 $5 $6 ${19} ${20}" = "127 69 76 70 2 1 $vmr_elf_machine" ]
}

vmr_install() {
  vmr_clean_bindir
  vmr_test_execution
  if [ -f "$vmr_bin" ] && vmr_is_program "$vmr_bin"; then
    [ -x "$vmr_bin" ] || chmod 755 "$vmr_bin"
    return
  fi
  if [ -e "$vmr_bin" ] || [ -h "$vmr_bin" ]; then
    rm -rf "$vmr_bin"
    vmr_emit STATUS 'invalid binary removed'
  fi
  [ -n "$vmr_url" ] || vmr_fail INSTALL_FAILED "no download URL for linux-$vmr_arch"
  vmr_tmp=$vmr_bindir/.partial.$$
  vmr_download || vmr_receive_upload
  { chmod 755 "$vmr_tmp" && mv -f "$vmr_tmp" "$vmr_bin"; } 2>/dev/null ||
    vmr_fail INSTALL_FAILED 'could not install the binary'
  vmr_tmp=''
  vmr_emit STATUS installed
  vmr_prune
}

# Removes temporary files of connects that were killed.
vmr_clean_bindir() {
  rm -f "$vmr_bindir"/.exec-test.*
  for vmr_path in "$vmr_bindir"/.partial.*; do
    case ${vmr_path##*.} in
      '' | *[!0-9]*) ;;
      *) [ ! -d "/proc/${vmr_path##*.}" ] || continue ;;
    esac
    rm -f "$vmr_path"
  done
}

# Runs a test program, since only that shows whether the file system is mounted noexec.
vmr_test_execution() {
  vmr_tmp=$vmr_bindir/.exec-test.$$
  vmr_status=0
  if { vmr_print "#!/bin/sh${vmr_nl}exit 0" >"$vmr_tmp" && chmod 755 "$vmr_tmp"; } 2>/dev/null; then
    "$vmr_tmp" </dev/null >/dev/null 2>&1 || vmr_status=$?
  fi
  rm -f "$vmr_tmp"
  vmr_tmp=''
  [ "$vmr_status" -ne 126 ] ||
    vmr_fail INSTALL_FAILED "cannot run programs from $vmr_bindir (is it on a noexec mount?)"
}

# Downloads the program. Puts the reason of a failure into vmr_reason. Stalled transfers time out, as other connects
# wait for the lock. No redirect may lead to an unencrypted connection.
vmr_download() {
  vmr_emit STATUS downloading
  if command -v curl >/dev/null 2>&1; then
    vmr_tool=curl
    set -- --fail --silent --show-error --location --globoff --connect-timeout 10 \
      --speed-limit 1024 --speed-time 60 --output "$vmr_tmp"
    case $vmr_url in https://*) set -- "$@" --proto =https --proto-redir =https ;; esac
  elif command -v wget >/dev/null 2>&1; then
    vmr_tool=wget
    set -- -q -T 20 -t 2 -O "$vmr_tmp"
    case $vmr_url in
      https://*)
        case $(wget --help 2>&1) in
          *--max-redirect*) set -- "$@" --max-redirect=0 ;;
          *)
            vmr_reason='wget cannot enforce https (install curl)'
            return 1
            ;;
        esac
        ;;
    esac
  else
    vmr_reason='neither curl nor wget is installed'
    return 1
  fi
  vmr_run_long "$vmr_tool" "$@" "$vmr_url"
  if [ "$vmr_status" -ne 0 ]; then
    vmr_reason="$vmr_tool exit code $vmr_status"
    return 1
  fi
  vmr_reason="not a linux-$vmr_arch executable"
  vmr_is_program "$vmr_tmp"
}

# Reads the program from this script's input, which the application compresses and closes at the end.
vmr_receive_upload() {
  command -v gzip >/dev/null 2>&1 ||
    vmr_fail INSTALL_FAILED "download failed: $vmr_reason (an upload needs gzip)"
  vmr_emit NEED_UPLOAD "$vmr_arch $vmr_reason"
  # Shells give background jobs no input, unless it is redirected explicitly.
  exec 4<&0
  gzip -dc <&4 >"$vmr_tmp" 2>/dev/null 4<&- &
  vmr_job=$!
  exec 4<&-
  vmr_watch_upload
  vmr_collect "$vmr_job"
  vmr_job=''
  [ -s "$vmr_tmp" ] || vmr_fail INSTALL_FAILED "download failed: $vmr_reason"
  [ "$vmr_status" -eq 0 ] || vmr_fail INSTALL_FAILED 'upload failed: incomplete or corrupt'
  vmr_is_program "$vmr_tmp" ||
    vmr_fail INSTALL_FAILED "upload failed: not a linux-$vmr_arch executable"
}

# Waits for the upload, and fails if it stalls. The SSH server may take hours to notice that the user's computer sleeps.
vmr_watch_upload() {
  vmr_count=0 vmr_idle=0 vmr_last_bytes=0
  while kill -0 "$vmr_job" 2>/dev/null; do
    vmr_nap
    vmr_count=$((vmr_count + 1))
    [ $((vmr_count % vmr_naps)) -eq 0 ] || continue
    vmr_size "$vmr_tmp"
    vmr_idle=$((vmr_idle + 1))
    [ "$vmr_bytes" -eq "$vmr_last_bytes" ] || vmr_idle=0
    vmr_last_bytes=$vmr_bytes
    [ "$vmr_idle" -lt $((2 * vmr_hb)) ] ||
      vmr_fail INSTALL_FAILED "upload failed: no data for $vmr_idle s"
    [ "$vmr_count" -lt $((vmr_upload_timeout * vmr_naps)) ] ||
      vmr_fail INSTALL_FAILED "upload failed: not done after $vmr_upload_timeout s"
    vmr_beat_at "$vmr_count"
  done
}

# Removes old installs, except for the two latest, which another version of this application may need, and those
# from which a process runs.
vmr_prune() {
  for vmr_path in "$HOME"/.ostrel/*/daemon/ls_*.json; do
    # The processes of another host can't be checked.
    if (vmr_is_foreign "$vmr_path"); then return 0; fi
  done
  # Some versions of ps cut their lines to COLUMNS.
  vmr_processes=$(unset COLUMNS && ps -eo args 2>/dev/null) && [ -n "$vmr_processes" ] || return 0
  vmr_latest=$(vmr_list_latest)
  [ -n "$vmr_latest" ] || return 0
  for vmr_path in "$vmr_root/bin"/*; do
    vmr_name=${vmr_path##*/}
    case $vmr_name in *[!A-Za-z0-9._-]*) continue ;; esac
    case $vmr_nl$vmr_version-$vmr_arch$vmr_nl$vmr_latest$vmr_nl in
      *"$vmr_nl$vmr_name$vmr_nl"*) continue ;;
    esac
    case $vmr_processes in *"$vmr_path/"*) continue ;; esac
    [ ! -d "$vmr_path" ] || rm -rf "$vmr_path"
  done
  vmr_prune_logs
}

# Prints the names of the two latest installs.
vmr_list_latest() {
  cd "$vmr_root/bin" || return
  set --
  for vmr_name in *; do
    case $vmr_name in *[!A-Za-z0-9._-]*) continue ;; esac
    [ ! -f "$vmr_name/language_server" ] || set -- "$@" "./$vmr_name"
  done
  # shellcheck disable=SC2012 # plain names
  [ $# -eq 0 ] || ls -td "$@" 2>/dev/null | head -n 2 | while IFS= read -r vmr_name; do
    vmr_print "${vmr_name#./}"
  done
}

vmr_prune_logs() {
  for vmr_path in "$vmr_root/data"/ls-*.log "$vmr_root/data"/ls-*.log.*; do
    vmr_name=${vmr_path##*/ls-}
    vmr_name=${vmr_name%.log*}
    case $vmr_name in '' | *[!A-Za-z0-9._-]*) continue ;; esac
    [ -d "$vmr_root/bin/$vmr_name-x64" ] || [ -d "$vmr_root/bin/$vmr_name-arm64" ] ||
      rm -f "$vmr_path"
  done
}
