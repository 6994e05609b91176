import { DatetimeUtil } from "#lib/datetimeutils";
import { escapeMarkup, KLOR } from "#lib/utils";
import type { RecentItem, RecentObject } from "#modules/com.tarvonel.client.offline.sal.model/src/recentsoperations";
import {
  CollapsibleGrid,
  type CollapsibleGridOptions,
} from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { KLORModel } from "#modules/com.tarvonel.client.ui.components.modern/src/data";
import { translateSearch, translateSearchWords } from "#toolkit/core/texts";
import { define, type Model, type Row, type Sorter } from "#toolkit/toolkit";
import type { GridState } from "./memory.ts";

export interface RecentsGridOptions extends CollapsibleGridOptions {
  objectName: string;
  object: RecentObject;
  /** The state in which the technician left the table. */
  lastState: GridState;
  /** The id by which the store with its rows is found. */
  storeId: string;
}

class RecentRow extends KLORModel {
  static override readonly fields = [
    { name: "NameField", convert: (name: unknown, { customer }: Partial<RecentItem>) => name || nameOfNew(customer) },
    // tables sort by the stored time, but show it in the technician's format
    { name: "shownTime", convert: (_: unknown, { LastAccessed }: { LastAccessed?: unknown }) => shown(LastAccessed) },
  ];
}

/** A new record gets its number from the server. Until then, its customer tells it from others. */
function nameOfNew(customer?: string): string {
  return [translateSearch("IPAD.IPAD022_TAG011", "New Record"), customer].filter(Boolean).join(" · ");
}

/** The recent items of one object. */
export class RecentsGrid extends CollapsibleGrid<RecentsGridOptions> {
  readonly objectName!: string;
  object!: RecentObject;

  protected override __prepare(settings: RecentsGridOptions): RecentsGridOptions {
    const { object, lastState, storeId } = settings;
    return super.__prepare({
      collapsible: true,
      collapsed: lastState.collapsed ?? true,
      disableSelection: true,
      title: titleOf(settings, object.data.length),
      emptyText: escapeMarkup(translateSearchWords("No records to display.")),
      columns: [
        { text: translateSearchWords("Name"), dataIndex: "NameField" },
        {
          text: translateSearchWords("Last Accessed"),
          dataIndex: "LastAccessed",
          renderer: (_time, row) => row.get("shownTime"),
        },
      ],
      store: KLOR.create("klor.store", {
        storeId,
        model: RecentRow,
        sorters: sortersIn(lastState),
        data: rowsOf(object),
      }),
      ...settings,
    });
  }

  showObject(object: RecentObject): void {
    this.object = object;
    this.getStore()!.setData(rowsOf(object));
  }

  /** Shows the rows that contain the text in their name or in the time shown. */
  search(text: string): void {
    const wanted = text.trim().toLowerCase();
    const holds = (row: Model, field: string) => String(row.get(field)).toLowerCase().includes(wanted);
    this.getStore()!.filterBy((row) => holds(row, "NameField") || holds(row, "shownTime"));
    this.setTitle(titleOf(this, this.getStore()!.getCount()));
  }

  get state(): GridState {
    return { sorters: JSON.stringify({ sorters: this.getStore()!.getSorters() }), collapsed: this.collapsed };
  }
}

/** The id lets the table recognise a row after a sync. */
function rowsOf({ data }: RecentObject): Row[] {
  return data.map((item) => ({ ...item, Id: item.RecordId }));
}

function titleOf({ object, objectName }: Pick<RecentsGridOptions, "object" | "objectName">, count: number): string {
  return `${escapeMarkup(object.label ?? objectName)} (${count})`;
}

function sortersIn({ sorters }: GridState): Sorter[] {
  const stored = sorters ? KLOR.toObject<{ sorters?: Sorter[] } | null>(sorters)?.sorters : undefined;
  return stored ?? [{ property: "LastAccessed", direction: "DESC" }];
}

function shown(time: unknown): string {
  return time ? DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(String(time))) : "";
}

define("com.tarvonel.client.recents.ui.largemodern.api.RecentsGrid", "recents.grid", RecentsGrid);
