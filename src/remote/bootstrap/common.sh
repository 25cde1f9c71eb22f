# Functions of both the bootstrap script and the keeper's script.

# Prints one line, which may hold a token. So it must not become an argument of an external printf, as other users
# can read command lines. Shells without a built-in printf have `print`.
vmr_print() {
  if [ "$vmr_printf" = printf ]; then
    printf '%s\n' "$1"
  else
    print -r -- "$1"
  fi
}

# Reads a process's start time and group. Fails if the process has ended. The command's name, which
# stands in brackets, may itself contain blanks and brackets.
vmr_stat() {
  vmr_started='' vmr_group=''
  { IFS= read -r vmr_fields <"/proc/$1/stat"; } 2>/dev/null || return 1
  # shellcheck disable=SC2086 # numbers, to be split
  set -- ${vmr_fields##*) }
  # A zombie has ended, too.
  case $1 in Z | X) return 1 ;; esac
  vmr_group=$3 vmr_started=${20}
}

# Reads the first line of a file into vmr_line, which is empty if there is no file.
vmr_first_line() {
  vmr_line=''
  if [ -f "$1" ]; then { IFS= read -r vmr_line <"$1"; } 2>/dev/null || :; fi
}

# Writes a file of one line by renaming, so that other processes never read half a line.
vmr_write_note() {
  if { vmr_print "$2" >"$1.$$" && mv -f "$1.$$" "$1"; } 2>/dev/null; then return 0; fi
  rm -f "$1.$$"
  return 1
}

# Puts what follows a key and its colon in a JSON text into vmr_rest.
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
