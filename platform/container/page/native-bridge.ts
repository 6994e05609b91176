// The bridge of the container on phones and tablets: makes the global `nativeBridge` and tells the page when it is ready.
import type { NativeBridge, StatementResult } from "#container/page/bridge-types";
import { catchBrowserBack } from "#container/page/browser-back";
import { connect } from "#container/page/connection";
import { keepPreferences } from "#container/page/preferences";
import { answerQuestion } from "#container/page/questions";
import { recordsOf } from "#container/page/records";
import type { FromContainer } from "#container/page/wire";

type Ready = Extract<FromContainer, { kind: "ready" }>;
type Answer = Extract<FromContainer, { kind: "answer" }>;

/**
 * Callbacks waiting for an answer, by call id. An entry lives from `call` until `settle` removes
 * it, so answers may come in any order.
 */
const calls = new Map<number, { success?: (answer: never) => void; failure?: (reason: never) => void }>();
let ready: Ready | undefined;
let lastCall = 0;

const send = connect((header, text) => {
  if (header.kind === "answer") settle(header, text);
  if (header.kind === "ask") void answerQuestion(header, send);
  // The getters read `ready`, so a changed connection shows at the page's next look. Before
  // "ready" there is no device to keep, and the change is dropped.
  if (header.kind === "reception" && ready) ready = { ...ready, connection: header.connection };
  if (header.kind === "replaced" && ready) ready = { ...ready, connection: "none" }; // this ends the page's syncs
  if (header.kind === "event") document.dispatchEvent(new Event(header.name));
  if (header.kind === "ready") start(header);
});

globalThis.nativeBridge = {
  call(service, action, args, success, failure) {
    const id = ++lastCall;
    // Stored before sending, so that an answer finds its callbacks.
    calls.set(id, { success, failure });
    send({ kind: "call", id, service, action }, JSON.stringify(args));
  },
  get device() {
    return known().device;
  },
  get connection() {
    return known().connection;
  },
} satisfies NativeBridge;

keepPreferences(send);
catchBrowserBack();

function settle(answer: Answer, text: string): void {
  const { id, succeeded, outcome, exchange } = answer;
  // An id that isn't waiting gives no callbacks, so a repeated answer does nothing.
  const { success, failure } = calls.get(id) ?? {};
  calls.delete(id);
  // The header decides how the text is read: a failure or plain answer is JSON, an outcome is left
  // for `Result` to parse, and an exchange keeps the server's text as it came.
  if (!succeeded) failure?.(JSON.parse(text) as never);
  else if (outcome) success?.(new Result(text, outcome) as never);
  else success?.((exchange ? { ...exchange, responseText: text } : JSON.parse(text)) as never);
}

/** Tells the page that the bridge is ready, once all its scripts have run: one of them waits for the event. */
function start(header: Ready): void {
  // Set before the event goes out, since its listeners may read `device`, which throws until then.
  ready = header;
  const tell = () => document.dispatchEvent(new Event("deviceready"));
  if (document.readyState === "complete") tell();
  else window.addEventListener("load", tell, { once: true });
}

function known(): Ready {
  if (!ready) throw new Error('The device is known only after "deviceready"');
  return ready;
}

/** Parses the records only when they are asked for: most callers use only one of their two forms. */
class Result implements StatementResult {
  readonly rowsAffected: number;
  readonly insertId: number | undefined;
  readonly #names: string[] | undefined;
  #read?: Record<string, unknown>[];

  constructor(
    private readonly sent: string,
    { rowsAffected, insertId, names }: NonNullable<Answer["outcome"]>,
  ) {
    this.rowsAffected = rowsAffected;
    this.insertId = insertId;
    this.#names = names;
  }

  get text(): string {
    // With names, the text holds bare lists and must be rebuilt: names ["ID"] and [[7]] become
    // [{"ID":7}]. Without names it is passed on unparsed.
    return this.#names ? JSON.stringify(this.#all) : this.sent;
  }

  get records(): StatementResult["records"] {
    return this.#names && this.#all;
  }

  get rows(): StatementResult["rows"] {
    const records = this.#all;
    return { length: records.length, item: (index) => records[index]! };
  }

  get #all(): Record<string, unknown>[] {
    // Parsed once and kept, so `rows` and `records` share the same objects: a change to one shows
    // in the other.
    this.#read ??= this.#names
      ? recordsOf(this.sent, this.#names)
      : (JSON.parse(this.sent) as Record<string, unknown>[]);
    return this.#read;
  }
}
