/**
 * A way for the shell's own scripts to ask it something while the page stands still. The answer is
 * undefined only where a sandbox allows no dialogs.
 */
function createAsk(secret: string): (question: object) => unknown {
  const { parse, stringify } = JSON;
  const { min, random } = Math;
  const prompt = window.prompt.bind(window);
  const now = performance.now.bind(performance);
  /** Whether dialogs were refused here again and again. */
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
        // Meant for a dialog that stood here a moment ago.
        continue;
      }
      // Too soon for anybody to have seen a dialog: a sandbox, or a page that is on the move.
      if (now() - asked < 0.5) refusals += 1;
      isMute ||= refusals > 5;
      if (isMute) return undefined;
      // A frame in another process may have put its own dialog into the place of this one. Chance
      // decides who asks again first.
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
