import type { Component } from "#toolkit/toolkit";
import type { TransactionView } from "../transaction-view.ts";

/** Calls when the view is on screen again, be it after another view or after a dialog, as long as the component lives. */
export function whenBack(component: Component, view: TransactionView, call: (view: TransactionView) => void): void {
  const listen = () => call(view);
  for (const event of ["show", "klor-unmasked"]) {
    view.on(event, listen, undefined, { order: "after" });
    component.on("destroy", () => view.un(event, listen));
  }
}
