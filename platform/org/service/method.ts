import type { Crm } from "#org/crm/crm";
import type { State } from "#org/state";

/** Answers one method of the product's service with whatever the method is known to answer. */
export type Method<Body = never> = (call: { crm: Crm; state: State; body: Body; token: string }) => unknown;
