import {
  type Answer,
  type Ask,
  type Command,
  CommandWithResponder,
  type RequestName,
} from "#modules/com.tarvonel.client.mvc/src/api";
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
  return class extends CommandWithResponder<Id> {
    #foreign: ForeignRequest = {};
    /** Called by the operation after a failure, in place of `result`. */
    error?: () => void;

    override executeAsync(request: Ask<Id>, responder?: Parameters<Command<Id>["executeAsync"]>[1]): void {
      void super.executeAsync(request, responder);
      if (!responder) this.#foreign = (request ?? {}) as ForeignRequest;
      if (onError && this.#foreign.context) this.error = () => this.#call(onError, []);
      this._executeOperationAsync(request, this, { operationId: id });
    }

    override result(answer?: Answer<Id>, ...more: unknown[]): void {
      super.result(answer);
      const { params } = this.#foreign;
      this.#call(member, say ? say(this.#foreign, answer) : [answer, ...more, params]);
    }

    #call(name: string | undefined, heard: unknown[]): void {
      const { context, handler } = this.#foreign;
      const hear = name === undefined ? handler : context?.[name];
      if (context && typeof hear === "function") hear.apply(context, heard);
    }
  };
}
