import { escapeMarkup, KLOR } from "#lib/utils";
import { translateWords } from "#toolkit/core/texts";

/** Names the signatures that a document still needs, and leads to the first of their places. */
export function leadToMissing(places: readonly HTMLElement[], titleOf: (place: Element) => string): void {
  const names = places.map((place) => escapeMarkup(titleOf(place).trim())).filter(Boolean);
  const text = names.length > 0 ? "Still missing: {{names}}" : "A signature is still missing.";
  const endNotice = KLOR.Msg.toast({ text: translateWords(text, { names: names.join(", ") }) });
  if (!places[0]) return;
  const button = leadTo(places[0]);
  button.addEventListener("blur", endNotice, { once: true }); // somebody is signing
}

/**
 * Scrolls so that the place is at the top, where it also stays when the device's keyboard closes. Marks it by the focus, even
 * for those who have tapped with a finger.
 */
function leadTo(place: HTMLElement): HTMLElement {
  for (let part = place.closest("details"); part; part = part.parentElement!.closest("details")) part.open = true;
  place.scrollIntoView();
  const button = place.querySelector<HTMLElement>("[onclick]") ?? place;
  if (button.tabIndex < 0) button.tabIndex = -1; // an office's own place may not take the focus otherwise
  button.focus({ preventScroll: true, focusVisible: true });
  return button;
}
