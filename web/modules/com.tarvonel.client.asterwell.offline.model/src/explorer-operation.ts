import {
  type Answer,
  type Ask,
  Operation,
  type RequestName,
  responderOf,
  type Waiting,
} from "#modules/com.tarvonel.client.mvc/src/api";
import type { FilterExpression } from "./configuration/explorer-configuration.ts";
import { tellUnsaved } from "./explorer.ts";

/** The request of a screen that isn't the explorer's own, such as one of an office's modules. */
export interface ForeignRequest {
  /** The screen, which may also know the filters that apply. */
  context?: { getFilterExpressions?(): FilterExpression[] | null; [member: string]: unknown };
  handler?: unknown;
  /** The screen's own data, which come back unchanged. */
  params?: Record<string, unknown>;
  [member: string]: unknown;
}

/** The only `params` that belong to a question. */
const ASKED_IN_PARAMS = ["accountId", "selectedIBId", "syncType", "node"];

interface ForeignResponder {
  result(...answers: unknown[]): void;
  /** Called after a failure, in place of `result`. Few responders have it. */
  error?(): void;
}

/**
 * An operation that also understands the requests of other modules' screens. These don't know that an operation can fail: they
 * get an answer of the same form as after a success.
 */
export class ExplorerOperation<Name extends RequestName> extends Operation<Name> {
  /** The answer to a foreign screen after a failure. */
  protected readonly failure?: Answer<Name>;

  override performAsync(request: Ask<Name>, waiting?: Waiting<Answer<Name>>): void {
    const foreign = (request ?? {}) as ForeignRequest;
    if (!foreign.context && !foreign.params) return void super.performAsync(request, waiting);
    const responder = responderOf(waiting) as ForeignResponder;
    const tell = (answer: Answer<Name>) => responder.result(...this.answersTo(foreign, answer));
    super.performAsync(questionOf(foreign) as Ask<Name>, {
      result: tell,
      fault: () => {
        this.tellOfFailure();
        if (responder.error) responder.error();
        else tell(this.failure as Answer<Name>);
      },
    });
  }

  /** Called when a foreign screen gets its answer after a failure. */
  protected tellOfFailure(): void {}

  /** The answer in the form in which foreign screens expect it. */
  protected answersTo(_request: ForeignRequest, answer: Answer<Name>): unknown[] {
    return [answer];
  }
}

/** Stores what the technician has entered. They hear of a failure here, since a foreign screen takes any answer for a success. */
export class SavingOperation<Name extends RequestName> extends ExplorerOperation<Name> {
  protected override tellOfFailure(): void {
    tellUnsaved();
  }
}

function questionOf({ context, params, ...question }: ForeignRequest): object {
  const asked = Object.entries(params ?? {}).filter(([name]) => ASKED_IN_PARAMS.includes(name));
  return { ...Object.fromEntries(asked), filters: context?.getFilterExpressions?.() ?? [], ...question };
}
