const STYLE = `
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #fff;
    color: #1f2328; font: 16px/1.5 system-ui, sans-serif; }
  main { max-width: 32rem; padding: 2rem; text-align: center; }
  .brand { color: #59636e; font-weight: 600; }
  h1 { margin: 1rem 0; font-size: 1.75rem; font-weight: 500; line-height: 1.25; }
`;

/** A page in the style of the success page of local sign-ins. It loads nothing. `title` and `text` are HTML. */
export const page = (title: string, text: string) => `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<meta name="color-scheme" content="light">
<title>${title}</title>
<style>${STYLE}</style>
</head>
<body>
<main>
<div class="brand">Quorvane</div>
<h1>${title}</h1>
<p>${text}</p>
</main>
</body>
</html>
`;

const unfinished = (text: string) => page("Sign-in didn't finish", text);

/** Pages that the browser shows at the end of a sign-in. `host` is the host's name as HTML. */
export const PAGES = {
  signedIn: page(
    'You have successfully authenticated.',
    'You can close this tab and return to Quorvane.',
  ),
  otherIssuer: (host: string) =>
    unfinished(
      `This sign-in came back from another server than the sign-in page you agreed to, so Quorvane didn't pass it on to ${host}.`,
    ),
  refused: (host: string, status: number) =>
    unfinished(
      `Quorvane on ${host} couldn't finish signing in (HTTP ${status}). Sign in again from Quorvane.`,
    ),
  unreachable: (host: string) =>
    unfinished(
      `Quorvane couldn't reach ${host} to finish signing in. Sign in again from Quorvane.`,
    ),
};
