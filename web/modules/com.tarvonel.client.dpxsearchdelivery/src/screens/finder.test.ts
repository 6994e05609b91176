/*
 * Drives a Finder through a fake event bus and checks which answers reach the screen and which
 * objects count as failed. The first test holds back the answers and releases them in an order of
 * its own, so that late ones can be told from current ones. The second answers at once and
 * compares an empty answer from the server with a missing one.
 */
import { expect, it } from "vitest";
import { type Event, EventDispatcher } from "#lib/api";
import { type RequestData, responderOf } from "#modules/com.tarvonel.client.mvc/src/api";
import type { DPXSearchProcessMetaModel } from "../engine.ts";
import { Finder } from "./finder.ts";
import { mergeResults } from "./merge-results.ts";

type Question = RequestData<"DPXSEARCHDELIVERY.GET_SEARCH_RESULTS">;

it("shows the answer to the last question, in whatever order the device and the server answer", async () => {
  // Keeps the newest responder under place and keyword; asking the same again replaces the entry,
  // which lets "SEARCH new" be answered twice below.
  const answers = new Map<string, () => void>();
  const bus = new EventDispatcher();
  for (const place of ["SEARCH", "ONLINE"] as const) {
    bus.bind(`DPXSEARCHDELIVERY.GET_${place}_RESULTS`, ({ data }: Event<Question>) => {
      const { KeyWord: word = "", ObjectId: value } = data!.request;
      const record = { [place === "ONLINE" ? "Id" : "id"]: `${place} ${word}`, valueMap: [] };
      const result = { MapStringMap: [record], stringMap: [{ key: "SEARCH_OBJECT_ID", value }], totalCount: 1 };
      answers.set(`${place} ${word}`, () => responderOf(data!.responder).result(result));
    });
  }
  const search = { searchDetails: [{ detailObjectId: "orders" }] } as DPXSearchProcessMetaModel;
  const shown: unknown[] = [];
  const finder = new Finder({ getEventBus: () => bus } as never, search, (local, online) => {
    const [orders] = mergeResults(online, local, 25);
    shown.push(orders!.MapStringMap.map(({ id, Id }) => id ?? Id));
  });
  const find = (keyWord: string) => finder.find({ keyWord, operator: "Contains", recordLimit: 25 }, true);
  const answer = async (question: string) => {
    answers.get(question)!();
    // A timer runs after the pending promise callbacks, so Finder has dealt with the answer before
    // the next is released.
    await new Promise((resolve) => setTimeout(resolve));
  };

  const [old, last] = [find("old"), find("new")];
  await answer("SEARCH new");
  await answer("SEARCH old");
  await answer("ONLINE old");
  await answer("ONLINE new");
  // The server's answer made Finder read the device again, and this answers that second reading;
  // until then nothing from the server is shown.
  await answer("SEARCH new");
  expect(shown).toEqual([["SEARCH new"], ["SEARCH new", "ONLINE new"]]);
  expect([await old, await last]).toEqual([undefined, { failed: [] }]);

  finder.stop();
  finder.criteria = { ...finder.criteria, keyWord: "" };
  // stop has emptied the server's results, so this reading shows the device's record alone.
  void finder.refresh();
  await answer("SEARCH ");
  expect(shown.at(-1)).toEqual(["SEARCH "]);
});

it("tells of which objects the server has said nothing", async () => {
  const bus = new EventDispatcher();
  const answer = (answerOf: (id: string) => unknown) => {
    return ({ data }: Event<Question>) =>
      responderOf(data!.responder).result(answerOf(data!.request.ObjectId) as never);
  };
  const stringMap = (value: string) => [{ key: "SEARCH_OBJECT_ID", value }];
  const nothing = (id: string) => ({ MapStringMap: [], stringMap: stringMap(id), totalCount: 0 });
  bus.bind("DPXSEARCHDELIVERY.GET_SEARCH_RESULTS", answer(nothing));
  bus.bind(
    "DPXSEARCHDELIVERY.GET_ONLINE_RESULTS",
    answer((id) => (id === "cases" ? undefined : {})),
  );
  const objects = ["orders", "cases"].map((id) => ({ detailObjectId: id, targetObjectLabel: `All ${id}` }));
  const search = { searchDetails: objects } as DPXSearchProcessMetaModel;
  const finder = new Finder({ getEventBus: () => bus } as never, search, () => {});
  const criteria = { keyWord: "", operator: "Contains", recordLimit: 25 } as const;
  // For "orders" the server sends {}, which means no results; for "cases" it sends undefined,
  // which means failure.
  expect(await finder.find(criteria, true)).toEqual({ failed: ["All cases"] });
  expect(await finder.find(criteria, false)).toEqual({ failed: [] });
});
