import { CheckGrid } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import type { Model } from "#toolkit/toolkit";

/** Machines in the org. Those already on the device are shown in a quieter colour, but can be fetched again. */
export class MachineGrid extends CheckGrid {
  protected override __rowClassesOf(machine: Model): string[] {
    return [...super.__rowClassesOf(machine), machine.get("availableInDB") ? "explorer-held" : ""];
  }
}
