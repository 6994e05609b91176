/*
 * Lets the user pick a day and, unless only a date is wanted, a time. The single state is the date
 * `local`: the calendar, the number fields, the AM/PM button and the slider each write their
 * change into it and then call `showTime`, which brings the other parts in line. The parts are
 * created on first request and kept, so the getters can be called in any order and return the same
 * component each time.
 */
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR } from "#lib/utils";
import { type Component, define, type SliderField, texts } from "#toolkit/toolkit";
import type { KLORButton } from "#toolkit/touch/controls/buttons";
import { type KLORLabel, KLORPanel } from "#toolkit/touch/controls/panels";
import { MomentPicker, type MomentPickerOptions } from "#toolkit/touch/form/moment-picker";
import type { KLORPaddedNumberField, PaddedNumberOptions } from "#toolkit/touch/form/small-fields";
import { translate } from "#toolkit/touch/translate";
import type { KLORCalendarPanel } from "./calendar.ts";

const INVALID = "Hours/minutes field is invalid, please ensure values are populated.";
/**
 * Minutes since midnight: 23 * 60 + 45 = 1425, or 23:45, the last step of 15 minutes in a day.
 */
const LAST_QUARTER = 23 * 60 + 45;

/** A month calendar, and below it the time as numbers and as a slider. Done fires "change" (picker, date). */
export class KLORDateTimePicker extends MomentPicker {
  static override readonly options: MomentPickerOptions & Record<string, unknown> = {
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

  /**
   * The value is taken first, because the calendar is created with `local`. The time is shown
   * last, when the parts exist.
   */
  protected override initialize(): void {
    this.take(this.settings.value);
    this.add(this.dateOnly ? [this.getDateComponent(), this.getCalendarLabel()] : this.getTimeComponent());
    super.initialize();
    this.showTime();
  }

  /** Brings all parts to the time, without their telling it back. */
  protected showTime(): void {
    const [hours, minutes] = [this.local.getHours(), this.local.getMinutes()];
    this.#title?.setText(this.__formatDateForDayTitle(this.local));
    this.#calendar?.setValue(this.local);
    this.#quietly(this.#slider, hours * 60 + minutes);
    // On a 12-hour clock 0 becomes 12, 12 stays 12 and 13 becomes 1.
    this.#quietly(this.#hours, this.is24Hours ? hours : hours % 12 || 12);
    this.#quietly(this.#minutes, minutes);
    if (!this.is24Hours) this.#amPm?.setText(DatetimeUtil.getFormattedDatetime(this.local, "A"));
  }

  /**
   * Sets a field with its events suspended. Otherwise its "change" would lead back through
   * `#setTime` to `showTime`, and the slider, which moves in steps of 15, could overwrite a time
   * such as 10:07. A part that has not been created is skipped.
   */
  #quietly(
    field: { suspendEvents(): void; resumeEvents(): void; setValue(value: unknown): void } | undefined,
    value: number,
  ): void {
    field?.suspendEvents();
    field?.setValue(value);
    field?.resumeEvents();
  }

  /**
   * Expects hours from 0 to 23, whatever clock is shown. The day stays as it is.
   */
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
    const calendar = KLOR.create("klor.field.calendar", { value: this.local });
    calendar.on("change", (_calendar, _previous, day: Date) => {
      // Year, month and day are set in one call and the time of day is kept. Set one by one, going
      // from January 31 to February 10 would pass through February 31 and roll over into March.
      this.local.setFullYear(day.getFullYear(), day.getMonth(), day.getDate());
      this.showTime();
    });
    return calendar;
  }

  getCalendarLabel(): KLORLabel {
    const cls = `klor-datetime-selected-date-label${this.dateOnly ? "-no-time" : ""}`;
    this.#title ??= KLOR.create("klor.label", { cls });
    return this.#title;
  }

  /** "Feb 1, 2010", or the long date of another language. */
  __formatDateForDayTitle(date: Date): string {
    return DatetimeUtil.getFormattedDatetime(date, DatetimeUtil.getLocale() === "en" ? "MMM D, YYYY" : "LL");
  }

  /**
   * Contains the date part as well, so with a time this one component is the whole content of the
   * picker.
   */
  getTimeComponent(): Component {
    this.#time ??= KLOR.create("klor.verticalpanel", {
      halign: "full",
      items: [
        this.getDateComponent(),
        KLOR.create("klor.horizontalpanel", {
          cls: "klor-datetime-time-row",
          halign: "center",
          valign: "center",
          items: [
            this.getCalendarLabel(),
            this.getHoursField(),
            KLOR.create("klor.label", { text: ":" }),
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
    // A 12-hour clock has no 0: midnight and noon are both typed as 12.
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
    const field = KLOR.create("klor.field.paddednumber", settings);
    field.input.ariaLabel = name;
    field.on("change", () => this.#takeTyped());
    return field;
  }

  get #isTimeInvalid(): boolean {
    // `dateOnly` is tested first, since the getters would otherwise create number fields that the
    // picker does not show.
    return !this.dateOnly && (this.getHoursField().getIsInvalid() || this.getMinutesField().getIsInvalid());
  }

  /**
   * Takes hours and minutes together, and leaves `local` alone while either is invalid. On a
   * 12-hour clock the half of the day comes from `local`: in the afternoon 3 becomes 15 and 12
   * stays 12, in the morning 12 becomes 0.
   */
  #takeTyped(): void {
    if (this.#isTimeInvalid) return;
    const hours = Number(this.getHoursField().getValue());
    const isAfternoon = this.local.getHours() >= 12;
    this.#setTime(
      this.is24Hours ? hours : (hours % 12) + (isAfternoon ? 12 : 0),
      Number(this.getMinutesField().getValue()),
    );
  }

  getAmPmField(): KLORButton {
    this.#amPm ??= KLOR.create("klor.button", {
      cls: "klor-datetime-picker-ampm-field",
      hidden: this.is24Hours,
      // Moves to the other half of the same day: 15 becomes 3, and 0 becomes 12.
      handler: () => this.#setTime((this.local.getHours() + 12) % 24, this.local.getMinutes()),
    });
    return this.#amPm;
  }

  getSlider(): SliderField {
    this.#slider ??= this.#createSlider();
    return this.#slider;
  }

  #createSlider(): SliderField {
    const slider = KLOR.create("klor.field.slider", { maxValue: LAST_QUARTER, increment: 15 });
    slider.inputElement.ariaLabel = `${texts.hours}, ${texts.minutes}`;
    // A value of 615 gives 10 hours and 15 minutes. Listening to "drag" as well keeps the other
    // parts moving along with the thumb.
    const take = (_slider: unknown, value: number) => this.#setTime(Math.floor(value / 60), value % 60);
    slider.on("drag", take);
    slider.on("change", take);
    return slider;
  }

  /**
   * Invalid input never reached `local`, so finishing now would return the last valid time instead
   * of what the fields show. The alert keeps the picker from finishing.
   */
  override onDoneButtonTap(): void {
    if (this.#isTimeInvalid) KLOR.Msg.alert({ text: translate("TODO", INVALID) });
    else super.onDoneButtonTap();
  }
}

define(
  "com.tarvonel.client.ui.components.modern.controls.form.KLORDateTimePicker",
  "klor.datetimepicker",
  KLORDateTimePicker,
);
