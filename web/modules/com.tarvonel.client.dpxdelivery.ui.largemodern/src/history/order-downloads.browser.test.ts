/*
 * Plays one scenario against the limit of three running downloads, with a bare application
 * standing for the server's side. The requests that the helper sends are kept in `asked`, and the
 * test answers them by hand to decide when and how a download ends; the status events are kept in
 * `told`. The steps build on each other: the places freed by the cancellation and the failure go
 * to the fourth and fifth order, so the steps can't be reordered.
 */
import { beforeAll, expect, it, vi } from "vitest";
import { AbstractApplication, type Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import { type RequestData, responderOf } from "#modules/com.tarvonel.client.mvc/src/api";
import { prepareWidgets } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { HistoryModel } from "./earlier-order.ts";
import { type DownloadStatus, type OrderDownloads, STATUS_CHANGED } from "./order-downloads.ts";

type Question = RequestData<"DPXDELIVERY.DOWNLOAD_RECORD_ON_DEMAND">;

const questionOf = ({ data }: Event<Question>) => ({ ...data!.request, answer: responderOf(data!.responder) });
/** The requests to the server, in order. */
const asked: ReturnType<typeof questionOf>[] = [];
const told: string[] = [];
let downloads: OrderDownloads;

beforeAll(() => {
  prepareWidgets();
  downloads = KLOR.create("DPXDeliveryDownloadOnDemandHelper"); // by this name, offices' own lists create it
  const application = new (class extends AbstractApplication {})();
  AbstractApplication.currentApp = application;
  application.bind(
    "DPXDELIVERY.DOWNLOAD_RECORD_ON_DEMAND",
    (event: Event<Question>) => void asked.push(questionOf(event)),
  );
  application.bind(STATUS_CHANGED, ({ data }: Event<DownloadStatus>) => {
    told.push(`${data!.record.get("Id")} ${data!.status}`);
  });
});

/**
 * Starts as an order that only the server has; `dodstatus` stays unset until a download begins.
 */
const row = (Id: string) => HistoryModel.create({ Id, online: "true" }) as HistoryModel;
/**
 * Reads an unset status as "", so a row that was never requested looks the same as a canceled one.
 */
const statuses = (rows: HistoryModel[]) => rows.map(({ __order: order }) => order.dodstatus ?? "");

it("downloads three orders at once, however their downloads end", async () => {
  const toast = vi.spyOn(KLOR.Msg, "toast").mockReturnValue(() => {});
  const rows = ["a", "b", "c", "d", "e"].map(row);
  const [first, second, third, fourth, fifth] = rows as [
    HistoryModel,
    HistoryModel,
    HistoryModel,
    HistoryModel,
    HistoryModel,
  ];
  // Nothing is awaited between these calls, so the helper must count a download as running before
  // its first await, or the fourth order would get through.
  for (const each of [first, second, third, fourth]) downloads.downloadRecord(each);
  expect([asked.length, toast.mock.lastCall?.[0].text]).toEqual([
    3,
    "You can download maximum of 3 record(s) at a time.",
  ]);
  expect(statuses(rows)).toEqual(["downloading", "downloading", "downloading", "", ""]);

  const gaveUp = vi.fn();
  asked[0]!.dodDefer!.fail(gaveUp);
  downloads.cancelDownloadRecord(first);
  expect([gaveUp.mock.calls.length, first.__order.dodstatus]).toEqual([1, ""]);
  downloads.downloadRecord(fourth);
  // the first order was already stored when its download was canceled; this must not free a second place
  asked[0]!.answer.result({ isSuccess: true, data: {} });
  await vi.waitFor(() => expect(first.__order).toMatchObject({ dodstatus: "downloaded", online: "" }));
  downloads.downloadRecord(fifth);
  // Still four requests: the second, third and fourth orders hold the places, and the fifth is
  // refused.
  expect([asked.length, fifth.__order.dodstatus ?? ""]).toEqual([4, ""]);

  asked[1]!.answer.fault(new Error("The server is busy"));
  await vi.waitFor(() => expect(second.__order).toMatchObject({ dodstatus: "error", online: "true" }));
  downloads.downloadRecord(fifth);
  expect(statuses(rows)).toEqual(["downloaded", "error", "downloading", "downloading", "downloading"]);
  // The refusal of the fourth order is told as "cancel" too, before it has ever started. The
  // filter leaves out the third and fifth orders.
  expect(told.filter((status) => /^[abd]/.test(status))).toEqual([
    "a downloading",
    "b downloading",
    "d cancel",
    "a cancel",
    "d downloading",
    "a downloaded",
    "b error",
  ]);

  asked[2]!.answer.result({ isSuccess: true, data: {} });
  await vi.waitFor(() => expect(third.__order.online).toBe(""));
  downloads.cancelDownloadRecord(third); // removes it from the device again
  // The fourth and fifth orders are never answered, so a test added below would begin with two of
  // the three places taken.
  expect(third.__order).toMatchObject({ dodstatus: "", online: "true" });
});
