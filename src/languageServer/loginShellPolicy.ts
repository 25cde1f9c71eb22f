/** Rules for reading a login shell's environment, on this machine and on a remote host alike. */

/**
 * Given to the shell for the read. Start-up files can recognise a read by the first and skip slow
 * work; the others keep common zsh frameworks from updating themselves and from starting tmux.
 */
export const LOGIN_SHELL_INJECTED_ENV = {
  VELMORA_RESOLVING_ENVIRONMENT: '1',
  DISABLE_AUTO_UPDATE: 'true',
  ZSH_TMUX_AUTOSTARTED: 'true',
  ZSH_TMUX_AUTOSTART: 'false',
};

/**
 * Never taken from the shell: its own state, and SSH_CLIENT, whose presence makes a later
 * `bash -c` read the user's start-up file again.
 */
export const LOGIN_SHELL_DROPPED_VARS: readonly string[] = [
  'PWD',
  'OLDPWD',
  'SHLVL',
  '_',
  'PS1',
  'PS2',
  'PROMPT_COMMAND',
  'TERM',
  'COLUMNS',
  'LINES',
  'SSH_CLIENT',
];

/** How long one caller waits for a read before it goes on without it. */
export const LOGIN_SHELL_ENV_WAIT_SEC = 10;

/** Shells that make a login shell only with `-l` alone, so the command comes as their input. */
export const LOGIN_SHELLS_READING_STDIN: readonly string[] = ['csh', 'tcsh'];
