/*
 * Serves the console page and carries out what its buttons post. The switches are changed in
 * place, since the rest of the org holds the same object.
 */
import type { FastifyInstance } from "fastify";
import { Refusal } from "#org/refusal";
import type { State } from "#org/state";
import { consolePage, isOn, mishaps, toggles } from "#org/switches/console-page";
import { type Happening, happenings } from "#org/switches/happenings";

/** Lets a person operate the org's switches in a browser. */
export function answerConsole(server: FastifyInstance, state: State): void {
  const { switches } = state;

  server.get("/", (_, reply) => reply.type("text/html; charset=utf-8").send(consolePage(switches)));

  server.post<{ Body: string }>("/", ({ body, headers }, reply) => {
    // no other page may press the buttons
    if (headers.origin !== server.listeningOrigin) throw new Refusal(403, "Not from here");
    // Only the first pair counts. An empty body gives two empty texts, which match no kind.
    const [[kind, name] = ["", ""]] = new URLSearchParams(body);
    if (kind === "happening" && Object.hasOwn(happenings, name)) happenings[name as Happening](state);
    if (kind === "toggle" && Object.hasOwn(toggles, name)) flip(name);
    // Queues a copy, since mishaps.ts counts "times" down in the queued object.
    if (kind === "mishap" && Object.hasOwn(mishaps, name)) switches.mishaps.push({ ...mishaps[name]! });
    if (kind === "calm") switches.mishaps.length = 0;
    // After a 303 the browser gets the page anew, so reloading doesn't press the button again.
    return reply.redirect("/", 303);
  });

  function flip(name: string): void {
    const { on, off } = toggles[name]!;
    Object.assign(switches, isOn(name, switches) ? off : on);
  }
}
