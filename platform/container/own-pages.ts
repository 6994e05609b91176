// The few pages that the container itself shows: during the sign-in, and when something keeps the technician out.

/** For the start page, a file that can't load the server's style sheet. Its button appears if nothing happens for 2 seconds. */
const LOOK_OF_FILE = `<style>
      body { background: #e7ebf0 }
      button { animation: appear 0s 2s backwards }
      @keyframes appear { from { visibility: hidden } }
    </style>`;

/**
 * The file through which the web view gets in. It holds the secret of this run, and only its user can read it. The part after
 * "#" in its address names the page to open first.
 */
export function startPage(origin: string, secret: string): string {
  return page(
    "Starting",
    `<form method="post" action="${origin}/enter">
      <input type="hidden" name="secret" value="${secret}">
      <input type="hidden" name="page">
      <button>Start</button>
    </form>
    <script>
      document.forms[0].page.value = location.hash.slice(1);
      document.forms[0].submit();
    </script>`,
    LOOK_OF_FILE,
  );
}

/** Stores the secret where only pages of this origin find it. */
export function enteredPage(secret: string, path: string): string {
  return page(
    "Starting",
    `<script>
      try {
        localStorage.setItem("secret", "${secret}");
        location.replace("${path}");
      } catch {
        document.body.append("This browser stores nothing here. Please allow it cookies and site data, and start again.");
      }
    </script>`,
  );
}

/** Shown in place of the page that was asked for. Its link tries that page again. */
export function noConnectionPage(): string {
  return page(
    "No connection",
    `<main class="klor-notice">
      <h1>No connection</h1>
      <p>You need a connection to sign in. Please try again once the network is restored.</p>
      <a href="">Try again</a>
    </main>`,
  );
}

/** Shown in place of the application if it was updated on the disk while the older version is running. */
export function replacedPage(): string {
  return page(
    "Updated",
    `<main class="klor-notice">
      <h1>The application was updated</h1>
      <p>Its older state is still running. Nothing is lost: please end it, and start the application again.</p>
    </main>`,
  );
}

/** Shown in place of the application when its data can't be read. */
export function damagedPage(): string {
  return page(
    "Damaged data",
    `<main class="klor-notice">
      <h1>The data on this device is damaged</h1>
      <p>What you haven't sent yet is in it. If trying again doesn't help, you can put the data aside and begin anew with a
        first sync, for which you need a connection. Nothing is deleted: the damaged data stays on this device, in a folder
        of its own, from which your administrator may save your work.</p>
      <a href="">Try again</a>
      <button>Put aside and begin anew</button>
    </main>
    <script>
      document.querySelector("button").onclick = async () => {
        const headers = { "X-Secret": localStorage.getItem("secret") };
        await fetch("/put-aside" + location.pathname, { method: "POST", headers });
        location.reload();
      };
    </script>`,
  );
}

/** `reason` is the org's own text, which the technician can pass on to the office. */
export function signInFailedPage(reason = "The server did not finish the sign-in. Please try again."): string {
  return page(
    "Sign-in failed",
    `<main class="klor-notice">
      <h1>You are not signed in</h1>
      <p>${asText(reason)}</p>
      <a href="/">Try again</a>
    </main>`,
  );
}

/** Its link leads to a login page, since the start page would open the colleague's work. */
export function occupiedPage(colleague: string): string {
  return page(
    "Somebody works here",
    `<main class="klor-notice">
      <h1>You are not signed in</h1>
      <p>${asText(colleague)} works on this device, and has to sign out or close the application first.</p>
      <a href="/sign-in">Try again</a>
    </main>`,
  );
}

function asText(text: string): string {
  return text.replace(/[&<]/g, (character) => `&#${character.charCodeAt(0)};`);
}

function page(title: string, body: string, look = '<link rel="stylesheet" href="/start.css">'): string {
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <meta name="referrer" content="no-referrer">
    <title>${title}</title>
    ${look}
  </head>
  <body>
    ${body}
  </body>
</html>
`;
}
