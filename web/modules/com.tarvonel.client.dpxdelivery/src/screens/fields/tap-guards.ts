import type { Component } from "#toolkit/toolkit";
import type { TransactionView } from "../transaction-view.ts";

/** Calls back each time that the view is on screen again, after another view or a dialog, until the component is destroyed. */
export function whenBack(component: Component, view: TransactionView, call: (view: TransactionView) => void): void {
  const listen = () => call(view);
  for (const event of ["show", "klor-unmasked"]) {
    view.on(event, listen, undefined, { order: "after" });
    component.on("destroy", () => view.un(event, listen));
  }
}
