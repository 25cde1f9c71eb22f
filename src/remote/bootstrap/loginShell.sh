# Reads the environment of the user's login shell, so that the server finds the same tools as programs that are started
# in a terminal.

vmr_choose_shell() {
  vmr_entry=$(getent passwd "$(id -u 2>/dev/null)" 2>/dev/null)
  for vmr_shell in "${vmr_entry##*:}" "${SHELL-}" /bin/sh; do
    case $vmr_shell in /*) ;; *) continue ;; esac
    if [ -f "$vmr_shell" ] && [ -x "$vmr_shell" ]; then return 0; fi
  done
  vmr_shell=/bin/sh
}

# Puts commands that export the environment into vmr_env, which stays empty after a failure or timeout.
vmr_read_login_env() {
  vmr_env='' vmr_reason=''
  vmr_choose_shell
  vmr_options='-l -i'
  case " $vmr_stdin_shells " in *" ${vmr_shell##*/} "*) vmr_options=-l ;; esac
  vmr_dump=vmr-login-env-$$
  vmr_tmp=$vmr_root/data/.login-env.$$
  { true >"$vmr_tmp"; } 2>/dev/null
  vmr_print_env_command
  vmr_run_login_shell </dev/null >/dev/null 2>&1 &
  vmr_job=$!
  [ -z "$vmr_setsid" ] || vmr_session=$vmr_job
  if vmr_wait_for_login_shell; then
    vmr_collect "$vmr_job"
    if [ "$vmr_status" -ne 0 ]; then
      vmr_reason="exit code $vmr_status"
    else
      vmr_env=$(vmr_parse_env <"$vmr_tmp") || vmr_env=''
      [ -n "$vmr_env" ] || vmr_reason='no environment in its output'
    fi
  else
    vmr_reason="no answer within $vmr_env_timeout s"
    vmr_end_login_shell
  fi
  vmr_job='' vmr_session=''
  rm -f "$vmr_tmp"
  vmr_tmp=''
  if [ -n "$vmr_env" ]; then
    vmr_note "starting the language server with the environment of $vmr_shell $vmr_options (new or changed variables: ${vmr_env##*# })"
  else
    vmr_note "starting the language server with the SSH session's environment: $vmr_shell $vmr_options gave none ($vmr_reason)"
  fi
}

# The command must mean the same in every shell. Quotes, `!`, `$` and backslashes don't in csh and fish, so awk creates
# these characters from their codes.
vmr_print_env_command() {
  vmr_awk=$(command -v awk)
  case $vmr_awk in *[!A-Za-z0-9/._+-]* | '') vmr_awk='awk' ;; esac
  vmr_command="$vmr_awk -v m=$vmr_dump -v c=%c 'function f(s,a,b, i,r){while(i=index(s,a)){r=r substr(s,1,i-1) b;s=substr(s,i+1)}return r s}BEGIN{l=sprintf(c,10);b=sprintf(c,92);print l m sprintf(c,123);for(k in ENVIRON)print k sprintf(c,61) f(f(ENVIRON[k],b,b b),l,b sprintf(c,110));print m sprintf(c,125)}'"
}

# Replaces this process by the login shell, if possible in its own session. There it has no terminal, and all processes
# that its start-up files start can be killed.
vmr_run_login_shell() {
  umask "$vmr_umask"
  eval "export $vmr_injected_env"
  if [ "$vmr_options" = -l ]; then
    exec ${vmr_setsid:+"$vmr_setsid"} "$vmr_shell" -l >"$vmr_tmp" <<EOF
$vmr_command
EOF
  fi
  exec ${vmr_setsid:+"$vmr_setsid"} "$vmr_shell" -l -i -c "$vmr_command" >"$vmr_tmp"
}

vmr_wait_for_login_shell() {
  vmr_count=0
  while [ "$vmr_naps" -gt 1 ] && [ "$vmr_count" -lt 4 ]; do
    kill -0 "$vmr_job" 2>/dev/null || return 0
    sleep 0.05
    vmr_count=$((vmr_count + 1))
  done
  vmr_count=0
  while kill -0 "$vmr_job" 2>/dev/null; do
    [ "$vmr_count" -lt $((vmr_env_timeout * vmr_naps)) ] || return 1
    vmr_nap
    vmr_count=$((vmr_count + 1))
    vmr_beat_at "$vmr_count"
  done
}

# Sends SIGHUP as a closing terminal does, then SIGKILL. Doesn't wait for the shell, which may hang in the kernel.
vmr_end_login_shell() {
  if [ -n "$vmr_session" ]; then
    kill -HUP "-$vmr_session" 2>/dev/null
    sleep 1
    vmr_kill_session "$vmr_session"
  fi
  kill -KILL "$vmr_job" 2>/dev/null
}

# Kills the session's processes in all groups, since some shells start each job in its own group.
vmr_kill_session() {
  kill -KILL "-$1" 2>/dev/null
  pkill -KILL -s "$1" 2>/dev/null
}

# Turns the listed variables into commands that export the new and changed ones, and prints their number at the end.
# Errors of read-only variables are ignored.
vmr_parse_env() {
  vmr_skipped="$vmr_dropped_names $vmr_injected_names SSH_AUTH_SOCK SSH_AGENT_PID DISPLAY XAUTHORITY VELMORA_VSCODE_HOST HOME IFS"
  awk -v dump="$vmr_dump" -v skipped="$vmr_skipped" '
    function decode(text, at, done) {
      while ((at = index(text, "\\")) > 0) {
        done = done substr(text, 1, at - 1) (substr(text, at + 1, 1) == "n" ? "\n" : substr(text, at + 1, 1))
        text = substr(text, at + 2)
      }
      return done text
    }
    function quote(text, at, done) {
      while ((at = index(text, "\047")) > 0) {
        done = done substr(text, 1, at - 1) "\047\\\047\047"
        text = substr(text, at + 1)
      }
      return "\047" done text "\047"
    }
    BEGIN {
      count = split(skipped, names, " ")
      for (i = 1; i <= count; i++) skip[names[i]] = 1
      count = 0
    }
    $0 == dump "{" { open = 1; next }
    $0 == dump "}" && open { whole = 1; exit }
    !open { next }
    {
      at = index($0, "=")
      name = substr($0, 1, at - 1)
      if (name !~ /^[A-Za-z_][A-Za-z0-9_]*$/ || name ~ /^vmr_/ || name in skip) next
      value = decode(substr($0, at + 1))
      if (name in ENVIRON && ENVIRON[name] == value) next
      print "command export " name "=" quote(value) " 2>/dev/null"
      count++
    }
    END {
      if (!whole) exit 1
      print "# " count
    }
  '
}
