// The entry of the laptop's container: `external.execute` takes a command as JSON text, and the answer comes back through
// the global function that the command names.
import { connect } from "#container/page/connection";
import { loadAgainWithoutScript } from "#container/page/lost-scripts";
import { keepPreferences } from "#container/page/preferences";
import { answerQuestion } from "#container/page/questions";
import { catchWayBack, passOnTouches } from "#container/page/way-back";

loadAgainWithoutScript();
if (parent === window) enter();
else passOnTouches(); // a page in a window of another has that one's way to the container

function enter(): void {
  const send = connect((header, text) => {
    if (header.kind === "reply") {
      const { kind: _, jsCallback, ...reply } = header;
      call(jsCallback, { ...reply, Result: text });
    }
    if (header.kind === "message") call(header.handler, text);
    if (header.kind === "ask") void answerQuestion(header, send);
  });

  keepPreferences(send);
  catchWayBack();

  Object.defineProperty(globalThis, "external", {
    configurable: true,
    value: { execute: (command: string) => send({ kind: "command" }, command) },
  });
}

function call(name: string, argument: unknown): void {
  (globalThis as unknown as Record<string, (argument: unknown) => void>)[name]?.(argument);
}
