import { reportFailure } from "#lib/api";
import { KLOR } from "#lib/utils";
import { noteCommand, noteResponse } from "#modules/com.tarvonel.client.native.laptop/src/traffic";
import { wireCommandOf } from "#modules/com.tarvonel.client.native.laptop/src/wire-commands";
import { type Reply, responseOf } from "#modules/com.tarvonel.client.native.laptop/src/wire-replies";
import { AbstractClient, type Command } from "#modules/com.tarvonel.client.offline.sal.model/src/nativeservice";

/** The greatest number of characters that the container accepts in one call. */
const PAGE_LENGTH = 100_000;

declare global {
  /**
   * The container. On phones, an object of the page itself takes its place, and can pass on commands and answers as objects.
   */
  interface External {
    execute(command: string | object): unknown;
    takesObjects?: true;
  }
  /** Takes the container's replies; every command names this function. */
  var nativeCallback: ((page: Reply | string) => void) & { takesObjects?: true };
}

let callId = 0;
const callRegistry = new Map<string, NonNullable<Command["callback"]>>();
const pagedResponseRegistry = new Map<string, string[]>();

/** Sends commands to the container as JSON text, and passes its replies to the callbacks of the commands. */
export class Client extends AbstractClient {
  static override execute(command: Command): unknown {
    callId++;
    const RequestId = `id${callId}`;
    const { type, method, parameters } = wireCommandOf(command);
    noteCommand(RequestId, command);
    if (command.callback) callRegistry.set(RequestId, command.callback);

    const whole = {
      MethodName: method,
      Type: type,
      RequestId,
      IsAsync: command.parameters?.async || false,
      OriginateTime: Date.now(),
      jsCallback: "nativeCallback",
    };
    if (external.takesObjects) return external.execute({ ...whole, Parameters: parameters });

    const text = JSON.stringify(parameters);
    const TotalPages = Math.ceil(text.length / PAGE_LENGTH);
    let returned: unknown;
    for (let CurrentPage = 1; CurrentPage <= TotalPages; CurrentPage++) {
      const page = {
        ...whole,
        ParameterString: text.slice((CurrentPage - 1) * PAGE_LENGTH, CurrentPage * PAGE_LENGTH),
        TotalPages,
        CurrentPage,
      };
      returned = external.execute(JSON.stringify(page));
    }
    return returned;
  }

  static nativeCallback(page: Reply | string): void {
    const reply = KLOR.toObject<Reply>(page);
    acknowledge(reply);
    const whole = joinPages(reply);
    if (!whole) return;

    const callback = callRegistry.get(reply.RequestId);
    callRegistry.delete(reply.RequestId);
    const response = responseOf(whole);
    noteResponse(reply.RequestId, response);
    try {
      callback?.handler.call(callback.context, response);
    } catch (error) {
      reportFailure(error);
    }
  }
}

/** Tells the container's log that a page of a reply has arrived. */
function acknowledge({ RequestId, Status, CurrentPage, TotalPages }: Reply): void {
  const Message = `Response received in JS callback with response status: ${Status} for Page: ${CurrentPage} of Total Pages: ${TotalPages}`;
  const receipt = {
    RequestId,
    Type: "LOG",
    MethodName: "LOG",
    IsAsync: "true",
    TotalPages: "1",
    ParameterString: JSON.stringify({ LogLevel: "DEBUG", Source: "JS", CorrelationId: RequestId, Message }),
  };
  try {
    external.execute(external.takesObjects ? receipt : JSON.stringify(receipt));
  } catch (error) {
    console.error(error); // the reply is still valid if the container no longer listens
  }
}

/** Joins the pages of a reply. Returns nothing before the last one has arrived. */
function joinPages(reply: Reply): Reply | undefined {
  const { RequestId, Result = "", CurrentPage, TotalPages } = reply;
  if (!(TotalPages > 1)) return reply;

  const pages = pagedResponseRegistry.get(RequestId) ?? [];
  pages[CurrentPage] = Result;
  pagedResponseRegistry.set(RequestId, pages);
  if (CurrentPage !== TotalPages) return undefined;

  pagedResponseRegistry.delete(RequestId);
  const isComplete = Object.keys(pages).length === TotalPages;
  return isComplete
    ? { ...reply, Result: pages.join("") }
    : { ...reply, Status: false, Result: "A part of the device's answer is missing" };
}

KLOR.Package("com.tarvonel.client.nativeservice").Class("Client", Client);
globalThis.nativeCallback = Object.assign((page: Reply | string) => Client.nativeCallback(page), {
  takesObjects: true as const,
});
