import type { Method } from "#org/service/method";

/** Clients compare all digits, so this number must not change. */
export const VERSION = "14.20000";

export const getKlorVersion: Method = () => [{ value: VERSION }];
