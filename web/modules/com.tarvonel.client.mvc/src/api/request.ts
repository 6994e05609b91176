import { Event, type EventDispatcher, type Responds } from "#lib/api";
import { Deferred, type Outcome } from "#lib/utils";

/** Every request of the system: what it asks and what it answers. Each module adds its own. */
// biome-ignore lint/suspicious/noEmptyInterface: its members come from every module
export interface Requests {}

export type Ask<Name extends string> = Name extends keyof Requests ? Member<Requests[Name], "ask"> : unknown;
export type Answer<Name extends string> = Name extends keyof Requests ? Member<Requests[Name], "answer"> : unknown;

type Member<Request, Name extends string> = Request extends Record<Name, infer Type> ? Type : undefined;

/** What an event carries from a screen to its command. */
export interface RequestData<Name extends string = string> {
  request: Ask<Name>;
  responder?: Responds | ((answer: Answer<Name>) => void);
}

/** Whoever has an event bus on which a controller listens. */
export type Engine = EventDispatcher | { getEventBus(): EventDispatcher };

/**
 * Asks a feature. The answer can be awaited; a failure, and a request that no loaded module knows, is an exception.
 *
 *     const tasks = await request(engine, "TASKS.GET_TASKS_LIST", { open: true });
 */
export function request<Name extends keyof Requests & string>(
  engine: Engine,
  name: Name,
  ask: Ask<Name>,
): Outcome<Answer<Name>> {
  const bus = "getEventBus" in engine ? engine.getEventBus() : engine;
  const answer = new Deferred<Answer<Name>>();
  if (!bus.isBound(name)) return answer.reject(new Error(`No module answers ${name}`)).promise();

  // some commands take a function in place of a responder
  const result = (data: Answer<Name>) => void answer.resolve(data);
  const responder = Object.assign(result, { result, fault: (reason: unknown) => void answer.reject(reason) });
  bus.triggerEvent(new Event<RequestData<Name>>(name, engine, { request: ask, responder }));
  return answer.promise();
}
