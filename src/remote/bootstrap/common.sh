# Needed by the connect's script and by the keeper, each of which is sent as a text of its own.

# One line. Some shells have no printf of their own, and everybody can read the command line of another
# program, with any token in it.
vmr_print() {
  if [ "$vmr_printf" = printf ]; then
    printf '%s\n' "$1"
  else
    print -r -- "$1"
  fi
}

# Reads a process's start time and group; fails when it has ended. The command name, in brackets,
# may hold blanks and brackets itself.
vmr_stat() {
  vmr_started='' vmr_group=''
  { IFS= read -r vmr_fields <"/proc/$1/stat"; } 2>/dev/null || return 1
  # shellcheck disable=SC2086 # numbers, to be split
  set -- ${vmr_fields##*) }
  # Nobody may have collected the status of a process that has ended.
  case $1 in Z | X) return 1 ;; esac
  vmr_group=$3 vmr_started=${20}
}

# The first line of a file, empty when there is none.
vmr_first_line() {
  vmr_line=''
  if [ -f "$1" ]; then { IFS= read -r vmr_line <"$1"; } 2>/dev/null || :; fi
}

# Others read a whole line or none: it is written aside and renamed.
vmr_write_note() {
  if { vmr_print "$2" >"$1.$$" && mv -f "$1.$$" "$1"; } 2>/dev/null; then return 0; fi
  rm -f "$1.$$"
  return 1
}

# What follows a key of a JSON text, its colon skipped.
vmr_after_key() {
  vmr_rest=''
  case $1 in *"\"$2\""*) vmr_rest=${1#*"\"$2\""} ;; esac
  while :; do
    case $vmr_rest in
      [:\ ]*) vmr_rest=${vmr_rest#?} ;;
      *) return 0 ;;
    esac
  done
}
