import { BaseObject } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import { KLOR, packageName } from "#lib/utils";
import type { Settings } from "#modules/com.tarvonel.client.dpxdelivery/src/engine";
import type { DPXDeliveryData } from "#modules/com.tarvonel.client.offline.sal.model/src/impl";
import { KLORContainer, KLORLabel } from "#modules/com.tarvonel.client.ui.components.modern/src/controls";
import { translatePageWords } from "#toolkit/core/texts";
import { byId, type Component } from "#toolkit/toolkit";
import { Countdown } from "./countdown.ts";
import { writeRemaining } from "./remaining-time.ts";

export interface ClockSettings {
  /** The id of the page that shows the clock. A page has at most one. */
  rootId: string;
  object_data: DPXDeliveryData;
  object_settings: Settings;
  objectType: string;
}

type Kind = "resolution" | "restoration";

/**
 * Shows how much time is left to solve a customer's problem, and to get the machine running again. The time stops when that is
 * done, or while the clock is paused. Clocks of other modules read other fields, or show the times in another way.
 */
export class SlaClock extends BaseObject {
  __resolutionCustomerBy?: Date;
  __resolutionInternalBy?: Date;
  __restorationCustomerBy?: Date;
  __restorationInternalBy?: Date;
  __actualResolution?: Date;
  __actualRestoration?: Date;
  /** As it is stored: a text. */
  __isClockPaused?: string;
  __clockPausedTime?: Date;
  readonly #record: Record<string, unknown>;

  constructor(private readonly settings: ClockSettings) {
    super();
    this.#record = settings.object_data.getRawValues({ referenceValue: "key" });
    this.readSlaFields();
  }

  readSlaFields(): void {
    this.__resolutionCustomerBy = this.getSLAFieldValue("__Resolution_Customer_By__c");
    this.__resolutionInternalBy = this.getSLAFieldValue("__Resolution_Internal_By__c");
    this.__restorationCustomerBy = this.getSLAFieldValue("__Restoration_Customer_By__c");
    this.__restorationInternalBy = this.getSLAFieldValue("__Restoration_Internal_By__c");
    this.__actualResolution = this.getSLAFieldValue("__Actual_Resolution__c");
    this.__actualRestoration = this.getSLAFieldValue("__Actual_Restoration__c");
    this.__isClockPaused = this.getSLAClockPausedValue("__SLA_Clock_Paused__c");
    this.__clockPausedTime = this.getSLAFieldValue("__SLA_Clock_Pause_Time__c");
  }

  /** A time from the record. The field's name is given without the package's prefix. */
  getSLAFieldValue(fieldName: string): Date | undefined {
    const time = this.getSLAClockPausedValue(fieldName);
    return time ? DatetimeUtil.parseGMTDate(time) : undefined;
  }

  /** Like `getSLAFieldValue`, but returns the stored text. */
  getSLAClockPausedValue(fieldName: string): string | undefined {
    return String(this.#record[packageName(fieldName.replace(/^__/, ""))] ?? "") || undefined;
  }

  /** Returns nothing if the page already shows a clock. */
  createSlaView(): Component | undefined {
    if (byId(this.#idOf("resolution"))) return undefined;
    const heads = ["Status", "Deadline", "Remain"].map((text) => label("dpx-sla-head", translatePageWords(text)));
    const [resolution, restoration] = this.#deadlines;
    const rows = [
      label("dpx-sla-kind", translatePageWords("Resolution")),
      ...this.#show("resolution", resolution, this.__actualResolution),
      label("dpx-sla-kind", translatePageWords("Restoration")),
      ...this.#show("restoration", restoration, this.__actualRestoration),
    ];
    return KLORContainer.create({ cls: "dpx-sla", items: [...heads, ...rows] });
  }

  #show(kind: Kind, deadline?: Date, done?: Date): Component[] {
    const isPaused = this.__isClockPaused !== undefined && this.__isClockPaused !== "false";
    if (done || isPaused) return this.showStilTimer(done ?? this.__clockPausedTime, deadline, kind);
    return this.showRunningTimer(deadline, kind);
  }

  /** The deadline, and the time that was left when the clock stopped. */
  showStilTimer(stopped: Date | undefined, deadline: Date | undefined, kind: Kind): Component[] {
    const isKnown = stopped && deadline;
    const left = isKnown ? Math.max(Math.floor((deadline.getTime() - stopped.getTime()) / 1000), 0) : 0;
    return [
      label("dpx-sla-deadline", isKnown ? writeDeadline(deadline) : "", this.#idOf(kind)),
      label("dpx-sla-remain", isKnown ? writeRemaining(left) : "", `${this.#idOf(kind)}_remain`),
    ];
  }

  /** The deadline, and a countdown to it. */
  showRunningTimer(deadline: Date | undefined, kind: Kind): Component[] {
    if (!deadline) return this.showStilTimer(undefined, undefined, kind);
    const until = label("dpx-sla-deadline", writeDeadline(deadline), this.#idOf(kind));
    const tick = () => until.setText(writeDeadline(deadline)); // "Tomorrow" is right until midnight
    return [until, Countdown.create({ id: `${this.#idOf(kind)}_remain`, cls: "dpx-sla-remain", deadline, tick })];
  }

  #idOf(kind: Kind): string {
    return this.settings.rootId + kind;
  }

  /** Those that the org has promised, or its own, whichever count for the object. */
  get #deadlines(): (Date | undefined)[] {
    const { objectType, object_settings } = this.settings;
    const settings: Record<string, string> = {
      [packageName("Service_Order__c")]: "SLAT003_SET001",
      Case: "SLAT002_SET001",
    };
    const setting = object_settings.getSetting(settings[objectType] ?? "") ?? "";
    const [, whose] = /^(customer|internal) commitment$/i.exec(setting) ?? [];
    if (whose?.toLowerCase() === "customer") return [this.__resolutionCustomerBy, this.__restorationCustomerBy];
    return whose ? [this.__resolutionInternalBy, this.__restorationInternalBy] : [];
  }
}

function label(cls: string, text: string, id?: string): KLORLabel {
  return KLORLabel.create({ id, cls, text });
}

function writeDeadline(deadline: Date): string {
  return DatetimeUtil.humanizeRelativeDate(DatetimeUtil.convertToTimezone(deadline.toISOString()), 1);
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.slaclock").Class("slaClockTimer", SlaClock);
