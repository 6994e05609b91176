// The page's way into the laptop's container: `external.execute` takes a command as JSON text, and the answer comes back
// through the global function that the command names.

import { catchBrowserBack, passOnTouches } from "#container/page/browser-back";
import { connect } from "#container/page/connection";
import { keepPreferences } from "#container/page/preferences";
import { answerQuestion } from "#container/page/questions";
import { recordsOf } from "#container/page/records";
import { reloadOnLostScript } from "#container/page/reload-on-lost-script";
import { reply } from "#container/page/replies";

reloadOnLostScript();
if (parent === window) enter();
else passOnTouches(); // a page inside another one uses the outer page's connection

function enter(): void {
  const send = connect((header, text) => {
    if (header.kind === "reply") {
      const { kind: _, jsCallback, names, exchange, ...content } = header;
      if (names) reply(jsCallback, { ...content, Records: recordsOf(text, names) });
      else if (exchange) reply(jsCallback, { ...content, Answer: { ...exchange, ResponseBody: text } });
      else reply(jsCallback, { ...content, Result: text });
    }
    if (header.kind === "message") {
      (globalThis as unknown as Record<string, (message: string) => void>)[header.handler]?.(text);
    }
    if (header.kind === "ask") void answerQuestion(header, send);
  });

  keepPreferences(send);
  catchBrowserBack();

  Object.defineProperty(globalThis, "external", {
    configurable: true,
    value: { execute: (command: string) => send({ kind: "command" }, command) },
  });
}
