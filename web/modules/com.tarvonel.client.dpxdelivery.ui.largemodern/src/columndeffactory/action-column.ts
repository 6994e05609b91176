import { html, nothing, type TemplateResult } from "lit-html";
import { escapeMarkup } from "#lib/utils";
import { createMenu, openMenu } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePageWords } from "#toolkit/core/texts";
import type { Column, Item, Model } from "#toolkit/toolkit";
import type { DetailSection } from "../api/detail-section.ts";
import { startLinkedProcess } from "./linked-process.ts";

type Icon = (line: Model) => TemplateResult;

/** Wide enough to tap an icon with a finger. */
const ICON = 48;

/**
 * Creates the column with a line's actions: a menu if other processes can be opened from the line, and on laptops also a button
 * that removes it. Other devices have a swipe for that.
 */
export function createActionColumn(
  section: DetailSection,
  isLaptop: boolean,
  mayDelete = section.getSectionModel().allowDeleteLines,
): Column | undefined {
  const icons: Icon[] = [];
  if (section.getLinkedProcesses()?.length) icons.push(menuIcon(section, isLaptop, mayDelete));
  if (mayDelete && isLaptop) icons.push(removeIcon(section));
  if (icons.length === 0) return undefined;
  return {
    width: icons.length * ICON,
    sortable: false,
    cls: "x-cell-sign dpx-line-actions",
    renderer: (_value, line) => icons.map((icon) => icon(line)),
  };
}

/** All lines share one menu. */
function menuIcon(section: DetailSection, isLaptop: boolean, mayDelete: boolean): Icon {
  let chosen: Model;
  const entry = (text: string, iconCls: string, choose: () => unknown): Item => ({
    xtype: "klor.button",
    text,
    iconCls,
    handler: () => {
      menu.hide();
      void choose();
    },
  });
  const menu = createMenu([
    ...(mayDelete && !isLaptop ? [entry(removeText(), "icon-trashcan", () => remove(chosen, section))] : []),
    ...(section.getLinkedProcesses() ?? []).map((process) =>
      entry(escapeMarkup(process.title), "icon-edit", () => startLinkedProcess(section, chosen, process)),
    ),
  ]);
  section.on("destroy", () => menu.destroy());
  return (line) => {
    const open = (target: HTMLElement) => {
      chosen = line;
      openMenu(menu, target, isLaptop ? "tl-bl?" : "tr-br?");
    };
    return icon("icon-list", translatePageWords("Actions"), open, "menu");
  };
}

function removeIcon(section: DetailSection): Icon {
  return (line) => icon("icon-close", removeText(), () => remove(line, section));
}

function remove(line: Model, section: DetailSection): void {
  section.doDeleteRow(null, section.getStore().indexOf(line));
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
