import { html, type TemplateResult } from "lit-html";

/** A picture from the device, or `standIn` if the browser can't display its format. */
export function drawPicture(path: string, cls: string, standIn: TemplateResult): TemplateResult {
  return html`<img class="x-picture ${cls}" src=${path} loading="lazy" decoding="async" alt=""
      @load=${noteWhetherDrawn} @error=${noteWhetherDrawn} />${standIn}`;
}

function noteWhetherDrawn({ type, target }: Event): void {
  (target as Element).classList.toggle("x-undrawn", type === "error");
}
