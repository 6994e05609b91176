import { html, nothing, type TemplateResult } from "lit-html";
import { escapeMarkup } from "#lib/utils";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { TransactionView } from "#modules/com.tarvonel.client.dpxdelivery/src/screens/transaction-view";
import type { LinkedProcess } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxdeliveryoperations";
import { showMenu } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePageWords } from "#toolkit/core/texts";
import type { Column, Model } from "#toolkit/toolkit";
import { startLinkedProcess } from "./linked-process.ts";

export interface ActionColumn extends Column {
  /** Laptops have buttons instead of swipes. */
  isDesktop?: boolean;
  allowDeleteLines?: boolean;
}

/** What the column needs of the section whose lines it stands in. */
export interface ActingSection {
  /** The processes that can be opened for a line. */
  getLinkedProcesses(): LinkedProcess[] | undefined;
  doDeleteRow(grid: null, rowIndex: number): void;
  getDeliveryEngine(): DeliveryEngineImpl;
  getView(): TransactionView;
}

/** Wide enough to tap an icon with a finger. */
const ICON = 48;

/**
 * Creates the column with a line's actions: a menu if other processes can be opened from the line, and on laptops also a button
 * that removes it. Other devices have a swipe for that, and the menu. The column is as wide as its icons.
 */
export function createActionColumn(
  { isDesktop = false, allowDeleteLines = false, width = ICON, ...column }: ActionColumn,
  section: ActingSection,
): Column {
  const processes = section.getLinkedProcesses() ?? [];
  const hasMenu = isDesktop ? processes.length > 0 : allowDeleteLines || processes.length > 0;
  const hasRemoval = isDesktop && allowDeleteLines;
  const whole = Number(width) * (Number(hasMenu) + Number(hasRemoval));
  const openActions = (line: Model, target: HTMLElement) => {
    const removal = { text: removeText(), iconCls: "icon-trashcan", choose: () => remove(line, section) };
    const others = processes.map((process) => ({
      text: escapeMarkup(process.title),
      iconCls: "icon-edit",
      choose: () => startLinkedProcess(section, line, process),
    }));
    const entries = allowDeleteLines && !isDesktop ? [removal, ...others] : others;
    showMenu(entries, target, isDesktop ? "tl-bl?" : "tr-br?");
  };
  return {
    sortable: false,
    cls: "x-cell-sign dpx-line-actions",
    renderer: (_value, line) => [
      hasMenu
        ? icon("icon-list", translatePageWords("Actions"), (target) => openActions(line, target), "menu")
        : nothing,
      hasRemoval ? icon("icon-close", removeText(), () => remove(line, section)) : nothing,
    ],
    ...column,
    width: whole,
    maxWidth: whole,
  };
}

function remove(line: Model, section: ActingSection): void {
  section.doDeleteRow(null, line.store!.indexOf(line));
}

function removeText(): string {
  return translatePageWords("Remove Item");
}

/** A plain element rather than a component, since there may be hundreds of lines. A tap on it doesn't open the line. */
function icon(iconCls: string, label: string, tap: (target: HTMLElement) => void, opens?: "menu"): TemplateResult {
  const onClick = (event: MouseEvent) => {
    event.stopPropagation();
    tap(event.currentTarget as HTMLElement);
  };
  return html`<button
    type="button"
    class="x-tap-sign"
    aria-label=${label}
    aria-haspopup=${opens ?? nothing}
    @click=${onClick}
  ><span class="x-sign ${iconCls}"></span></button>`;
}
