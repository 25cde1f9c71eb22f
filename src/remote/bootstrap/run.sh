# The steps of one connect. The script comes through the same input as an upload of the server. So everything is a
# function, and nothing runs before the shell has read the last line.

vmr_run() {
  # The user's start-up files may have printed text without a line break.
  vmr_printf=$(command -v printf)
  vmr_print ''
  set -u
  vmr_nl='
'
  vmr_cr=$(vmr_print x | tr x '\r')
  vmr_tmp='' vmr_job='' vmr_session=''
  vmr_lock_held='' vmr_break_held='' vmr_stop_note=''
  vmr_disc_text='' vmr_disc_pid='' vmr_disc_ver='' vmr_disc_tok=''
  vmr_setsid='' vmr_detach='' vmr_pattern='' vmr_tokvia=none vmr_ui='' vmr_log_from=''
  vmr_here=$(uname -n 2>/dev/null) || vmr_here=''
  trap vmr_cleanup EXIT
  trap 'exit 129' HUP
  trap 'exit 130' INT
  trap 'exit 141' PIPE
  trap 'exit 143' TERM
  vmr_umask=$(umask)
  umask 077
  vmr_nap_sec=1 vmr_naps=1
  if sleep 0.01 2>/dev/null; then vmr_nap_sec=0.2 vmr_naps=5; fi
  vmr_emit STATUS checking
  vmr_probe
  vmr_set_paths
  vmr_find_server
  vmr_emit FEATURES "$vmr_ui"
  vmr_emit READY "$vmr_disc_text"
  vmr_stream || return
  vmr_emit SERVER_GONE ''
}

vmr_find_server() {
  if [ -z "$vmr_rep_pid" ] && vmr_read_disc "$vmr_disc" && vmr_is_ls_pid "$vmr_disc_pid"; then
    vmr_attached
    return
  fi
  if [ "$vmr_attach_only" = 1 ]; then
    vmr_wait_out_lock
    vmr_read_settled
    if ! vmr_is_ls_pid "$vmr_disc_pid"; then
      vmr_check_other_host unlocked
      vmr_fail LS_STOPPED 'no server is running'
    fi
    vmr_attached
    return
  fi
  vmr_check_other_host unlocked
  mkdir -p "$vmr_root/bin" "$vmr_root/data" 2>/dev/null ||
    vmr_fail INSTALL_FAILED "cannot create $vmr_root"
  chmod 700 "$vmr_root" 2>/dev/null
  vmr_take_lock
  vmr_attach_or_start
  vmr_release_lock
}

# Runs under the lock, as another connect may have started a server meanwhile. A server that is to be replaced
# runs on until the new program is installed.
vmr_attach_or_start() {
  vmr_read_settled
  if vmr_is_ls_pid "$vmr_disc_pid"; then
    if [ "$vmr_disc_pid $vmr_disc_ver" != "$vmr_rep_pid $vmr_rep_ver" ]; then
      vmr_attached
      return
    fi
    # If another host runs the server, its process id may belong to another process here.
    vmr_check_other_host strict
    vmr_prepare_binary
    vmr_emit STATUS replacing
    # During the install the server may have ended, and its process id may belong to another process.
    ! vmr_is_ls_pid "$vmr_rep_pid" || vmr_stop "$vmr_rep_pid" alone
  else
    vmr_check_other_host unlocked
    vmr_prepare_binary
    vmr_check_other_host locked
  fi
  vmr_start
}

vmr_probe() {
  vmr_system=$(uname -s 2>/dev/null)
  if [ "$vmr_system" != Linux ]; then
    vmr_safe "${vmr_system:-unknown}"
    vmr_fail UNSUPPORTED_HOST "unsupported operating system: $vmr_text (Linux is required)"
  fi
  vmr_machine=$(uname -m 2>/dev/null)
  case $vmr_machine in
    x86_64 | amd64) vmr_arch=x64 ;;
    aarch64 | arm64) vmr_arch=arm64 ;;
    *)
      vmr_safe "${vmr_machine:-unknown}"
      vmr_fail UNSUPPORTED_HOST "unsupported CPU architecture: $vmr_text (x86_64 or aarch64 is required)"
      ;;
  esac
  [ "$(getconf LONG_BIT 2>/dev/null)" != 32 ] ||
    vmr_fail UNSUPPORTED_HOST "32-bit userland on $vmr_machine is not supported"
  vmr_probe_libc
  command -v awk >/dev/null 2>&1 || vmr_fail UNSUPPORTED_HOST 'awk is required'
}

# Refuses musl and old versions of glibc. A C library that can't be identified is accepted.
vmr_probe_libc() {
  vmr_libc=$(getconf GNU_LIBC_VERSION 2>/dev/null)
  case $vmr_libc in
    'glibc '*) vmr_libc=${vmr_libc#glibc } ;;
    *)
      vmr_libc=$(ldd --version 2>&1)
      vmr_libc=${vmr_libc%%"$vmr_nl"*}
      case $vmr_libc in
        *musl*) vmr_fail UNSUPPORTED_HOST 'musl libc is not supported (glibc 2.26 or newer is required)' ;;
        *GLIBC* | *'GNU libc'* | *'GNU C Library'*) vmr_libc=${vmr_libc##* } ;;
        *) return 0 ;;
      esac
      ;;
  esac
  case $vmr_libc in [0-9]*.[0-9]*) ;; *) return 0 ;; esac
  vmr_major=${vmr_libc%%.*} vmr_minor=${vmr_libc#*.}
  vmr_minor=${vmr_minor%%[!0-9]*}
  case $vmr_major in *[!0-9]*) return 0 ;; esac
  [ "$vmr_major" -lt 2 ] || { [ "$vmr_major" -eq 2 ] && [ "${vmr_minor:-26}" -lt 26 ]; } || return 0
  vmr_safe "$vmr_libc"
  vmr_fail UNSUPPORTED_HOST "glibc $vmr_text is too old (2.26 or newer is required)"
}

vmr_set_paths() {
  case ${HOME-} in /*) ;; *) vmr_fail INSTALL_FAILED 'HOME is not set to an absolute path' ;; esac
  vmr_root=$HOME/$vmr_rootname
  vmr_lock=$vmr_root/install.lock.d
  vmr_bindir=$vmr_root/bin/$vmr_version-$vmr_arch
  vmr_bin=${vmr_serverpath:-$vmr_bindir/language_server}
  vmr_log=$vmr_root/data/ls-$vmr_version.log
  vmr_daemon=$HOME/.ostrel/$vmr_appdir/daemon
  vmr_disc=$vmr_daemon/$vmr_discname
  vmr_url=$vmr_url_x64 vmr_elf_machine='62 0'
  if [ "$vmr_arch" = arm64 ]; then vmr_url=$vmr_url_arm64 vmr_elf_machine='183 0'; fi
  # Another user could put a program or a discovery file there.
  set -- "$vmr_root" "$vmr_root/bin" "$vmr_root/data" "$vmr_daemon" "$vmr_disc"
  [ -n "$vmr_serverpath" ] || set -- "$@" "$vmr_bindir" "$vmr_bin"
  for vmr_path; do
    # shellcheck disable=SC3067 # every shell that we know has -O
    [ ! -e "$vmr_path" ] || [ -O "$vmr_path" ] ||
      vmr_fail INSTALL_FAILED "$vmr_path is not owned by you"
  done
}

vmr_emit() {
  vmr_payload=$2
  case $vmr_payload in
    *"$vmr_nl"* | *"$vmr_cr"*) vmr_payload=$(vmr_print "$vmr_payload" | tr '\r\n' '  ') ;;
  esac
  vmr_print "$vmr_marker $1 $vmr_payload"
}

vmr_fail() {
  vmr_emit ERROR "code=$1 $2"
  exit 1
}

vmr_nap() {
  sleep "$vmr_nap_sec" 2>/dev/null || sleep 1
}

# Sends an empty line as a keep-alive. The write fails once the application has disconnected.
vmr_beat() {
  vmr_print '' 2>/dev/null || exit 141
}

# Sends a keep-alive if one is due after that many naps.
vmr_beat_at() {
  [ $(($1 % (vmr_hb * vmr_naps))) -ne 0 ] || vmr_beat
}

# Runs a command that may take long, and puts its exit status into vmr_status.
vmr_run_long() {
  "$@" </dev/null >/dev/null 2>&1 &
  vmr_job=$!
  vmr_count=0
  while kill -0 "$vmr_job" 2>/dev/null; do
    vmr_nap
    vmr_count=$((vmr_count + 1))
    vmr_beat_at "$vmr_count"
  done
  vmr_collect "$vmr_job"
  vmr_job=''
}

vmr_collect() {
  vmr_status=0
  wait "$1" 2>/dev/null || vmr_status=$?
}

# Puts a text from the system or another host into vmr_text, with `_` for unusual characters.
vmr_safe() {
  vmr_text=$(vmr_print "$1" | LC_ALL=C tr -c 'A-Za-z0-9._/@+:,~-' _)
  # The line break has also become a `_`.
  vmr_text=${vmr_text%_}
}

# Runs awk with a function `redact` that removes tokens. They are passed through the environment, as other users
# can read command lines.
vmr_redacting_awk() {
  vmr_program=$1
  shift
  LC_ALL=C VMR_MARKER=$vmr_marker VMR_TOKEN=$vmr_tok VMR_OTHER_TOKEN=$vmr_disc_tok awk "$@" '
    function mask(text, token, at, done) {
      while (token != "" && (at = index(text, token)) > 0) {
        done = done substr(text, 1, at - 1) "<redacted>"
        text = substr(text, at + length(token))
      }
      return done text
    }
    function redact(text) {
      return mask(mask(text, ENVIRON["VMR_TOKEN"]), ENVIRON["VMR_OTHER_TOKEN"])
    }
  '"$vmr_program"
}

vmr_size() {
  vmr_bytes=$(stat -Lc %s "$1" 2>/dev/null) || vmr_bytes=$({ wc -c <"$1"; } 2>/dev/null) || vmr_bytes=0
  vmr_bytes=$((vmr_bytes))
}

# Puts a file's age in seconds into vmr_seconds, which is empty if it is unknown.
vmr_age() {
  vmr_seconds=''
  vmr_written=$(stat -Lc %Y "$1" 2>/dev/null) && vmr_now=$(date +%s 2>/dev/null) || return 0
  vmr_seconds=$((vmr_now - vmr_written))
}

# Puts a file's age into vmr_recorded, as the end of a sentence.
vmr_record_age() {
  vmr_age "$1"
  vmr_recorded=''
  [ -n "$vmr_seconds" ] && [ "$vmr_seconds" -ge 0 ] || return 0
  if [ "$vmr_seconds" -ge 172800 ]; then
    vmr_recorded=", recorded $((vmr_seconds / 86400)) days ago"
  elif [ "$vmr_seconds" -ge 7200 ]; then
    vmr_recorded=", recorded $((vmr_seconds / 3600)) hours ago"
  else
    vmr_recorded=", recorded $((vmr_seconds / 60)) minutes ago"
  fi
}

vmr_cleanup() {
  vmr_ended=$?
  [ -z "$vmr_job" ] || kill "$vmr_job" 2>/dev/null
  [ -z "$vmr_session" ] || vmr_kill_session "$vmr_session"
  [ -z "$vmr_tmp" ] || rm -f "$vmr_tmp"
  [ -z "$vmr_break_held" ] || rmdir "$vmr_break_held" 2>/dev/null
  vmr_withdraw_stop
  vmr_release_lock
  # Without this, mksh would exit with 0 after a signal.
  exit "$vmr_ended"
}
