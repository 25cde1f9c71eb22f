/*
 * The language server's program as an SSH host knows it: one process that keeps its number from its
 * start to its end. The stand-in server runs as its child and reports this number as its own.
 */
#include <signal.h>
#include <stdio.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <unistd.h>

#ifdef TAKES_TOKEN_FROM_ENVIRONMENT
/* Connects look for this name in the program: newer servers know it. */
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
    execv(SERVER, argv);
    perror(SERVER);
    _exit(127);
  }
  signal(SIGTERM, pass_on);
  while (waitpid(server, &status, 0) < 0) {
  }
  return WIFEXITED(status) ? WEXITSTATUS(status) : 128 + WTERMSIG(status);
}
