/** A technician who changes and prices one order, for random visits. */
import "#lib/framework";
import type { OpenPage } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/open-page";
import { Technician } from "#modules/com.tarvonel.client.dpxdelivery/src/testing/technician";
import { init as initPricing } from "#modules/com.tarvonel.client.offline.dpx.app.utils/src/pricingdefinition";
import type { Chance } from "#modules/com.tarvonel.client.sync/src/testing/chance";
import type { Org } from "#org/org";
import { type PrintedPrices, printPrices } from "./printed-prices.ts";

type Fields = Record<string, unknown>;

/**
 * Given to each save as answers to the questions that a page may ask first. The second key is
 * spelt as the code that receives it expects.
 */
const CONFIRMED = { confirmed: true, fieldValidatioConfirmed: true };
/**
 * Includes a fraction, so that prices aren't worked out from whole numbers alone.
 */
const QUANTITIES = [1, 2, 2.25, 7];
/** The line sections of the page for prices. */
const PRICED = ["Parts used", "Labour and travel"];
/** Parts by the number of their product. The last one has no list price. */
const PARTS: [number, number?][] = [[2, 480], [3, 12.5], [3, 12.5], [4]];

/**
 * Turns `{ Is_Billable: true }` into `{ ZAVAZ__Is_Billable__c: true }`. Standard fields such as
 * `RecordTypeId` must not go through it, as they have no prefix.
 */
export const named = (fields: Fields): Fields =>
  Object.fromEntries(Object.entries(fields).map(([name, value]) => [`ZAVAZ__${name}__c`, value]));

/**
 * Works on a single order through the pages of a real technician's app. A caller picks entries of
 * `work` at random, then calls `syncAll` and compares what `priceNow` and `readReport` say. Random
 * choices go through `chance`, so a visit can be repeated if that gives the same sequence again.
 */
export class BillingTechnician {
  private constructor(
    private readonly technician: Technician,
    private readonly order: string,
    private readonly chance: Chance,
  ) {}

  /**
   * The way to get an instance, since starting the technician takes time and a constructor can't
   * wait. Pricing is set up before the caller can run any step.
   */
  static async start(org: Org, device: string, order: string, chance: Chance): Promise<BillingTechnician> {
    const technician = await Technician.start(org, undefined, device);
    initPricing();
    return new BillingTechnician(technician, order, chance);
  }

  /**
   * The keys say in words what was done, which makes a list of steps readable. The choices are
   * drawn when a step runs, not when this object is built, so the same step can do something
   * different each time.
   */
  readonly work: Record<string, () => Promise<unknown>> = {
    "changes a part": () =>
      this.#edit("WO_EDIT", "Parts", () =>
        named(
          this.chance.one<Fields>([{ Actual_Quantity2: this.#quantity }, { Is_Billable: this.chance.happens(0.5) }]),
        ),
      ),
    "adds a part": () =>
      this.#save("WO_EDIT", async (page) => {
        // Product 3 stands twice in the list and so is drawn twice as often. The number fills the
        // last free place of the key: 2 gives `01t000000000002AAA`. For product 4 the price is
        // `undefined`.
        const [number, Actual_Price2] = this.chance.one(PARTS);
        const key = `01t00000000000${number}AAA`;
        const part = { Product: { key, value: key }, Actual_Price2, Actual_Quantity2: this.#quantity };
        await page.grid("Parts").add(named(part));
      }),
    "takes a part away": () =>
      this.#save("WO_EDIT", async (page) => {
        // The last part stays, so later steps still find a line to change. With one row the page
        // is saved as it is.
        if (page.grid("Parts").rows.length > 1) await page.grid("Parts").remove(0);
      }),
    works: () =>
      this.#save("WO_EDIT", async (page) => {
        // Without an end, the labour has begun but isn't finished, so its length isn't known yet.
        const End_Date_and_Time = this.chance.one([at(10), at(12), undefined]);
        await page.grid("Labour").add(named({ Start_Date_and_Time: at(9), End_Date_and_Time }));
      }),
    "works longer": () =>
      this.#edit("WO_EDIT", "Labour", () =>
        named({ Start_Date_and_Time: at(8), End_Date_and_Time: this.chance.one([at(9), at(13)]) }),
      ),
    "orders a part again": () =>
      this.#save("WO_REORDER", async (page) => {
        // Asks for the rows again after each removal, because the grid gets shorter, and stops at
        // one.
        while (page.grid("Parts").rows.length > 1) await page.grid("Parts").remove(0);
      }),
    "takes what was ordered along to another order": () => this.#save("WO_FOLLOWUP", async () => {}),
    "uses an ordered part, or orders one": () =>
      this.#edit("WO_EDIT", this.chance.one(["Parts", "Ordered parts"]), () => ({
        RecordTypeId: this.chance.one(["Usage/Consumption", "Request/Receipt"]),
      })),
    "prices the order": () => this.#save("WO_PRICE", (page) => this.#press(page)),
    "agrees on a price": () =>
      this.#edit("WO_PRICE", this.#priced, () => named({ Use_Price_From_Pricebook: false, Actual_Price2: 40 })),
    "changes a line and prices it": () =>
      this.#edit("WO_PRICE", this.#priced, () =>
        named(this.chance.one<Fields>([{ Actual_Quantity2: this.#quantity }, { Actual_Price2: 20 }])),
      ),
    "adds travel or expenses": () =>
      this.#save("WO_PRICE", async (page) => {
        // An expense needs its type as well, while travel has none.
        const kind = this.chance.one([{ Line_Type: "Travel" }, { Line_Type: "Expenses", Expense_Type: "Parking" }]);
        await page
          .grid("Labour and travel")
          .add(named({ ...kind, Actual_Price2: 12, Use_Price_From_Pricebook: this.chance.happens(0.5) }));
      }),
    syncs: () => this.sync(),
  };

  /** Decides all conflicts in one way, and syncs. Nobody can decide about the sum of an order, so it is never in conflict. */
  async sync(): Promise<void> {
    // Searched as text, so the name is found wherever it stands in the disputed fields.
    const disputed = JSON.stringify(this.technician.device.read("SELECT disputed FROM ClientSyncConflict"));
    if (disputed.includes("Proforma_Invoice_Amount")) throw new Error(`In conflict: ${disputed}`);
    // Drawn once for all conflicts of this sync; the next call draws again.
    const choice = this.chance.one(["CLIENT_OVERRIDE", "SERVER_OVERRIDE"]);
    this.technician.device.run(`UPDATE ClientSyncConflict SET override_flag = '${choice}'`);
    await this.technician.sync();
  }

  /** Syncs until nothing waits or is in dispute any more. */
  async syncAll(): Promise<void> {
    // Changes that wait to be sent and conflicts are counted together. The loop syncs at least
    // once, and goes on because a sync can itself leave new conflicts to decide.
    const left = "SELECT Id FROM ClientSyncLog UNION SELECT Id FROM ClientSyncConflict";
    do await this.sync();
    while (this.technician.device.read(left).length > 0);
  }

  readReport(): Promise<PrintedPrices> {
    return printPrices(this.order);
  }

  /**
   * Prices the order without saving it. Returns the total that the page then shows, and the sum of what it shows for travel and for
   * each line. Nobody knows either before all conflicts are decided.
   */
  async priceNow(): Promise<{ total: number; sum: number } | undefined> {
    // `undefined` tells the caller that there is nothing to compare yet.
    if (this.technician.device.read("SELECT Id FROM ClientSyncConflict").length > 0) return undefined;
    const page = await this.technician.open("WO_PRICE", this.order);
    await page.press("Get Price");
    const total = Number(page.valueOf("ZAVAZ__Proforma_Invoice_Amount__c"));
    const lines = PRICED.flatMap((section) => page.grid(section).lines) as Fields[];
    const prices = lines.map((line) => Number(line["ZAVAZ__Billable_Line_Price__c"]));
    // Starts from the travel rate and adds the price of each line in both sections. With 30 for
    // travel and lines of 960 and 25, the sum is 1015, to be compared with the total on the page.
    const sum = prices.reduce((sum, price) => sum + price, Number(page.valueOf("ZAVAZ__Travel_Rate__c")));
    // Closes the page without saving, so asking for the price leaves the order as it was.
    page.cancel();
    return { total, sum };
  }

  async stop(): Promise<void> {
    // Lets work that is still running on the device finish before it is stopped.
    await this.technician.device.comeToRest();
    await this.technician.stop();
  }

  /**
   * Draws a section anew on each access, so read it once where the same one is needed twice.
   * `#quantity` works in the same way.
   */
  get #priced(): string {
    return this.chance.one(PRICED);
  }

  get #quantity(): number {
    return this.chance.one(QUANTITIES);
  }

  /**
   * Changes one random line: with three rows, 0.7 gives index 2. An empty section gets no change
   * and `change` isn't called, but the page is saved all the same. On the page for prices, the
   * button may be pressed after the change, never before it.
   */
  #edit(process: string, section: string, change: () => Fields): Promise<void> {
    return this.#save(process, async (page) => {
      const { rows } = page.grid(section);
      if (rows.length > 0) page.grid(section).edit(Math.floor(this.chance.next() * rows.length), change());
      if (process === "WO_PRICE") await this.#press(page);
    });
  }

  /** Half of the time somebody forgets it. */
  async #press(page: OpenPage): Promise<void> {
    if (this.chance.happens(0.5)) await page.press("Get Price");
  }

  /**
   * Opens a fresh page for each step, does the work, and saves. Messages are confirmed one by one
   * until none is left, so that they don't get in the way of the next step, and the page is closed
   * last.
   */
  async #save(process: string, work: (page: OpenPage) => Promise<void>): Promise<void> {
    const page = await this.technician.open(process, this.order);
    await work(page);
    await page.save(CONFIRMED);
    while (this.technician.messages.length > 0) this.technician.confirm("OK");
    page.cancel();
  }
}

/**
 * The hour gets two digits: `at(9)` gives `2027-01-04 09:00:00`. All times fall on one day, so an
 * end is later than its start whenever its hour is.
 */
function at(hour: number): string {
  return `2027-01-04 ${String(hour).padStart(2, "0")}:00:00`;
}
