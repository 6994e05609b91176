import { Event, EventDispatcher } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import { type Answer, type Question, type RequestName, request } from "#modules/com.tarvonel.client.mvc/src/api";
import { withPatience } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/patience";
import type { Values } from "./requests.ts";

/** Passes every request of the explorer to its command. */
export class EventBus extends EventDispatcher {
  static __instance?: EventBus;

  static getInstance(): EventBus {
    EventBus.__instance ??= new EventBus();
    return EventBus.__instance;
  }
}

/** Sends a request to the explorer's records: `const trees = await ask("ASTERWELL.GET_TOP_LEVEL_IBS", { accountId })`. */
export function ask<Name extends RequestName>(name: Name, ...question: Question<Name>): Outcome<Answer<Name>> {
  const answer = request(EventBus.getInstance(), name, ...question);
  if (WRITING.test(name)) {
    writes.add(answer);
    answer.always(() => writes.delete(answer));
  }
  return answer;
}

/**
 * Sends a request whose command may be another module's, as its name may be. It answers in the form that all commands know: by a
 * member of `context`, or by `handler`.
 */
export function askAny(name: string, request: { context: object; handler?: unknown; [member: string]: unknown }): void {
  const bus = EventBus.getInstance();
  if (!bus.isBound(name)) throw new Error(`No module answers ${name}`);
  bus.triggerEvent(new Event(name, request.context, { request }));
}

/** Finds records by such a request. The screen is blocked meanwhile, so a command that never answers has failed. */
export function findBy(event: string, question: object): Promise<Values[]> {
  const found = new Promise<Values[]>((handler) => {
    askAny(`ASTERWELL.${event}`, { ...question, context: {}, handler });
  });
  return withPatience(found);
}

const WRITING = /\b(SAVE|UPDATE|CREATE|CLONE|DELETE|APPLY)_/;
const writes = new Set<Outcome>();

/** Whether anything that the technician has entered is still being written to the database. */
export function isWriting(): boolean {
  return writes.size > 0;
}

KLOR.Package("com.tarvonel.client.asterwell.impl").Class("EventBus", EventBus);
