import { KLOR } from "#lib/utils";
import type { SyncStep } from "./sync-step.ts";

type Step = new (...parameters: ConstructorParameters<typeof SyncStep>) => SyncStep;

/**
 * Puts steps on the package "api", where runs find them, and on the package of their kind, where the offices' own modules look
 * for them.
 */
export function declareSteps(kind: "syncchecklist" | "syncdatapurgeapi", steps: Record<string, Step>): void {
  for (const name of ["api", kind]) {
    const at = KLOR.Package(`com.tarvonel.client.sync.${name}`);
    for (const [step, itself] of Object.entries(steps)) at.Class(step, itself);
  }
}
