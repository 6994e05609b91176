import { DatetimeUtil } from "#lib/datetimeutils";
import { KLORDateTimeField } from "#toolkit/shared/form";

const FORMAT = "YYYY-MM-DDTHH:mm:ss";

/** A date and time by the technician's clock, such as "2024-03-05T14:05:00". */
export class KLORDatetime extends KLORDateTimeField {
  protected override __readDate(value: unknown): Date | undefined {
    if (typeof value !== "string") return super.__readDate(value);
    const text = value.includes("T") ? value.replaceAll("/", "-").replace(/T$/, "T00:00") : "";
    const isRead = DatetimeUtil.isValidDate(DatetimeUtil.parseDate(text));
    return super.__readDate(isRead ? DatetimeUtil.momentOf(text) : undefined);
  }

  override getReadOnlyValue(): string {
    return this.getFormattedValue(); // its values may lack the time, which they need to be read
  }

  override getValue(): unknown {
    const moment = super.getValue();
    return moment ? DatetimeUtil.getFormattedDatetime(DatetimeUtil.convertToTimezone(String(moment)), FORMAT) : "";
  }
}
