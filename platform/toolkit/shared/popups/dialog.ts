import { KLOR } from "#lib/utils";
import { type Component, type Item, type PanelOptions, viewport } from "#toolkit/toolkit";
import type { KLORSheet } from "./messages.ts";

declare module "#lib/utils" {
  interface Klor {
    showDialog: typeof showDialog;
  }
}

export interface DialogConfig extends PanelOptions {
  xtype?: string;
  /** Called by a tap beside the dialog and by the back key. Without it, they close the dialog. */
  maskTapHandler?: (dialog: Component) => void;
  [setting: string]: unknown;
}

/** On a small tablet, a narrower dialog would cut off the names in lists. */
const WIDTH = "max(80%, min(100%, 576px))";

/** Milliseconds. The tap that has opened the dialog must not close it. */
const SETTLED = 250;

type Dialog = KLORSheet & {
  /** Does what a tap beside the dialog and the back key do. */
  maskTapHandler(): void;
};

/** Shows a component in a sheet over the screen. The caller closes it with `destroy`. */
function showDialog(component: Item, dialogConfig?: DialogConfig | null): Dialog {
  const { xtype = "klor.sheet", maskTapHandler, hideOnMaskTap = false, ...others } = dialogConfig ?? {};
  const settings = { width: WIDTH, height: "80%", layout: "fit", items: [component], ...others };
  const dialog = KLOR.create<KLORSheet>(xtype, settings);

  const leave = () => {
    if (maskTapHandler) maskTapHandler(dialog);
    else dialog.destroy();
  };
  dialog.on("escape", leave);
  if (hideOnMaskTap) setTimeout(() => dialog.isDestroyed || dialog.on("masktap", leave), SETTLED);

  viewport().add(dialog);
  dialog.show();
  return Object.assign(dialog, { maskTapHandler: leave });
}

KLOR.showDialog = showDialog;
