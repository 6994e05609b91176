/*
 * Puts the conflicts that a sync has left into a dialog and carries out the technician's answer.
 * The list comes over the event bus, each conflict gets its sentences about disputed fields, and
 * the rows live in one store that is read again once the dialog is answered. Retry and hold send
 * the rows' decisions back, a followed link leads to the record instead, and a dismissed dialog
 * sends nothing.
 */
import { html } from "lit-html";
import { KLOR, packageName } from "#lib/utils";
import { ask } from "#modules/com.tarvonel.client.asterwell.offline.model/src/event-bus";
import type { SyncConflict } from "#modules/com.tarvonel.client.asterwell.offline.model/src/requests";
import { openDialog } from "#modules/com.tarvonel.client.asterwell.ui.components/src/widgets";
import { translate, translateWords } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { inTechniciansLanguage } from "#modules/com.tarvonel.client.offline.sal.model/src/utils/sync-data/notices";

import { type Column, Grid, type Model, Store } from "#toolkit/toolkit";
import { saving } from "../saving.ts";
import { application } from "../screen.ts";
import "./conflict-action.ts";
import { disputedFields } from "./disputed-fields.ts";

type Next = "retry" | "hold" | { recordId: string };

interface Shown extends SyncConflict {
  /** A sentence for each disputed field. */
  fields: string[];
}

/** Lets the technician decide about changes that the org has refused, or that collide with somebody else's. */
export class Conflict {
  /** "due": a sync has left conflicts, and the technician hasn't seen them yet. */
  #window: "closed" | "due" | "open" = "closed";

  /** A sync may end at any time, so the window waits until nobody is typing or has a dialog open. */
  async showAfterWork(): Promise<void> {
    if (this.#window === "open") return;
    this.#window = "due";
    const isTyping = () => document.activeElement?.matches(":read-write") ?? false;
    await application().getRootContainer().home.tree.workEnds(isTyping);
    // If show() was called during the wait, the state is no longer "due", and the same conflicts
    // don't pop up twice. When two syncs end during one wait, the first call to wake sets "open",
    // so the second does nothing.
    if (this.#window === "due") await this.show();
  }

  async show(): Promise<void> {
    if (this.#window === "open") return;
    this.#window = "open";
    try {
      await this.#decide();
    } finally {
      // Also after a failure, since a state stuck at "open" would block every later call.
      this.#window = "closed";
    }
  }

  async #decide(): Promise<void> {
    const conflicts = await ask("ASTERWELL.GET_SYNC_CONFLICTS");
    const told = conflicts.map(async (conflict) => ({ ...conflict, fields: await disputedFields(conflict) }));
    const store = Store.create({ data: await Promise.all(told) });
    // A function, because the links in the rows need the dialog's answer callback, which exists
    // only once openDialog asks for the content.
    const grid = (select: (recordId: string) => void) =>
      Grid.create({
        store,
        columns: columns(select),
        cls: "explorer-conflicts",
        itemHeight: null,
        sortable: false,
        emptyText: translate("GRLENS001_TAG123"),
      });
    const next = await openDialog<Next>((answer) => ({
      title: translate("GRLENS001_TAG088"),
      items: [grid((recordId) => answer({ recordId }))],
      buttons: [
        { text: translate("IPAD018_TAG040", "Retry"), handler: () => answer("retry") },
        { text: translate("GRLENS001_TAG093"), handler: () => answer("hold") },
        { text: translate("GRLENS001_TAG094"), handler: () => answer() },
      ],
    }));
    if (!next) return;
    const root = application().getRootContainer();
    // Leaves without saving, so actions chosen in the grid until then aren't sent. The id comes
    // from a row of this same list, so find has a match.
    if (typeof next === "object") return this.#open(conflicts.find(({ Id }) => Id === next.recordId)!);
    // Taken from the store, not from conflicts, so that values changed on the rows while the
    // dialog was open are the ones sent.
    const records = store.getRange().map(decisionOf);
    let isListOld = false;
    await saving(ask("ASTERWELL.UPDATE_SYNC_CONFLICTS", { records }), (isAllAnswered) => {
      isListOld = !isAllAnswered;
      if (isAllAnswered && next === "retry") root.handleIncrementalSync();
    });
    // Asks for the list anew and shows it in another dialog, while the window still counts as
    // open. In this case no sync has been started, not even for "retry".
    if (isListOld) await this.#decide();
  }

  /**
   * Chooses the record in the tree, whatever screen is open, and even if it belongs to another customer or is hidden by a
   * filter.
   */
  async #open({ Id, record }: SyncConflict): Promise<void> {
    const root = application().getRootContainer();
    root.setActiveItem(root.home);
    const isShown = await root.selectTreeNode(Id);
    if (isShown || !record) return;
    // Falls through on null and undefined only: with nothing in the first field and "001" in the
    // second, the id is "001", and with neither it is empty.
    const accountId = String(record[packageName("Company__c")] ?? record[packageName("Account__c")] ?? "");
    application().announce({ action: "VIEW", recordIds: [Id], accountId, focused: true });
  }
}

function decisionOf(record: Model): Pick<SyncConflict, "Id" | "Type" | "CreatedDate" | "disputed" | "Action"> {
  const { Id, Type, CreatedDate, disputed, Action } = conflictOf(record);
  return { Id, Type, CreatedDate, disputed, Action };
}

function conflictOf(record: Model): Shown {
  return record.getData() as unknown as Shown;
}

function columns(select: (recordId: string) => void): Column[] {
  return [
    {
      text: translate("GRLENS001_TAG089"),
      flex: 1.5,
      renderer(_value, record) {
        const { Id, record: stored } = conflictOf(record);
        // An empty text falls through like a missing one, so a conflict without a stored record or
        // a name still gets a link to click.
        const name = stored?.["CaseNumber"] || stored?.["Name"] || translateWords("New Record");
        const follow = (event: MouseEvent) => {
          event.preventDefault();
          select(Id);
        };
        return html`<a href="#" @click=${follow}>${name}</a>`;
      },
    },
    {
      text: translate("GRLENS001_TAG120"),
      flex: 2,
      cls: "explorer-message",
      renderer(_value, record) {
        const conflict = conflictOf(record);
        return [reasonOf(conflict), ...conflict.fields].join("\n");
      },
    },
    {
      text: translate("GRLENS001_TAG091"),
      dataIndex: "Action",
      flex: 1.5,
      widget: { xtype: "asterwell.conflictaction", ariaLabel: translate("GRLENS001_TAG091") },
    },
  ];
}

/** The org's text, a notice from the device with field names or a reason, or both. */
function reasonOf({ Message }: SyncConflict): string {
  // Each part is translated by itself: "A; B" is looked up as "A" and as "B", and then joined
  // again.
  const parts = Message.split("; ").map((part) => translateWords(inTechniciansLanguage(part, translateWords)));
  return parts.join("; ");
}

KLOR.Package("com.tarvonel.client.asterwell.conflict").Class("Conflict", Conflict);
