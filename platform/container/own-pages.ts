// The few pages that the container shows itself: on the way into the application, and when the way is barred.

/** The file through which the web view gets in: only its user can read it, and with it the secret of this run. */
export function startPage(origin: string, secret: string): string {
  return page(
    "Starting",
    `<form method="post" action="${origin}/enter">
      <input type="hidden" name="secret" value="${secret}">
      <button>Start</button>
    </form>
    <script>document.forms[0].submit();</script>`,
  );
}

/** Leaves the secret where only this origin's pages find it. */
export function enteredPage(secret: string): string {
  return page("Starting", `<script>localStorage.setItem("secret", "${secret}"); location.replace("/");</script>`);
}

export function noConnectionPage(): string {
  return page(
    "No connection",
    `<h1>No connection</h1>
    <p>You need a connection to sign in. Please try again once the network is restored.</p>
    <a href="/">Try again</a>`,
  );
}

export function signInFailedPage(): string {
  return page(
    "Sign-in failed",
    `<h1>You are not signed in</h1>
    <p>The server did not finish the sign-in. Please try again.</p>
    <a href="/">Try again</a>`,
  );
}

function page(title: string, body: string): string {
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <meta name="referrer" content="no-referrer">
    <title>${title}</title>
    <style>
      body { font: 1.1rem/1.5 system-ui, sans-serif; max-width: 28rem; margin: 20vh auto; padding: 0 1rem; }
      a, button { display: inline-block; font: inherit; padding: 0.6rem 1.2rem; border: 0; border-radius: 0.4rem;
        background: #1b5e9b; color: #fff; text-decoration: none; }
    </style>
  </head>
  <body>
    ${body}
  </body>
</html>
`;
}
