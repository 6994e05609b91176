/** The places in a document where somebody signs, before and after. */
import { escapeMarkup } from "#lib/utils";
import type { CapturedSignature } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxopdocdeliveryoperations";
import { translateWords } from "#toolkit/core/texts";

export interface SignaturePlace {
  /** The key of the signature, which is also the id of the place. */
  name: string;
  /** Markup. */
  title: string;
  isOptional: boolean;
  height?: unknown;
  width?: unknown;
  /** The name of the function in `KLOR` that a tap calls. */
  onTap: string;
}

const TAP_AREA = "klor-image-signature-div-taptosign";
const SIGNED = "klor-image-signature-div-signed";
/** The attributes that the tap handler reads from the tapped element. */
const READ_BY_TAP = ["signature-name", "imgHeight", "imgWidth"];
const ROW = 'id="image-signature-div" style="display:table-row;"';
/** Lets taps through to the element around it. */
const LINE = '<hr style="pointer-events : none !important;"';

/** The markup of a place, between the marks that let the engine find it. */
export function signaturePlace({ name, title, isOptional, height, width, onTap }: SignaturePlace): string {
  const values = [name, height ? `${height}px` : "96px", width ? `${width}px` : "320px"];
  const optional = isOptional ? `<label style="color:#6b6b6b"> ${translateWords("(optional)")}</label>` : "";
  return [
    "klor-signature-start",
    `<div id="${escapeMarkup(name)}" style="display:table; width:320px; height:96px;">`,
    `<div ${ROW} ${attributes(values)} onclick="KLOR.${onTap}(event);">${tapArea(values)}</div>`,
    `<div ${ROW}>${title}${optional}</div>`,
    "</div>",
    "klor-signature-end",
  ].join("");
}

/** The row below a place that says who signs there. Places that an office has drawn itself have none. */
export function titleRow(place: Element): Element | null {
  return place.querySelector('[id="image-signature-div"]:not([signature-name])');
}

/** Makes buttons of all places on a page, for keys and for screen readers. */
export function openToKeys(page: Element): void {
  for (const row of page.querySelectorAll<HTMLElement>("[onclick][signature-name]")) {
    Object.assign(row, { role: "button", tabIndex: 0 });
    nameRow(row);
    row.addEventListener("keydown", (event) => {
      if (event.key !== "Enter" && event.key !== " ") return;
      event.preventDefault();
      row.click();
    });
  }
}

/** Shows a new signature in its place. Without a signature, the place can be tapped again. */
export function fillPlace(place: Element, signature: CapturedSignature, fileName: string): void {
  const area = place.querySelector(`[id="${TAP_AREA}"], [id="${SIGNED}"]`);
  if (!area) return;
  const row = area.parentElement!;
  const values = READ_BY_TAP.map((name) => area.getAttribute(name) ?? "");
  area.outerHTML = signature.path ? signedArea(attributes(values), signature, fileName) : tapArea(values);
  nameRow(row);
}

/** Says who signs here, and whether they have: "Customer signature (tap to sign)". */
function nameRow(row: HTMLElement): void {
  const state = row.querySelector("img")?.alt ?? row.textContent;
  row.ariaLabel = [row.nextElementSibling?.textContent, state].filter(Boolean).join(" ");
}

function attributes(values: string[]): string {
  return READ_BY_TAP.map((name, index) => `${name}="${escapeMarkup(values[index]!)}"`).join(" ");
}

/** As large as the picture that will replace it, so that the page doesn't move while the next person signs. */
function tapArea(values: string[]): string {
  const read = attributes(values);
  const [, height, width] = values.map(escapeMarkup);
  const size = `height:max(96px, ${height});min-width:${width};`;
  const style = `display:table-cell; vertical-align: bottom; text-align: center;color: #2F70AB;${size}`;
  return `<div id="${TAP_AREA}" style="${style}" ${read}><label ${read}>${translateWords("(tap to sign)")}</label><br>${LINE}></div>`;
}

/** The picture keeps its proportions, however much room the template gives it. */
function signedArea(read: string, { path = "", width, height }: CapturedSignature, fileName: string): string {
  const size = escapeMarkup(`width:${width};height:${height};object-fit:contain;`);
  const picture = `<img alt="${escapeMarkup(translateWords("(signed)"))}" style="${size}" klor-data="${escapeMarkup(fileName)}" src="${escapeMarkup(path)}" ${read}>`;
  const style = "display:table-cell;vertical-align: bottom; color: #a9a9a9;";
  return `<div id="${SIGNED}" style="${style}" ${read}>${picture}<br>${LINE} ${read}></div>`;
}
