/** The form in which a technician signs in. `problem` says why they see it again. */
export function loginPage({ username = "", problem = "" } = {}): string {
  // The form names no action, so the browser posts it to the address it came from, and the
  // client's details in the query are sent again. Without a problem the `&&` yields the empty text
  // and no paragraph appears. Once a username is filled in, the focus moves to the password.
  return page(
    "Sign in",
    `<form method="post">
      <h1>Sign in</h1>
      ${problem && `<p class="problem" role="alert">${inHtml(problem)}</p>`}
      <label>Username
        <input name="username" type="email" value="${inHtml(username)}" autocomplete="username" required ${username ? "" : "autofocus"}>
      </label>
      <label>Password
        <input name="password" type="password" autocomplete="current-password" required ${username ? "autofocus" : ""}>
      </label>
      <button>Sign in</button>
    </form>
    <aside>
      <p>A demonstration org. Everybody’s password is <b>demo</b>:</p>
      <dl>
        <dt>tech@demo.example</dt><dd>technician</dd>
        <dt>de@demo.example</dt><dd>German technician</dd>
        <dt>dispatch@demo.example</dt><dd>dispatcher</dd>
      </dl>
    </aside>`,
  );
}

/** Shown if the org doesn't know the program that asks for a sign-in. */
export function unknownClientPage(): string {
  // This text is fixed on purpose: neither the id nor the callback of the request is repeated
  // here, so nothing needs escaping.
  return page(
    "Unknown application",
    `<h1>Unknown application</h1>
    <p>This org doesn’t know the application that sent you here, or its way back. Its client id and callback address
    have to be registered first.</p>`,
  );
}

/**
 * Title and body go into the page as they are, so callers have to pass whatever a person typed
 * through `inHtml` first.
 */
function page(title: string, body: string): string {
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>${title}</title>
    <style>${STYLE}</style>
  </head>
  <body>
    <main>
      <p class="org">Northern Filling Service</p>
      ${body}
    </main>
  </body>
</html>
`;
}

/**
 * `light-dark()` follows `color-scheme`; without that declaration browsers would use the first
 * colour of each pair even in dark mode. Below 30rem the card loses its shadow and the body takes
 * the card's colour, so that the form fills the screen.
 */
const STYLE = `
  :root { color-scheme: light dark; --ink: light-dark(#16242f, #e8eef2); --quiet: light-dark(#5b6b78, #9fb0bd);
    --paper: light-dark(#fff, #1b262f); --line: light-dark(#b9c6d0, #47576a); --accent: light-dark(#0b5cab, #6db3f5);
    --on-accent: light-dark(#fff, #0b1a28); }
  * { box-sizing: border-box; }
  body { margin: 0; min-height: 100dvh; display: grid; place-items: center; font: 1rem/1.5 system-ui, sans-serif;
    color: var(--ink); background: light-dark(#e9eff4, #10181f); }
  main { width: min(24rem, 100%); padding: 2rem; background: var(--paper); border-radius: 1rem;
    box-shadow: 0 1px 2px #0003, 0 1rem 3rem #0002; }
  @media (width < 30rem) { body { place-items: start stretch; background: var(--paper); }
    main { box-shadow: none; padding: 1.5rem; } }
  .org { margin: 0; color: var(--accent); font-weight: 600; }
  h1 { margin: 0 0 1.25rem; font-size: 1.6rem; line-height: 1.2; }
  label { display: block; margin-bottom: 1rem; font-weight: 600; }
  input, button { display: block; width: 100%; font: inherit; padding: 0.7rem 0.8rem; border-radius: 0.5rem; }
  input { margin-top: 0.25rem; font-weight: normal; border: 1px solid var(--line); background: transparent; color: inherit; }
  button { margin-top: 1.5rem; border: 0; background: var(--accent); color: var(--on-accent); font-weight: 600;
    cursor: pointer; }
  :focus-visible { outline: 3px solid var(--accent); outline-offset: 2px; }
  .problem { padding: 0.6rem 0.8rem; border-radius: 0.5rem; background: light-dark(#fdecea, #4a1f1c); }
  aside { margin-top: 1.75rem; font-size: 0.875rem; color: var(--quiet); }
  aside p { margin: 0 0 0.25rem; }
  dl { margin: 0; display: grid; grid-template-columns: auto 1fr; column-gap: 0.75rem; }
  dd { margin: 0; }
`;

/**
 * Escapes for element text and for attributes in double quotes; single quotes stay as they are, so
 * don't use it inside those. A username `a"b` becomes `a&#34;b` and can't end the `value`
 * attribute.
 */
function inHtml(text: string): string {
  // One pass over the text, so the `&` of a new reference isn't escaped again.
  return text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}
