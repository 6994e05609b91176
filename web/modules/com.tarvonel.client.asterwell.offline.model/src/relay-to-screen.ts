import { type Answer, type Ask, type Command, type RequestName, relay } from "#modules/com.tarvonel.client.mvc/src/api";

/** A request from another module's screen. It names the object that gets the answer. */
interface ScreenQuestion {
  context?: Record<string, unknown>;
  handler?: unknown;
  params?: object;
  [member: string]: unknown;
}

interface Hearing<Id extends RequestName> {
  /** The member to call after a failure. */
  onError?: string;
  /** The arguments for the member. By default, these are the answer and the `params`. */
  say?(answer: Answer<Id>, question: ScreenQuestion): unknown[];
}

/**
 * The command for a request that needs nothing but its operation. If the caller passes no responder, the answer goes to a
 * member of the request's `context`, or to its `handler`:
 *
 *     commands.Class("GetMetadata", relayToScreen("ASTERWELL.GET_METADATA", "onGetMetadataComplete"));
 */
export function relayToScreen<Id extends RequestName>(
  id: Id,
  member?: string,
  { onError = member, say = (answer, { params }) => [answer, params] }: Hearing<Id> = {},
): new () => Command<Id> {
  return class extends relay(id) {
    override executeAsync(request: Ask<Id>, responder?: Parameters<Command<Id>["executeAsync"]>[1]): void {
      const question = (request ?? {}) as ScreenQuestion;
      const { context, handler, params, ...rest } = question;
      if (responder || !context) return void super.executeAsync(request, responder);
      const call = (name: string | undefined, heard: unknown[]) => {
        const hear = name === undefined ? handler : context[name];
        if (typeof hear === "function") hear.apply(context, heard);
      };
      const { getFilterExpressions: filtersOf } = context;
      const filters = typeof filtersOf === "function" ? filtersOf.call(context) : undefined;
      super.executeAsync({ ...params, filters, ...rest } as Ask<Id>, {
        result: (answer) => call(member, say(answer, question)),
        fault: () => call(onError, []),
      });
    }
  };
}
