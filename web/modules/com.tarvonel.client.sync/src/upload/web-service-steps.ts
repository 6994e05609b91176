import { KLOR } from "#lib/utils";
import { UploadStep } from "./upload-step.ts";
import type { ActionKind } from "./web-service-actions.ts";

/**
 * Makes a step that calls the web services of one kind. `OneCallSync` calls them all, but office modules may run these steps.
 */
function stepFor(kind: ActionKind): typeof UploadStep {
  return class extends UploadStep {
    protected override async perform(): Promise<void> {
      await this.__callWebServices([kind]);
    }
  };
}

const api = KLOR.Package("com.tarvonel.client.sync.api");
for (const kind of ["AfterInsert", "BeforeUpdate", "AfterUpdate"] as const) {
  api.Class(`${kind}WebserviceActions`, stepFor(kind));
}
