// The few pages that the container itself shows: during the sign-in, and when something keeps the technician out.
import { inLanguage, spokenIn, type Words } from "#container/words";

const LOOK = '<link rel="stylesheet" href="/start.css">';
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
    { look: LOOK_OF_FILE },
  );
}

/** Stores the secret where only pages of this origin find it. */
export function enteredPage(language: string, secret: string, path: string): string {
  const refusal = "This browser stores nothing here. Please allow it cookies and site data, and start again.";
  return page(
    "Starting",
    `<script>
      try {
        localStorage.setItem("secret", "${secret}");
        location.replace("${path}");
      } catch {
        document.body.append("${inLanguage(language, refusal)}");
      }
    </script>`,
  );
}

/** Shown in place of the page that was asked for. Its link tries that page again. */
export function noConnectionPage(language: string): string {
  return notice(language, "No connection", (say) => {
    const text = say("You need a connection to sign in. Please try again once the network is restored.");
    return `<p>${text}</p><a href="">${say("Try again")}</a>`;
  });
}

/** Shown in place of the application if it was updated on the disk while the older version is running. */
export function replacedPage(language: string): string {
  return notice(language, "The application was updated", (say) => {
    const text = "Its older state is still running. Nothing is lost: please end it, and start the application again.";
    return `<p>${say(text)}</p>`;
  });
}

/** Shown in place of the application when its data can't be read. */
export function damagedPage(language: string): string {
  return notice(language, "The data on this device is damaged", (say) => {
    const texts = [
      say("What you haven't sent yet is in it."),
      say(
        "If trying again doesn't help, you can put the data aside and begin anew with a first sync, for which you need a connection.",
      ),
      say(
        "Nothing is deleted: the damaged data stays on this device, in a folder of its own, from which your administrator may save your work.",
      ),
    ];
    return `<p>${texts.join(" ")}</p>
      <a href="">${say("Try again")}</a>
      <button>${say("Put aside and begin anew")}</button>
      <script>
        document.querySelector("button").onclick = async () => {
          const headers = { "X-Secret": localStorage.getItem("secret") };
          await fetch("/put-aside" + location.pathname, { method: "POST", headers });
          location.reload();
        };
      </script>`;
  });
}

/** `reason` is the org's own text, which the technician can pass on to the office. */
export function signInFailedPage(language: string, reason?: string): string {
  return notice(language, "You are not signed in", (say) => {
    const text = reason ?? say("The server did not finish the sign-in. Please try again.");
    return `<p>${asText(text)}</p><a href="/">${say("Try again")}</a>`;
  });
}

/** Its link leads to a login page, since the start page would open the colleague's work. */
export function occupiedPage(language: string, colleague: string): string {
  return notice(language, "You are not signed in", (say) => {
    const text = say("{{colleague}} works on this device, and has to sign out or close the application first.");
    return `<p>${asText(text.replace("{{colleague}}", () => colleague))}</p><a href="/sign-in">${say("Try again")}</a>`;
  });
}

/** `write` gets a function that says a text in the language of the device. */
function notice(language: string, heading: Words, write: (say: (text: Words) => string) => string): string {
  const say = (text: Words) => inLanguage(language, text);
  return page(
    say(heading),
    `<main class="klor-notice">
      <h1>${say(heading)}</h1>
      ${write(say)}
    </main>`,
    { language },
  );
}

function asText(text: string): string {
  return text.replace(/[&<]/g, (character) => `&#${character.charCodeAt(0)};`);
}

function page(title: string, body: string, { look = LOOK, language = "" } = {}): string {
  return `<!doctype html>
<html lang="${spokenIn(language)}">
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
