import { type Answer, type Ask, type Command, type RequestName, relay } from "#modules/com.tarvonel.client.mvc/src/api";
import type { ForeignRequest } from "./explorer-operation.ts";

interface Hearing<Id extends RequestName> {
  /** The member to call after a failure. By default, the usual one gets an answer then, too. */
  onError?: string;
  /** The arguments for the member. By default, these are what the operation answers, and the `params`. */
  say?(request: ForeignRequest, answer?: Answer<Id>): unknown[];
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
  { onError, say }: Hearing<Id> = {},
): new () => Command<Id> {
  return class extends relay(id) {
    override executeAsync(request: Ask<Id>, responder?: Parameters<Command<Id>["executeAsync"]>[1]): void {
      const foreign = (request ?? {}) as ForeignRequest;
      const { context, handler, params } = foreign;
      if (responder || !context) return void super.executeAsync(request, responder);
      const call = (name: string | undefined, heard: unknown[]) => {
        const hear = name === undefined ? handler : context[name];
        if (typeof hear === "function") hear.apply(context, heard);
      };
      const result = (answer?: Answer<Id>, ...more: unknown[]) =>
        call(member, say ? say(foreign, answer) : [answer, ...more, params]);
      const error = () => call(onError, []);
      super.executeAsync(request, { result, fault: () => result(), ...(onError && { error }) });
    }
  };
}
