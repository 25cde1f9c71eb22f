/**
 * The program that ssh runs for each of its questions. It runs as a file of its own, made from the
 * function's source, so nothing outside the function may be used here.
 */
function relayQuestion(): void {
  const { connect } = process.getBuiltinModule('node:net');
  const { env, argv, ppid, stdout } = process;
  // Without an answer ssh must see a failure.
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
      // Not shown: the error would quote the reply, which may be a password.
    }
  });
}

export const HELPER_SCRIPT = `(${relayQuestion})();\n`;
