/**
 * A way for the shell's own scripts to ask it something while the page stands still. The answer is
 * undefined where a sandbox allows no dialogs, and when a frame in another process asks just then.
 */
function createAsk(secret: string): (question: object) => unknown {
  const { parse, stringify } = JSON;
  const prompt = window.prompt.bind(window);
  return (question) => {
    const answer = prompt(secret + stringify(question));
    return answer ? parse(answer) : undefined;
  };
}
