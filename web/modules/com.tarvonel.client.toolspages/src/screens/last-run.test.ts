/*
 * Checks lastRunOf with a bus whose handler gives the same answer to both requests, for DATA and
 * for INITIAL.
 */
import { afterEach, expect, it, vi } from "vitest";
import "#lib/framework";
import { type Event, EventDispatcher } from "#lib/api";
import { DatetimeUtil } from "#lib/datetimeutils";
import type { RequestData } from "#modules/com.tarvonel.client.mvc/src/api";
import { lastRunOf } from "./last-run.ts";

afterEach(() => void vi.useRealTimers());

it("says by the technician's clock when a sync ran, though the device is a day ahead", async () => {
  // Only Date is faked, so real timers keep running. In Los Angeles it is 18:00 on 24 December,
  // and the run at 17:30 is still today, though both are 25 December in UTC.
  vi.useFakeTimers({ now: new Date("2026-12-25T02:00Z"), toFake: ["Date"] });
  DatetimeUtil.setTimezone("America/Los_Angeles");
  const bus = new EventDispatcher();
  bus.bind("SYNC.GET_SYNC_STATUS", ({ data }: Event<RequestData<"SYNC.GET_SYNC_STATUS">>) => {
    const { result } = data!.responder as { result(answer: object): void };
    result({ statusTime: new Date("2026-12-25T01:30Z"), statusToUpdate: "Success" });
  });
  expect(await lastRunOf(bus, "DATA")).toMatchObject({ time: "Today, 17:30", outcome: "success" });
});
