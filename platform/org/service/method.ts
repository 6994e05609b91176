import type { Crm } from "#org/crm/crm";
import type { State } from "#org/state";

/** Answers one method of the product's service. The result becomes the body of the answer. */
export type Method<Body = never> = (call: { crm: Crm; state: State; body: Body; token: string }) => unknown;
