import { EventDispatcher } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import { type Answer, type Question, type RequestName, request } from "#modules/com.tarvonel.client.mvc/src/api";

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

const WRITING = /\b(SAVE|UPDATE|CREATE|CLONE|DELETE|APPLY)_/;
const writes = new Set<Outcome>();

/** Whether anything that the technician has entered is still being written to the database. */
export function isWriting(): boolean {
  return writes.size > 0;
}

KLOR.Package("com.tarvonel.client.asterwell.impl").Class("EventBus", EventBus);
