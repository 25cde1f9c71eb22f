/**
 * Lets the shell's scripts ask the shell something and wait for its answer, by `window.prompt`. The answer is
 * undefined only in a sandbox that allows no dialogs.
 */
function createAsk(secret: string): (question: object) => unknown {
  const { parse, stringify } = JSON;
  const { min, random } = Math;
  const prompt = window.prompt.bind(window);
  const now = performance.now.bind(performance);
  /** Whether this frame can't show dialogs. */
  let isMute = false;
  /** Chromium cuts the text of a dialog after 10,240 characters. */
  const most = 3000;

  const put = (question: object) => {
    const nonce = random();
    const text = secret + stringify({ ...question, nonce });
    let refusals = 0;
    for (let pause = 2; ; pause = min(pause * 2, 200)) {
      const asked = now();
      const answer = parse(prompt(text) || 'null');
      if (answer) {
        isMute = false;
        if (answer.nonce === nonce) return answer.value;
        // An answer to an earlier dialog in the same place.
        continue;
      }
      // The dialog was refused before it could show: the frame is sandboxed, or the page is navigating.
      if (now() - asked < 0.5) refusals += 1;
      isMute ||= refusals > 5;
      if (isMute) return undefined;
      // A dialog of a frame in another process may have replaced this one. The random pause decides which frame asks
      // again first.
      for (const end = now() + pause * random(); now() < end; );
    }
  };

  return (question) => {
    const whole = stringify(question);
    if (whole.length <= most) return put(question);
    const of = random();
    for (let at = 0; at < whole.length; at += most) {
      put({ ask: 'part', of, index: at / most, text: whole.slice(at, at + most) });
    }
    return put({ ask: 'whole', of });
  };
}
