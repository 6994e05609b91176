/*
 * Keeps the phone console's menu entries: one for each app added, then the way back. Labels are
 * stored without a badge and drawn again whenever an app or the conflict count changes, so both
 * can arrive in either order. Launching and going back are callbacks that the owner supplies.
 */
import { escapeMarkup } from "#lib/utils";
import type { OfferedApp } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { translate, translateWords } from "#toolkit/core/texts";
import type { KLORMenuButton } from "#toolkit/shared/controls";
import type { Button, Component, Item } from "#toolkit/toolkit";

type Entry = Button & { consoleAppId?: string; showConflictBadge?: boolean; label?: string };

const ui = "klor-menu-button";

/** The back entry is always the last one, where the thumb has just opened the menu. */
export const MENU_BUTTON: Item = {
  xtype: "klor.menubutton",
  itemId: "navMenu",
  cls: "klor-nav-menu-button",
  hidden: true,
  menuType: "klor.navmenu",
  menuOptions: { cls: "dpx-nav-menu" },
  menuItems: [{ itemId: "backMenuItem", ui, cls: "x-second-tap", hidden: true }],
};

/** The menu with the console apps, and an entry that goes back. */
export class NavigationMenu {
  /**
   * Badge markup that #draw appends to flagged entries, or an empty string while there are no
   * conflicts.
   */
  #conflicts = "";

  constructor(
    private readonly button: KLORMenuButton,
    private readonly launch: (app: string) => void,
    goBack: () => void,
  ) {
    this.#back.setHandler(goBack);
  }

  get #entries(): Entry[] {
    return this.button.getMenuItems() as Component[] as Entry[];
  }

  get #back(): Entry {
    return this.#entries.at(-1)!;
  }

  setHidden(isHidden: boolean): void {
    this.button.setAriaLabel(translateWords("Menu"));
    this.button.setHidden(isHidden);
  }

  /** Adds an entry for an app, or gives it another text. */
  addApp(app: OfferedApp, icon: string, text: string): void {
    const label = entryText(icon, text);
    const known = this.#entries.find(({ consoleAppId }) => consoleAppId === app.consoleAppId);
    if (known) known.label = label;
    else {
      const entry = { ...app, label, ui, handler: () => this.launch(app.consoleAppId) };
      // The index is that of the back entry: with two entries the new one goes in at 1, and #back
      // still finds its own at the end.
      this.button.addMenuItem(entry as Item, this.#entries.length - 1);
    }
    this.#draw();
  }

  /** Marks the app that the history began with. */
  showWhere(app?: string): void {
    for (const { element, consoleAppId } of this.#entries) {
      // The back entry has no consoleAppId, so without the check for undefined a missing app would
      // mark it as current.
      element.ariaCurrent = app !== undefined && consoleAppId === app ? "true" : null;
    }
  }

  showConflicts(count: number): void {
    const text = translate("IPAD006_TAG135", "{{count}} sync conflicts").replace("{{count}}", String(count));
    this.#conflicts = count > 0 ? `<div class="klor-conflict-badge">${escapeMarkup(text)}</div>` : "";
    this.#draw();
  }

  #draw(): void {
    for (const entry of this.#entries) {
      // The back entry has no label and is skipped here, which keeps the text from setBackText.
      if (entry.label) entry.setText(entry.label + (entry.showConflictBadge ? this.#conflicts : ""));
    }
  }

  setBackText(text: string): void {
    this.#back.setText(entryText("klor-back-menu-icon icon-chevron-left", escapeMarkup(text)));
  }

  showBack(isShowing: boolean): void {
    this.#back.setHidden(!isShowing);
  }
}

/**
 * Both arguments go into the markup unchanged, so plain text has to be escaped beforehand.
 */
function entryText(icon: string, markup: string): string {
  return `<div class="klor-menu-icon ${icon}"></div><div class="klor-menu-icon-label">${markup}</div>`;
}
