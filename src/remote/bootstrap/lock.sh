# The install lock is a directory. Only the connect that has created it may install, start or stop a server.

# Puts a process's host, id and start time into vmr_identity, since process ids are reused.
vmr_identify() {
  vmr_stat "$1" || :
  vmr_identity="$vmr_here $1 $vmr_started"
}

vmr_read_holder() {
  vmr_first_line "$vmr_lock/pid"
  vmr_holder=$vmr_line
}

# Whether the connect that holds the lock has ended. One on another host can't be checked and counts as running.
vmr_holder_has_gone() {
  case $vmr_holder in "$vmr_here "[0-9]*) ;; *) return 1 ;; esac
  vmr_rest=${vmr_holder#"$vmr_here "}
  vmr_identify "${vmr_rest%% *}"
  [ "$vmr_identity" != "$vmr_holder" ]
}

vmr_take_lock() {
  vmr_waited=0
  until mkdir "$vmr_lock" 2>/dev/null; do
    if [ ! -d "$vmr_lock" ]; then
      mkdir "$vmr_lock" 2>/dev/null && break
      [ -d "$vmr_lock" ] || vmr_fail INSTALL_FAILED "cannot create $vmr_lock"
    fi
    vmr_read_holder
    if vmr_holder_has_gone && mkdir "$vmr_lock/break" 2>/dev/null; then
      vmr_break_lock
      continue
    fi
    [ "$vmr_waited" -gt 0 ] || vmr_emit STATUS waiting
    [ "$vmr_waited" -lt "$vmr_lock_timeout" ] || vmr_fail_waiting
    vmr_wait_second
  done
  vmr_lock_held=$vmr_lock
  vmr_identify $$
  { vmr_print "$vmr_identity" >"$vmr_lock/pid"; } 2>/dev/null || :
}

# Removes the lock of a dead connect, unless another one has taken it meanwhile. The directory is renamed first, so
# that no connect finds it half removed.
vmr_break_lock() {
  vmr_break_held=$vmr_lock/break
  vmr_gone=$vmr_holder
  vmr_read_holder
  if [ "$vmr_holder" = "$vmr_gone" ]; then
    mv "$vmr_lock" "$vmr_lock.$$" 2>/dev/null && rm -rf "$vmr_lock.$$"
  fi
  rmdir "$vmr_break_held" 2>/dev/null
  vmr_break_held=''
}

vmr_wait_second() {
  sleep 1
  vmr_waited=$((vmr_waited + 1))
  [ $((vmr_waited % vmr_hb)) -ne 0 ] || vmr_beat
}

vmr_fail_waiting() {
  vmr_record_age "$vmr_lock/pid"
  vmr_hint='no connect is running'
  case $vmr_holder in
    "$vmr_here "[0-9]*)
      vmr_rest=${vmr_holder#"$vmr_here "}
      vmr_text="pid ${vmr_rest%% *}"
      ;;
    *' '[0-9]*)
      vmr_safe "${vmr_holder%% *}"
      vmr_hint="$vmr_text is no longer connecting"
      vmr_text="host $vmr_text"
      ;;
    *) vmr_text='another process' ;;
  esac
  vmr_fail INSTALL_FAILED "timed out after $vmr_lock_timeout s waiting for another installation (held by $vmr_text$vmr_recorded); delete $vmr_lock if $vmr_hint"
}

vmr_release_lock() {
  [ -z "$vmr_lock_held" ] || rm -rf "$vmr_lock_held"
  vmr_lock_held=''
}

# Waits for a connect that is installing or replacing the server, before a connect that only attaches.
vmr_wait_out_lock() {
  vmr_waited=0
  while [ -d "$vmr_lock" ] && [ "$vmr_waited" -lt "$vmr_start_timeout" ]; do
    vmr_read_holder
    ! vmr_holder_has_gone || return 0
    [ "$vmr_waited" -gt 0 ] || vmr_emit STATUS waiting
    vmr_wait_second
  done
}
