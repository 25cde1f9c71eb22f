// Rules for reading a login shell's environment, on this computer and on SSH hosts alike.

/**
 * Variables set for the shell that is read. By the first, start-up files can recognise such a read and skip slow work.
 * The others keep common zsh frameworks from updating themselves and from starting tmux.
 */
export const LOGIN_SHELL_INJECTED_ENV = {
  VELMORA_RESOLVING_ENVIRONMENT: '1',
  DISABLE_AUTO_UPDATE: 'true',
  ZSH_TMUX_AUTOSTARTED: 'true',
  ZSH_TMUX_AUTOSTART: 'false',
};

/**
 * Variables that aren't taken from the shell: its own state, and SSH_CLIENT, which would make every later `bash -c`
 * read the user's start-up files.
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

/** Seconds that a caller waits for the environment, before it goes on without it. */
export const LOGIN_SHELL_ENV_WAIT_SEC = 10;

/** Shells that take no command together with `-l`, and get it as their input instead. */
export const LOGIN_SHELLS_READING_STDIN: readonly string[] = ['csh', 'tcsh'];
