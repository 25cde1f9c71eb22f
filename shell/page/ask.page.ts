/**
 * A way for the shell's own scripts to ask it something while the page stands still. The answer is
 * undefined only where a sandbox allows no dialogs.
 */
function createAsk(secret: string): (question: object) => unknown {
  const { parse, stringify } = JSON;
  const { min, random } = Math;
  const prompt = window.prompt.bind(window);
  const now = performance.now.bind(performance);
  return (question) => {
    const text = secret + stringify(question);
    let refusals = 0;
    for (let pause = 4; refusals < 3; pause = min(pause * 2, 200)) {
      const asked = now();
      const answer = prompt(text);
      if (answer) return parse(answer);
      // Too soon for anybody to have seen a dialog.
      if (now() - asked < 0.5) refusals += 1;
      // Else a frame in another process has put its own into the place of this one. Chance decides
      // who asks again first.
      else for (const end = now() + pause * random(); now() < end; );
    }
    return undefined;
  };
}
