import { Event, type EventDispatcher } from "#lib/api";
import { KLOR, type Outcome } from "#lib/utils";
import { answerOf, type Waiting } from "./responder.ts";

/**
 * All requests of the system, each with its question and its answer. Each module adds its own:
 *
 *     declare module "#modules/com.tarvonel.client.mvc/src/api" {
 *       interface Requests {
 *         "TASKS.GET_TASKS_LIST": { ask: { open: boolean }; answer: Task[] };
 *       }
 *     }
 */
// biome-ignore lint/suspicious/noEmptyInterface: other modules add its members
export interface Requests {}

export type RequestName = keyof Requests & string;
export type Ask<Name extends RequestName> = Member<Requests[Name], "ask">;
export type Answer<Name extends RequestName> = Member<Requests[Name], "answer">;

/** The request as the last argument of a call; it can be left out if it has no parameters. */
export type Question<Name extends RequestName> = undefined extends Ask<Name> ? [ask?: Ask<Name>] : [ask: Ask<Name>];

type Member<Request, Name extends string> = Request extends Record<Name, infer Type> ? Type : undefined;

/** The data of the event that takes a request from a screen to its command. */
export interface RequestData<Name extends RequestName = RequestName> {
  request: Ask<Name>;
  responder?: Waiting<Answer<Name>>;
}

/** An event bus, or an object that has one. */
export type Engine = EventDispatcher | { getEventBus(): EventDispatcher };

/**
 * Sends a request to a feature, and returns a promise of the answer. The promise is rejected after a failure, and if no loaded
 * module knows the request.
 *
 *     const tasks = await request(engine, "TASKS.GET_TASKS_LIST", { open: true });
 */
export function request<Name extends RequestName>(
  engine: Engine,
  name: Name,
  ...[ask]: Question<Name>
): Outcome<Answer<Name>> {
  const bus = "getEventBus" in engine ? engine.getEventBus() : engine;
  return answerOf((responder) => {
    if (!bus.isBound(name)) {
      const message = `No module answers ${name}`;
      KLOR.getLoggingService().getLogger("MVC-REQUEST").warning(message);
      return responder.fault(new Error(message));
    }
    bus.triggerEvent(new Event<RequestData<Name>>(name, engine, { request: ask as Ask<Name>, responder }));
  });
}
