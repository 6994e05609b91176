/*
 * Arranges a section's items in one or two columns. The nested lists are turned into vertical
 * panels within a single horizontal row, and that row goes to the base panel as its only item.
 */
import { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { define, type Item, type PanelOptions } from "#toolkit/toolkit";

export interface ToolsPanelOptions extends Omit<PanelOptions, "items"> {
  /** Either one column, or two: information, and buttons. */
  items: Item[][];
  applyClass?: string;
}

/** A titled section of the tools. */
export class KLORNavContainerToolsPanel extends KLORPanel {
  protected override __prepare(settings: PanelOptions): PanelOptions {
    // The cast is needed because the base class types items as a flat list, whereas here it is a
    // list of columns.
    const { items: columns, applyClass, ...others } = settings as unknown as ToolsPanelOptions;
    const [first = [], second] = columns;
    const column = (items: Item[], cls: string): Item => ({ xtype: "klor.verticalpanel", halign: "full", cls, items });
    // applyClass counts for a single column only, where it replaces both default classes. Columns
    // after the second are ignored.
    const parts = second
      ? [column(first, "tools-panel-left"), column(second, "tools-panel-right")]
      : [column(first, applyClass || "tools-panel-left tools-panel-whole")];
    const row = { xtype: "klor.horizontalpanel", valign: "full", cls: "tools-panel-columns", items: parts };
    return super.__prepare({ cls: "tools-panel", ...others, items: [row] });
  }
}

define(
  "com.tarvonel.client.toolspages.ui.largemodern.api.KLORNavContainerToolsPanel",
  "tools.navcontainertoolspanel",
  KLORNavContainerToolsPanel,
);
