/*
 * Puts a day, a week, a month and a map card into one panel, under a title bar whose buttons
 * choose the card. Building creates the cards first, then follows syncs and the connection, and
 * asks for colours and the page for new events without waiting for the answers. Events are handed
 * to all four cards; taps come back from their carousels and lead to the day card, to a record or
 * to the dialog for other times. Buttons and cards are matched by their position in MODES, so both
 * must keep that order.
 */
import type { Event as BusEvent } from "#lib/api";
import { KLOR, withFallback } from "#lib/utils";
import { announceRefresh, followConnection, syncManager } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import { ConnectionUtil } from "#modules/com.tarvonel.client.dpxconsole/src/utils";
import { CalendarView } from "#modules/com.tarvonel.client.dpxeventdelivery/src/screens";
import { request } from "#modules/com.tarvonel.client.mvc/src/api";
import type { PriorityColors } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import { KLORPanel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { isSameDay, userNow } from "#toolkit/calendar/days";
import type { CalendarEvent, CalendarEventRecord } from "#toolkit/calendar/events/event-record";
import { translate, translateWords, WITHOUT_TAG } from "#toolkit/core/texts";
import { type ButtonSet, byItemId, type Container, define } from "#toolkit/toolkit";
import { CalendarCard, type CardMode } from "./calendar-card.ts";
import { editEvent } from "./edit-dialog.ts";
import { MapCard } from "./map-card.ts";
import { type AskForTimes, Rescheduling } from "./rescheduling.ts";

/** In the order of the cards, and of the buttons that show them. */
const MODES: CardMode[] = ["day", "week", "month", "map"];

const LABELS: Record<CardMode, [tag: string, text: string]> = {
  day: ["IPAD006_TAG232", "Day"],
  week: [WITHOUT_TAG, "Week"],
  month: ["IPAD006_TAG235", "Month"],
  map: [WITHOUT_TAG, "Map"],
};

/** The cards, by mode. */
export type Calendar = Record<CardMode, CalendarCard> & { map: MapCard; cards: KLORPanel };

/** Days, weeks, months and a map of the technician's appointments. */
export class HomeView extends CalendarView {
  /**
   * Undefined until the view is built. Handlers in the title bar can be reached without it and
   * therefore ask with care, while the steps that follow building rely on it.
   */
  __calendar?: Calendar;
  /** The event that was tapped last. */
  __selectedEvent?: CalendarEventRecord;
  /** The page for new events, if there is one. */
  __createProcessId?: string;
  /** The dialog in which an event's times are changed. */
  dialog?: Container;
  readonly __handleEditDialog = editEvent;
  #rescheduling: Rescheduling[] = [];
  readonly #picker = {
    xtype: "klor.buttonset",
    itemId: "periodButtons",
    cls: "x-button-set dpxevent-nav-selector",
    pressedIndices: [0],
    items: MODES.map((mode) => ({
      text: translate(...LABELS[mode]),
      cls: "dpxevent-nav-selector-button",
      // Passes the mode and not the index, so the handler itself looks up which button and card
      // belong together.
      handler: () => this.__handleDatePickerTap(mode),
    })),
  };

  protected override updateOptions(): void {
    this.buildConsoleHeader();
  }

  /**
   * The title bar belongs to this view's state in the history, and comes back with it. Returns the buttons that choose a card.
   */
  buildConsoleHeader(createProcessId = this.__createProcessId): ButtonSet | undefined {
    // The button for new events is disabled as long as no process id is known. Its handler keeps
    // the id given here, so a changed id needs a newly built title bar.
    this.setViewInfo({
      backText: translate("DPXSEARCH.TAG0012", "Calendar"),
      leftItem: {
        xtype: "klor.button",
        itemId: "todayButton",
        text: translate("IPAD006_TAG215", "Today"),
        handler: () => this.__handleTodayTap(),
      },
      centerItem: this.#picker,
      rightItem: {
        xtype: "klor.button",
        itemId: "newEventButton",
        text: translate("IPAD006_TAG238", "+ New"),
        disabled: !createProcessId,
        handler: () => this.__handleNewEventTap(createProcessId),
      },
    });
    // Looks the buttons up after the title bar is set, and gives undefined if there are none under
    // this id.
    return byItemId("periodButtons")[0] as ButtonSet | undefined;
  }

  restoreConsoleHeader(): void {
    this.buildConsoleHeader();
  }

  protected override __build(): void {
    // Must come first: the connection's callback below reads the cards without checking that they
    // exist.
    this.__buildCalendarCarousels();
    this.bind(syncManager(), "SYNC_COMPLETED_IMPL", this.__onSyncCompleted, this);
    followConnection(this, (isConnected) => {
      const { map } = this.__calendar!;
      // A map that is not on screen needs nothing here, since choosing its card draws and loads it
      // anyway.
      if (isConnected && this.#isShown(map)) this.#drawMap(map);
    });
    void this.#readSettings();
  }

  protected override __fill(events: CalendarEvent[]): void {
    for (const mode of MODES) this.__calendar![mode].fill(events);
  }

  async #readSettings(): Promise<void> {
    // Both requests run at once, and each has its own fallback, so a failure of one doesn't lose
    // the answer to the other.
    const [process, colors] = await Promise.all([
      withFallback(request(this.deliveryEngine, "DPXEVENTDELIVERY.GET_FIRST_EVENT_PROCESS"), () => null),
      withFallback(request(this.deliveryEngine, "DPXEVENTDELIVERY.GET_PRIORITY_COLORS"), (): PriorityColors => ({})),
    ]);
    // The view may have been destroyed while the requests were under way; its element and title
    // bar must not be touched then.
    if (this.isDestroyed) return;
    for (const [priority, color] of Object.entries(colors ?? {})) {
      // These properties are read by the rules in priority-colors.ts. A null removes the property,
      // so that the usual colour applies again.
      this.element.style.setProperty(`--priority-${priority}`, color ?? null);
    }
    // A failed request gives null and keeps the id known so far. An answer without any process
    // gives undefined, which disables the button for new events.
    const processId = process ? process.data[0]?.process_unique_id : this.__createProcessId;
    // Without a change the title bar is left alone, as building it again would replace its
    // buttons.
    if (processId === this.__createProcessId) return;
    this.__createProcessId = processId;
    this.buildConsoleHeader();
  }

  /** The office may have changed the colours, or whether new events are allowed. */
  override __handleSyncCompleteEvent(): void {
    super.__handleSyncCompleteEvent();
    if (syncManager().getSyncType() === "CONFIG") void this.#readSettings();
  }

  __buildCalendarCarousels(): void {
    // Shared by all four cards, so a weekday chosen on one of them moves them all and brings up
    // the day.
    const options = { onWeekDay: (day: Date) => this.#showDay(day) };
    const create = (mode: CardMode) => new CalendarCard(mode, options);
    // The order must be that of MODES, because a card is made active by its index there.
    const [day, week, month, map] = [create("day"), create("week"), create("month"), new MapCard(options)];
    const cards = KLORPanel.create({
      cls: "dpxevent-calendar",
      layout: { type: "card", animation: "fade" },
      width: "100%",
      flex: 1,
      items: [day, week, month, map].map(({ container }) => container),
    });
    this.__calendar = { day, week, month, map, cards };
    this.__bindCalendarCarouselEvents(this.__calendar);
    this.add(cards);
    // Loads the map ahead of its first use if the container has named a map service. Otherwise
    // loading is first tried when the map is chosen, and the card then says why there is none.
    if (globalThis.mapScript) void this.__loadMap();
  }

  __getMap(): MapCard | undefined {
    return this.__calendar?.map;
  }

  /** Fails without a connection. */
  async checkConnectivity(delay?: number): Promise<void> {
    if ((await ConnectionUtil.checkConnectivity(delay)) !== "true") throw new Error("There is no connection");
  }

  async __loadMap(): Promise<void> {
    await this.__getMap()?.load();
  }

  __bindCalendarCarouselEvents({ day, week, month, map }: Calendar): void {
    // Moving through the days takes the other cards along. If the day's date changes while another
    // card is on screen, the others stay where they are.
    day.carousel.on("datechange", () => {
      if (this.#isShown(day)) for (const card of [week, month, map]) card.goTo(day.carousel.getCurrentDate(), false);
    });
    month.carousel.on("selectionmade", (_view, date: Date) => this.#showDay(date));
    // A tap on an event in the month doesn't open it but leads to the day on which it starts.
    month.carousel.on("eventtap", (event: CalendarEventRecord) => this.#showDay(event.get("start") as Date));
    for (const { carousel } of [day, week]) {
      // Hands the tap on as well, since it decides between the dialog and the record. The map
      // gives none, so a tap there leads to the record.
      carousel.on("eventtap", (event: CalendarEventRecord, tap: Event) => void this.#answerTap(event, tap));
    }
    map.carousel.on("eventtap", (event: CalendarEventRecord) => void this.#answerTap(event));
    // Puts this view in front of whatever a Rescheduling asks, so that it needs to know only its
    // carousel.
    const ask: AskForTimes = (...question) => this.__handleEditDialog(this, ...question);
    this.#rescheduling = [day, week].map(({ carousel }) => new Rescheduling(carousel, ask));
  }

  /**
   * The grid of hours or days: arrow keys scroll it and lead to the next period, and the tab key leads on to an appointment.
   */
  override get __keyboardBeginning(): HTMLElement | undefined {
    const cards = MODES.map((mode) => this.__calendar?.[mode]);
    // Gives undefined before the cards exist. The carousel is asked for its view each time, not
    // once, as its current view can change.
    return cards.find((card) => card && this.#isShown(card))?.carousel.view.innerElement;
  }

  #isShown(card: CalendarCard): boolean {
    return this.__calendar?.cards.getActiveItem() === card.container;
  }

  #showDay(date: Date): void {
    // All cards, including hidden ones, are moved first, so the day card is already on the date
    // when it appears.
    for (const mode of MODES) this.__calendar![mode].goTo(date, false);
    this.__handleDatePickerTap("day");
  }

  /** Any other mode means the day. */
  __handleDatePickerTap(given: CardMode): void {
    // An unknown mode has the index -1, which becomes 0, the day.
    const index = Math.max(MODES.indexOf(given), 0);
    const mode = MODES[index]!;
    // Remembered in the picker's settings too, so that a title bar built again later shows the
    // same button pressed.
    this.#picker.pressedIndices = [index];
    (byItemId("periodButtons")[0] as ButtonSet | undefined)?.setPressedIndices([index]);
    const card = this.__calendar?.[mode];
    // Also done for a card that is already on screen, so a second tap on its button is not without
    // effect; only the switch below is skipped.
    card?.arrive();
    if (!card || this.#isShown(card)) return;
    // Must happen before the map is drawn, since a MapCard offers no map to draw on while its
    // container is hidden.
    this.__calendar!.cards.setActiveItem(index);
    if (mode === "map") this.#drawMap(card);
  }

  #drawMap({ carousel }: CalendarCard): void {
    // If the map doesn't exist yet, this draws nothing on it; the card draws its events again once
    // loading has created the map.
    carousel.refreshEvents();
    void this.__loadMap();
  }

  __handleTodayTap(): void {
    for (const mode of MODES) this.#showToday(this.__calendar?.[mode]);
  }

  protected override __keepUp(before: Date): void {
    for (const mode of MODES) {
      const card = this.__calendar![mode];
      // Only cards that still show the given date are moved, so whoever has gone to another week
      // or month keeps it.
      if (!card.isShowing(before)) continue;
      // On the same day it is enough to bring the hour into view. If the date has passed since,
      // the card goes on to the new day.
      if (isSameDay(before, userNow())) card.showHour();
      else this.#showToday(card);
    }
  }

  #showToday(card?: CalendarCard): void {
    // Only the card on screen gets true as the second argument. Without a card nothing is
    // evaluated, so the Today button does no harm before building.
    card?.goTo(userNow(), this.#isShown(card));
  }

  __handleNewEventTap(_processId?: string): void {
    // Taken from the day card, whichever card is on screen.
    const currentCalenderDateAndTime = this.__calendar?.day.getDate();
    this.changeConsoleApp({
      app: "dpxeventdelivery",
      view: "createevent",
      options: { KLOR_recordId: "", KLOR_recordName: "", currentCalenderDateAndTime },
    });
  }

  #answerTap(event: CalendarEventRecord, tap?: Event): Promise<void> {
    return this.__answerTap(() => {
      this.__selectedEvent = event;
      // Only some taps on a day or week mean other times; Rescheduling decides which. The event is
      // remembered before either way is taken.
      if (tap && Rescheduling.isMeantBy(tap)) return this.__handleEditDialog(this, event);
      return this.__showRecord(event.raw as unknown as CalendarEvent);
    });
  }

  override deselectEvents(): void {
    for (const mode of MODES) this.__calendar![mode].carousel.view.deselectEventBars();
  }

  __onSyncCompleted({ data }: BusEvent<{ syncType?: string }>): void {
    const isDataSync = data?.syncType === "DATA"; // so every data sync is called once it is over
    if (isDataSync) announceRefresh(translateWords("Refreshing view"), () => this.__isCurrent);
  }

  /** Offers to leave the application if there is no view to go back to. */
  override handleHardwareBack(): boolean {
    const isFirst = !KLOR.getClient().getServiceInstance("com.tarvonel.client.statemanager")!.getPriorState();
    if (isFirst) void this.__application.getRoot()!.showExitDialog();
    return isFirst;
  }

  override destroy(): void {
    KLOR.getLoggingService().getLogger("dpxevent-ui").warning("DESTROY DayView");
    // The Rescheduling helpers go before the cards whose carousels they use. Cards are asked for
    // with care, as the view may be destroyed before it was built.
    for (const part of [...this.#rescheduling, ...MODES.map((mode) => this.__calendar?.[mode])]) part?.destroy();
    super.destroy();
  }
}

define("com.tarvonel.client.dpxeventdelivery.ui.largemodern.homeview.HomeView", "dpx.event.day", HomeView);
