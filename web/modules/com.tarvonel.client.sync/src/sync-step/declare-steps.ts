import { KLOR } from "#lib/utils";
import type { SyncStep } from "./sync-step.ts";

type Step = new (...parameters: ConstructorParameters<typeof SyncStep>) => SyncStep;

/** Runs find their steps on the package "api", and office modules those of one kind also on a package of their own. */
export function declareSteps(kind: "syncchecklist" | "syncdatapurgeapi", steps: Record<string, Step>): void {
  for (const name of ["api", kind]) {
    const at = KLOR.Package(`com.tarvonel.client.sync.${name}`);
    for (const [step, itself] of Object.entries(steps)) at.Class(step, itself);
  }
}
