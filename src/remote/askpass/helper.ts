/**
 * The program that ssh runs for each prompt: it asks the relay and prints the answer. The function's source
 * is written to a file, so it can't use anything outside the function.
 */
function relayQuestion(): void {
  const { connect } = process.getBuiltinModule('node:net');
  const { env, argv, ppid, stdout } = process;
  // The exit code that tells ssh that there is no answer.
  process.exitCode = 1;
  const socket = connect(env.VELMORA_SSH_ASKPASS_SOCKET ?? '');
  socket.setEncoding('utf8');
  socket.on('error', () => {});
  socket.on('connect', () => {
    const token = env.VELMORA_SSH_ASKPASS_TOKEN;
    const request = { token, message: argv[2] ?? '', kind: env.SSH_ASKPASS_PROMPT ?? '', ppid };
    socket.write(`${JSON.stringify(request)}\n`);
  });
  let reply = '';
  socket.on('data', (chunk) => {
    reply += chunk;
    const end = reply.indexOf('\n');
    if (end < 0) return;
    socket.destroy();
    try {
      const { answer } = JSON.parse(reply.slice(0, end));
      if (typeof answer !== 'string') return;
      process.exitCode = 0;
      stdout.write(`${answer}\n`);
    } catch {
      // The error isn't logged, as it would quote the reply, which may be a password.
    }
  });
}

export const HELPER_SCRIPT = `(${relayQuestion})();\n`;
