/*
 * Builds the page of buttons for the switches and holds the tables behind the toggles and mishaps.
 * The key of a table entry is at once the label of a button and the value it posts, and console.ts
 * looks that value up in the same tables. Whether a toggle is pressed is worked out from the live
 * switches and stored nowhere, so a change made by a test also shows when the page is next loaded.
 * The entries of mishaps are patterns: console.ts queues copies, because mishaps.ts counts their
 * times down.
 */
import { type Happening, happenings } from "#org/switches/happenings";
import type { Mishap } from "#org/switches/mishaps";
import type { Switches } from "#org/switches/switches";

/** Switches that stay on until they are turned off, by the texts of their buttons. */
export const toggles: Record<string, { on: Partial<Switches>; off: Partial<Switches> }> = {
  "every answer takes 3 seconds": { on: { delay: 3000 }, off: { delay: 0 } },
  "at most 10 records a page": { on: { pageSize: 10 }, off: { pageSize: 2000 } },
  "the second set of settings counts": { on: { secondSettings: true }, off: { secondSettings: false } },
  "nobody has a mobile profile": { on: { noProfile: true }, off: { noProfile: false } },
  "laptops report every sync": { on: { usageLogging: "always" }, off: { usageLogging: "never" } },
};

/** Mishaps that a person can cause. */
export const mishaps: Record<string, Mishap> = {
  "the next download of records fails three times": { kind: "busy", on: "TX_FETCH", times: 3 },
  "the next request finds no connection": { kind: "cut", times: 1 },
  "the next data sync is done, but its answer gets lost": { kind: "answer lost", on: "ONE_CALL_SYNC", times: 1 },
  "the org is under maintenance": { kind: "maintenance" },
  "a foreign network answers everything with its log-in page": { kind: "foreign network" },
};

/**
 * A toggle is on if the switches hold exactly the values of its "on" part. With a delay of 1000,
 * "every answer takes 3 seconds" is off, and pressing it sets 3000. The name must be a key of
 * toggles, otherwise the lookup throws.
 */
export function isOn(toggle: string, switches: Switches): boolean {
  return Object.entries(toggles[toggle]!.on).every(([key, value]) => switches[key as keyof Switches] === value);
}

/** The page on which a person operates the org's switches. */
export function consolePage(switches: Switches): string {
  // A mishap without "on" or "times" leaves gaps here, which the filter in the page drops: the
  // busy one reads "busy on TX_FETCH 3×" at first, and "2×" after it has struck once.
  const waiting = switches.mishaps.map(({ kind, on, times }) => [kind, on && `on ${on}`, times && `${times}×`]);
  // The forms name no address, so they post to the page's own, and a press sends one pair: the
  // button's name and value.
  return `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8">
    <meta name="viewport" content="width=device-width">
    <title>Northern Filling Service</title>
    <style>
      :root { color-scheme: light dark; --accent: light-dark(#0b5cab, #6db3f5); }
      body { max-width: 44rem; margin: 0 auto; padding: 1.5rem; font: 1rem/1.5 system-ui, sans-serif; }
      h1 { color: var(--accent); font-size: 1.5rem; }
      h2 { margin: 1.75rem 0 0.5rem; font-size: 1.1rem; }
      form { display: flex; flex-wrap: wrap; gap: 0.5rem; }
      button { font: inherit; padding: 0.5rem 0.9rem; border: 1px solid var(--accent); border-radius: 0.5rem;
        background: transparent; color: inherit; cursor: pointer; }
      button[aria-pressed="true"] { background: var(--accent); color: light-dark(#fff, #0b1a28); }
    </style>
  </head>
  <body>
    <h1>Northern Filling Service</h1>
    <p>A demonstration org. What you do here happens at once to everybody who is connected.</p>
    <h2>What others do</h2>
    <form method="post">${(Object.keys(happenings) as Happening[]).map((name) => button("happening", name)).join("")}</form>
    <h2>What is different</h2>
    <form method="post">${Object.keys(toggles)
      .map((name) => button("toggle", name, `aria-pressed="${isOn(name, switches)}"`))
      .join("")}</form>
    <h2>What goes wrong</h2>
    <form method="post">${Object.keys(mishaps)
      .map((name) => button("mishap", name))
      .join("")}${button("calm", "nothing any more")}</form>
    ${waiting.length > 0 ? `<p role="status">Still to come: ${waiting.map((words) => words.filter(Boolean).join(" ")).join(", ")}</p>` : ""}
  </body>
</html>
`;
}

/**
 * The name tells console.ts which kind of button it is, and the value which entry. The text goes
 * into a quoted attribute as it stands, so a key must contain no double quotes.
 */
function button(name: string, value: string, more = ""): string {
  return `<button name="${name}" value="${value}" ${more}>${value}</button>`;
}
