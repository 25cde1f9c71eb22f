# The keeper watches one server as long as it runs. It renews the server's claim to the home directory, which other
# hosts may share, and stops the server when one of them requests it.

unset VMR_KEEPER
vmr_printf=$(command -v printf)
disc=$1 host=$2 server=$3 lease_sec=$4 tick=$5 start_limit=$6 pattern=$7
own="$host $server"

# Whether the process with this id and start time still runs.
runs() {
  vmr_stat "$1" && [ "$vmr_started" = "$2" ]
}

stop_server() {
  kill "$server" 2>/dev/null
  left=$stop_grace
  while runs "$server" "$server_start"; do
    if [ "$left" -eq 0 ]; then
      [ "$vmr_group" != "$server" ] || kill -KILL "-$server" 2>/dev/null
      kill -KILL "$server" 2>/dev/null
      return 0
    fi
    sleep 1
    left=$((left - 1))
  done
}

# Stops this server after another one has replaced the discovery file. The old server removes the file when it exits, so
# it is written again.
leave_to_other() {
  stop_server
  if [ ! -e "$disc" ]; then vmr_write_note "$disc" "$text"; fi
}

# Whether a line of the `.keeper` note names another running keeper of this server.
is_kept_by_other() {
  case $1 in "$host "*" $server") ;; *) return 1 ;; esac
  # shellcheck disable=SC2086 # three numbers, to be split
  set -- ${1#"$host "}
  [ $# -eq 3 ] && runs "$1" "$2"
}

# Whether an older keeper of this server runs, for home directories where no notes can be written. Process ids alone
# don't tell, since a keeper's subshells look the same and may have lower ones.
is_older_running() {
  for other in $(pgrep -f "vmr-keeper $pattern $host $server " 2>/dev/null); do
    [ "$other" != "$$" ] && vmr_stat "$other" || continue
    [ "$vmr_started" -lt "$start" ] && return 0
    [ "$vmr_started" -eq "$start" ] && [ "$other" -lt "$$" ] && return 0
  done
  return 1
}

record_keeper() {
  vmr_first_line "$disc.keeper"
  [ "$vmr_line" != "$line" ] || return 0
  if is_kept_by_other "$vmr_line"; then exit 0; fi
  [ "$since_record" -ge "$lease_sec" ] || return 0
  since_record=0
  vmr_write_note "$disc.keeper" "$line"
  vmr_first_line "$disc.keeper"
  if [ "$vmr_line" != "$line" ] && is_older_running; then exit 0; fi
}

remove_notes() {
  for note in "$disc.lease" "$disc.host" "$disc.stop"; do
    vmr_first_line "$note"
    case "$vmr_line " in "$own "*) rm -f "$note" ;; esac
  done
  vmr_first_line "$disc.keeper"
  [ "$vmr_line" != "$line" ] || rm -f "$disc.keeper"
  rm -f "$disc.$$" "$disc.lease.$$" "$disc.keeper.$$"
}

vmr_stat "$server" || exit 0
server_start=$vmr_started
vmr_stat $$ || exit 0
start=$vmr_started
line="$host $$ $start $server"
is_armed='' renewals=0 since_start=0 since_lease=$lease_sec since_record=$lease_sec

while runs "$server" "$server_start"; do
  vmr_first_line "$disc.stop"
  if [ "$vmr_line" = "$own" ]; then
    stop_server
    break
  fi
  text=$({ tr -d '\r\n' <"$disc"; } 2>/dev/null)
  # A file that is still being written may contain half a process id.
  case $text in '{'*'}') vmr_after_key "$text" pid ;; *) vmr_rest='' ;; esac
  named=${vmr_rest%%[!0-9]*}
  if [ "$named" = "$server" ]; then
    is_armed=1
  elif [ -n "$named" ] && [ -n "$is_armed" ]; then
    leave_to_other
    break
  fi
  if [ -n "$is_armed" ]; then
    record_keeper
    if [ "$since_lease" -ge "$lease_sec" ]; then
      renewals=$((renewals + 1)) since_lease=0
      vmr_write_note "$disc.lease" "$own $renewals v1"
    fi
  elif [ "$since_start" -gt "$start_limit" ]; then
    # The server didn't start properly, and no connect is left to stop it.
    stop_server
    break
  fi
  sleep "$tick"
  since_start=$((since_start + tick)) since_lease=$((since_lease + tick))
  since_record=$((since_record + tick))
done
remove_notes
