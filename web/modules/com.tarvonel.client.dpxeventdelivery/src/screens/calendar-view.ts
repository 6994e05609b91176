import { Deferred, escapeMarkup, KLOR, type Outcome, succeeds, withFallback } from "#lib/utils";
import { type RestoreData, syncManager, View } from "#modules/com.tarvonel.client.dpxconsole/src/screens";
import type { DeliveryEngineImpl } from "#modules/com.tarvonel.client.dpxeventdelivery/src/engine";
import type { EventFailure } from "#modules/com.tarvonel.client.offline.sal.model/src/dpxeventdeliveryoperations";
import { userNow } from "#toolkit/calendar/days";
import type { CalendarEvent } from "#toolkit/calendar/events/event-record";
import { translateWords } from "#toolkit/core/texts";
import { getCalendarData } from "./calendar-data.ts";
import { whileUnattended } from "./unattended.ts";

const { timeZone } = new Intl.DateTimeFormat().resolvedOptions();
/** The time zone in which all screens write times until the page is reloaded. Undefined if the device can't name it. */
const ZONE = timeZone === "Etc/Unknown" ? undefined : timeZone;

/** The technician's appointments, which are the first thing that they see in the morning. */
export abstract class CalendarView extends View {
  /** What was opened from here. Whatever it was, it may have changed an event. */
  __state: "" | "show" | "edit" | "create" = "";
  /** Whether a tap is being handled. Others are then ignored. */
  __editTapped = false;
  #isBuilt = false;
  #today = userNow();

  /** Creates the calendars, once. */
  protected abstract __build(): void;
  protected abstract __fill(events: CalendarEvent[]): void;
  /** Moves calendars that show the day of `before` to the present time. */
  protected abstract __keepUp(before: Date): void;
  /** Removes the mark from the event that was tapped. */
  protected abstract deselectEvents(): void;

  override get deliveryEngine(): DeliveryEngineImpl {
    return this.getDeliveryEngine() as DeliveryEngineImpl;
  }

  /** Runs each time the engine has read the appointments. */
  override ready(): void {
    if (!this.#isBuilt) this.#start();
    this.__fill(getCalendarData(this.deliveryEngine.getDataModel()));
  }

  #start(): void {
    this.#isBuilt = true;
    this.__build();
    this.bind(syncManager(), "SYNC_STOPPED", this.__handleSyncCompleteEvent, this);
    whileUnattended(() => this.#keepUp(), this.__lifetime);
  }

  /**
   * Keeps an unattended device up to date: in the morning it shows the new day, and later the present hour. A calendar that
   * shows another day stays there. In another time zone the page is reloaded, so that all times follow the clock there.
   */
  #keepUp(): void {
    if (isClockAnother() && mayInterrupt()) KLOR.reloadPage();
    const before = this.#today;
    this.#today = userNow();
    this.__keepUp(before);
  }

  /** Ignores taps while an earlier one is being handled. */
  protected async __answerTap(answer: () => PromiseLike<void>): Promise<void> {
    if (this.__editTapped) return;
    this.__editTapped = true;
    try {
      await answer();
    } finally {
      this.__editTapped = false;
    }
  }

  /**
   * Opens the record that the event is for, or else the event itself: that also says where to go, even if the record isn't on
   * the device. The code that opens records tells the technician of failures.
   */
  __showRecord(event: Pick<CalendarEvent, "what_id" | "event_id">): Outcome<void> {
    return Deferred.of(this.#open(event)).promise();
  }

  async #open({ what_id, event_id }: Pick<CalendarEvent, "what_id" | "event_id">): Promise<void> {
    this.__state = "show";
    const opener = KLOR.getClient().getServiceInstance("com.tarvonel.client.dpxsearch.platformspecifics");
    for (const key of [what_id, event_id]) {
      if (key && (await succeeds(opener!.showRecord({ key })))) break;
    }
    if (!this.isDestroyed) this.deselectEvents();
  }

  /** Waits for a change of an event. Whether or not it succeeds, the calendar then shows what is stored. */
  async __showOutcome(change: Outcome<Partial<EventFailure> | undefined>): Promise<void> {
    this.blockApplication();
    const failure = await withFallback(change, (reason) => ({ error: String(reason) }));
    if (failure?.error) {
      const text = escapeMarkup(translateWords(failure.error));
      this.__application.showMessage({ type: "ERROR", text, buttons: ["OK"] });
    }
    if (this.isDestroyed) return;
    this.onUpdateDateCompleted();
    this.unblockApplication();
  }

  // When the appointments may have changed

  /** Reads them again; `ready` runs afterwards. */
  onUpdateDateCompleted(): void {
    void this.deliveryEngine.refreshData();
  }

  onDeleteDataCompleted(): void {
    this.onUpdateDateCompleted();
  }

  override onShow(): void {
    if (this.__state) this.onUpdateDateCompleted();
    this.__state = "";
  }

  override restore(response?: RestoreData): void {
    const left = response?.data as { refreshEvents?: boolean } | undefined;
    if (left?.refreshEvents) this.onUpdateDateCompleted();
  }

  __handleSyncCompleteEvent(): void {
    const type = syncManager().getSyncType();
    if (type !== "CONFIG" && type !== "LOCATION") this.onUpdateDateCompleted();
  }
}

/**
 * Whether the device is in a time zone with another clock. Most borders don't change the clock, and then the page needn't be
 * reloaded.
 */
function isClockAnother(): boolean {
  const now = new Date();
  return now.toLocaleString("en") !== now.toLocaleString("en", { timeZone: ZONE });
}

/** Whether the page can be reloaded without losing anything. */
function mayInterrupt(): boolean {
  return !syncManager().getIsRunning() && dispatchEvent(new Event("interrupt", { cancelable: true }));
}
