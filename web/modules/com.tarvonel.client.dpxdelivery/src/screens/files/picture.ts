import { html, type TemplateResult } from "lit-html";

/** A picture from the device. Browsers can't draw every kind: then `standIn` shows. */
export function drawPicture(path: string, cls: string, standIn: TemplateResult): TemplateResult {
  return html`<img class="x-picture ${cls}" src=${path} loading="lazy" decoding="async" alt=""
      @load=${noteWhetherDrawn} @error=${noteWhetherDrawn} />${standIn}`;
}

function noteWhetherDrawn({ type, target }: Event): void {
  (target as Element).classList.toggle("x-undrawn", type === "error");
}
