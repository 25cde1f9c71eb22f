# Finds the running server, and relays the sign-in addresses that it prints.

# Reads a discovery file. Fails if another user owns it, or if the server hasn't finished writing it.
vmr_read_disc() {
  vmr_disc_text='' vmr_disc_pid='' vmr_disc_ver='' vmr_disc_tok=''
  # shellcheck disable=SC3067 # every shell that we know has -O
  [ -f "$1" ] && [ -O "$1" ] || return 1
  vmr_text=$({ tr -d '\r\n' <"$1"; } 2>/dev/null) || return 1
  case $vmr_text in '{'*'"csrfToken"'*'}') ;; *) return 1 ;; esac
  vmr_after_key "$vmr_text" pid
  vmr_digits=${vmr_rest%%[!0-9]*}
  [ -n "$vmr_digits" ] || return 1
  vmr_after_key "$vmr_text" lsVersion
  case $vmr_rest in '"'*'"'*) ;; *) return 1 ;; esac
  vmr_rest=${vmr_rest#?}
  vmr_disc_ver=${vmr_rest%%'"'*}
  vmr_after_key "$vmr_text" csrfToken
  case $vmr_rest in
    '"'*)
      vmr_rest=${vmr_rest#?}
      vmr_disc_tok=${vmr_rest%%'"'*}
      ;;
  esac
  vmr_disc_pid=$vmr_digits vmr_disc_text=$vmr_text
}

# Reads the discovery file, and gives the server two seconds to finish writing it.
vmr_read_settled() {
  vmr_count=$((2 * vmr_naps))
  until vmr_read_disc "$vmr_disc"; do
    [ -e "$vmr_disc" ] && [ "$vmr_count" -gt 0 ] || return 0
    vmr_nap
    vmr_count=$((vmr_count - 1))
  done
}

# Whether a process is the user's server, of any version. Returns 1 if it isn't, and 2 if the process runs but its
# command line can't be read.
vmr_is_ls_pid() {
  case $1 in '' | *[!0-9]*) return 1 ;; esac
  # shellcheck disable=SC3067 # every shell that we know has -O
  [ -O "/proc/$1" ] || return 1
  if ! vmr_command=$({ tr '\000' ' ' <"/proc/$1/cmdline"; } 2>/dev/null); then
    [ ! -d "/proc/$1" ] || return 2
    return 1
  fi
  case $vmr_command in *" --workspace_id $vmr_wsid "*) ;; *) return 1 ;; esac
  case $vmr_command in *" --app_data_dir $vmr_appdir "*) ;; *) return 1 ;; esac
}

vmr_attached() {
  vmr_emit STATUS attached
  vmr_record_host "$vmr_disc_pid"
  vmr_keep_attached
  if vmr_takes_env_token "/proc/$vmr_disc_pid/exe"; then vmr_ui=ui-bootstrap; fi
  vmr_choose_log
  vmr_size "$vmr_log"
  vmr_log_from=$vmr_bytes
}

# Whether a program contains the name of this variable. Such servers read their token from it, and their page signs
# in with one-time tokens. Some versions of grep read a line only up to its first NUL.
vmr_takes_env_token() {
  LC_ALL=C grep -qF VELMORA_SERVER_CSRF_TOKEN "$1" 2>/dev/null ||
    { tr '\000' '\n' <"$1" | LC_ALL=C grep -qF VELMORA_SERVER_CSRF_TOKEN; } 2>/dev/null
}

# Finds the log of the running server, which may be of another version.
vmr_choose_log() {
  vmr_target=$(readlink "/proc/$vmr_disc_pid/fd/1" 2>/dev/null)
  vmr_name=''
  case $vmr_target in
    "$vmr_root/data/ls-"*.log)
      vmr_name=${vmr_target#"$vmr_root/data/ls-"}
      vmr_name=${vmr_name%.log}
      ;;
  esac
  for vmr_name in "$vmr_name" "$vmr_disc_ver"; do
    case $vmr_name in '' | *[!A-Za-z0-9._-]*) continue ;; esac
    vmr_log=$vmr_root/data/ls-$vmr_name.log
    return 0
  done
}

# Relays addresses until the server or the connection has ended. Returns 0 if it was the server.
vmr_stream() {
  # A shell runs its traps only after the pipeline has ended, so signals must end it by default.
  trap - HUP INT PIPE TERM
  exec 3>&1
  [ "$vmr_hb" -ge "$vmr_tick" ] || vmr_tick=$vmr_hb
  vmr_follow_log | vmr_relay_urls 3>&-
  exec 3>&-
  vmr_is_ls_pid "$vmr_disc_pid"
  [ $? -eq 1 ] || return 2
}

vmr_follow_log() {
  tail -c "+$((vmr_log_from + 1))" -F "$vmr_log" 2>/dev/null 3>&- &
  vmr_follower=$!
  trap '' PIPE
  # mksh sends its jobs SIGHUP when it exits. This job must outlive that to end `tail`.
  trap : HUP
  vmr_waited=0
  while sleep "$vmr_tick" 3>&- && kill -0 "$vmr_follower" 2>/dev/null; do
    vmr_waited=$((vmr_waited + vmr_tick))
    if [ "$vmr_waited" -lt "$vmr_hb" ]; then
      kill -0 "$vmr_disc_pid" 2>/dev/null || break
    else
      vmr_waited=0
      vmr_is_ls_pid "$vmr_disc_pid" || break
      { vmr_print '' >&3; } 2>/dev/null || break
    fi
  done
  kill "$vmr_follower" 2>/dev/null
}

vmr_relay_urls() {
  # Without this option, mawk buffers its input and output in blocks.
  set --
  case $(awk -W version 2>&1 </dev/null) in mawk*) set -- -W interactive ;; esac
  vmr_redacting_awk '
    { sub(/\r$/, "") }
    /^VELMORA_OPEN_URL: [^ \t]+$/ {
      print ENVIRON["VMR_MARKER"] " OPEN_URL " redact(substr($0, 19))
      fflush()
    }
  ' "$@"
}
