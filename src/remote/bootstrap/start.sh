# Starts the server in such a way that it outlives the connection, and stops it.

# Writes a line of this script into the server's log.
vmr_note() {
  { vmr_print "quorvane: $1" >>"$vmr_log"; } 2>/dev/null || :
}

vmr_start() {
  vmr_size "$vmr_log"
  [ "$vmr_bytes" -le "$vmr_rotate_bytes" ] || mv -f "$vmr_log" "$vmr_log.1" 2>/dev/null
  { true >>"$vmr_log"; } 2>/dev/null || vmr_fail LS_START_FAILED "cannot write $vmr_log"
  vmr_find_detachers
  vmr_emit STATUS starting
  vmr_read_login_env
  vmr_choose_token_route
  vmr_spawn
  vmr_count=0
  until vmr_has_started; do
    if ! kill -0 "$vmr_server" 2>/dev/null; then
      vmr_start_again_or_fail
    elif [ "$vmr_count" -ge $((vmr_start_timeout * vmr_naps)) ]; then
      vmr_stop "$vmr_server"
      vmr_read_last_line
      vmr_fail LS_START_FAILED "the language server did not start within $vmr_start_timeout s: $vmr_line"
    fi
    vmr_nap
    vmr_count=$((vmr_count + 1))
    vmr_beat_at "$vmr_count"
  done
  vmr_record_host "$vmr_server"
  [ "$vmr_tokvia" != env ] || vmr_ui=ui-bootstrap
}

# Finds the programs that detach the server from the connection. Their full paths are needed, since the server is
# started with the PATH of the login shell.
vmr_find_detachers() {
  vmr_setsid=$(vmr_find setsid)
  vmr_detach=${vmr_setsid:-$(vmr_find nohup)}
  # Some shells make background jobs ignore SIGINT, which the server's terminals would inherit.
  vmr_hearing=$(vmr_find env)
  # `env` would take a path with a "=" for a variable.
  case $vmr_bin in *=*) vmr_hearing='' ;; esac
  # Where `env` is too old for this option, Perl can do the same.
  "$vmr_hearing" --default-signal=INT,QUIT true 2>/dev/null || vmr_hearing=$(vmr_find perl)
}

vmr_find() {
  vmr_path=$(command -v "$1") || return 0
  case $vmr_path in /*) vmr_print "$vmr_path" ;; esac
}

# Only older servers get their token as an argument, since other users can read command lines.
vmr_choose_token_route() {
  vmr_tokvia=none
  [ -n "$vmr_tok" ] || return 0
  vmr_tokvia=argv
  if vmr_takes_env_token "$vmr_bin"; then vmr_tokvia='env'; fi
}

# Starts the server without a process in between, so that $! is the process id in the discovery file.
vmr_spawn() {
  vmr_size "$vmr_log"
  vmr_log_from=$vmr_bytes
  vmr_become_server </dev/null >/dev/null 2>&1 &
  vmr_server=$!
  # Written at once, so that hosts with the same home directory know of the server even if this connection breaks.
  mkdir -p "$vmr_daemon" 2>/dev/null
  vmr_record_host "$vmr_server"
  vmr_spawn_keeper "$vmr_server"
}

vmr_become_server() {
  cd "$HOME" || cd /
  umask "$vmr_umask"
  if [ -n "$vmr_env" ]; then
    eval "$vmr_env"
    # shellcheck disable=SC2086 # names, to be split
    unset $vmr_dropped_names
  fi
  # The forwarded agent and display end with this connection.
  unset SSH_AUTH_SOCK DISPLAY XAUTHORITY
  export VELMORA_VSCODE_HOST=1
  vmr_exec_ls
}

# Succeeds when the discovery file names the spawned server and its token. A server that has ignored the token is
# started once more, with the token as an argument.
vmr_has_started() {
  vmr_read_disc "$vmr_disc" && [ "$vmr_disc_pid" = "$vmr_server" ] && vmr_is_ls_pid "$vmr_server" ||
    return 1
  [ "$vmr_tokvia" != none ] && [ "$vmr_disc_tok" != "$vmr_tok" ] || return 0
  vmr_stop "$vmr_server"
  vmr_collect "$vmr_server"
  [ "$vmr_tokvia" = env ] ||
    vmr_fail LS_START_FAILED 'the language server did not take its token'
  vmr_note 'the language server did not take its token from its environment; starting it with --csrf_token'
  vmr_tokvia=argv
  vmr_spawn
  return 1
}

# Starts the server again without the login shell's environment, in which a single variable may have made it exit.
vmr_start_again_or_fail() {
  vmr_collect "$vmr_server"
  if [ -n "$vmr_env" ]; then
    vmr_note "the language server exited during startup (exit code $vmr_status) with the login shell's environment; starting it with the SSH session's"
    vmr_env=''
    vmr_spawn
    return
  fi
  vmr_read_last_line
  case $vmr_status in
    126 | 127)
      # A complete program that can't run lacks a library. An incomplete one is removed, so that the next connect
      # installs it again.
      if [ -z "$vmr_serverpath" ] && ! vmr_is_installed; then rm -rf "$vmr_bin"; fi
      vmr_fail LS_START_FAILED "the language server could not be run (exit code $vmr_status): $vmr_line"
      ;;
  esac
  vmr_fail LS_START_FAILED "the language server exited during startup (exit code $vmr_status): $vmr_line"
}

vmr_is_installed() {
  [ -f "$vmr_bin" ] && [ -x "$vmr_bin" ] && vmr_is_program "$vmr_bin"
}

# Puts the last line that the server has logged into vmr_line. Tokens are removed before the line is cut, as half a
# token wouldn't be recognised.
vmr_read_last_line() {
  vmr_line=$(
    tail -c "+$((vmr_log_from + 1))" "$vmr_log" 2>/dev/null | LC_ALL=C tr -c '\n -~' ' ' |
      vmr_redacting_awk '/[^ ]/ { last = $0 } END { print substr(redact(last), 1, 300) }'
  )
  vmr_line=${vmr_line:-(no output)}
}

# Stops a server and all its processes. With `alone`, only the server gets SIGTERM and ends its agents itself.
vmr_stop() {
  vmr_stat "$1" || return 0
  vmr_target=$1
  if [ -n "$vmr_setsid" ] && [ "${2-}" != alone ]; then vmr_target=-$1; fi
  # With the signal's name, `kill` can't take a negative process group for a signal.
  kill -TERM "$vmr_target" 2>/dev/null || kill "$1" 2>/dev/null || return 0
  vmr_left=$((vmr_stop_grace * vmr_naps))
  while vmr_stat "$1"; do
    if [ "$vmr_left" -eq 0 ]; then
      [ "$vmr_group" != "$1" ] || kill -KILL "-$1" 2>/dev/null
      kill -KILL "$1" 2>/dev/null
      return 0
    fi
    vmr_nap
    vmr_left=$((vmr_left - 1))
  done
}
