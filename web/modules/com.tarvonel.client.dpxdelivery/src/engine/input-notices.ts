/** What the technician is told about input that was never saved, or that the page has no place for. */
import { DatetimeUtil } from "#lib/datetimeutils";
import { escapeMarkup, KLOR } from "#lib/utils";
import type { MessageOptions } from "#modules/com.tarvonel.client.dpxconsole/src/impl/messages";
import { translatePageWords } from "#toolkit/core/texts";
import type { DPXPageMetaModel } from "./page-meta-model.ts";
import type { LostInput } from "./resume-input.ts";
import { textsIn, type UnsavedInput } from "./unsaved-input.ts";

/** How long a technician remembers what they were typing when the power went, in milliseconds. */
const REMEMBERED = 12 * 60 * 60 * 1000;

/** For a page that shows such input again, except for what was lost. */
export function noticesOfOldInput(page: DPXPageMetaModel, lost: LostInput, writtenAt?: string): MessageOptions[] {
  return [
    ...noticeOfAge(writtenAt),
    ...noticeOfLostLines(page, lost.sections),
    ...noticeOfLostTexts(lost.texts),
    ...noticeOfLostNumbers(lost.numbers),
  ];
}

/** Days later, nobody remembers the input. Without a notice, a new record would look as if the office had filled it in. */
function noticeOfAge(writtenAt?: string): MessageOptions[] {
  const isOld = writtenAt && Date.now() - DatetimeUtil.parseGMTDate(writtenAt).getTime() > REMEMBERED;
  if (!isOld) return [];
  const text = translatePageWords("You typed something here on {{time}} and never saved it. It is still on this page.");
  const time = DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(writtenAt));
  return notice("INFO", KLOR.string.substitute(text, { time }));
}

function noticeOfLostLines(page: DPXPageMetaModel, incomplete: string[]): MessageOptions[] {
  if (incomplete.length === 0) return [];
  const shortened = page.lineSections.filter(({ layoutId }) => incomplete.includes(layoutId));
  const sections = quoted(shortened.map(({ title }) => title));
  const text = translatePageWords(
    "You changed a line in {{sections}} and never saved it. The line has been deleted since, and your change with it.",
  );
  return notice("WARN", KLOR.string.substitute(text, { sections }));
}

export function noticeOfLostTexts(texts: string[]): MessageOptions[] {
  if (texts.length === 0) return [];
  const text = translatePageWords(
    "The office has taken away or shortened the fields in which you had typed this: {{texts}}",
  );
  return notice("WARN", KLOR.string.substitute(text, { texts: quoted(texts) }));
}

function noticeOfLostNumbers(numbers: string[]): MessageOptions[] {
  if (numbers.length === 0) return [];
  const text = translatePageWords("What you had typed doesn't fit in these fields for numbers. Please enter it again:");
  return notice("WARN", [text, ...numbers.map(escapeMarkup)].join("<br>"));
}

/** For a page that can't be opened for the record any more: the technician can at least write the input down elsewhere. */
export function textOfUnsavedInput(input?: UnsavedInput): string[] {
  const texts = input ? textsIn(input) : [];
  const text = translatePageWords("You had typed this here and never saved it: {{texts}}");
  return texts.length > 0 ? [KLOR.string.substitute(text, { texts: quoted(texts) })] : [];
}

function notice(type: MessageOptions["type"], text: string): MessageOptions[] {
  return [{ type, text, buttons: ["OK"] }];
}

/** The texts as markup, each in quotation marks. */
export function quoted(texts: string[]): string {
  const quotation = translatePageWords('"{{text}}"');
  return texts.map((each) => KLOR.string.substitute(quotation, { text: escapeMarkup(each) })).join(", ");
}
