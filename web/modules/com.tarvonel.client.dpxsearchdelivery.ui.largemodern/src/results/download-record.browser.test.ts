/*
 * Runs real rows through downloadRecord and cancelDownloadRecord, with a bare application that
 * answers for the server. Its handler only files each responder under the record id, so the test
 * decides when and how a download ends. The rows and the map of running downloads carry over from
 * step to step, so the order of the calls matters.
 */
import { beforeAll, expect, it, vi } from "vitest";
import { AbstractApplication, type Event } from "#lib/api";
import { KLOR } from "#lib/utils";
import type { DPXSearchDetailMetaModel } from "#modules/com.tarvonel.client.dpxsearchdelivery/src/engine";
import { type RequestData, responderOf } from "#modules/com.tarvonel.client.mvc/src/api";
import { prepareWidgets } from "#modules/com.tarvonel.client.ui.components.modern/src/testing/page";
import { cancelDownloadRecord, downloadRecord } from "./download-record.ts";
import { ResultRow } from "./result-row.ts";
import { stateOf } from "./row-state.ts";

type Question = RequestData<"DPXSEARCHDELIVERY.DOWNLOAD_RECORD_ON_DEMAND">;

/** The responders that wait for records from the server, by record. */
const asked = new Map<string, { result(answer: object): void; fault(reason: object): void }>();

beforeAll(() => {
  prepareWidgets();
  const application = new (class extends AbstractApplication {})();
  AbstractApplication.currentApp = application;
  application.bind("DPXSEARCHDELIVERY.DOWNLOAD_RECORD_ON_DEMAND", ({ data }: Event<Question>) => {
    asked.set(data!.request.data.recordId, responderOf(data!.responder));
  });
});

it("brings three records at once, however their downloads end", async () => {
  const toast = vi.spyOn(KLOR.Msg, "toast").mockReturnValue(() => {});
  // The first row has an empty id and can't be downloaded. The others compete for the three
  // places.
  const rows = ["", "a", "b", "c", "d"].map((Id) => ResultRow.create({ Id, online: "true" }) as ResultRow);
  const [nameless, first, second, third, fourth] = rows as [ResultRow, ResultRow, ResultRow, ResultRow, ResultRow];
  const download = (row: ResultRow) => void downloadRecord(row, {} as DPXSearchDetailMetaModel);
  // A row without a status shows its isOnline instead, so true means that it is still waiting on
  // the server.
  const statuses = () => rows.map(stateOf).map(({ status, isOnline }) => status || isOnline);

  // Each download takes its place before its first await, so the limit already holds within this
  // loop: a, b and c begin, d is turned away.
  for (const row of rows) download(row);
  expect([...asked.keys()]).toEqual(["a", "b", "c"]);
  expect(toast.mock.lastCall?.[0].text).toBe("You can download maximum of 3 record(s) at a time.");

  cancelDownloadRecord(first);
  cancelDownloadRecord(nameless); // this download never began, so it frees no place
  download(fourth);
  // Turned away in its turn, because b, c and d now hold the places.
  download(first);
  expect(statuses()).toEqual([true, true, "downloading", "downloading", "downloading"]);

  for (const row of [second, third]) row.setConnected(false);
  asked.get("b")!.result({ isSuccess: true, data: {} });
  third.setConnected(true); // the connection was lost for a moment only
  asked.get("d")!.fault({ isSuccess: false, error: "<b>Not there</b>" });
  await vi.waitFor(() => expect(statuses()).toEqual([true, true, "downloaded", "downloading", "error"]));
  // Success clears the online mark, while a failed record keeps it.
  expect([second, fourth].map((row) => stateOf(row).isOnline)).toEqual([false, true]);
  expect(toast.mock.lastCall?.[0].text).toBe("&lt;b&gt;Not there&lt;/b&gt;");
});
