/**
 * The page-wide namespace `KLOR`. Every part of the framework, and some modules, hang their operations on it, so that
 * configuration, stored snippets and plain scripts find them by name. Whoever adds an operation also adds it here:
 *
 *     declare module "#lib/utils" {
 *       interface Klor {
 *         showMessage: typeof showMessage;
 *       }
 *     }
 *     KLOR.showMessage = showMessage;
 */
// biome-ignore lint/suspicious/noEmptyInterface: its members come from everywhere
export interface Klor {}

export const KLOR: Klor = {} as Klor;
Object.assign(globalThis, { KLOR });
