/*
 * The language server's program on an SSH host: one ELF file, whose process id stays the same. It runs the stand-in
 * server as a child, which reports the launcher's process id as its own.
 */
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#ifdef TAKES_TOKEN_FROM_ENVIRONMENT
/* The bootstrap script searches the program for this name, which newer servers contain. */
const char token_variable[] = "VELMORA_SERVER_CSRF_TOKEN";
#endif

static volatile pid_t server;

static void pass_on(int signal) { kill(server, signal); }

int main(int argc, char **argv) {
  char own[16];
  int status;
  (void)argc;
  snprintf(own, sizeof own, "%d", (int)getpid());
  setenv("HUB_STANDIN_PID", own, 1);
  server = fork();
  if (server == 0) {
    /* A killed server does nothing more. Its child would still remove the next server's discovery file. */
    prctl(PR_SET_PDEATHSIG, SIGKILL);
    execv(SERVER, argv);
    perror(SERVER);
    _exit(127);
  }
  signal(SIGTERM, pass_on);
  while (waitpid(server, &status, 0) < 0) {
  }
  return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}
