/*
 * Answers the calls of a page. A table, built once per runner, maps each service and action to a
 * function over the shared context; `take` finds the function, runs it with the page's arguments
 * and sends the result back under the call's id. The shape of the result decides how it travels:
 * records and server texts go as they are beside the header, anything else as JSON. Whatever an
 * action throws becomes a failed answer.
 */
import type { StatementOutcome } from "#container/database";
import { explain } from "#container/files";
import { datePattern, separators } from "#container/globalization";
import type { Services } from "#container/page/bridge-types";
import type { FromPage } from "#container/page/wire";
import { fileSystem } from "#container/phone/file-system";
import { generalPlugin } from "#container/phone/general-plugin";
import { type Actions, type Exchange, Failure, type PhoneContext } from "#container/phone/services";

/** A stand-in for the installation's key, which never reaches a page. */
const KEY = "installation";

/** Carries out the calls that a page makes through `nativeBridge`. */
export class CallRunner {
  readonly #services: { [S in keyof Services]: Actions<S> };

  constructor(private readonly context: PhoneContext) {
    const { page, workspace, device } = context;
    this.#services = {
      KLORGeneralPlugin: generalPlugin(context),
      FileSystem: fileSystem(context),

      Database: {
        key: () => KEY,
        open: ({ key }) => {
          if (key !== KEY) throw new Failure({ code: 1, message: "The database does not open with this key" });
          // The value is read and dropped, so it doesn't become the answer: the page gets null.
          void workspace.database;
        },
        transaction: ({ statements, rollBack, writesBefore }) => {
          try {
            return workspace.database.run(statements, rollBack, writesBefore);
          } catch (error) {
            throw new Failure({ code: codeOf(error), message: explain(error) });
          }
        },
      },

      FileOpener: {
        // The page passes a full address. Without the leading `files.address` and its slash, it is
        // the path that `locate` takes.
        open: async (path) => {
          try {
            // the page has decoded the percent escapes already
            await device.openFile(workspace.files.locate(path.replace(`${workspace.files.address}/`, "")));
          } catch (error) {
            throw new Failure({ status: 9, message: (error as Error).message });
          }
        },
      },

      Globalization: {
        datePattern: ({ formatLength, selector }) => ({
          pattern: datePattern(page, formatLength, selector),
          timezone: page.timeZone,
        }),
        localeName: () => ({ value: page.locale }),
        numberPattern: () => separators(page),
      },

      // nobody can turn a window on a laptop
      Orientation: { lock: () => undefined, unlock: () => undefined },
      BarcodeScanner: { scan: () => device.scan(page) },
      System: { openLink: (link) => device.openLink(link), exit: () => context.exit() },
      GlassInterfacePlugin: {
        // A plain `Error` reaches the page as text from `explain`, while a `Failure` arrives as
        // the object it was given.
        notifyNewWorkOrder: () => {
          throw new Error("No wearable is connected");
        },
      },
    };
  }

  /**
   * The arguments are a JSON list, spread over the action's parameters: ["a",1] calls it with "a"
   * and 1. Text that isn't JSON, an unknown action and a rejected promise all end in the same
   * `catch`.
   */
  async take({ id, service, action }: Extract<FromPage, { kind: "call" }>, args: string): Promise<void> {
    const { page } = this.context;
    try {
      // the wrapper delays answers and failures equally, so that they keep the order of their calls
      const answer = await (async () => this.#find(service, action)(...JSON.parse(args)))();
      if (isOutcome(answer)) {
        const { records, ...outcome } = answer;
        page.send({ kind: "answer", id, succeeded: true, outcome }, records);
      } else if (isExchange(answer)) {
        const { text, ...exchange } = answer;
        page.send({ kind: "answer", id, succeeded: true, exchange }, text);
      } else {
        // `undefined` has no JSON form, so actions without a result, such as `lock`, answer null,
        // which the page can parse.
        page.send({ kind: "answer", id, succeeded: true }, JSON.stringify(answer ?? null));
      }
    } catch (error) {
      const reason = error instanceof Failure ? error.reason : explain(error);
      page.send({ kind: "answer", id, succeeded: false }, JSON.stringify(reason));
    }
  }

  #find(service: string, action: string): (...args: unknown[]) => unknown {
    // Own properties only: a name such as "toString", which each object inherits, counts as not
    // available.
    const actions: object | undefined = Object.hasOwn(this.#services, service)
      ? this.#services[service as keyof Services]
      : undefined;
    if (!actions || !Object.hasOwn(actions, action))
      throw new Error(`${service}/${action} is not available on this device`);
    return actions[action as keyof typeof actions];
  }
}

function isOutcome(answer: unknown): answer is StatementOutcome {
  // The `?.` lets null and undefined through as plain answers. Any object whose `records` is a
  // string is sent as an outcome.
  return typeof (answer as StatementOutcome | undefined)?.records === "string";
}

function isExchange(answer: unknown): answer is Exchange {
  // Only bytes count: an answer whose `text` is a string goes as JSON.
  return (answer as Exchange | undefined)?.text instanceof Uint8Array;
}

/** The numbers by which database failures are known: 6 a broken rule of the schema, 5 a faulty statement, 4 no space. */
function codeOf(error: unknown): number {
  const { code = "" } = error as { code?: string };
  // A prefix, since SQLite's extended codes name the broken rule: SQLITE_CONSTRAINT_UNIQUE gives 6
  // too.
  if (code.startsWith("SQLITE_CONSTRAINT")) return 6;
  if (code === "SQLITE_FULL") return 4;
  // Everything else, including an error without a code, gives 1.
  return code === "SQLITE_ERROR" ? 5 : 1;
}
