# Several hosts may share one home directory: each sees the same files, but only its own processes.
# Notes beside the discovery file name the host that runs the server, and show that the server is alive. Other versions
# of this application read and write them, too:
# - `.host`: the server's host and process id.
# - `.lease`: the same and a counter, which the server's keeper raises as long as the server runs.
# - `.stop`: the server that its keeper should stop, as another host takes over.
# - `.keeper`: the keeper's own process.

vmr_record_host() {
  [ -n "$vmr_here" ] || return 0
  vmr_first_line "$vmr_disc.host"
  [ "$vmr_line" = "$vmr_here $1" ] || vmr_write_note "$vmr_disc.host" "$vmr_here $1" || :
}

# Whether another host runs the server of a discovery file. Puts that host into vmr_other_host.
vmr_is_foreign() {
  [ -n "$vmr_here" ] || return 1
  vmr_first_line "$1.host"
  case $vmr_line in *' '*) ;; *) return 1 ;; esac
  vmr_other_note=$vmr_line
  vmr_other_host=${vmr_line% *} vmr_other_pid=${vmr_line##* }
  [ -n "$vmr_other_host" ] && [ "$vmr_other_host" != "$vmr_here" ] || return 1
  vmr_read_disc "$1" && [ "$vmr_disc_pid" = "$vmr_other_pid" ]
}

# Puts the state of the other host's claim into vmr_lease_state: live, stale, or unknown if there was never one.
vmr_read_lease() {
  vmr_lease_state=unknown
  vmr_first_line "$vmr_disc.lease"
  vmr_lease=$vmr_line
  case $vmr_lease in "$vmr_other_note "*) ;; *) return 0 ;; esac
  vmr_lease_state=live
  vmr_age "$vmr_disc.lease"
  [ "${vmr_seconds:-0}" -lt "$vmr_stale" ] || vmr_lease_state=stale
}

vmr_may_take_over() {
  [ -n "$vmr_to_pid" ] && [ "$vmr_to_host $vmr_to_pid" = "$vmr_other_note" ]
}

# Fails the connect if another host runs the server. `unlocked` lets a connect pass that may take the server over,
# `locked` then takes it over, and `strict` never allows that.
vmr_check_other_host() {
  vmr_is_foreign "$vmr_disc" || return 0
  vmr_read_lease
  if [ "$1" != strict ] && { [ "$vmr_lease_state" = stale ] || vmr_may_take_over; }; then
    [ "$1" = unlocked ] || vmr_take_over
    return 0
  fi
  vmr_refuse_other_host
}

vmr_refuse_other_host() {
  vmr_safe "$vmr_here"
  vmr_safe_here=$vmr_text
  vmr_safe "$vmr_other_host"
  vmr_emit OTHER_HOST "$vmr_lease_state $vmr_other_pid $vmr_text $vmr_safe_here"
  vmr_record_age "$vmr_disc.host"
  vmr_fail SHARED_HOME_UNSUPPORTED "the Quorvane server for this home directory runs on host $vmr_text (pid $vmr_other_pid$vmr_recorded)"
}

vmr_take_over() {
  if [ "$vmr_lease_state" = stale ]; then
    vmr_emit STATUS 'checking other host'
    vmr_wait_for_keeper
  fi
  vmr_emit STATUS 'taking over'
  if [ "$vmr_lease_state" = live ]; then
    # Set before the request is written, so that an interrupted connect withdraws it.
    vmr_stop_note=$vmr_other_note
    vmr_write_note "$vmr_disc.stop" "$vmr_other_note" ||
      vmr_fail INSTALL_FAILED "cannot write $vmr_disc.stop"
    vmr_wait_for_keeper
    vmr_stop_note=''
  fi
  rm -f "$vmr_disc.host" "$vmr_disc.lease" "$vmr_disc.stop" "$vmr_disc.keeper"
}

vmr_claims_remain() {
  vmr_first_line "$vmr_disc.lease"
  vmr_new_lease=$vmr_line
  case $vmr_new_lease in "$vmr_other_note "*) return 0 ;; esac
  vmr_first_line "$vmr_disc.host"
  [ "$vmr_line" = "$vmr_other_note" ]
}

# Waits until the other host's notes are removed or no longer renewed. The server removes its discovery file when its
# shutdown begins. Its keeper removes the notes when the process has ended.
vmr_wait_for_keeper() {
  vmr_waited=0 vmr_unchanged=0
  while vmr_claims_remain; do
    if [ -z "$vmr_new_lease" ] || [ "$vmr_new_lease" = "$vmr_lease" ]; then
      vmr_unchanged=$((vmr_unchanged + 1))
      # Counts by this host's clock, as file times may come from another.
      [ "$vmr_unchanged" -le $((vmr_lease_sec + 5)) ] || return 0
    elif [ "$vmr_lease_state" = stale ]; then
      vmr_lease_state=live vmr_lease=$vmr_new_lease
      vmr_may_take_over || vmr_refuse_other_host
      return 0
    else
      vmr_unchanged=0 vmr_lease=$vmr_new_lease
    fi
    if [ "$vmr_waited" -ge "$vmr_to_wait" ]; then
      vmr_withdraw_stop
      vmr_safe "$vmr_other_host"
      vmr_fail SHARED_HOME_UNSUPPORTED "the Quorvane server on host $vmr_text (pid $vmr_other_pid) did not stop within $vmr_to_wait s"
    fi
    vmr_wait_second
  done
}

vmr_withdraw_stop() {
  [ -n "$vmr_stop_note" ] || return 0
  rm -f "$vmr_disc.stop.$$"
  vmr_first_line "$vmr_disc.stop"
  [ "$vmr_line" != "$vmr_stop_note" ] || rm -f "$vmr_disc.stop"
  vmr_stop_note=''
}

vmr_keep_attached() {
  vmr_find_detachers
  vmr_spawn_keeper "$vmr_disc_pid"
}

# Starts a keeper for a server. Its script is passed through the environment, so that its arguments stand at the
# beginning of its command line, as some tools read no more.
vmr_spawn_keeper() {
  [ -n "$vmr_here" ] || return 0
  [ -n "$vmr_pattern" ] ||
    vmr_pattern=$(vmr_print "$vmr_disc" | sed 's/[][\.*^$+?(){}|]/\\&/g' 2>/dev/null)
  # shellcheck disable=SC2016 # the new shell evaluates it
  VMR_KEEPER=$vmr_keeper_sh ${vmr_detach:+"$vmr_detach"} /bin/sh -c 'eval "$VMR_KEEPER"' vmr-keeper \
    "$vmr_disc" "$vmr_here" "$1" "$vmr_lease_sec" "$vmr_ktick" \
    $((vmr_start_timeout + vmr_start_timeout / 4)) "$vmr_pattern" </dev/null >/dev/null 2>&1 &
}
