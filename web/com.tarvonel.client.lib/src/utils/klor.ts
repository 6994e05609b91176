/**
 * The page-wide namespace `KLOR`. All parts of the framework, and some modules, add their operations to it, so that
 * configuration, stored snippets and plain scripts find them by name. Each operation also has to be declared:
 *
 *     declare module "#lib/utils" {
 *       interface Klor {
 *         showMessage: typeof showMessage;
 *       }
 *     }
 *     KLOR.showMessage = showMessage;
 */
// biome-ignore lint/suspicious/noEmptyInterface: the framework and its modules add its members
export interface Klor {}

export const KLOR: Klor = {} as Klor;
Object.assign(globalThis, { KLOR });
