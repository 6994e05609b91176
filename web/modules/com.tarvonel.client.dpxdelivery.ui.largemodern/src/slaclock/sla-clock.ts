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

const PROMISED = ["Resolution", "Restoration"];

/**
 * Shows how much time is left to solve a customer's problem, and to get the machine running again. The time stops when that is
 * done, or while the clock is paused.
 */
export class SlaClock extends BaseObject {
  readonly #record: Record<string, unknown>;

  constructor(private readonly settings: ClockSettings) {
    super();
    this.#record = settings.object_data.getRawValues({ referenceValue: "key" });
  }

  /** Returns nothing if the page already shows a clock. */
  createSlaView(): Component | undefined {
    if (byId(this.#idOf(PROMISED[0]!))) return undefined;
    const heads = ["Status", "Deadline", "Remain"].map((text) => label("dpx-sla-head", translatePageWords(text)));
    return KLORContainer.create({ cls: "dpx-sla", items: [...heads, ...PROMISED.flatMap((each) => this.#row(each))] });
  }

  #row(promised: string): Component[] {
    const deadline = this.#valueOf(`${promised}_${this.#commitment}_By__c`);
    const done = this.#valueOf(`Actual_${promised}__c`);
    const isRunning = !done && ["", "false"].includes(this.#valueOf("SLA_Clock_Paused__c"));
    const stopped = done || this.#valueOf("SLA_Clock_Pause_Time__c");
    const isKnown = deadline && (isRunning || stopped);

    const id = this.#idOf(promised);
    const remaining = { id: `${id}_remain`, cls: "dpx-sla-remain" };
    const until = label("dpx-sla-deadline", isKnown ? writeDeadline(deadline) : "", id);
    const tick = () => until.setText(writeDeadline(deadline)); // "Tomorrow" is right until midnight
    return [
      label("dpx-sla-kind", translatePageWords(promised)),
      until,
      isKnown && isRunning
        ? Countdown.create({ ...remaining, deadline: DatetimeUtil.parseGMTDate(deadline), tick })
        : KLORLabel.create({ ...remaining, text: isKnown ? writeRemaining(secondsBetween(stopped, deadline)) : "" }),
    ];
  }

  #idOf(promised: string): string {
    return this.settings.rootId + promised.toLowerCase();
  }

  /** The org's setting for which deadlines of the object count: "Customer" or "Internal". */
  get #commitment(): string {
    const { objectType, object_settings } = this.settings;
    const settings: Record<string, string> = {
      [packageName("Service_Order__c")]: "SLAT003_SET001",
      Case: "SLAT002_SET001",
    };
    const setting = object_settings.getSetting(settings[objectType] ?? "") ?? "";
    const [, whose = ""] = /^(customer|internal) commitment$/i.exec(setting) ?? [];
    return KLOR.string.capitalize(whose.toLowerCase());
  }

  /** For classes that extend this one: a time from the record. The field's name is given without the package prefix. */
  getSLAFieldValue(fieldName: string): Date | undefined {
    const time = this.getSLAClockPausedValue(fieldName);
    return time ? DatetimeUtil.parseGMTDate(time) : undefined;
  }

  /** Like `getSLAFieldValue`, but returns the stored text. */
  getSLAClockPausedValue(fieldName: string): string | undefined {
    return this.#valueOf(fieldName.replace(/^__/, "")) || undefined;
  }

  #valueOf(fieldName: string): string {
    return String(this.#record[packageName(fieldName)] ?? "");
  }
}

function label(cls: string, text: string, id?: string): KLORLabel {
  return KLORLabel.create({ id, cls, text });
}

function writeDeadline(deadline: string): string {
  return DatetimeUtil.humanizeRelativeDate(DatetimeUtil.convertToTimezone(deadline), 1);
}

function secondsBetween(start: string, end: string): number {
  const [from, to] = [start, end].map((time) => DatetimeUtil.parseGMTDate(time).getTime());
  return Math.max(Math.floor((to! - from!) / 1000), 0);
}

KLOR.Package("com.tarvonel.client.dpxdelivery.ui.largemodern.slaclock").Class("slaClockTimer", SlaClock);
