/*
 * Checks how price downloads continue when the server splits its answer. A subclass of the real
 * step replaces both ends: requests go to a scripted answer function, and the record lists that
 * would be downloaded are only collected. The paging between them is the real code, so the tests
 * compare what each follow-up request repeats and which ids arrive in total.
 */
import { expect, it, vi } from "vitest";
import "#lib/framework";
import { Deferred, KLOR } from "#lib/utils";
import type { ServerReply, ServerRequestBody, ValueMapEntry } from "../api.ts";
import type { ObjectRequest } from "../sync-step/record-downloads.ts";
import { askServer } from "../sync-step/server-requests.ts";
import { SyncGetPriceData } from "./get-price-data.ts";

vi.mock(import("../sync-step/server-requests.ts"), { spy: true });

/** Asks a server whose answer comes in several parts. */
class Prices extends SyncGetPriceData {
  readonly followUps: ServerRequestBody[] = [];
  readonly wanted: ObjectRequest[] = [];

  constructor(answer: (reminders?: string[]) => ServerReply) {
    super();
    // The spied function is shared by the whole file, so the instance created last decides what
    // every request is answered with.
    vi.mocked(askServer).mockImplementation((_, { data }) => {
      const body = data as ServerRequestBody;
      // The first request of a pass has no values in its body, so only follow-ups are recorded.
      if (body.values) this.followUps.push(body);
      return new Deferred<never>().resolve(answer(body.values) as never).promise();
    });
  }

  override async _commonSyncObjectRecords(requests: readonly ObjectRequest[]): Promise<string[]> {
    this.wanted.push(...requests);
    return [];
  }
}

/**
 * Work orders are recognised by "__Service_Order__c" in the name, so in the pass with index 0
 * their ids are repeated, but not those of the rules.
 */
const ORDERS = "ZAVAZ__Service_Order__c";
const RULES = "ZAVAZ__Pricing_Rule__c";

it.each<[string, 0 | 1, ValueMapEntry[], Partial<ServerRequestBody>]>([
  [
    "the work orders that it has told of",
    0,
    [
      { key: ORDERS, value: '["a0W2","a0W1"]' },
      { key: RULES, value: '["a1R1"]' },
    ],
    { values: ["a0W2", "a0W1"] },
  ],
  [
    "how far it has come with an object",
    1,
    [
      { key: "PARTIAL_EXECUTED_OBJECT", value: RULES },
      { key: RULES, value: '["a1R1","a1R3","a1R2"]' },
    ],
    {
      values: ["go on"],
      valueMap: expect.arrayContaining([{ key: "PARTIAL_EXECUTED_OBJECT", value: RULES, values: ["a1R3"] }]),
    },
  ],
])("reminds the server of %s", async (_, lastIndex, entries, expected) => {
  KLOR.OrgNamespace = "ZAVAZ";
  const state = [
    { key: "CALL_BACK", value: ["true", "True"][lastIndex] }, // orgs write it either way
    { key: "LAST_INDEX", value: String(lastIndex) },
  ];
  const first = { valueMap: [{ key: "PRICE", values: ["go on"], valueMap: [...state, ...entries] }] };
  // The empty reply to a follow-up ends the exchange, so exactly one follow-up is expected. In the
  // second case it names a1R3, the highest id after sorting, although a1R2 was listed last.
  const prices = new Prices((reminders) => (reminders ? {} : first));
  await prices._syncGetPriceCalcData({ lastIndex, lastSyncTime: "2026-01-05 09:00:00" });
  expect(prices.followUps).toMatchObject([expected]);
  const objects = entries.filter(({ key }) => key !== "PARTIAL_EXECUTED_OBJECT");
  expect(prices.wanted).toEqual(objects.map(({ key, value }) => ({ value: key, values: JSON.parse(String(value)) })));
});

it("comes to an end with a technician whose work orders take more than two answers", async () => {
  const orders = ["a0W1", "a0W2", "a0W3", "a0W4", "a0W5"];
  const prices = new Prices((reminders = []) => {
    if (prices.followUps.length > orders.length) throw new Error("It asks for the same orders again and again");
    // Five orders come as two, two and one. The follow-ups name a0W1 and a0W2, then a0W1 to a0W4,
    // after which one order is left and CALL_BACK is false.
    const left = orders.filter((id) => !reminders.includes(id));
    const valueMap = [
      { key: "CALL_BACK", value: String(left.length > 2) },
      { key: "LAST_INDEX", value: "0" },
      { key: ORDERS, value: JSON.stringify(left.slice(0, 2)) },
    ];
    return { valueMap: [{ key: "PRICE", valueMap }] };
  });
  await prices._syncGetPriceCalcData({ lastIndex: 0 });
  expect(prices.wanted.flatMap(({ values }) => values)).toEqual(orders);
});
