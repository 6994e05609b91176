/*
 * Lets somebody choose a date and, unless dateOnly is set, a time, with this.local as the one
 * current value. The calendar, the typed numbers, the AM/PM button and the slider each write their
 * change into this.local and then call showTime, which brings the other parts into line. The parts
 * are built when first asked for and then kept, so a getter returns the same component at each
 * call. Done goes on to the base class only if the typed hours and minutes are valid.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { type Component, type SliderField, texts } from "#toolkit/toolkit";
import { KLORButton } from "../controls/buttons.ts";
import { KLORHorizPanel, KLORLabel, KLORPanel, KLORVertPanel } from "../controls/panels.ts";
import { translate } from "../translate.ts";
import { KLORCalendarPanel } from "./calendar.ts";
import { MomentPicker, type MomentPickerOptions } from "./moment-picker.ts";
import { KLORPaddedNumberField, KLORSliderField, type PaddedNumberOptions } from "./small-fields.ts";

const INVALID = "Hours/minutes field is invalid, please ensure values are populated.";
const LAST_QUARTER = 23 * 60 + 45;

/** A month calendar, and below it the time as numbers and as a slider. Done fires "change" (picker, date). */
export class KLORDateTimePicker extends MomentPicker {
  static override readonly options: MomentPickerOptions & Record<string, unknown> = {
    cls: "x-picker klor-date-picker",
  };

  /**
   * Undefined until the matching getter is called. With dateOnly the picker itself never asks for
   * the time fields or the slider, which is why showTime reaches the parts through "?.".
   */
  #calendar?: KLORCalendarPanel;
  #title?: KLORLabel;
  #hours?: KLORPaddedNumberField;
  #minutes?: KLORPaddedNumberField;
  #amPm?: KLORButton;
  #slider?: SliderField;
  #date?: Component;
  #time?: Component;

  protected override initialize(): void {
    this.take(this.settings.value);
    this.add(this.dateOnly ? [this.getDateComponent(), this.getCalendarLabel()] : this.getTimeComponent());
    super.initialize();
    // Has to follow the adding of the parts, since showTime skips those that don't exist yet.
    this.showTime();
  }

  /** Brings all parts to the time, without their telling it back. */
  protected showTime(): void {
    const [hours, minutes] = [this.local.getHours(), this.local.getMinutes()];
    this.#title?.setText(this.__formatDateForDayTitle(this.local));
    this.#calendar?.setValue(this.local);
    this.#slider?.quietly(() => this.#slider!.setValue(hours * 60 + minutes));
    // On a 12-hour clock 0 and 12 both leave the remainder 0 and are shown as 12, while 15 is
    // shown as 3.
    this.#hours?.quietly(() => this.#hours!.setValue(this.is24Hours ? hours : hours % 12 || 12));
    this.#minutes?.quietly(() => this.#minutes!.setValue(minutes));
    if (!this.is24Hours) this.#amPm?.setText(DatetimeUtil.getFormattedDatetime(this.local, "A"));
  }

  #setTime(hours: number, minutes: number): void {
    this.local.setHours(hours, minutes);
    this.showTime();
  }

  getDateComponent(): Component {
    this.#date ??= KLORPanel.create({ layout: "vbox", items: [this.getCalendarComponent()] });
    return this.#date;
  }

  getCalendarComponent(): KLORCalendarPanel {
    this.#calendar ??= this.#createCalendar();
    return this.#calendar;
  }

  #createCalendar(): KLORCalendarPanel {
    const calendar = KLORCalendarPanel.create({ value: this.local });
    calendar.on("change", (_calendar, _previous, day: Date) => {
      // Sets year, month and day in one call and keeps the time. One after the other, going from
      // January 31 to a day in February would pass through February 31 and end up in March.
      this.local.setFullYear(day.getFullYear(), day.getMonth(), day.getDate());
      this.showTime();
    });
    return calendar;
  }

  getCalendarLabel(): KLORLabel {
    const cls = `klor-datetime-selected-date-label${this.dateOnly ? "-no-time" : ""}`;
    this.#title ??= KLORLabel.create({ cls });
    return this.#title;
  }

  /** "Feb 1, 2010", or the long date of another language. */
  __formatDateForDayTitle(date: Date): string {
    return DatetimeUtil.getFormattedDatetime(date, DatetimeUtil.getLocale() === "en" ? "MMM D, YYYY" : "LL");
  }

  getTimeComponent(): Component {
    this.#time ??= KLORVertPanel.create({
      halign: "full",
      items: [
        this.getDateComponent(),
        KLORHorizPanel.create({
          cls: "klor-datetime-time-row",
          halign: "center",
          valign: "center",
          items: [
            this.getCalendarLabel(),
            this.getHoursField(),
            KLORLabel.create({ text: ":" }),
            this.getMinutesField(),
            this.getAmPmField(),
          ],
        }),
        this.getSlider(),
      ],
    });
    return this.#time;
  }

  getHoursField(): KLORPaddedNumberField {
    // The 12-hour range begins at 1 because showTime writes midnight and noon as 12.
    const [minValue, maxValue] = this.is24Hours ? [0, 23] : [1, 12];
    this.#hours ??= this.#numberField(
      { cls: "klor-datetime-picker-hours-field", zeroPadding: 1, minValue, maxValue },
      texts.hours,
    );
    return this.#hours;
  }

  getMinutesField(): KLORPaddedNumberField {
    this.#minutes ??= this.#numberField(
      { cls: "klor-datetime-picker-minutes-field", minValue: 0, maxValue: 59 },
      texts.minutes,
    );
    return this.#minutes;
  }

  #numberField(settings: PaddedNumberOptions, name: string): KLORPaddedNumberField {
    const field = KLORPaddedNumberField.create(settings);
    field.input.ariaLabel = name;
    field.on("change", () => this.#takeTyped());
    return field;
  }

  get #isTimeInvalid(): boolean {
    // Asking dateOnly first matters: the getters would otherwise create fields that are not on the
    // screen.
    return !this.dateOnly && (this.getHoursField().getIsInvalid() || this.getMinutesField().getIsInvalid());
  }

  #takeTyped(): void {
    // While either number is invalid, this.local keeps the last valid time and the other parts
    // stay as they are.
    if (this.#isTimeInvalid) return;
    const hours = Number(this.getHoursField().getValue());
    const isAfternoon = this.local.getHours() >= 12;
    // A typed 12-hour number stays in the half of the day that this.local is in: in the afternoon
    // 3 becomes 15 and 12 stays 12, in the morning 12 becomes 0.
    this.#setTime(
      this.is24Hours ? hours : (hours % 12) + (isAfternoon ? 12 : 0),
      Number(this.getMinutesField().getValue()),
    );
  }

  getAmPmField(): KLORButton {
    this.#amPm ??= KLORButton.create({
      cls: "klor-datetime-picker-ampm-field",
      hidden: this.is24Hours,
      // Moves the time by half a day, 9 to 21 and 21 to 9. Without the remainder setHours would
      // get 33 and roll over to the next day.
      handler: () => this.#setTime((this.local.getHours() + 12) % 24, this.local.getMinutes()),
    });
    return this.#amPm;
  }

  getSlider(): SliderField {
    this.#slider ??= this.#createSlider();
    return this.#slider;
  }

  #createSlider(): SliderField {
    // Counts minutes since midnight in quarters of an hour, up to 1425, which is 23:45.
    const slider = KLORSliderField.create({ maxValue: LAST_QUARTER, increment: 15 });
    slider.inputElement.ariaLabel = `${texts.hours}, ${texts.minutes}`;
    // Splits the minutes again: 615 gives 10 hours and 15 minutes.
    const take = (_slider: unknown, value: number) => this.#setTime(Math.floor(value / 60), value % 60);
    slider.on("drag", take);
    slider.on("change", take);
    return slider;
  }

  override onDoneButtonTap(): void {
    for (const field of [this.#hours, this.#minutes]) field?.blur(); // a tap beside a resting hand leaves the keyboard there
    if (this.#isTimeInvalid) KLOR.Msg.alert({ text: translate("TODO", INVALID) });
    else super.onDoneButtonTap();
  }
}
