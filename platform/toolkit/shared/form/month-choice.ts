/*
 * Shows a page of 24 years above the twelve months, so that a calendar can jump to a distant
 * month. `open` makes a new panel for each use, passes its "change" events on to the caller and
 * destroys it once it hides. The chosen year and month and the first year of the page are the
 * state that `#draw` renders from. A tapped year is drawn and reported while the panel stays open;
 * a tapped month is reported and closes it. Arrow and page keys only move the focus or the page,
 * so they report nothing.
 */
import { html, render, type TemplateResult } from "lit-html";
import { DatetimeUtil } from "#lib/datetimeutils";
import { type Defaults, type PanelOptions, texts } from "#toolkit/toolkit";
import { KLORPanel } from "../controls/panels.ts";

export interface MonthChoiceOptions extends PanelOptions {
  value: Date;
}

const COLUMNS = 6;
/** The number of years to choose from, in four rows. Most are in the past: machines get old, but nobody plans far ahead. */
const YEARS = 24;
/**
 * Three full rows, so the given year opens the fourth row, with five later years after it.
 */
const YEARS_BEFORE = 18;

const STEPS: Record<string, number> = { ArrowLeft: -1, ArrowRight: 1, ArrowUp: -COLUMNS, ArrowDown: COLUMNS };
const PAGES: Record<string, number> = { PageUp: -1, PageDown: 1 };

/** The number of months by which a key moves a calendar. */
export function monthsBy({ key, shiftKey }: KeyboardEvent): number {
  // Shift and PageDown give 12, PageUp alone gives -1, and other keys give 0.
  return (PAGES[key] ?? 0) * (shiftKey ? 12 : 1);
}

/**
 * Opens over a calendar and leads to any year and month. Fires "change" (choice, first day) for each year that is tapped, and
 * for a month, which also closes it.
 */
export class MonthChoice extends KLORPanel<MonthChoiceOptions> {
  static override readonly options: Defaults<MonthChoice> = {
    ...KLORPanel.options,
    cls: "klor-month-choice",
    modal: true,
    hideOnMaskTap: true,
  };

  #year = this.__settings.value.getFullYear();
  #month = this.__settings.value.getMonth();
  /**
   * Needs `#year`, so it has to stay below it. For 2024, the page runs from 2006 to 2029.
   */
  #firstYear = this.#year - YEARS_BEFORE;

  /** Opens it over a calendar. `follow` shows the chosen month there, and `leave` returns the focus. */
  static open(over: HTMLElement, value: Date, follow: (month: Date) => void, leave?: () => void): void {
    const choice = MonthChoice.create({ value });
    choice.on("change", (_choice, month: Date) => follow(month));
    choice.on("hide", () => {
      choice.destroy();
      leave?.();
    });
    choice.showBy(over, "tc-tc?");
  }

  override initialize(): void {
    super.initialize();
    this.element.addEventListener("keydown", (event) => this.#press(event), { signal: this.__lifetime });
    this.#draw();
  }

  #draw(): void {
    const years = Array.from({ length: YEARS }, (_, index) => this.#firstYear + index);
    const months = Array.from({ length: 12 }, (_, month) => month);
    // Tab needs one year to land on. Once the page is turned away from the chosen year, that is
    // the first year shown.
    const reachable = years.includes(this.#year) ? this.#year : this.#firstYear;
    const drawYear = (year: number) =>
      drawChoice(String(year), year === this.#year, year === reachable, () => this.#chooseYear(year));
    const drawMonth = (month: number) => {
      const name = DatetimeUtil.getFormattedDatetime(new Date(2000, month), "MMM");
      return drawChoice(name, month === this.#month, month === this.#month, () => this.#chooseMonth(month));
    };
    render(
      html`<div class="klor-month-choice-header">
          ${this.#drawWay("goto-prevmonth", -YEARS)}
          <span aria-live="polite">${this.#span(0)}</span>
          ${this.#drawWay("goto-nextmonth", YEARS)}
        </div>
        <div class="klor-years" role="radiogroup" aria-label=${texts.year}>${years.map(drawYear)}</div>
        <div class="klor-months" role="radiogroup" aria-label=${texts.month}>${months.map(drawMonth)}</div>`,
      this.innerElement,
    );
  }

  #drawWay(name: string, years: number): TemplateResult {
    return html`<button type="button" class=${name} aria-label=${this.#span(years)} @click=${() => this.#turn(years)}></button>`;
  }

  /**
   * The years of the page that lies `distance` years away: from 2006, a distance of -24 gives
   * "1982 – 2005".
   */
  #span(distance: number): string {
    const first = this.#firstYear + distance;
    return `${first} – ${first + YEARS - 1}`;
  }

  #turn(years: number): void {
    this.#firstYear += years;
    this.#draw();
  }

  #chooseYear(year: number): void {
    this.#year = year;
    this.#draw();
    this.#tell();
  }

  /**
   * Reports before hiding, so that `follow` gets the month before `leave` moves the focus and the
   * panel is destroyed.
   */
  #chooseMonth(month: number): void {
    this.#month = month;
    this.#tell();
    this.hide();
  }

  #tell(): void {
    // The first day exists in every month, whereas a 31st would spill over into the next one.
    this.fire("change", this, new Date(this.#year, this.#month, 1));
  }

  #press(event: KeyboardEvent): void {
    const choice = (event.target as HTMLElement).closest<HTMLElement>("[role=radio]");
    const group = choice?.parentElement;
    const years = (PAGES[event.key] ?? 0) * YEARS;
    const step = STEPS[event.key] ?? 0;
    // Other keys keep their usual effect, and so do arrows outside the two groups, such as on the
    // header buttons.
    if (!years && !(step && group)) return;
    event.preventDefault();
    if (years) this.#turn(years);
    if (!choice || !group) return;
    const choices = [...group.children] as HTMLElement[];
    const position = choices.indexOf(choice) + step;
    const isYear = group.matches(".klor-years");
    // Arrows run on across pages of years. From 2006, ArrowLeft gives position -1: the page turns
    // to 1982–2005, and (-1 + 24) % 24 focuses place 23, which is 2005. The buttons collected
    // above stay valid, since lit-html reuses them for the new years. Months don't wrap, so beyond
    // their edge the focus stays.
    if (isYear && !(position in choices)) this.#turn(Math.sign(step) * YEARS);
    (choices[isYear ? (position + YEARS) % YEARS : position] ?? choice).focus();
  }
}

function drawChoice(text: string, isChosen: boolean, isReachable: boolean, choose: () => void): TemplateResult {
  return html`<button
    type="button"
    role="radio"
    aria-checked=${isChosen}
    tabindex=${isReachable ? 0 : -1}
    ?autofocus=${isReachable}
    @click=${choose}
    >${text}</button
  >`;
}
