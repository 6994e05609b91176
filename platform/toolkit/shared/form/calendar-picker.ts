import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { translateWords } from "#toolkit/core/texts";
import { type Component, type Defaults, type SliderField, texts } from "#toolkit/toolkit";
import { KLORButton } from "../controls/buttons.ts";
import { KLORHorizPanel, KLORLabel, KLORPanel, KLORVertPanel } from "../controls/panels.ts";
import { KLORCalendarPanel } from "./calendar.ts";
import { MomentPicker } from "./moment-picker.ts";
import { KLORPaddedNumberField, KLORSliderField, type PaddedNumberOptions } from "./small-fields.ts";

const INVALID = "Hours/minutes field is invalid, please ensure values are populated.";
const LAST_QUARTER = 23 * 60 + 45;

/** A month calendar, and below it the time as numbers and as a slider. Done fires "change" (picker, date). */
export class KLORDateTimePicker extends MomentPicker {
  static override readonly options: Defaults<KLORDateTimePicker> = {
    ...MomentPicker.options,
    cls: "x-picker klor-date-picker",
  };

  #calendar?: KLORCalendarPanel;
  #title?: KLORLabel;
  #hours?: KLORPaddedNumberField;
  #minutes?: KLORPaddedNumberField;
  #amPm?: KLORButton;
  #slider?: SliderField;
  #date?: Component;
  #time?: Component;
  /** The time that was chosen, even if the clock skips it on the chosen day. */
  #chosen = { hours: 0, minutes: 0 };

  protected override __take(value: unknown): void {
    super.__take(value);
    this.#chosen = { hours: this.__local.getHours(), minutes: this.__local.getMinutes() };
  }

  override initialize(): void {
    this.__take(this.__settings.value);
    this.add(this.getDateOnly() ? [this.getDateComponent(), this.getCalendarLabel()] : this.getTimeComponent());
    super.initialize();
    this.__showTime();
  }

  protected __showTime(): void {
    this.#calendar?.setValue(this.__local);
    this.#showClock();
  }

  /**
   * Shows the time, without events from its fields. The calendar is not drawn again, since the tap that ends the typing may be
   * meant for one of its days.
   */
  #showClock(): void {
    const [hours, minutes] = [this.__local.getHours(), this.__local.getMinutes()];
    this.#title?.setText(this.__formatDateForDayTitle(this.__local));
    this.#slider?.quietly(() => this.#slider!.setValue(hours * 60 + minutes));
    this.#hours?.quietly(() => this.#hours!.setValue(this.__is24Hours ? hours : hours % 12 || 12));
    this.#minutes?.quietly(() => this.#minutes!.setValue(minutes));
    if (!this.__is24Hours) this.#amPm?.setText(DatetimeUtil.getFormattedDatetime(this.__local, "A"));
  }

  #setTime(hours: number, minutes: number): void {
    this.#chosen = { hours, minutes };
    this.__local.setHours(hours, minutes);
    this.#showClock();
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
    const calendar = KLORCalendarPanel.create({ value: this.__local });
    calendar.on("change", (_calendar, _previous, day: Date) => {
      this.__local.setFullYear(day.getFullYear(), day.getMonth(), day.getDate());
      this.#setTime(this.#chosen.hours, this.#chosen.minutes);
    });
    return calendar;
  }

  getCalendarLabel(): KLORLabel {
    const cls = `klor-datetime-selected-date-label${this.getDateOnly() ? "-no-time" : ""}`;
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
    const [minValue, maxValue] = this.__is24Hours ? [0, 23] : [1, 12];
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
    field.__input.ariaLabel = name;
    field.on("change", () => this.#takeTyped(field));
    return field;
  }

  get #isTimeInvalid(): boolean {
    return !this.getDateOnly() && (this.getHoursField().getIsInvalid() || this.getMinutesField().getIsInvalid());
  }

  /** Takes a number that was typed. The time doesn't change until the other field has a number, too. */
  #takeTyped(field: KLORPaddedNumberField): void {
    if (field.getIsInvalid()) return;
    const typed = Number(field.getValue());
    if (field === this.#minutes) this.#chosen.minutes = typed;
    else this.#chosen.hours = this.__is24Hours ? typed : (typed % 12) + (this.#chosen.hours >= 12 ? 12 : 0);
    if (!this.#isTimeInvalid) this.#setTime(this.#chosen.hours, this.#chosen.minutes);
  }

  getAmPmField(): KLORButton {
    this.#amPm ??= KLORButton.create({
      cls: "klor-datetime-picker-ampm-field",
      hidden: this.__is24Hours,
      handler: () => this.#setTime((this.#chosen.hours + 12) % 24, this.#chosen.minutes),
    });
    return this.#amPm;
  }

  getSlider(): SliderField {
    this.#slider ??= this.#createSlider();
    return this.#slider;
  }

  #createSlider(): SliderField {
    const slider = KLORSliderField.create({ maxValue: LAST_QUARTER, increment: 15 });
    slider.inputElement.ariaLabel = `${texts.hours}, ${texts.minutes}`;
    const take = (_slider: unknown, value: number) => this.#setTime(Math.floor(value / 60), value % 60);
    slider.on("drag", take);
    slider.on("change", take);
    return slider;
  }

  override onDoneButtonTap(): void {
    for (const field of [this.#hours, this.#minutes]) field?.blur(); // a tap beside a resting hand doesn't move the focus
    if (this.#isTimeInvalid) KLOR.Msg.alert({ text: translateWords(INVALID) });
    else super.onDoneButtonTap();
  }
}
