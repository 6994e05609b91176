/** Adapts the menu to devices that have the explorer of machines, since machines are then changed there. */

import { packageName } from "#lib/utils";
import { sql } from "#lib/utils/sql";
import { translateWizard } from "#toolkit/core/texts";
import { execQuery, type OfflineRecord } from "../utils.ts";
import type { Wizard, WizardStep } from "./find-wizards.ts";
import { showsMachines } from "./machines.ts";
import { orNone } from "./or-none.ts";

/** What the step of the explorer shows: the machines of an order, or the record itself. */
export const PRODUCTS_SERVICED = "Products Serviced";
const VIEW = "View";

/** Disables the steps that would change machines outside the explorer. They stay in the menu. */
export async function disableInstalledBaseSteps<Step extends WizardStep>(steps: Step[]): Promise<Step[]> {
  const processes = (type: string) =>
    steps.filter(({ action_type }) => action_type === type).map(({ process_id }) => process_id);
  const changing = await orNone(
    execQuery<{ process_id: string }>({
      query: sql`SELECT DISTINCT process_id FROM SFProcessComponent
      WHERE object_name IN (SELECT Object_Name FROM InstallBaseObject) AND (
        process_id IN (${processes("DPX")}) AND (
          process_id IN (SELECT process FROM SFSourceUpdate)
          OR component_type IN ('TARGET', 'TARGETCHILD')
            AND process_id IN (SELECT process_id FROM SFProcess WHERE process_type <> 'VIEW RECORD')
        )
        OR process_id IN (${processes("OUTPUT_DOCUMENT")})
          AND Id IN (SELECT target_process_node FROM SFSourceUpdate)
      )`,
    }),
  );
  const ids = changing.map(({ process_id }) => process_id);
  return steps.map((step) => (ids.includes(step.process_id) ? { ...step, expressionPassed: false } : step));
}

/** Returns the wizard that opens the explorer: for work orders, machines and their locations. */
export async function explorerWizard(record: OfflineRecord): Promise<Wizard[]> {
  const objectName = record.attributes.type ?? "";
  if (objectName === packageName("Service_Order__c")) {
    return [wizardFor(PRODUCTS_SERVICED, showsMachines(record))];
  }
  const known = await orNone(
    execQuery({
      query: sql`SELECT Object_Name FROM InstallBaseObject WHERE Object_Name = ${objectName}`,
    }),
  );
  return known.map(() => wizardFor(VIEW, true));
}

function wizardFor(process_id: string, expressionPassed: boolean): Wizard {
  const step: WizardStep = {
    local_id: "999999",
    action_type: "EXTERNAL",
    action_name: translateWizard("TAG0029", "Open tree view"),
    action_description: "",
    process_id,
    expressionPassed,
  };
  return { wizard_id: "", wizard_name: translateWizard("TAG0028", "Gearlens"), steps: [step] };
}
