# One connect at a time installs, starts or stops a server: the one that made the lock directory.

# A line that no later process can have, though it may get the same number.
vmr_identify() {
  vmr_stat "$1" || :
  vmr_identity="$vmr_here $1 $vmr_started"
}

vmr_read_holder() {
  vmr_first_line "$vmr_lock/pid"
  vmr_holder=$vmr_line
}

# Only this host's processes can be checked: connects wait for holders on other hosts.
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

# The lock may have changed hands since its line was read. It is moved away first, so that nobody
# meets it half removed.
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

# Who only attaches gives a connect that installs or replaces the server some time to finish.
vmr_wait_out_lock() {
  vmr_waited=0
  while [ -d "$vmr_lock" ] && [ "$vmr_waited" -lt "$vmr_start_timeout" ]; do
    vmr_read_holder
    ! vmr_holder_has_gone || return 0
    [ "$vmr_waited" -gt 0 ] || vmr_emit STATUS waiting
    vmr_wait_second
  done
}
