import type { Component, ItemSettings } from "#toolkit/toolkit";
import type { FieldGroup } from "../hosts.ts";

/** Places and styles the labels as the configuration or the theme demands. By default they are above their fields. */
export function arrangeLabels(editors: ItemSettings[], group: FieldGroup): void {
  if (!("labelAlignment" in group)) return;
  const { labelAlignment, labelStyle } = group;
  const init = ({ element }: Component) => element.querySelector("label")?.setAttribute("style", labelStyle);
  for (const editor of editors) {
    if (labelAlignment && editor["labelAlign"] === "top") editor["labelAlign"] = labelAlignment;
    if (labelStyle) editor.plugins = [{ init }];
  }
}
