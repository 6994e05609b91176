/*
 * Lists what can be created, sorted by title, and opens the edit page for the item tapped. `ready`
 * builds the list from the engine's data model. A tap passes through a guard to `__onCreateTap`,
 * which requests the process id and then either changes to the "dpxdelivery" app or reports an
 * error.
 */
import { html, type TemplateResult } from "lit-html";
import { createGuard, KLOR, withFallback } from "#lib/utils";
import { View as ConsoleView } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxcreatedelivery/src/engine";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import { KLORModel } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { translate, translateWords } from "#toolkit/core/texts";
import { define, type Model, type Row } from "#toolkit/toolkit";

/** Something that can be created. */
export class Create extends KLORModel {
  static override readonly fields = ["title", "desc"];
}

/** The list of what can be created. A tap opens the page for it. */
export class View extends ConsoleView {
  readonly #alone = createGuard();

  override get deliveryEngine(): DeliveryEngineImpl {
    return this.getDeliveryEngine() as DeliveryEngineImpl;
  }

  protected override updateOptions(): void {
    this.setViewInfo({ windowTitle: translateWords("Create New Item"), subTitle: "" });
  }

  override ready(): void {
    this.removeAll(true);
    // Takes the array that the model holds at this moment. The model puts a new array in its place
    // when it processes data again, so this list shows later data only after another `ready`.
    const processes = this.deliveryEngine.getDataModel().getData().dpx_processes;
    this.add({
      xtype: "klor.list",
      itemId: "list",
      ariaLabel: translateWords("Create New Item"),
      cls: "klor-list",
      itemHeight: null,
      store: KLOR.create("klor.store", {
        model: Create,
        data: processes,
        sorters: [{ property: "title", direction: "ASC" }],
      }),
      itemTpl: drawProcess,
      emptyText: translate("IPAD006_TAG168", "No results found"),
      listeners: {
        itemtap: (_list: unknown, _index: number, _row: HTMLElement, record: Model) =>
          void this.#alone(() => this.__onCreateTap(record)),
      },
    });
  }

  async __onCreateTap(record: Model): Promise<void> {
    const looking = request(this.deliveryEngine, "DPXCREATEDELIVERY.GET_PROCESS_ID", { record });
    // A failed request becomes false and so ends in the same message as a process that isn't
    // found.
    const processId = await withFallback(looking, (): false => false);
    // Stands before both outcomes, so that neither the error nor the page change disturbs another
    // screen.
    if (this.isDestroyed || this.isHidden()) return; // the technician has meanwhile gone elsewhere
    if (!processId) {
      const message = translate("IPAD023_TAG006", "Process not found; check your configuration");
      return this.__application.notifyApplicationError({ message });
    }
    const options = { KLOR_processId: processId, additionalInfo: { launchRecordInViewMode: true } };
    this.changeConsoleApp({ app: "dpxdelivery", view: "edit", options });
  }
}

/**
 * An empty `desc` makes the second expression yield that empty text, so no second row is drawn.
 */
function drawProcess({ title, desc }: Row): TemplateResult {
  return html`<div class="x-row-name">${title}</div>
    ${desc && html`<div class="x-row-text">${desc}</div>`}`;
}

const LM = "com.tarvonel.client.dpxcreatedelivery.ui.largemodern";
define(`${LM}.api.model.Create`, undefined, Create);
define(`${LM}.view.View`, "dpx.createdelivery.view", View);
