import { html, type TemplateResult } from "lit-html";
import { KLOR } from "#lib/utils";
import type { Pair } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { Model } from "#toolkit/toolkit";

type Shown = string | TemplateResult;

/** The name of another record, as a link if the device has that record. */
export function recordLink(value: unknown, line: Model, fieldName: string): Shown {
  const { key, isNameSyncData } = (line.get(`${fieldName}__key`) ?? {}) as Partial<Pair>;
  const name = String(value ?? "");
  if (!name || !key || isNameSyncData) return name;
  const open = (event: Event) => {
    event.preventDefault();
    event.stopPropagation();
    const opener = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxevent.platformspecifics");
    opener?.showRecord({ key: String(key) });
  };
  return html`<a href="#" @click=${open}>${name}</a>`;
}

/** A link to a web address. Other texts don't become links, since they could contain a script. */
export function webLink(value: unknown): Shown {
  const address = String(value ?? "").trim();
  const scheme = /^([a-z][a-z\d+.-]*):(?!\d)/i.exec(address)?.[1]?.toLowerCase();
  if (!address || (scheme && scheme !== "http" && scheme !== "https")) return address;
  const target = scheme ? address : `https://${address}`;
  const stay = (event: Event) => event.stopPropagation();
  return html`<a href=${target} target="_blank" rel="noopener" @click=${stay}>${address}</a>`;
}
