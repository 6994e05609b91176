import type { NodeType } from "#modules/com.tarvonel.client.asterwell.offline.model/src/records";
import { translate } from "#modules/com.tarvonel.client.asterwell.utils/src/translation";
import { type Defaults, define, Panel, TabPanel } from "#toolkit/toolkit";

export function nothingChosen(): string {
  return translate("GRLENS001_TAG028");
}

/** The number of letters that fit into two lines of the large type. */
const LONG_NAME = 36;

/** The panel for the chosen record: its name, and a tab for each of its pages. */
export class RecordInformation extends Panel {
  static override readonly options: Defaults<RecordInformation> = {
    ...Panel.options,
    cls: "explorer-record",
    layout: "fit",
  };

  readonly tabPanel = TabPanel.create({ cls: "x-tab-panel" });

  override initialize(): void {
    super.initialize();
    this.setTitle(nothingChosen());
    this.add(this.tabPanel);
  }

  protected override updateTitle(name: string): void {
    super.updateTitle(name);
    this.toggleCls("explorer-long-name", name.length > LONG_NAME);
  }

  /** Shows the icon for the kind of record, if one is chosen. */
  showKind(kind?: NodeType): void {
    if (kind) this.element.dataset["kind"] = kind;
    else delete this.element.dataset["kind"];
  }
}

define(
  "com.tarvonel.client.asterwell.recordInformation.RecordInformation",
  "asterwell.recordInformation",
  RecordInformation,
);
